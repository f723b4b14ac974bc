/*
 * Changes the master password from a row that unfolds into a form. A submit passes two gates: the
 * checks made here, whose message stands in the form, and then `onChangePassword`, which goes
 * through the parent's `run`. On success the form closes before `run` gives its message, so that
 * message has to be shown outside the form, as AccountSection does.
 */
import { type FormEvent, useState } from 'react'
import { Field } from '../../../ui/Field.tsx'
import { Icon } from '../../../ui/Icon.tsx'
import type { useFeedback } from '../../../ui/use-feedback.ts'
import { NewPasswordFields } from '../NewPasswordFields.tsx'
import { newPasswordProblem } from '../new-password-problem.ts'

export interface PasswordChange {
  /** Returns whether the person is known to have saved their Recovery Key. */
  onChangePassword: (current: string, next: string) => Promise<boolean>
}

type ChangePasswordProps = Pick<ReturnType<typeof useFeedback>, 'busy' | 'run'> & PasswordChange

const KEY_WORKS = 'Your recovery key still works.'
const KEY_MAY_BE_LOST = "If you aren't sure that you saved your recovery key, create a new one."

/** A row that opens the form. What was typed is forgotten when the form closes. */
export function ChangePassword(props: ChangePasswordProps) {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <button
        type="button"
        className="line"
        aria-label="Change master password ›"
        aria-expanded={isOpen}
        // `run` also clears the last error message.
        onClick={() => props.run(() => setOpen(!isOpen))}
      >
        <span>Change master password</span>
        <Icon name={isOpen ? 'down' : 'more'} />
      </button>
      {isOpen && <ChangePasswordForm {...props} onChanged={() => setOpen(false)} />}
    </>
  )
}

interface ChangePasswordFormProps extends ChangePasswordProps {
  onChanged: () => void
}

function ChangePasswordForm({ busy, run, onChangePassword, onChanged }: ChangePasswordFormProps) {
  // Kept in the form and not in the row: closing unmounts the form, and the three passwords go
  // with it.
  const [typed, setTyped] = useState({ current: '', next: '', confirmation: '' })
  const [problem, setProblem] = useState('')

  // Lays one field over the others, so `type({ next })` keeps `current` and `confirmation`. An
  // earlier problem was about the old text, so any typing clears it.
  function type(change: Partial<typeof typed>) {
    setTyped({ ...typed, ...change })
    setProblem('')
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    if (busy) return
    const { current, next, confirmation } = typed
    // An empty string means that nothing is wrong. The current password is asked for first: with
    // all three fields empty, the message is "Enter your current password." and the new one isn't
    // looked at yet.
    const found = current ? newPasswordProblem('new', next, confirmation) : 'Enter your current password.'
    setProblem(found)
    if (found) return
    // `onChanged` is reached only when the change went through. If `onChangePassword` rejects, the
    // form stays open with what was typed.
    async function change() {
      const isKeySaved = await onChangePassword(current, next)
      onChanged()
      return isKeySaved
    }
    void run(change, (isKeySaved) => `Password changed. ${isKeySaved ? KEY_WORKS : KEY_MAY_BE_LOST}`)
  }

  return (
    <form className="form settings-form" noValidate onSubmit={submit}>
      <p className="note">Your master password is the vault password that opens this vault.</p>
      <Field
        label="Current password"
        type="password"
        autoComplete="current-password"
        value={typed.current}
        onType={(current) => type({ current })}
      />
      <NewPasswordFields
        placeholder="New password (12+ characters)"
        value={typed.next}
        onChange={(next) => type({ next })}
        confirmation={typed.confirmation}
        onConfirmationChange={(confirmation) => type({ confirmation })}
      />
      <p className="error" role="alert">
        {problem}
      </p>
      <div className="actions">
        <button type="submit" className="button" disabled={busy}>
          Change password
        </button>
      </div>
    </form>
  )
}
