import { matchApprovalsRoute } from '../../lib/approvals-route.ts'
import { CONSENT_PATH, resumeConsentRoute } from '../../lib/pending-consent.ts'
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
    if (hasPendingStopAll(app.api.userId)) goOnWithStop(app)
    else resumeConsentRoute(location, history, Date.now())
  })
}

function goOnWithStop(app: App) {
  // The stop goes on in the agents panel, and at these addresses that isn't on screen.
  const { pathname } = location
  if (pathname === CONSENT_PATH || matchApprovalsRoute(pathname)) history.replaceState(null, '', '/')
  openPanel(app, PANELS.agents)
}
