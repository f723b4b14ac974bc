/*
 * Lists the logins with issues in the order they are given, a part at a time, each with a row that
 * opens the item and a Fix control. The address for Fix comes from the items, matched by id, and
 * passes through webAddress, which decides between a link to the site and a button that opens the
 * item. What the page says about strength depends on the state of the check: the all-clear line
 * needs an empty list and a known strength.
 */
import { addressesIn, type DecryptedItem, type LoginWithIssues, textOf } from '@orvane-tavra/web-core'
import type { StrengthState } from '../../lib/use-password-health.ts'
import { useLongList } from '../../ui/use-long-list.tsx'
import { WithAddresses } from '../../ui/WithAddresses.tsx'
import { ISSUE_TEXTS, worstIssueTag } from './password-issues.ts'

/**
 * The text for 'known' is empty and not left out, so the status element stays on the page and
 * screen readers notice when its text changes.
 */
const STRENGTH_NEWS: Record<StrengthState, string> = {
  known: '',
  pending: 'Checking password strength…',
  failed: "Couldn't load the password-strength check, so weak passwords aren't counted here yet. Reload to try again.",
}

interface NeedsAttentionProps {
  logins: readonly LoginWithIssues[]
  items: readonly DecryptedItem[]
  strength: StrengthState
  onOpenItem: (itemId: string) => void
}

export function NeedsAttention({ logins, items, strength, onOpenItem }: NeedsAttentionProps) {
  // Keyed by item id, so each row finds its address without a search through all items. The value
  // is whatever the payload holds, hence the unknown in webAddress.
  const addresses = new Map(items.map(({ record, payload }) => [record.id, payload.url]))
  const { shown, showMore } = useLongList(logins)
  return (
    <section className="group" aria-labelledby="needs-attention">
      <h2 id="needs-attention">Needs attention</h2>
      {logins.length > 0 && (
        <ul className="card card-lines">
          {shown.map((login) => (
            <li key={login.itemId} className="line">
              <button
                type="button"
                className="row"
                aria-label={`Open ${login.title}`}
                onClick={() => onOpenItem(login.itemId)}
              >
                <span className="tile tile-letter tile-small" aria-hidden="true">
                  {[...login.title][0]?.toUpperCase()}
                </span>
                <span className="row-text">
                  <b>
                    <WithAddresses text={login.title} />
                  </b>
                  <small>{login.issues.map((issue) => ISSUE_TEXTS[issue]).join(' · ')}</small>
                </span>
                <span className="tag tag-danger">{worstIssueTag(login)}</span>
              </button>
              <FixButton
                title={login.title}
                address={webAddress(addresses.get(login.itemId))}
                onOpen={() => onOpenItem(login.itemId)}
              />
            </li>
          ))}
        </ul>
      )}
      {showMore}
      {logins.length === 0 && strength === 'known' && <p className="card">No weak, short, reused or http:// logins.</p>}
      <p role="status">{STRENGTH_NEWS[strength]}</p>
    </section>
  )
}

/** Opens the website where the password is changed, or the item when it has no website. */
function FixButton({ title, address, onOpen }: { title: string; address?: string; onOpen: () => void }) {
  // Names the login, since a screen reader would otherwise meet a row of controls that are all
  // called "Fix".
  const label = `Fix ${title}`
  return address ? (
    <a className="button" href={address} target="_blank" rel="noopener noreferrer" aria-label={label}>
      Fix
    </a>
  ) : (
    <button type="button" className="button" aria-label={label} onClick={onOpen}>
      Fix
    </button>
  )
}

/** Returns no link for anything but a website, above all not for a script. Many addresses lack their https://. */
function webAddress(url: unknown): string | undefined {
  // Only the first address that addressesIn returns is used, however many the login has.
  const [address] = addressesIn(textOf(url))
  // In "bank.example:8443", a port follows the colon.
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(address)
  const site = URL.parse(hasScheme ? address : `https://${address}`)
  return site?.protocol === 'https:' || site?.protocol === 'http:' ? site.href : undefined
}
