/*
 * Holds the chosen mode and the typed address as two separate states and joins them into one
 * choice only when the form is submitted. Typing an address also selects the remote server, while
 * picking a radio leaves the address as it is. Whether the hosted server is offered depends on the
 * choice the screen was opened with.
 */
import type { ServerChoice } from '@orvane-tavra/desktop-bridge'
import { Orb } from '@orvane-tavra/tavra-ui'
import { useState } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'
import { HOSTED_SERVER_HOST, isHostedServer } from './hosted-server.ts'

/**
 * Shared by the radio's label and the banner, so that the banner names the option exactly as it is
 * shown.
 */
const THIS_COMPUTER = 'This computer only'

interface ServerChoiceScreenProps {
  initialChoice: ServerChoice | null
  onSubmit: (choice: ServerChoice) => Promise<unknown>
  error?: string
}

/** Asks where the desktop app should keep the encrypted records. The desktop app checks the address. */
export function ServerChoiceScreen({ initialChoice, onSubmit, error }: ServerChoiceScreenProps) {
  const [mode, setMode] = useState(initialChoice?.mode ?? 'local')
  // Kept even while this computer is chosen, so a person who switches back to the remote option
  // finds the address again.
  const [url, setUrl] = useState(initialChoice?.url ?? '')
  // The address goes along only with the remote mode. After "not an address" is typed and this
  // computer picked, the result is just `{ mode: 'local' }`.
  const { busy, run } = useAction(() => onSubmit(mode === 'remote' ? { mode, url } : { mode }))
  // Read from the first choice and not from the state, so the banner and the radio's label don't
  // change under the person's hands while they type another address.
  const offersHosted = initialChoice?.mode === 'remote' && isHostedServer(initialChoice.url)

  /** Whoever types an address wants that server. With this computer still chosen, it would be ignored without a word. */
  function typeUrl(text: string) {
    setUrl(text)
    setMode('remote')
  }

  const option = (value: ServerChoice['mode'], label: string) => (
    <label className="option">
      <input type="radio" name="server" value={value} checked={mode === value} onChange={() => setMode(value)} />
      {label}
    </label>
  )

  return (
    <AuthCard>
      <Orb size={44} label="" />
      <header>
        <h1>Choose your server</h1>
        <p className="quiet">
          Your encrypted vault stays on this device before sync. Choose where encrypted records are stored.
        </p>
      </header>
      {/* With the browser's own checks, a wrong address would keep the person from choosing this computer. */}
      <form className="form" onSubmit={run} noValidate>
        {offersHosted && (
          <div className="banner">
            <p role="status">{`Tavra will use the Orvane server (${HOSTED_SERVER_HOST}) unless you choose "${THIS_COMPUTER}". Press Continue to keep it.`}</p>
          </div>
        )}
        <fieldset aria-label="Server">
          {option('local', THIS_COMPUTER)}
          {option('remote', offersHosted ? "Orvane's server" : 'My Orvane Tavra server')}
        </fieldset>
        <Field
          label="Server HTTPS URL"
          type="url"
          name="url"
          placeholder="https://vault.example.org"
          value={url}
          onType={typeUrl}
        />
        <FormMessages texts={[error]} />
        <SubmitButton label="Continue" busy={busy} />
      </form>
    </AuthCard>
  )
}
