/*
 * Shows the passkeys that unlock the vault and lets the person add or remove them. Both actions go
 * through the one run of useFeedback, which supplies the busy flag and the message shown at the
 * bottom. The list itself is a prop: the card never changes it, and a new or removed passkey
 * appears once the parent passes a new list.
 */
import { drawnName, MAX_PASSKEYS, passkeysSupported } from '@orvane-tavra/web-core'
import type { PasskeyEntry } from '@orvane-tavra/web-core/records'
import { formatItemDate } from '../../lib/item-texts.ts'
import { Feedback } from '../../ui/Feedback.tsx'
import { useFeedback } from '../../ui/use-feedback.ts'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { defaultPasskeyLabel } from './passkey-label.ts'

export interface PasskeysCardProps {
  /** The passkeys that unlock the vault. */
  passkeys: readonly PasskeyEntry[]
  /** Missing where a lock also signs the person out: no vault is left there to unlock with a passkey. */
  onAddPasskey?: (label: string) => Promise<unknown>
  /**
   * Takes the credential's id and not its label, because the label is only a name to show.
   */
  onRemovePasskey: (credentialId: string) => Promise<unknown>
}

export function PasskeysCard({ passkeys, onAddPasskey, onRemovePasskey }: PasskeysCardProps) {
  // One busy flag serves all the buttons, so while a passkey is being added none can be removed,
  // and the other way round.
  const { feedback, busy, run } = useFeedback()
  // Called before the early return below, since React needs the same hooks in the same order on
  // every render.
  const keptFocus = useKeptFocus<HTMLElement>()
  // After the last passkey was removed, the card stays to show the message about it.
  if (!onAddPasskey && passkeys.length === 0 && !feedback) return null

  // The browser's question blocks until it is answered, and Cancel leaves everything as it was.
  // The message is shown even if this was the last passkey and the card would otherwise vanish.
  function remove({ label, credentialId }: PasskeyEntry) {
    if (confirm(`Remove passkey "${drawnName(label)}"?`))
      void run(() => onRemovePasskey(credentialId), 'Passkey removed.')
  }

  return (
    <section className="card" aria-labelledby="passkeys" {...keptFocus}>
      <header>
        <h2 id="passkeys">Passkeys</h2>
        <p className="note">
          Unlock with Touch ID, Windows Hello or a security key. Your password and recovery key keep working.
        </p>
      </header>
      {passkeys.length > 0 && (
        <ul className="group">
          {passkeys.map((passkey) => (
            <li key={passkey.credentialId} className="line">
              <div>
                <b>{passkey.label}</b>
                <p className="note">Added {formatItemDate(passkey.createdAt)}</p>
              </div>
              <button
                type="button"
                className="button"
                aria-label={`Remove ${passkey.label}`}
                disabled={busy}
                onClick={() => remove(passkey)}
              >
                Remove
              </button>
            </li>
          ))}
        </ul>
      )}
      {onAddPasskey && !passkeysSupported() && <p>This browser doesn't support passkeys.</p>}
      {onAddPasskey && passkeysSupported() && (
        <div className="actions">
          <button
            type="button"
            className="button"
            disabled={busy || passkeys.length >= MAX_PASSKEYS}
            onClick={() => {
              // Worked out at the click from the labels in the list now. If "Passkey on Mac" is
              // taken there, the new one becomes "Passkey on Mac 2".
              const label = defaultPasskeyLabel(passkeys.map((passkey) => passkey.label))
              void run(() => onAddPasskey(label), 'Passkey added. You can now unlock with it.')
            }}
          >
            Add a passkey
          </button>
        </div>
      )}
      <Feedback feedback={feedback} />
    </section>
  )
}
