/*
 * Draws one item as an option of the listbox, with its one-time code on request and more details
 * when calm mode is off. The list decides which row is selected and which takes the tab stop; the
 * row only reports focus and clicks.
 */
import { BrandTile } from '@orvane-tavra/tavra-ui'
import { type DecryptedItem, drawnName, type ItemPayload, textOf, titleOf } from '@orvane-tavra/web-core'
import { itemSubtitle, shortTimeAgo } from '../../../lib/item-texts.ts'
import { useOneTimeCode } from '../../../lib/use-one-time-code.ts'

interface ItemRowProps {
  item: DecryptedItem
  /** The row's place among all rows of the list, from 1: most of the others may not be drawn. */
  position: number
  count: number
  isSelected: boolean
  /**
   * True for one row of a list. The others get a `tabIndex` of -1: they can be focused by script
   * or click, but Tab passes them by.
   */
  isTabStop: boolean
  showsCode?: boolean
  /** Without it, the setting of the page counts. */
  calm?: boolean
  onFocus?: () => void
  onOpen: () => void
}

export function ItemRow(props: ItemRowProps) {
  // Read from the root element on each render. Only the value "off" ends calm mode, so a missing
  // attribute means calm.
  const { isSelected, isTabStop, showsCode, calm = document.documentElement.dataset.calm !== 'off' } = props
  const { payload } = props.item
  return (
    <button
      type="button"
      className="row"
      role="option"
      aria-selected={isSelected}
      aria-posinset={props.position}
      aria-setsize={props.count}
      tabIndex={isTabStop ? 0 : -1}
      onFocus={props.onFocus}
      onClick={props.onOpen}
    >
      <BrandTile payload={payload} />
      <span className="row-text">
        <b>{titleOf(payload)}</b>
        <small>{itemSubtitle(payload)}</small>
      </span>
      {showsCode && <RowOneTimeCode payload={payload} />}
      {payload.conflictOf && <span className="tag tag-warn">Conflict</span>}
      {!calm && payload.collection && <span className="tag">{drawnName(textOf(payload.collection))}</span>}
      {!calm && (
        <time className="note" dateTime={textOf(payload.updatedAt)}>
          {shortTimeAgo(payload.updatedAt)}
        </time>
      )}
    </button>
  )
}

/**
 * A component of its own, so that the hook runs only in rows that show a code, without being
 * called conditionally. Screen readers get the code in one piece, and the seconds are hidden from
 * them, so the row's name doesn't change every second.
 */
export function RowOneTimeCode({ payload }: { payload: ItemPayload }) {
  const code = useOneTimeCode(textOf(payload.totpSecret), textOf(payload.title))
  if (!code) return null
  if ('invalid' in code) return <small className="row-code">Invalid one-time code</small>
  return (
    <span className="row-code">
      <b role="img" aria-label={`One-time code ${code.token}`}>
        {code.token.slice(0, 3)} {code.token.slice(3)}
      </b>
      <small aria-hidden="true">{code.left}s</small>
    </span>
  )
}
