/*
 * Asks for the vault password in a dialog and passes it to `onDone` when `onCheck` resolves with
 * true. With false, the dialog stays open, shows the error and puts the focus back in the field.
 * The typed text, the running check and the wrong answer are separate states, and the next change
 * of the text takes the error away.
 */
import { type FormEvent, useId, useRef, useState } from 'react'
import { ModalDialog } from '../ui/ModalDialog.tsx'

interface ReenterPasswordDialogProps {
  onCheck: (password: string) => Promise<boolean>
  onDone: (password: string) => void
  onCancel: () => void
}

export function ReenterPasswordDialog({ onCheck, onDone, onCancel }: ReenterPasswordDialogProps) {
  const [password, setPassword] = useState('')
  const [isChecking, setChecking] = useState(false)
  const [isWrong, setWrong] = useState(false)
  // One id ties the label to the input. With "error" at its end, it also ties the input to its
  // message.
  const fieldId = useId()
  const field = useRef<HTMLInputElement>(null)

  async function submit(event: FormEvent) {
    event.preventDefault()
    // A form can be submitted by other ways than its button, so an empty password and a second
    // check are refused here too.
    if (!password || isChecking) return
    // The alert leaves the page before the check, so a second wrong password adds it anew.
    setWrong(false)
    setChecking(true)
    const isRight = await onCheck(password)
    setChecking(false)
    if (isRight) return onDone(password)
    setWrong(true)
    field.current?.focus()
  }

  return (
    <ModalDialog
      title="Re-enter your vault password"
      description="This security change needs your vault password once more. It stays on this device."
      onClose={onCancel}
    >
      <form className="form" onSubmit={submit}>
        <div className="field">
          <label className="label" htmlFor={fieldId}>
            Vault password
          </label>
          <input
            ref={field}
            id={fieldId}
            className="input"
            type="password"
            name="password"
            autoComplete="current-password"
            aria-invalid={isWrong}
            aria-describedby={`${fieldId}error`}
            value={password}
            onChange={(event) => {
              setPassword(event.target.value)
              setWrong(false)
            }}
          />
        </div>
        <div id={`${fieldId}error`}>
          {isWrong && (
            <p className="error" role="alert">
              That password doesn't match this vault. Check it and try again.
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
