import { inTime } from '../../lib/in-time.ts'
import { sentenceOf, UNREACHABLE } from '../../lib/sentence-of.ts'
import { type App, update } from '../app.ts'
import { codeOf, explain } from '../connection.ts'
import { lockVault } from '../lock-vault.ts'
import { initialState } from '../state.ts'
import { loadEntryFlows } from './load-entry-flows.ts'

/** Finds out where the vault lies and how people get in. After a failure it can be run again. */
export async function bootVaultApp(app: App): Promise<void> {
  update(app, { place: { view: 'loading' }, error: '' })
  try {
    if (await needsServerChoice(app)) return update(app, { place: { view: 'server-choice' } })
    const accounts = await app.loadAccounts()
    const { mode } = await soon(accounts.config())
    if (mode === 'accounts') return offerSignIn(app)

    const { readRemoteState } = await loadEntryFlows()
    const { keyBundle } = await soon(readRemoteState(app))
    update(app, { place: keyBundle ? { view: 'locked' } : { view: 'setup', step: 'welcome' } })
  } catch (error) {
    update(app, { place: { view: 'error' }, error: explain(error, whyRefused) })
  }
}

/** In the desktop window, only a failure leads to another server. */
const soon = <T>(work: Promise<T>) => inTime(work, undefined, UNREACHABLE)

/** Nobody is signed in yet. So a refused caller is a page whose build lacks the token of a server for development. */
function whyRefused(error: unknown): string {
  return codeOf(error) === 'unauthorised' ? "The server doesn't accept this page's token." : sentenceOf(error, '')
}

async function needsServerChoice(app: App): Promise<boolean> {
  if (!app.desktop) return false
  const { choice, configured, idleSeconds } = await app.desktop.getServerChoice()
  update(app, { serverChoice: choice, autoLockSeconds: idleSeconds || initialState().autoLockSeconds })
  return !configured
}

function offerSignIn(app: App) {
  Object.assign(app.api, { token: null, userId: '', onUnauthorised: () => signOutUnauthorised(app) })
  update(app, { mode: 'accounts', place: { view: 'signin' } })
}

function signOutUnauthorised(app: App) {
  if (!app.api.token) return
  lockVault(app, { signOut: true })
  update(app, { error: 'You were signed out. Sign in again to continue.' })
}
