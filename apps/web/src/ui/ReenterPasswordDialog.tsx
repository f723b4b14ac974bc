/*
 * Asks for the vault password, has the caller check it and hands it on once it is right. The typed
 * text, the running check and the problem are kept as state here. `submit` turns each outcome of
 * `onCheck` into one string, where the empty string means success. Typing clears the problem, so
 * an old error doesn't stand beside a new attempt.
 */
import { type FormEvent, useId, useRef, useState } from 'react'
import { sentenceOf } from '../lib/sentence-of.ts'
import { Field } from './Field.tsx'
import { ModalDialog } from './ModalDialog.tsx'

const WRONG = "That password doesn't match this vault. Check it and try again."

interface ReenterPasswordDialogProps {
  title?: string
  /** What the password is needed for. */
  description?: string
  onCheck: (password: string) => Promise<boolean>
  onDone: (password: string) => void
  onCancel: () => void
}

export function ReenterPasswordDialog({
  title = 'Re-enter your vault password',
  description = 'This security change needs your vault password once more. It stays on this device.',
  onCheck,
  onDone,
  onCancel,
}: ReenterPasswordDialogProps) {
  const [password, setPassword] = useState('')
  const [isChecking, setChecking] = useState(false)
  const [problem, setProblem] = useState('')
  const errorId = useId()
  const field = useRef<HTMLInputElement>(null)

  async function submit(event: FormEvent) {
    event.preventDefault()
    // The form can be submitted without the button, so the conditions that disable it are checked
    // here as well.
    if (!password || isChecking) return
    setProblem('')
    setChecking(true)
    // A rejected check becomes a text too. So the steps below still run, and Continue can be
    // pressed again.
    const found = await onCheck(password).then(
      (isRight) => (isRight ? '' : WRONG),
      (error) => `Your password could not be checked. ${sentenceOf(error)}`,
    )
    setChecking(false)
    // This is the password from the render that was submitted, and so the one that was checked,
    // even if the field has changed meanwhile.
    if (!found) return onDone(password)
    setProblem(found)
    field.current?.focus()
  }

  return (
    <ModalDialog title={title} description={description} onClose={onCancel}>
      <form className="form" onSubmit={submit}>
        <Field
          label="Vault password"
          type="password"
          name="password"
          autoComplete="current-password"
          aria-invalid={problem === WRONG}
          aria-describedby={errorId}
          ref={field}
          value={password}
          onType={(text) => {
            setPassword(text)
            setProblem('')
          }}
        />
        <div id={errorId}>
          {problem && (
            <p className="error" role="alert">
              {problem}
            </p>
          )}
        </div>
        <footer className="actions">
          <button type="button" className="button" onClick={onCancel}>
            Cancel
          </button>
          <button type="submit" className="button button-main" disabled={!password || isChecking}>
            {isChecking ? 'Checking…' : 'Continue'}
          </button>
        </footer>
      </form>
    </ModalDialog>
  )
}
