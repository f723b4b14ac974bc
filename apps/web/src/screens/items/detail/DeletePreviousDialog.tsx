import { ModalDialog } from '../../../ui/ModalDialog.tsx'

interface DeletePreviousDialogProps {
  what: 'password' | 'secret'
  onDelete: () => void
  onClose: () => void
}

/** The question stands beside the previous secret, so it says which of the two goes. */
export function DeletePreviousDialog({ what, onDelete, onClose }: DeletePreviousDialogProps) {
  return (
    <ModalDialog
      role="alertdialog"
      title={`Delete the previous ${what}?`}
      description={`Only do this once you have used the new ${what} and it works. The previous one can't be brought back.`}
      onClose={onClose}
    >
      <div className="actions">
        <button type="button" className="button" onClick={onClose}>
          Keep it
        </button>
        <button
          type="button"
          className="button button-danger"
          onClick={() => {
            onClose()
            onDelete()
          }}
        >
          Delete previous {what}
        </button>
      </div>
    </ModalDialog>
  )
}
