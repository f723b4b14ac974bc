/*
 * Draws the top of an item: its tile, title and collection, and the buttons that act on it. The
 * component keeps no state. Buttons report to the caller, and the pin's label follows the payload,
 * so it changes once a new payload comes in. Sharing and closing are drawn only if the caller
 * passes their handlers, whereas pinning and editing are always there.
 */
import { BrandTile } from '@orvane-tavra/tavra-ui'
import { collectionColour, drawnName, type ItemPayload, textOf, titleOf } from '@orvane-tavra/web-core'
import { Icon } from '../../../ui/Icon.tsx'

interface ItemHeadProps {
  payload: ItemPayload
  onShare?: () => void
  onShareWithAgent?: () => void
  onPin: () => void
  onEdit: () => void
  onClose?: () => void
}

/** What the item is, and what can be done with it. */
export function ItemHead({ payload, onShare, onShareWithAgent, onPin, onEdit, onClose }: ItemHeadProps) {
  // Compared with `true` because another client may have written something else, and a text such
  // as "no" would otherwise count as pinned.
  const isPinned = payload.pinned === true
  const pin = isPinned ? 'Unpin' : 'Pin'
  return (
    <header className="item-head">
      <div className="who">
        <BrandTile payload={payload} size="large" />
        <div>
          <h2>{titleOf(payload)}</h2>
          {payload.collection && <CollectionTag name={textOf(payload.collection)} />}
        </div>
      </div>
      <div className="actions">
        {onShare && (
          <button type="button" className="button" aria-label="Share this item" onClick={onShare}>
            Share
          </button>
        )}
        {onShareWithAgent && payload.type === 'login' && (
          <button type="button" className="button" onClick={onShareWithAgent}>
            Share with an agent
          </button>
        )}
        <button
          type="button"
          className="button"
          aria-pressed={isPinned}
          aria-label={`${pin} this item`}
          onClick={onPin}
        >
          {pin}
        </button>
        <button type="button" className="button" aria-label="Edit this item" onClick={onEdit}>
          Edit
        </button>
      </div>
      {onClose && (
        <button
          type="button"
          className="button button-quiet button-icon item-close"
          aria-label="Close item"
          onClick={onClose}
        >
          <Icon name="close" />
        </button>
      )}
    </header>
  )
}

/**
 * The colour is worked out from the name as stored, while the visible text goes through
 * `drawnName`. The square is decoration, so screen readers skip it and read just the name.
 */
function CollectionTag({ name }: { name: string }) {
  return (
    <span className="tag">
      <svg className="pixel" viewBox="0 0 1 1" aria-hidden="true">
        <path fill={collectionColour(name)} d="M0 0h1v1H0z" />
      </svg>
      {drawnName(name)}
    </span>
  )
}
