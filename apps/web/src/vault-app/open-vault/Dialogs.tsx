/*
 * Lays the share dialog, the comparison of two versions and the question about unsaved changes
 * over the open vault. What is shown follows from the open part of the state alone: closing a
 * dialog sets its field to null, and the next render leaves it out. The dialogs know nothing of
 * the app; their handlers bind it, together with the target or the versions in question, to the
 * flows.
 */
import { CompareVersionsDialog } from '../../screens/compare/CompareVersionsDialog.tsx'
import { ShareDialog } from '../../screens/sharing/share/ShareDialog.tsx'
import { type App, updateOpen } from '../app.ts'
import { keepBothVersions } from '../items/keep-both-versions.ts'
import { mergeConflictCopies } from '../items/merge-conflict-copies.ts'
import { giveAccess, takeAccess } from '../sharing/change-access.ts'
import { recipientPinsIn } from '../sharing/find-recipient-pins.ts'
import { listAccess } from '../sharing/list-access.ts'
import { lookUpRecipient } from '../sharing/look-up-recipient.ts'
import { type AppState, isLocalVault } from '../state.ts'
import { UnsavedChanges } from './UnsavedChanges.tsx'

/** What lies over the open vault until it is answered. */
export function Dialogs({ app, state }: { app: App; state: AppState }) {
  // Sharing needs both a target and the person's own sharing identity. A target that is set while
  // the identity is missing shows no dialog yet.
  const { comparing, shareTarget, sharingIdentity, items, arePinsStale } = state.open

  return (
    <>
      {shareTarget && sharingIdentity && (
        <ShareDialog
          target={shareTarget}
          isLocal={isLocalVault(state)}
          recipientPins={recipientPinsIn(items, arePinsStale).payload}
          onLookUp={(text) => lookUpRecipient(app, text)}
          onListAccess={(target) => listAccess(app, target)}
          onShare={(recipient) => giveAccess(app, shareTarget, recipient)}
          onRevoke={(leaving, seen, onProgress) => takeAccess(app, shareTarget, leaving, seen, onProgress)}
          onClose={() => updateOpen(app, { shareTarget: null })}
        />
      )}
      {comparing && (
        <CompareVersionsDialog
          {...comparing}
          onMerge={(picks) => mergeConflictCopies(app, comparing, picks)}
          onKeepBoth={() => keepBothVersions(app, comparing)}
          onClose={() => updateOpen(app, { comparing: null })}
        />
      )}
      <UnsavedChanges app={app} open={state.open} />
    </>
  )
}
