/*
 * Collects an e-mail address and a password and hands both to the caller, which does the signing
 * in and passes any failure back as `error`. The address starts as the one remembered from last
 * time, and that same value decides which field gets the focus. The other ways out, such as
 * recovery or a new account, are plain callbacks.
 */
import { useState } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { readLastEmail } from '../../../lib/last-email.ts'
import { Field } from '../../../ui/Field.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { BrandLockup } from '../pieces/BrandLockup.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { ScreenLink } from '../pieces/ScreenLink.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'

interface SignInScreenProps {
  /** Why the person is asked to sign in, where they may not expect it. */
  reason?: string
  onSubmit: (credentials: { email: string; password: string }) => Promise<unknown>
  onCreate: () => void
  onRecover: () => void
  /** Given only inside the desktop window, where the person may have chosen the wrong server. */
  onChooseServer?: () => void
  error?: string
}

export function SignInScreen({ reason, onSubmit, onCreate, onRecover, onChooseServer, error }: SignInScreenProps) {
  // Passing the function itself makes React read the address only for the first render. The value
  // must stay fixed while the person types: if the focus depended on `email`, the first letter
  // typed would hand the focus ref to the password field.
  const [lastEmail] = useState(readLastEmail)
  // Starts as the remembered address but can be changed freely, without touching `lastEmail`.
  const [email, setEmail] = useState(lastEmail)
  const [password, setPassword] = useState('')
  // Sends both values just as typed, with no trimming, since spaces may belong to the password.
  // The browser's own checks are off in this form, so the button only asks that neither field is
  // empty.
  const { busy, run } = useAction(() => onSubmit({ email, password }))

  return (
    <AuthCard narrow>
      <BrandLockup />
      <header className="centred">
        <h1>Sign in</h1>
        {reason && <p>{reason}</p>}
        <p className="quiet">
          Your vault password signs you in and unlocks your vault on this device. It never leaves this device.
        </p>
      </header>
      <form className="form" onSubmit={run} noValidate>
        <Field
          label="Email"
          type="email"
          name="email"
          autoComplete="username"
          ref={lastEmail ? undefined : focusOnArrival}
          value={email}
          onType={setEmail}
        />
        <Field
          label="Vault password"
          type="password"
          name="password"
          autoComplete="current-password"
          ref={lastEmail ? focusOnArrival : undefined}
          value={password}
          onType={setPassword}
        />
        <FormMessages texts={[error]} />
        <SubmitButton label="Sign in" busyLabel="Signing in…" busy={busy} disabled={!email || !password} />
      </form>
      <footer className="centred">
        <ScreenLink onOpen={onRecover}>Forgot your password? Use your Recovery Key</ScreenLink>
        <ScreenLink onOpen={onCreate}>New to Orvane Tavra? Create an account</ScreenLink>
        {onChooseServer && <ScreenLink onOpen={onChooseServer}>Choose another server</ScreenLink>}
      </footer>
    </AuthCard>
  )
}
