/*
 * Draws the card that starts a breach check and shows how it goes and what it found. The state of
 * the check lives in useBreachCheck and arrives as props: the button calls run, asked is shown
 * while running is true, and each breach becomes a callout whose button passes the login's id to
 * onOpenItem. An error is shown below the last result and doesn't replace it.
 */
import type { BreachedLogin } from '@orvane-tavra/web-core'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { useLongList } from '../../ui/use-long-list.tsx'
import type { useBreachCheck } from './use-breach-check.ts'

/**
 * Taken from the hook's return type, so the screen can spread the hook's result into the card and
 * the two can't drift apart.
 */
type BreachCheckCardProps = ReturnType<typeof useBreachCheck> & { onOpenItem: (itemId: string) => void }

export function BreachCheckCard({ running, asked, breaches, error, run, onOpenItem }: BreachCheckCardProps) {
  // Without a result breaches is nullish, which the list treats as empty. Only a real empty array
  // brings up the line that no password was found.
  const { shown, showMore } = useLongList(breaches ?? [])
  // An empty array is truthy too, so a check that found nothing also turns the label into "Check
  // again".
  const label = breaches ? 'Check again' : 'Check for breached passwords'
  return (
    <section className="card" aria-labelledby="breach-check" {...useKeptFocus<HTMLElement>()}>
      <header>
        <h2 id="breach-check">Breach check</h2>
        <p className="note">
          Sends the first 5 characters of each password's hash to Have I Been Pwned. Your passwords never leave this
          device, but that service sees your IP address.{' '}
          {/* biome-ignore lint/a11y/noAmbiguousAnchorText: the sentence before the link says what it is about */}
          <a href="/privacy.html#breach-check" target="_blank" rel="noreferrer">
            Learn more
          </a>
        </p>
      </header>
      <div className="actions">
        <button type="button" className="button" disabled={running} aria-busy={running} onClick={run}>
          {running && <i className="spinner" />}
          {running ? 'Checking…' : label}
        </button>
        {running && <span className="note">Passwords checked: {asked.toLocaleString()}</span>}
      </div>
      <div className="group" aria-live="polite">
        {shown.map((breach) => (
          <BreachCallout key={breach.itemId} {...breach} onOpen={() => onOpenItem(breach.itemId)} />
        ))}
        {showMore}
        {breaches?.length === 0 && <p>None of your passwords appear in known breaches.</p>}
        {error && (
          <p className="error" role="alert">
            {error}
          </p>
        )}
      </div>
    </section>
  )
}

function BreachCallout({ title, breachCount, onOpen }: BreachedLogin & { onOpen: () => void }) {
  return (
    <div className="banner banner-danger">
      <p>
        The {title} password has appeared {breachCount.toLocaleString()} {breachCount === 1 ? 'time' : 'times'} in known
        breaches. Change it soon.
      </p>
      <button type="button" className="button" onClick={onOpen}>
        Open {title}
      </button>
    </div>
  )
}
