/*
 * Deletes the account's vault once the word DELETE and a password have been typed. Both texts are
 * local state, and submit passes the password alone to onDeleteAccount, inside run from
 * useFeedback. While busy is set, the buttons are disabled and close does nothing. The dialog
 * closes itself after the deletion resolves.
 */
import { DELETE_VAULT } from '@orvane-tavra/tavra-ui'
import { type FormEvent, useState } from 'react'
import { Feedback } from '../../../ui/Feedback.tsx'
import { Field } from '../../../ui/Field.tsx'
import { ModalDialog } from '../../../ui/ModalDialog.tsx'
import { useFeedback } from '../../../ui/use-feedback.ts'

interface DeleteVaultDialogProps {
  onDeleteAccount: (password: string) => Promise<unknown>
  onClose: () => void
}

/** What was typed is forgotten when the dialog closes. */
export function DeleteVaultDialog({ onDeleteAccount, onClose }: DeleteVaultDialogProps) {
  const { feedback, busy, run } = useFeedback()
  const [confirmation, setConfirmation] = useState('')
  const [password, setPassword] = useState('')
  // The match is exact, so "delete" or "DELETE " keeps the button disabled. The password only has
  // to be non-empty here.
  const isConfirmed = confirmation === 'DELETE' && password !== ''

  // Once the server has been asked to delete the vault, closing the dialog couldn't stop that.
  function close() {
    if (!busy) onClose()
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    // The disabled submit button covers the same cases; this check keeps the rule beside the call
    // itself.
    if (!isConfirmed || busy) return
    void run(async () => {
      await onDeleteAccount(password)
      // Reached only when the deletion resolved. A rejection skips it, so the dialog stays open
      // with both texts for another attempt.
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
        <Field label={DELETE_VAULT.field} isMono value={confirmation} onType={setConfirmation} />
        <Field
          label={DELETE_VAULT.passwordField}
          type="password"
          autoComplete="current-password"
          value={password}
          onType={setPassword}
        />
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
