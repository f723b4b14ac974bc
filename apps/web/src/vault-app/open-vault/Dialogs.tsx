import { CompareVersionsDialog } from '../../screens/compare/CompareVersionsDialog.tsx'
import { ShareDialog } from '../../screens/sharing/share/ShareDialog.tsx'
import { keepBothVersions } from '../actions/keep-both-versions.ts'
import { mergeConflictCopies } from '../actions/merge-conflict-copies.ts'
import { type App, update, updateOpen } from '../app.ts'
import { recipientPinsIn } from '../refresh/recipient-pins.ts'
import { refreshVault } from '../refresh/refresh-vault.ts'
import type { AppState } from '../state.ts'
import { showToast } from '../toast.ts'
import { UnsavedChanges } from './UnsavedChanges.tsx'

/** What lies over the open vault until it is answered. */
export function Dialogs({ app, state }: { app: App; state: AppState }) {
  const { comparing, shareTarget, sharingIdentity, items } = state.open

  async function refresh() {
    const { nextRemote, decrypted } = await refreshVault(app)
    return { vaultState: nextRemote, recipientPins: recipientPinsIn(decrypted) }
  }

  return (
    <>
      {shareTarget && sharingIdentity && app.unlocked && (
        <ShareDialog
          target={shareTarget}
          api={app.api}
          session={app.unlocked.session}
          ownerIdentity={sharingIdentity}
          recipientPins={recipientPinsIn(items)}
          onClose={() => updateOpen(app, { shareTarget: null })}
          onChanged={refresh}
          onShared={(text) => showToast(app, text)}
          onFailed={(error) => update(app, { error })}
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
