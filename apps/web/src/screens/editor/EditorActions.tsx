import { useState } from 'react'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { DeleteItemDialog } from './DeleteItemDialog.tsx'

interface EditorActionsProps {
  /** The item's saved title, whatever was typed since. */
  itemTitle: string
  canSave: boolean
  /** Saving or deleting is under way. */
  busy: boolean
  onCancel: () => void
  onShare?: () => void
  onDelete?: () => void
}

/** The buttons at the end of the form. They stay in sight while the form scrolls. */
export function EditorActions({ itemTitle, canSave, busy, onCancel, onShare, onDelete }: EditorActionsProps) {
  const [asksToDelete, setAsksToDelete] = useState(false)
  const keptFocus = useKeptFocus<HTMLDivElement>()
  return (
    <>
      <div className="actions form-end editor-end" {...keptFocus}>
        <button type="submit" className="button button-main" disabled={!canSave || busy} aria-busy={busy}>
          Save encrypted
        </button>
        <button type="button" className="button" aria-label="Cancel editing" onClick={onCancel}>
          Cancel
        </button>
        {busy && <i className="spinner" />}
        <div className="actions">
          {onShare && (
            <button type="button" className="button" aria-label="Share this item" onClick={onShare}>
              Share
            </button>
          )}
          {onDelete && (
            <button
              type="button"
              className="button button-danger"
              aria-label="Delete this item"
              disabled={busy}
              onClick={() => setAsksToDelete(true)}
            >
              Delete
            </button>
          )}
        </div>
      </div>
      {asksToDelete && onDelete && (
        <DeleteItemDialog title={itemTitle} onDelete={onDelete} onClose={() => setAsksToDelete(false)} />
      )}
    </>
  )
}
