/*
 * Checks where `bootVaultApp` leads in the desktop window: to the choice of a server, or to an
 * error that the person can get out of. A fake bridge stands for the desktop and writes locks,
 * server changes and reloads into `calls`, so a test can check their order. Each test makes its
 * own app, and none needs a running server.
 */
import type { DesktopBridge, ServerChoice } from '@orvane-tavra/desktop-bridge'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createApp } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { changeServer } from '../settings/desktop-settings.ts'
import { bootVaultApp } from './boot-vault-app.ts'
import { loadEntryFlows } from './load-entry-flows.ts'

const CHOICE: ServerChoice = { mode: 'remote', url: 'https://vault.example' }
const DEAD_SERVER = 'http://127.0.0.1:9'

/** The desktop window, on a computer where the server has been chosen, or not yet. */
function aDesktop({ configured }: { configured: boolean }) {
  const calls: string[] = []
  let onLock = () => {}
  const desktop = {
    apiUrl: DEAD_SERVER,
    getServerChoice: async () => ({ choice: CHOICE, configured }),
    async setServerChoice({ mode }) {
      if (mode === 'remote') throw new Error('Enter a valid HTTPS server URL.')
      calls.push(`server: ${mode}`)
      // Locks the page before the choice resolves, so this lock comes ahead of the reload in
      // `calls`.
      onLock()
      return true
    },
    setIdleSeconds: async () => true,
    onLock(callback) {
      onLock = callback
      return () => {}
    },
    onNewItem: () => () => {},
    onDeepLink: () => () => {},
    keys: {
      lock: async () => calls.push('lock'),
      signOut: () => Promise.reject(new Error('Refused.')),
    } as Partial<DesktopBridge['keys']> as DesktopBridge['keys'],
  } as Partial<DesktopBridge> as DesktopBridge
  const app = createApp({ desktop, reload: () => calls.push('reload') })
  desktop.onLock(() => lockVault(app))
  return { app, calls }
}

it('asks for the server first where none was chosen yet', async () => {
  const { app } = aDesktop({ configured: false })
  await bootVaultApp(app)
  // The empty error shows that the dead server wasn't asked: the boot returns before it loads the
  // accounts.
  expect(app.state.get()).toMatchObject({ place: { view: 'server-choice' }, serverChoice: CHOICE, error: '' })
})

it('lets the person choose another server when this one is dead, also after a lock', async () => {
  const { app, calls } = aDesktop({ configured: true })
  await bootVaultApp(app)
  const unreachable = "The server can't be reached. Check your connection and try again."
  expect(app.state.get()).toMatchObject({ place: { view: 'error' }, error: unreachable })
  lockVault(app, { user: true })
  expect(app.state.get().place.view).toBe('error')

  await changeServer(app, CHOICE)
  expect(app.state.get().error).toBe('Enter a valid HTTPS server URL.')
  await changeServer(app, { mode: 'local' })
  // The first lock is the person's own above. The refused remote choice adds nothing. The local
  // one adds its entry, the lock that the bridge fires, and then the reload.
  expect(calls).toEqual(['lock', 'server: local', 'lock', 'reload'])
})

it.each([
  ['at all', []],
  ['with its records', [Response.json({ mode: 'dev-token' })]],
])('waits for no server that never answers %s', async (_what, answers) => {
  const { app } = aDesktop({ configured: true })
  // Loads the code that the boot imports while the timers are still real, so that only the
  // requests are left to wait for.
  await Promise.all([app.loadAccounts(), loadEntryFlows()])
  onTestFinished(() => void vi.useRealTimers().restoreAllMocks())
  vi.useFakeTimers()
  // Hands out the prepared answers in order, then promises that never settle. With no answers the
  // first request hangs; with one, the mode is known and reading the records hangs.
  vi.spyOn(globalThis, 'fetch').mockImplementation(() =>
    Promise.resolve(answers.shift() ?? new Promise<Response>(() => {})),
  )
  // Can't be awaited here, because it ends only once the fake clock has moved past the time limit.
  void bootVaultApp(app)
  await vi.advanceTimersByTimeAsync(20_000)
  const unreachable = "The server can't be reached. Check your connection and try again."
  expect(app.state.get()).toMatchObject({ place: { view: 'error' }, error: unreachable })
})
