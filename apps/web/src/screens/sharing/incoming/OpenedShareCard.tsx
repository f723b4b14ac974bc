/*
 * Draws one opened share: its title, a row for each item, and a note about those that couldn't be
 * opened. The decrypted payload reaches the page only through functions that turn it into a title,
 * a subtitle and a text about its content. The text of a secure note can also take the keyboard
 * focus.
 */
import { BrandTile, itemCount } from '@orvane-tavra/tavra-ui'
import { titleOf } from '@orvane-tavra/web-core'
import { itemSubtitle } from '../../../lib/item-texts.ts'
import type { OpenedShare } from '../../../lib/sharing-views.ts'
import { LongText } from '../../../ui/LongText.tsx'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { whatIsInside } from './what-is-inside.ts'

/** The items of an opened share. Their passwords and other secrets aren't shown. */
export function OpenedShareCard({ title, items, unreadableCount }: OpenedShare) {
  // Rows are drawn from the shown part of the items, while the unreadable ones are only counted.
  // With two items and a count of 1, there can be two rows and the note; with a count of 0 there
  // is no note.
  const { shown, showMore } = useLongList(items)
  return (
    <section className="group">
      <h2>{title}</h2>
      <ul className="card card-lines">
        {shown.map(({ record, payload }) => (
          <li key={record.id} className="line">
            <div className="who">
              <BrandTile payload={payload} size="small" />
              <div>
                <b className="one-line">{titleOf(payload)}</b>
                <p className="note one-line">{itemSubtitle(payload)}</p>
                <p className="shared-text" tabIndex={payload.type === 'secure_note' ? 0 : undefined}>
                  <LongText text={whatIsInside(payload)} />
                </p>
              </div>
            </div>
          </li>
        ))}
      </ul>
      {showMore}
      {unreadableCount > 0 && <p className="note">{itemCount(unreadableCount)} can't be opened.</p>}
    </section>
  )
}
