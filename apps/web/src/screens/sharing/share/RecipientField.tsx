/*
 * Renders the form in which a user ID or sharing code is entered and looked up. Text and lookup
 * state belong to the caller: typing goes out through write, submitting goes out through lookUp.
 * The hint on where to find a code stays until a recipient is known.
 */
import type { Recipient } from '../../../lib/sharing-views.ts'
import { TextInput } from '../../../ui/TextInput.tsx'

interface RecipientFieldProps {
  /** The vault is on this computer alone. */
  isLocal: boolean
  text: string
  recipient: Recipient | null
  isLookingUp: boolean
  problem: string
  write: (text: string) => void
  lookUp: () => void
}

export function RecipientField({ isLocal, text, recipient, isLookingUp, problem, write, lookUp }: RecipientFieldProps) {
  // Blanks alone count as no text, and a running lookup holds back a second one.
  const canLookUp = text.trim() !== '' && !isLookingUp
  return (
    <form
      className="field"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        // Checked here as well as on the button, so the rule holds however the submit event was
        // raised.
        if (canLookUp) lookUp()
      }}
    >
      <div className="input-box">
        <TextInput
          aria-label="Recipient user ID or sharing code"
          placeholder="User ID or sharing code"
          value={text}
          onType={write}
        />
        <button type="submit" className="button" aria-label="Look up recipient" disabled={!canLookUp}>
          {isLookingUp ? 'Checking…' : 'Look up'}
        </button>
      </div>
      {problem && (
        <p className="error" role="alert">
          {problem}
        </p>
      )}
      {!recipient && (
        <p className="note">
          Ask them for their sharing code: it's in their Settings, under Account.
          {isLocal && ' This vault is on this computer only, so they need an account here too.'}
        </p>
      )}
    </form>
  )
}
