import { itemCount } from '@orvane-tavra/tavra-ui'
import { useState } from 'react'
import { useFeedback } from '../../ui/use-feedback.ts'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { type App, updateOpen } from '../app.ts'
import { acceptServerData } from '../flows/entry/unlock-vault.ts'
import { currentKeyBundle } from '../flows/new-secrets.ts'
import { replaceRecoveryKey } from '../flows/replace-recovery-key.ts'
import { isUnconfirmed } from '../flows/unconfirmed-recovery-key.ts'
import { ReenterPasswordDialog } from '../ReenterPasswordDialog.tsx'
import { opensKeyBundle } from '../reunlock.ts'
import type { AppState } from '../state.ts'
import { runFlow } from '../steps.ts'

/** What the person has to know whatever they are looking at. */
export function Banners({ app, state }: { app: App; state: AppState }) {
  const { staleWarning, unreadableCount, notice, isUnsaved } = state.open
  const { keyBundle } = state.remote
  return (
    <>
      {staleWarning && <StaleData app={app} warning={staleWarning} />}
      {unreadableCount > 0 && <Alert text={unreadableWarning(unreadableCount)} />}
      {keyBundle && isUnconfirmed(keyBundle) && <RecoveryKeyMissing app={app} isUnsaved={isUnsaved} />}
      {state.error && <Alert text={state.error} />}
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
function StaleData({ app, warning }: { app: App; warning: string }) {
  const { busy, run } = useFeedback()
  const [isAsking, setAsking] = useState(false)
  const keptFocus = useKeptFocus<HTMLDivElement>()

  function accept(password: string) {
    setAsking(false)
    void run(() => runFlow(app, () => acceptServerData(app, password)))
  }
  return (
    <div className="banner banner-danger" role="alert" {...keptFocus}>
      <p>{warning}</p>
      <button type="button" className="button" disabled={busy} onClick={() => setAsking(true)}>
        Accept this server's data
      </button>
      {isAsking && (
        <ReenterPasswordDialog
          title="Accept this server's data?"
          description="Do this only right after a backup of the server was restored or your vault was set up again; otherwise somebody may be showing you old data."
          onCheck={(password) => opensKeyBundle(password, currentKeyBundle(app))}
          onDone={accept}
          onCancel={() => setAsking(false)}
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
