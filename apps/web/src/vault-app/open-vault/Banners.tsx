import { itemCount } from '@orvane-tavra/tavra-ui'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { useState } from 'react'
import { PANELS } from '../../lib/places.ts'
import { ReenterPasswordDialog } from '../../ui/ReenterPasswordDialog.tsx'
import { useFeedback } from '../../ui/use-feedback.ts'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { currentKeyBundle } from '../account/new-secrets.ts'
import { replaceRecoveryKey } from '../account/replace-recovery-key.ts'
import { opensKeyBundle } from '../account/reunlock.ts'
import { recoveryKeyState } from '../account/unconfirmed-recovery-key.ts'
import { type App, updateOpen } from '../app.ts'
import type { AppState } from '../state.ts'
import { runFlow } from '../steps.ts'
import { acceptServerData } from '../sync/accept-server-data.ts'
import { unreadableVaults } from '../vaults/renew-vault-keys.ts'
import { KeptTexts } from './KeptTexts.tsx'

const ONLY_AFTER_RESTORE =
  'Do this only right after a backup of the server was restored or your vault was set up again; otherwise somebody may be showing you old data.'
const GETS_NEW_KEY =
  "A vault whose newest key can't be opened gets a new one. People you share it with can't open it until you share it with them again."

/** What the person has to know whatever they are looking at. */
export function Banners({ app, state }: { app: App; state: AppState }) {
  const { staleWarning, unreadableCount, notice, isUnsaved, isAddingItems, panel } = state.open
  const { keyBundle } = state.remote
  // The import screen that has started an import shows how far it is. One that is opened later doesn't know.
  const isShownByImport = panel === PANELS.import && isUnsaved
  return (
    <>
      {staleWarning && <StaleData app={app} warning={staleWarning} isAddingItems={isAddingItems} />}
      {unreadableCount > 0 && <Alert text={unreadableWarning(unreadableCount)} />}
      {keyBundle && recoveryKeyState(keyBundle) === 'unconfirmed' && (
        <RecoveryKeyMissing app={app} isUnsaved={isUnsaved} />
      )}
      {state.error && <Alert text={state.error} />}
      {isAddingItems && !isShownByImport && (
        <p className="banner" role="status">
          <span>Your items are still being added. Keep this page open until they're saved.</span>
        </p>
      )}
      <KeptTexts app={app} open={state.open} />
      {notice && (
        <div className="banner" role="status">
          <p>{notice}</p>
          <button type="button" className="button button-quiet" onClick={() => updateOpen(app, { notice: '' })}>
            Dismiss
          </button>
        </div>
      )}
    </>
  )
}

function Alert({ text }: { text: string }) {
  return (
    <p className="banner banner-danger" role="alert">
      <span>{text}</span>
    </p>
  )
}

/** Leads out of a warning that would otherwise never end: what the server has lost for good doesn't come back. */
function StaleData({ app, warning, isAddingItems }: { app: App; warning: string; isAddingItems: boolean }) {
  const { busy, run } = useFeedback()
  /** The vaults whose key doesn't open, as they were when the person was asked. */
  const [unreadable, setUnreadable] = useState<VaultRecord[] | null>(null)
  const keptFocus = useKeptFocus<HTMLDivElement>()

  function accept(password: string) {
    setUnreadable(null)
    void run(() => runFlow(app, () => acceptServerData(app, password, unreadable ?? [])))
  }
  return (
    <div className="banner banner-danger" role="alert" {...keptFocus}>
      <p>{warning}</p>
      <button
        type="button"
        className="button"
        // To accept unlocks the vault anew, which would end an import.
        disabled={busy || isAddingItems}
        onClick={() => setUnreadable(unreadableVaults(app))}
      >
        Accept this server's data
      </button>
      {unreadable && (
        <ReenterPasswordDialog
          title="Accept this server's data?"
          description={unreadable.length > 0 ? GETS_NEW_KEY : ONLY_AFTER_RESTORE}
          onCheck={(password) => opensKeyBundle(password, currentKeyBundle(app))}
          onDone={accept}
          onCancel={() => setUnreadable(null)}
        />
      )}
    </div>
  )
}

/** For somebody whose vault was locked before they had confirmed a new Recovery Key. */
function RecoveryKeyMissing({ app, isUnsaved }: { app: App; isUnsaved: boolean }) {
  const { busy, run } = useFeedback()
  const keptFocus = useKeptFocus<HTMLDivElement>()
  return (
    <div className="banner banner-danger" role="alert" {...keptFocus}>
      <p>
        You may have no working recovery key: the newest was never confirmed, and older ones no longer work. Create
        another one and save it.
      </p>
      <button
        type="button"
        className="button"
        // The new key takes the whole page: what was typed into an open editor would be lost.
        disabled={busy || isUnsaved}
        onClick={() => run(() => runFlow(app, () => replaceRecoveryKey(app)))}
      >
        Create new recovery key
      </button>
    </div>
  )
}

function unreadableWarning(count: number): string {
  return `${itemCount(count)} can't be opened on this device. Nothing was deleted: try another device, or a backup.`
}
