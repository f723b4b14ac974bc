/*
 * Asks for a new password twice and hands it to `onSubmit` once it meets the rules and both
 * entries agree. The two texts live here, while the error of a failed submission belongs to the
 * parent. Every keystroke in either field also calls `onEdit`, which lets the parent drop that
 * error. `useAction` runs the submission and supplies the `busy` that the button shows.
 */
import { useState } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Field } from '../../../ui/Field.tsx'
import { AccountName } from '../pieces/AccountName.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { PasswordRuleMeter } from '../pieces/PasswordRuleMeter.tsx'
import { meetsAllRules } from '../pieces/password-rules.ts'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'

export interface NewPasswordStepProps {
  onSubmit: (password: string) => Promise<unknown>
  onBack: () => void
  /** Something was typed, so the last error no longer holds. */
  onEdit?: () => void
  /**
   * Shown as long as the parent passes it; nothing in here clears it.
   */
  error?: string
}

export function NewPasswordStep({ onSubmit, onBack, onEdit, error }: NewPasswordStepProps) {
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const { busy, run } = useAction(() => onSubmit(password))
  // Also true while the second field is still empty. That keeps the button disabled, but the
  // message waits until both fields have text: "Abcdefghi12!" against "" shows nothing, against
  // "Abcdefgh12!" it shows the mismatch.
  const differ = password !== confirmation

  // Takes a state setter and returns the handler for its field, so that neither field can change
  // without `onEdit` being told.
  const typeInto = (set: (text: string) => void) => (text: string) => {
    set(text)
    onEdit?.()
  }

  return (
    <AuthCard>
      <StepHeader onBack={onBack} step={1} />
      <header>
        <h1>Create your vault</h1>
        <p className="quiet">Set a strong password to encrypt your vault. This password never leaves your device.</p>
      </header>
      <form className="form" onSubmit={run}>
        <AccountName />
        <Field
          label="Password"
          type="password"
          name="password"
          autoComplete="new-password"
          placeholder="At least 12 characters"
          ref={focusOnArrival}
          value={password}
          onType={typeInto(setPassword)}
        >
          <PasswordRuleMeter password={password} />
        </Field>
        <Field
          label="Confirm password"
          type="password"
          name="confirm-password"
          autoComplete="new-password"
          placeholder="Type it again"
          value={confirmation}
          onType={typeInto(setConfirmation)}
        />
        <FormMessages texts={[password && confirmation && differ && "Passwords don't match.", error]} />
        <SubmitButton
          label="Continue"
          busyLabel="Creating your vault…"
          busy={busy}
          disabled={!meetsAllRules(password) || differ}
          arrow
        />
      </form>
    </AuthCard>
  )
}
