/**
 * What all flows of the web vault share: its state, its clients and the unlocked session.
 *
 * Whatever the web vault does is a flow: a function in the folder of its subject that takes the app first.
 */

import { type DesktopBridge, desktopBridge } from '@orvane-tavra/desktop-bridge'
import { OrvaneTavraApi, type VaultSession } from '@orvane-tavra/web-core'
import type { AccountClient } from '@orvane-tavra/web-core/accounts'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { createStore, type Store } from '../lib/store.ts'
import type { RequestDrafts } from '../screens/agents/questions/access-request.ts'
import { createPendingPrompt, type PendingPrompt } from './account/password-prompt.ts'
import type { Reunlock } from './account/reunlock.ts'
import { fetchFromServer } from './connection.ts'
import { type AppState, initialState, type OpenVault } from './state.ts'

export interface App {
  readonly state: Store<AppState>
  readonly api: OrvaneTavraApi
  readonly desktop: DesktopBridge | null
  /** Loads the account client, and the code of its sign-in protocol, when it is first needed. */
  loadAccounts(): Promise<AccountClient>
  /** Null while the vault is locked. */
  unlocked: Unlocked | null
  /** What the owner has changed in agents' requests before they answer. Empty while the vault is locked. */
  readonly requestDrafts: RequestDrafts
  readonly passwordPrompt: PendingPrompt
  reload(): void
}

export interface Unlocked {
  readonly session: VaultSession
  /** What the session was unlocked with. The session asks for its password even after another device has changed it. */
  readonly keyBundle: KeyBundle
  /** Gives the session the vault password when it needs that once more. A session with raw keys never does. */
  reunlock?: Reunlock
  /** The load after the unlock. Absent after a failure, so that the next call loads again. */
  load?: Promise<void>
  /** Makes in the background what the account still lacks. Absent while that isn't running. */
  completion?: Promise<void>
}

interface AppOptions {
  baseUrl?: string
  desktop?: DesktopBridge | null
  reload?: () => void
}

export function createApp({
  desktop = desktopBridge(),
  baseUrl = desktop?.apiUrl ?? location.origin,
  reload = () => location.reload(),
}: AppOptions = {}): App {
  let accounts: Promise<AccountClient> | undefined

  async function loadAccounts() {
    const { AccountClient } = await import('@orvane-tavra/web-core/accounts')
    return new AccountClient({ baseUrl, fetchImpl: fetchFromServer })
  }

  const api = new OrvaneTavraApi({
    baseUrl,
    async fetchImpl(url, init) {
      const response = await fetchFromServer(url, init)
      // The refused token belongs to an earlier session. That must not sign out the session that replaced it.
      const { authorization } = init.headers
      const isOutdated = authorization !== undefined && authorization !== `Bearer ${api.token}`
      if (response.status === 401 && isOutdated) throw new Error('You signed in again meanwhile. Try once more.')
      return response
    },
  })

  const app: App = {
    state: createStore(initialState()),
    api,
    desktop,
    loadAccounts() {
      // After a failed download the next call tries again.
      accounts ??= loadAccounts().catch((error) => {
        accounts = undefined
        throw error
      })
      return accounts
    },
    unlocked: null,
    requestDrafts: new Map(),
    passwordPrompt: createPendingPrompt({ onChange: (passwordRequestId) => updateOpen(app, { passwordRequestId }) }),
    reload,
  }
  return app
}

export function update({ state }: App, change: Partial<AppState>): void {
  state.set({ ...state.get(), ...change })
}

/** Adds to the notice above the open vault, which may hold other news that the person hasn't read yet. */
export function addNotice(app: App, news: string): void {
  const { notice } = app.state.get().open
  if (!notice.includes(news)) updateOpen(app, { notice: [notice, news].filter(Boolean).join(' ') })
}

export function updateOpen(app: App, change: Partial<OpenVault>): void {
  update(app, { open: { ...app.state.get().open, ...change } })
}
