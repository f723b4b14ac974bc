import { itemCount } from '@orvane-tavra/tavra-ui'
import { type App, updateOpen } from '../app.ts'
import type { AppState } from '../state.ts'

/** What the person has to know whatever they are looking at. */
export function Banners({ app, state }: { app: App; state: AppState }) {
  const { staleWarning, unreadableCount, notice } = state.open
  return (
    <>
      {staleWarning && <Alert text={staleWarning} />}
      {unreadableCount > 0 && <Alert text={unreadableWarning(unreadableCount)} />}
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

function unreadableWarning(count: number): string {
  return `${itemCount(count)} can't be opened on this device. Nothing was deleted: try another device, or a backup.`
}
