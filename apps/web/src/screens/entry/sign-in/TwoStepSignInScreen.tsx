/*
 * Takes the second proof of a sign-in in a single field and passes it to the caller as typed. The
 * caller checks it and sends a failure back as `error`, while the typed code stays in this
 * screen's state.
 */
import { useState } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Field } from '../../../ui/Field.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { BrandLockup } from '../pieces/BrandLockup.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { ScreenLink } from '../pieces/ScreenLink.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'

interface TwoStepSignInScreenProps {
  /**
   * Receives an authenticator code or a recovery code with nothing to say which, so the caller has
   * to accept both.
   */
  onSubmit: (code: string) => Promise<unknown>
  onCancel: () => void
  error?: string
}

export function TwoStepSignInScreen({ onSubmit, onCancel, error }: TwoStepSignInScreenProps) {
  // Not cut to digits or to a length, because recovery codes share this field. Any text that isn't
  // empty enables the button.
  const [code, setCode] = useState('')
  const { busy, run } = useAction(() => onSubmit(code))

  return (
    <AuthCard narrow>
      <BrandLockup />
      <header className="centred">
        <h1>Two-step sign-in</h1>
        <p className="quiet">Enter a current authenticator code or one of your recovery codes.</p>
      </header>
      <form className="form" onSubmit={run}>
        <Field
          label="Authenticator or recovery code"
          name="code"
          autoComplete="one-time-code"
          isMono
          ref={focusOnArrival}
          value={code}
          onType={setCode}
        />
        <FormMessages texts={[error]} />
        <SubmitButton label="Verify and sign in" busyLabel="Verifying…" busy={busy} disabled={!code} />
      </form>
      <footer className="centred">
        <ScreenLink onOpen={onCancel}>Cancel sign-in</ScreenLink>
      </footer>
    </AuthCard>
  )
}
