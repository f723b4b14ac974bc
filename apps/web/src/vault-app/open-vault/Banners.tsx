import { itemCount } from '@orvane-tavra/tavra-ui'
import { useFeedback } from '../../ui/use-feedback.ts'
import { useKeptFocus } from '../../ui/use-kept-focus.ts'
import { type App, updateOpen } from '../app.ts'
import { replaceRecoveryKey } from '../flows/replace-recovery-key.ts'
import { isUnconfirmed } from '../flows/unconfirmed-recovery-key.ts'
import type { AppState } from '../state.ts'
import { runFlow } from '../steps.ts'

/** What the person has to know whatever they are looking at. */
export function Banners({ app, state }: { app: App; state: AppState }) {
  const { staleWarning, unreadableCount, notice, isUnsaved } = state.open
  const { keyBundle } = state.remote
  return (
    <>
      {staleWarning && <Alert text={staleWarning} />}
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
