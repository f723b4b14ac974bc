import { useEffect } from 'react'
import { ModalDialog } from '../../ui/ModalDialog.tsx'
import { type App, updateOpen } from '../app.ts'
import { leaveUnsaved } from '../selection.ts'
import type { OpenVault } from '../state.ts'

/** Asks before somebody leaves a half-written item, for another place in the vault or for another page. */
export function UnsavedChanges({ app, open }: { app: App; open: OpenVault }) {
  const { isUnsaved, leavingFor } = open

  // The desktop window would ask nothing and simply refuse to close.
  const asksBeforeUnload = isUnsaved && !app.desktop
  useEffect(() => {
    if (!asksBeforeUnload) return
    const ask = (event: Event) => event.preventDefault()
    window.addEventListener('beforeunload', ask)
    return () => window.removeEventListener('beforeunload', ask)
  }, [asksBeforeUnload])

  if (!leavingFor) return null
  const stay = () => updateOpen(app, { leavingFor: null })
  return (
    <ModalDialog
      role="alertdialog"
      title="Leave without saving?"
      description="What you changed in this item will be lost."
      onClose={stay}
    >
      <div className="actions">
        <button type="button" className="button" onClick={stay}>
          Keep editing
        </button>
        <button type="button" className="button button-danger" onClick={() => leaveUnsaved(app)}>
          Discard changes
        </button>
      </div>
    </ModalDialog>
  )
}
