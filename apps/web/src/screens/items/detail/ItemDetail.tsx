import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { formatItemDate, timeAgo } from '../../../lib/item-texts.ts'
import { ItemFields } from './ItemFields.tsx'
import { ItemHead } from './ItemHead.tsx'
import { RotationBanner } from './RotationBanner.tsx'
import { useCopyCountdown } from './use-copy-countdown.ts'
import '../items.css'

interface ItemDetailProps {
  item: DecryptedItem
  /** The list beside the item has no rows. */
  noResults?: boolean
  /** The item was edited on two devices, and both versions are there to compare. */
  conflictCopy?: boolean
  onEdit: () => void
  onRotate: () => void
  onConfirmPrevious: (payload: ItemPayload) => void
  onPin: () => void
  onShare?: () => void
  onShareWithAgent?: () => void
  onCompare: () => void
  /** Returns whether the value was copied. */
  onCopy: (value: string, label: string) => Promise<boolean>
  onClose?: () => void
}

/** One item to read and to copy from. The caller sets the item's id as `key`, so that the next one opens masked. */
export function ItemDetail(props: ItemDetailProps) {
  const { payload } = props.item
  const { secondsLeft, copy } = useCopyCountdown(props.onCopy)
  return (
    <article className="card item">
      <RotationBanner payload={payload} onRotate={props.onRotate} onEdit={props.onEdit} />
      <ItemHead {...props} payload={payload} />
      {props.noResults && <p className="note">Nothing here yet.</p>}
      {props.conflictCopy && (
        <div className="banner banner-warn" role="alert">
          <p>
            <b>Edited on two devices</b>
            <br />
            This item changed on another device while you were editing it. Both versions are kept until you pick.
          </p>
          <button type="button" className="button" aria-label="Compare versions" onClick={props.onCompare}>
            Compare
          </button>
        </div>
      )}
      <ItemFields payload={payload} onCopy={copy} onConfirmPrevious={props.onConfirmPrevious} />
      <footer className="item-foot">
        <p className="note" role="status">
          {secondsLeft > 0 && (
            // Screen readers say this once: they ignore the changes of a timer.
            <>
              Copied. <span role="timer">Clipboard clears in {secondsLeft}s.</span>
            </>
          )}
        </p>
        <ItemHistory {...payload} />
      </footer>
    </article>
  )
}

function ItemHistory({ createdAt, updatedAt }: ItemPayload) {
  if (!createdAt && !updatedAt) return null
  return (
    <details>
      <summary>Item history</summary>
      {createdAt && <p className="note">Added {formatItemDate(createdAt)}</p>}
      {updatedAt && <p className="note">Last edited {timeAgo(updatedAt)}</p>}
    </details>
  )
}
