/*
 * Collects a Recovery Key and a new password, plus an e-mail for a vault with an account, and
 * hands them to `onSubmit`. The fields live in local state, and on each render `recoveryGuidance`
 * finds the first gap in them. A press goes through `useAction`, which sends only a complete form
 * with matching passwords. The caller owns `error` and hears of each edit, so that it can clear
 * it.
 */
import { useState } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Field } from '../../../ui/Field.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import { AccountName } from '../pieces/AccountName.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'
import { recoveryGuidance } from './recovery-guidance.ts'

interface RecoverScreenProps {
  /**
   * Gets the key as typed, with its spaces, hyphens and case. `email` is an empty string when
   * `withEmail` is false.
   */
  onSubmit: (recoveryKey: string, newPassword: string, email: string) => Promise<unknown>
  onCancel: () => void
  /** Something was typed, so the last error no longer holds. */
  onEdit?: () => void
  error?: string
  /** The vault belongs to an account, which the Recovery Key signs in to. */
  withEmail?: boolean
}

export function RecoverScreen({ onSubmit, onCancel, onEdit, error, withEmail = false }: RecoverScreenProps) {
  const [email, setEmail] = useState('')
  const [recoveryKey, setRecoveryKey] = useState('')
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  // Set by the first press and never reset, so guidance stays quiet while the form is first filled
  // in. The mismatch message doesn't wait for it.
  const [tried, setTried] = useState(false)

  // Null skips the e-mail check. An empty string would ask for a field that isn't drawn, and the
  // form could never be sent.
  const guidance = recoveryGuidance({ email: withEmail ? email : null, recoveryKey, password, confirmation })
  // Kept apart from the guidance, which asks only that the confirmation isn't empty: "Abcdefghi12"
  // against "Abcdefghi12!" gives no guidance but differs.
  const differ = password !== confirmation
  const { busy, run } = useAction(() => {
    setTried(true)
    // Undefined tells `useAction` that nothing was started, so the button stays enabled for the
    // next try.
    return guidance || differ ? undefined : onSubmit(recoveryKey, password, email)
  })

  // Wraps a field's setter so that typing in it also reports the edit to the parent.
  const typeInto = (set: (text: string) => void) => (text: string) => {
    set(text)
    onEdit?.()
  }

  return (
    <AuthCard narrow>
      <header className="door-head">
        <button
          type="button"
          className="button button-quiet button-icon"
          aria-label="Back to unlock"
          onClick={onCancel}
        >
          <Icon name="back" />
        </button>
        <p className="note">Recover vault</p>
      </header>
      <header>
        <h1>Use your recovery key</h1>
        <p className="quiet">
          Enter the key you saved, then choose a new password. You'll get a new recovery key and the old one stops
          working.
        </p>
      </header>
      <form className="form" onSubmit={run} noValidate>
        {withEmail ? (
          <Field
            label="Email"
            type="email"
            name="email"
            autoComplete="username"
            ref={focusOnArrival}
            value={email}
            onType={typeInto(setEmail)}
          />
        ) : (
          <AccountName />
        )}
        <Field
          label="Recovery key"
          name="recovery-key"
          autoCapitalize="characters"
          placeholder="XXXX-XXXX-XXXX-XXXX"
          isMono
          ref={withEmail ? undefined : focusOnArrival}
          value={recoveryKey}
          onType={typeInto(setRecoveryKey)}
        />
        <Field
          label="New password"
          type="password"
          name="password"
          autoComplete="new-password"
          value={password}
          onType={typeInto(setPassword)}
        />
        <Field
          label="Confirm password"
          type="password"
          name="confirm-password"
          autoComplete="new-password"
          value={confirmation}
          onType={typeInto(setConfirmation)}
        />
        <FormMessages
          texts={[password && confirmation && differ && "Passwords don't match.", tried && (guidance ?? ''), error]}
        />
        <SubmitButton label="Reset password" busyLabel="Resetting password…" busy={busy} arrow />
      </form>
    </AuthCard>
  )
}
