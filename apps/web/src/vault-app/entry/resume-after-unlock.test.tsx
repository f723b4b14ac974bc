/*
 * Checks where an unlock leads when something was left pending: the question of an AI app, a stop
 * of all agents, both, or nothing. `unlock` drives `resumeAfterUnlock` on a bare app, and the
 * tests then read the open panel and the address of the page.
 */
import { afterEach, expect, it } from 'vitest'
import { CONSENT_PATH, savePendingConsent } from '../../lib/pending-consent.ts'
import { markPendingStopAll } from '../../lib/pending-stop-all.ts'
import { PANELS } from '../../lib/places.ts'
import { createApp, update } from '../app.ts'
import { resumeAfterUnlock } from './resume-after-unlock.ts'

const address = location.href
// Storage and address outlive a single test, so both are put back.
afterEach(() => {
  sessionStorage.clear()
  localStorage.clear()
  history.replaceState(null, '', address)
})

function unlock(userId = 'ada') {
  const app = createApp({ desktop: null })
  app.api.userId = userId
  // Has to listen before the update, since it acts only on a change of the view to 'unlocked'.
  const stop = resumeAfterUnlock(app)
  update(app, { place: { view: 'unlocked' } })
  stop()
  return app.state.get().open
}

it('leads back to the question of an AI app', () => {
  const search = '?client_id=app&redirect_uri=https%3A%2F%2Fapp.example'
  savePendingConsent(CONSENT_PATH, search)
  expect(unlock().panel).toBeNull()
  expect(location.pathname + location.search).toBe(CONSENT_PATH + search)
})

it('leads to the agents when all were to be stopped, also in another tab', () => {
  markPendingStopAll('ada')
  // Another tab doesn't share the session storage, so the mark has to be found without it.
  sessionStorage.clear()
  expect(unlock().panel).toBe(PANELS.agents)
  expect(location.href).toBe(address)
})

it('stops all agents before an AI app gets its answer', () => {
  savePendingConsent(CONSENT_PATH, '?client_id=app&redirect_uri=https%3A%2F%2Fapp.example')
  markPendingStopAll('ada')
  expect(unlock().panel).toBe(PANELS.agents)
  expect(location.href).toBe(address)
})

it.each([`${CONSENT_PATH}?client_id=app`, '/agents/approvals'])(
  'stops all agents also after a sign-in at %s',
  (path) => {
    // The address is set before the unlock, as after a sign-in on that very page.
    history.replaceState(null, '', path)
    markPendingStopAll('ada')
    expect(unlock().panel).toBe(PANELS.agents)
    // At any other address, a page without the console would be shown.
    expect(location.pathname).toBe('/')
  },
)

it('stops nothing for somebody else who signs in', () => {
  markPendingStopAll('ada')
  expect(unlock('ben').panel).toBeNull()
})

it('leads nowhere otherwise', () => {
  expect(unlock().panel).toBeNull()
  expect(location.href).toBe(address)
})
