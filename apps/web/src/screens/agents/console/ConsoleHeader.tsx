/*
 * Renders the promise at the top of the console and, where a section gives access, one button that
 * opens or closes the form. The form's state stays with the caller: the button reads `isOpen` to
 * choose between `close` and `open`, and its text, label and `aria-expanded` follow the same
 * value. With `giveAccess` null the button is left out and the header gets the extra class
 * `roomy`.
 */
import type { GiveAccess } from '../give-access/use-give-access.ts'

interface ConsoleHeaderProps {
  /** Null in the sections that give no access. On a phone these begin with what they are about. */
  giveAccess: Pick<GiveAccess, 'isOpen' | 'open' | 'close'> | null
  /** No agent has access yet. */
  isFirstVisit: boolean
}

export function ConsoleHeader({ giveAccess, isFirstVisit }: ConsoleHeaderProps) {
  return (
    <header className={giveAccess ? 'line promise' : 'line promise roomy'}>
      <p className="quiet">
        <b className={isFirstVisit ? 'display' : undefined}>
          Let AI use your logins.{' '}
          <span className={isFirstVisit ? 'display-accent' : undefined}>Never your passwords.</span>
        </b>{' '}
        You choose the agents, what each may use, and say yes when one asks. With Use, an agent logs in without ever
        seeing the password, and a revoke stops it at once.
      </p>
      {giveAccess && (
        <button
          type="button"
          className="button"
          aria-label={giveAccess.isOpen ? 'Close access form' : 'Give access form'}
          aria-expanded={giveAccess.isOpen}
          onClick={() => (giveAccess.isOpen ? giveAccess.close() : giveAccess.open())}
        >
          {giveAccess.isOpen ? 'Cancel' : 'Give access'}
        </button>
      )}
    </header>
  )
}
