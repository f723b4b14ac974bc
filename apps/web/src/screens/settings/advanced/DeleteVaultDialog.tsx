import { DELETE_VAULT } from '@orvane-tavra/tavra-ui'
import { type FormEvent, useState } from 'react'
import { Feedback } from '../../../ui/Feedback.tsx'
import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import { useFeedback } from '../../../ui/use-feedback.ts'

interface DeleteVaultDialogProps {
  onDeleteAccount: (password: string) => Promise<unknown>
  onClose: () => void
}

/** What was typed goes with the dialog. */
export function DeleteVaultDialog({ onDeleteAccount, onClose }: DeleteVaultDialogProps) {
  const { feedback, busy, run } = useFeedback()
  const [confirmation, setConfirmation] = useState('')
  const [password, setPassword] = useState('')
  const isConfirmed = confirmation === 'DELETE' && password !== ''

  // Once the server has been asked, closing could no longer keep the vault.
  function close() {
    if (!busy) onClose()
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!isConfirmed || busy) return
    void run(async () => {
      await onDeleteAccount(password)
      onClose()
    })
  }

  return (
    <ModalDialog
      role="alertdialog"
      title={DELETE_VAULT.title}
      description={DELETE_VAULT.body}
      closeOnBackdrop
      onClose={close}
    >
      <form className="form" noValidate onSubmit={submit}>
        <div className="field">
          <label className="label" htmlFor="delete-confirmation">
            {DELETE_VAULT.field}
          </label>
          <input
            className="input input-mono"
            id="delete-confirmation"
            autoComplete="off"
            value={confirmation}
            onChange={(event) => setConfirmation(event.target.value)}
          />
        </div>
        <div className="field">
          <label className="label" htmlFor="delete-password">
            {DELETE_VAULT.passwordField}
          </label>
          <input
            className="input"
            id="delete-password"
            type="password"
            autoComplete="current-password"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        </div>
        <Feedback feedback={feedback} />
        <div className="actions">
          <button type="button" className="button" aria-label="Keep my vault" disabled={busy} onClick={close}>
            {DELETE_VAULT.cancel}
          </button>
          <button type="submit" className="button button-danger" disabled={busy || !isConfirmed}>
            {DELETE_VAULT.confirm}
          </button>
        </div>
      </form>
    </ModalDialog>
  )
}
