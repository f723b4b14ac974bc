import { resumeConsentRoute } from '../../lib/pending-consent.ts'
import { hasPendingStopAll } from '../../lib/pending-stop-all.ts'
import { PANELS } from '../../lib/places.ts'
import type { App } from '../app.ts'
import { openPanel } from '../open-vault/selection.ts'

/**
 * Takes the person back to what they had to sign in for: an AI app's question, or the "Stop all agents" that the server
 * refused. Returns a function that stops listening.
 */
export function resumeAfterUnlock(app: App): () => void {
  let { view } = app.state.get().place
  return app.state.subscribe(() => {
    const before = view
    view = app.state.get().place.view
    if (view !== 'unlocked' || before === view) return
    // The question would cover the page on which the stop goes on.
    if (hasPendingStopAll(app.api.userId)) openPanel(app, PANELS.agents)
    else resumeConsentRoute(location, history, Date.now())
  })
}
