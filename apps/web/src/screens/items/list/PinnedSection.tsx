/*
 * Draws the pinned items as rows with two buttons, one to open the item and one to copy from it.
 * The section picks the items, lets the long-list hook decide how many are drawn, and binds each
 * row's callbacks to its item. A row therefore knows nothing but its payload.
 */
import {
  type DecryptedItem,
  drawnName,
  ITEM_TYPES,
  type ItemPayload,
  itemTypeOf,
  textOf,
  titleOf,
} from '@orvane-tavra/web-core'
import { useLongList } from '../../../ui/use-long-list.tsx'
import '../items.css'

interface PinnedSectionProps {
  items: DecryptedItem[]
  onOpen: (itemId: string) => void
  onCopy: (item: DecryptedItem) => void
}

/** The items that are used most, above the list, each with its secret one press away. */
export function PinnedSection({ items, onOpen, onCopy }: PinnedSectionProps) {
  // A text such as 'true' doesn't pin. The type check also keeps unknown types out, and the row
  // relies on that when it looks up the label with a non-null assertion.
  const pinned = items.filter(({ payload }) => payload.pinned === true && itemTypeOf(payload))
  const { shown, showMore } = useLongList(pinned)
  return (
    <section className="pinned" aria-label="Pinned">
      <header className="browse-head">
        <h2>Pinned</h2>
        <span className="note">Copy without opening</span>
      </header>
      {pinned.length === 0 && <p className="note">Pin the logins you use most. They appear here with a Copy button.</p>}
      {shown.map((item) => (
        <PinnedRow
          key={item.record.id}
          payload={item.payload}
          onOpen={() => onOpen(item.record.id)}
          onCopy={() => onCopy(item)}
        />
      ))}
      {showMore}
    </section>
  )
}

interface PinnedRowProps {
  payload: ItemPayload
  onOpen: () => void
  onCopy: () => void
}

function PinnedRow({ payload, onOpen, onCopy }: PinnedRowProps) {
  const title = drawnName(textOf(payload.title))
  // An empty title has no first character, so the tile shows a question mark.
  const [letter = '?'] = title
  // The first of the three that isn't empty wins. With none, find gives undefined and the label of
  // the type stands in.
  const detail = [payload.username, payload.url, payload.service].map((text) => drawnName(textOf(text))).find(Boolean)
  return (
    <div className="line">
      <button type="button" className="row" aria-label={`Open ${title || 'item'}`} onClick={onOpen}>
        <span className="tile tile-letter tile-small" aria-hidden="true">
          {letter.toUpperCase()}
        </span>
        <span className="row-text">
          <b>{titleOf(payload)}</b>
          <small>{detail ?? ITEM_TYPES[itemTypeOf(payload)!].label}</small>
        </span>
      </button>
      <button
        type="button"
        className="button button-quiet"
        aria-label={`Copy password for ${title || 'item'}`}
        onClick={onCopy}
      >
        Copy
      </button>
    </div>
  )
}
