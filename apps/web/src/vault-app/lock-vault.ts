/** The one way in which the page locks. It never waits: when it returns, the desktop counts the vault as locked. */
import { clearCopyNow } from '../lib/copy-with-auto-clear.ts'
import { endServerSession } from './account/signed-in-session.ts'
import type { App } from './app.ts'
import { initialState, type View } from './state.ts'

interface LockOptions {
  signOut?: boolean
  /** The person asked for the lock. With accounts, that signs them out. */
  user?: boolean
}

/** Until the server is known there is nothing to lock, and no view to go to. */
const BEFORE_THE_SERVER: readonly View[] = ['loading', 'error', 'server-choice']

export function lockVault(app: App, { signOut = false, user = false }: LockOptions = {}): void {
  const { mode, place } = app.state.get()
  tellDesktop(app, signOut || (user && mode === 'accounts')).catch(() => {})
  if (!BEFORE_THE_SERVER.includes(place.view)) closeVault(app)
}

async function tellDesktop({ desktop }: App, isSignOut: boolean) {
  const keys = desktop?.keys
  await (isSignOut && keys?.signOut ? keys.signOut() : keys?.lock?.())
}

/**
 * Ends everything under way, and forgets what was open, typed or copied. What was typed into an item's editor stays in the
 * browser, sealed: `items/kept-text.ts`.
 */
export function closeVault(app: App) {
  const { unlocked, passwordPrompt, api, state } = app
  app.unlocked = null
  passwordPrompt.settle(passwordPrompt.requestId, '')
  unlocked?.reunlock?.disarm()
  unlocked?.session.lock()
  app.requestDrafts.clear()
  clearCopyNow()
  // This callback would keep the items that were on screen in memory.
  api.onTaken = undefined

  const { mode, generation, remote, serverChoice, autoLockSeconds } = state.get()
  // Only what is named here is kept.
  const next = { ...initialState(), mode, generation: generation + 1, serverChoice, autoLockSeconds }
  if (mode === 'dev-token') return state.set({ ...next, remote, place: { view: 'locked' } })

  const { token } = api
  api.token = null
  state.set({ ...next, place: { view: 'signin' } })
  endServerSession(app, token)
}
