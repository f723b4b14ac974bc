/*
 * Takes the sign-up code and the new vault password, and submits them with the address from the
 * step before. The typed values live in the caller and each field reports only its own change, so
 * this step can be taken off the page without losing them. The submit button opens only when the
 * code is complete, the password is long enough and both passwords match.
 */
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Field } from '../../../ui/Field.tsx'
import { AccountName } from '../pieces/AccountName.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { PasswordRuleMeter } from '../pieces/PasswordRuleMeter.tsx'
import { isLongEnough } from '../pieces/password-rules.ts'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'
import { DevCodeButton } from './DevCodeButton.tsx'

/**
 * Used twice: to cut what is typed and to decide whether the code is complete. A pasted " 123
 * 4567" loses its spaces, becomes "1234567" and is cut to "123456".
 */
const CODE_LENGTH = 6

export interface NewAccount {
  email: string
  code: string
  password: string
}

/**
 * What the fields hold, which is more than what is submitted: the confirmation has no place in
 * `NewAccount`.
 */
export interface TypedDetails {
  code: string
  password: string
  confirmation: string
}

interface SignUpDetailsStepProps {
  email: string
  typed: TypedDetails
  /**
   * Gets only the field that changed. The caller must lay it over the other values, or they would
   * be lost.
   */
  onType: (change: Partial<TypedDetails>) => void
  onSubmit: (account: NewAccount) => Promise<unknown>
  onBack: () => void
  /**
   * Its presence also changes the text and the code's label, because no mail is sent in that case.
   * Leave it out where the code goes by mail.
   */
  onShowDevCode?: (email: string) => Promise<string | null | undefined>
  isOwnMachine?: boolean
  error?: string
}

export function SignUpDetailsStep(props: SignUpDetailsStepProps) {
  const { email, typed, onType, onSubmit, onBack, onShowDevCode, isOwnMachine, error } = props
  const { code, password, confirmation } = typed
  // The confirmation is left out, as it serves only the comparison below.
  const { busy, run } = useAction(() => onSubmit({ email, code, password }))
  // Also true while just one of the two is filled in, so the message waits until both hold some
  // text. Two empty fields count as equal, and there the length check keeps the button closed.
  const differ = password !== confirmation
  // With "abcdefghijkl" and "abcdefghijk" the passwords differ by one letter, so the button stays
  // disabled even with six digits typed.
  const isComplete = code.length === CODE_LENGTH && isLongEnough(password) && !differ

  return (
    <AuthCard>
      <StepHeader onBack={onBack} step={1} />
      <header>
        <h1>Set your vault password</h1>
        <p className="quiet">
          {onShowDevCode ? (
            <>
              No mail is sent: the button below shows the code for <b>{email}</b>. Enter it, then choose
            </>
          ) : (
            <>
              Enter the code we sent to <b>{email}</b>. Then choose
            </>
          )}{' '}
          the password that signs you in and encrypts your vault. It never leaves this device.
        </p>
      </header>
      <form className="form" onSubmit={run}>
        <AccountName email={email} />
        <Field
          label={onShowDevCode ? 'Sign-up code' : 'Code from the email'}
          name="code"
          inputMode="numeric"
          autoComplete="one-time-code"
          isMono
          ref={focusOnArrival}
          value={code}
          // Not by `maxLength`: that would cut a pasted "123 456" before its space is gone.
          onType={(text) => onType({ code: text.replace(/\D/g, '').slice(0, CODE_LENGTH) })}
        >
          {onShowDevCode && <DevCodeButton readCode={() => onShowDevCode(email)} />}
          {isOwnMachine && <p className="note">No mail? The terminal that runs Orvane Tavra shows the code.</p>}
        </Field>
        <Field
          label="Vault password"
          type="password"
          name="password"
          autoComplete="new-password"
          placeholder="At least 12 characters"
          value={password}
          onType={(text) => onType({ password: text })}
        >
          <PasswordRuleMeter password={password} />
        </Field>
        <Field
          label="Confirm password"
          type="password"
          name="confirm-password"
          autoComplete="new-password"
          value={confirmation}
          onType={(text) => onType({ confirmation: text })}
        />
        <FormMessages texts={[password && confirmation && differ && "Passwords don't match.", error]} />
        <SubmitButton label="Create account" busyLabel="Creating account…" busy={busy} disabled={!isComplete} arrow />
      </form>
    </AuthCard>
  )
}
