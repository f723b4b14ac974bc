/*
 * Takes a new backup password, typed twice, and starts the export under it. submit asks
 * newPasswordProblem first, and calls onExport through run only when no problem comes back.
 * Problems with the typed text are shown here, while the outcome of the export goes to the
 * parent's feedback.
 */
import { type FormEvent, type ReactNode, useState } from 'react'
import type { useFeedback } from '../../../ui/use-feedback.ts'
import { NewPasswordFields } from '../NewPasswordFields.tsx'
import { newPasswordProblem } from '../new-password-problem.ts'

/**
 * Comes from the parent, so that a download and a restore exclude each other.
 */
type DownloadBackupProps = Pick<ReturnType<typeof useFeedback>, 'busy' | 'run'> & {
  onExport: (password: string) => Promise<unknown>
  /** Stands beside the button. */
  children: ReactNode
}

export function DownloadBackup({ busy, run, onExport, children }: DownloadBackupProps) {
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const [problem, setProblem] = useState('')

  function submit(event: FormEvent) {
    event.preventDefault()
    if (busy) return
    const found = newPasswordProblem('backup', password, confirmation)
    // Set before the return, so an empty result also removes an older message.
    setProblem(found)
    if (found) return
    void run(async () => {
      await onExport(password)
      // Both fields are emptied only after the export resolves; a failed one leaves them for
      // another attempt.
      setPassword('')
      setConfirmation('')
    }, 'Encrypted backup downloaded.')
  }

  return (
    <form className="form" noValidate onSubmit={submit}>
      <NewPasswordFields
        label="Backup password"
        placeholder="Backup password"
        value={password}
        onChange={(value) => {
          setPassword(value)
          // The confirmation field disappears with an empty password. Its old text would otherwise
          // come back with the next character typed.
          if (!value) setConfirmation('')
          setProblem('')
        }}
        confirmation={password ? confirmation : undefined}
        confirmationLabel="Confirm backup password"
        onConfirmationChange={(value) => {
          setConfirmation(value)
          setProblem('')
        }}
      />
      <p className="error" role="alert">
        {problem}
      </p>
      <div className="actions">
        <button type="submit" className="button" disabled={busy}>
          Download encrypted backup
        </button>
        {children}
      </div>
    </form>
  )
}
