/*
 * Lists the logins among the items and tells which have a one-time code. The stored secret decides
 * both the wording of a row and where its click leads: to the item when there is a secret,
 * otherwise to the setup. Without logins the whole section is left out.
 */
import { type DecryptedItem, textOf, titleOf } from '@orvane-tavra/web-core'
import { useLongList } from '../../ui/use-long-list.tsx'
import { WithAddresses } from '../../ui/WithAddresses.tsx'

interface OneTimeCodeListProps {
  items: readonly DecryptedItem[]
  onOpenItem: (itemId: string) => void
  onOpenTotpSetup: (itemId: string) => void
}

/** Every login, and whether the vault has its one-time code. */
export function OneTimeCodeList({ items, onOpenItem, onOpenTotpSetup }: OneTimeCodeListProps) {
  // Filtered before the list is cut, so other kinds of items take up no rows and don't count
  // towards those left to show.
  const logins = items.filter(({ payload }) => payload.type === 'login')
  const { shown, showMore } = useLongList(logins)
  if (logins.length === 0) return null
  return (
    <section className="group" aria-labelledby="one-time-codes">
      <h2 id="one-time-codes">Two-factor authentication</h2>
      <div className="card card-lines">
        {shown.map(({ record, payload }) => {
          // A secret that is missing or empty counts as not set up.
          const isSetUp = textOf(payload.totpSecret) !== ''
          return (
            <button
              key={record.id}
              type="button"
              className="line"
              onClick={() => (isSetUp ? onOpenItem(record.id) : onOpenTotpSetup(record.id))}
            >
              <span>
                <b>
                  <WithAddresses text={titleOf(payload)} />
                </b>
                <br />
                <span className="note">Two-factor authentication: {isSetUp ? 'Set up' : 'Not set up'}</span>
              </span>
              <span className="note">{isSetUp ? 'Open ›' : 'Add one-time code ›'}</span>
            </button>
          )
        })}
      </div>
      {showMore}
    </section>
  )
}
