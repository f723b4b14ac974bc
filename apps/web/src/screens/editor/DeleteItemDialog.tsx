import { inQuotes } from '../../lib/plain-text.ts'
import { ModalDialog } from '../../ui/ModalDialog.tsx'

interface DeleteItemDialogProps {
  title: string
  onDelete: () => void
  onClose: () => void
}

export function DeleteItemDialog({ title, onDelete, onClose }: DeleteItemDialogProps) {
  return (
    <ModalDialog
      role="alertdialog"
      title={`Delete ${inQuotes(title)}?`}
      description="Deleted items can't be restored."
      onClose={onClose}
    >
      <div className="actions">
        <button type="button" className="button" onClick={onClose}>
          Cancel
        </button>
        <button
          type="button"
          className="button button-danger"
          onClick={() => {
            onClose()
            onDelete()
          }}
        >
          Delete
        </button>
      </div>
    </ModalDialog>
  )
}
