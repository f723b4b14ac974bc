/*
 * Offers a choice between this computer and a remote server, and hands it to onChangeServer when
 * the button is pressed. Until then, the radio buttons and the address field change only this
 * card's own state. run from useFeedback wraps the call, busy disables the button meanwhile, and
 * feedback text is shown as an alert.
 */
import type { ServerChoice } from '@orvane-tavra/desktop-bridge'
import { useId, useState } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { useFeedback } from '../../../ui/use-feedback.ts'

interface ServerCardProps {
  choice: ServerChoice
  /**
   * Gets the address exactly as typed with mode "remote", and no address at all with mode "local".
   */
  onChangeServer: (choice: ServerChoice) => Promise<unknown>
}

/** Which server the desktop window works with. The desktop app checks the address. */
export function ServerCard({ choice, onChangeServer }: ServerCardProps) {
  const { feedback, busy, run } = useFeedback()
  // The prop only seeds this state and the address below: a later change of choice doesn't move
  // the radio buttons while the card stays mounted.
  const [isRemote, setRemote] = useState(choice.mode === 'remote')
  // Held here and not in the field, so the typed address survives a switch to "This computer only"
  // and back.
  const [url, setUrl] = useState(choice.url ?? '')
  const radioGroup = useId()

  return (
    <section className="group" aria-label="Server">
      <h2>Server</h2>
      <div className="card">
        <fieldset aria-label="Server">
          <label className="option">
            <input type="radio" name={radioGroup} checked={!isRemote} onChange={() => setRemote(false)} />
            This computer only
          </label>
          <label className="option">
            <input type="radio" name={radioGroup} checked={isRemote} onChange={() => setRemote(true)} />
            My Orvane Tavra server
          </label>
        </fieldset>
        {isRemote && (
          <Field
            label="HTTPS server URL"
            inputMode="url"
            placeholder="https://tavra.example.org"
            value={url}
            onType={setUrl}
          />
        )}
        <p className="note">
          Changing servers signs you out. Each server keeps its own encrypted vault; nothing is copied.
        </p>
        {feedback && (
          <p className="error" role="alert">
            {feedback.text}
          </p>
        )}
        <div className="actions">
          <button
            type="button"
            className="button"
            disabled={busy}
            onClick={() => run(() => onChangeServer(isRemote ? { mode: 'remote', url } : { mode: 'local' }))}
          >
            Use this server
          </button>
        </div>
      </div>
    </section>
  )
}
