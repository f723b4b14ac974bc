/**
 * What all flows and actions of the web vault share: its state, its clients and the unlocked session.
 *
 * Each flow is a function in a file of its own that takes the app first. Whatever waits goes on through a `Step`, so
 * that a lock wins over everything under way.
 */
import { OrvaneTavraApi, type VaultSession } from '@orvane-tavra/web-core'
import type { AccountClient } from '@orvane-tavra/web-core/accounts'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { type DesktopBridge, desktopBridge } from '../lib/desktop-bridge.ts'
import { sentenceOf } from '../lib/sentence-of.ts'
import { createStore, type Store } from '../lib/store.ts'
import { explain, fetchFromServer } from './connection.ts'
import { createPendingPrompt, type PendingPrompt, type Reunlock } from './password-prompt.ts'
import { type AppState, initialState, type OpenVault } from './state.ts'

export interface App {
  readonly state: Store<AppState>
  readonly api: OrvaneTavraApi
  readonly desktop: DesktopBridge | null
  /** Fetched with its sign-in protocol when first needed. */
  loadAccounts(): Promise<AccountClient>
  /** Null while the vault is locked. */
  unlocked: Unlocked | null
  readonly passwordPrompt: PendingPrompt
  reload(): void
}

export interface Unlocked {
  readonly session: VaultSession
  /** What the session was unlocked with. It opens with the same password for as long as the session lives. */
  readonly keyBundle: KeyBundle
  /** Answers a session that needs its password once more. One that has raw keys never asks. */
  reunlock?: Reunlock
  /** The load after the unlock, unless some of it failed. */
  load?: Promise<void>
  /** What follows behind the open vault, while it is under way. */
  completion?: Promise<void>
}

export interface AppOptions {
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
      // That an earlier session has ended says nothing against the one that has taken its place since.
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
      // A piece that could not be fetched is asked for again the next time.
      accounts ??= loadAccounts().catch((error) => {
        accounts = undefined
        throw error
      })
      return accounts
    },
    unlocked: null,
    passwordPrompt: createPendingPrompt({ onChange: (passwordRequestId) => updateOpen(app, { passwordRequestId }) }),
    reload,
  }
  return app
}

export function update({ state }: App, change: Partial<AppState>): void {
  state.set({ ...state.get(), ...change })
}

export function updateOpen(app: App, change: Partial<OpenVault>): void {
  update(app, { open: { ...app.state.get().open, ...change } })
}

/** A lock came while something was under way. It has nothing more to store or to show. */
export class LockedMeanwhile extends Error {
  override name = 'LockedMeanwhile'
  constructor() {
    super('vault is locked')
  }
}

/** Waits for a piece of work, and goes on with its result only when no lock came meanwhile. */
export type Step = <T>(work: Promise<T>, discard?: (result: T) => void) => Promise<T>

/**
 * The steps of one flow. After a lock the next one fails with `LockedMeanwhile`, whatever it had to answer; `discard`
 * gets a result that nobody will use, such as a session that must be locked.
 */
export function stepsOf({ state }: App): Step {
  const { generation } = state.get()
  const isOvertaken = () => state.get().generation !== generation

  return async (work, discard) => {
    try {
      const result = await work
      if (!isOvertaken()) return result
      discard?.(result)
    } catch (error) {
      if (!isOvertaken()) throw error
    }
    throw new LockedMeanwhile()
  }
}

/** Runs what a screen started. A failure becomes the error line, unless a lock has overtaken it. */
export async function runFlow<T>(
  app: App,
  flow: (step: Step) => Promise<T>,
  sentence: (error: unknown) => string = sentenceOf,
): Promise<T | undefined> {
  update(app, { error: '' })
  try {
    return await flow(stepsOf(app))
  } catch (error) {
    if (!(error instanceof LockedMeanwhile)) update(app, { error: explain(error, sentence) })
    return undefined
  }
}

/** Words the failure of one part of a flow. */
export async function worded<T>(work: Promise<T>, sentence: (error: unknown) => string): Promise<T> {
  try {
    return await work
  } catch (error) {
    if (error instanceof LockedMeanwhile) throw error
    throw new Error(explain(error, sentence), { cause: error })
  }
}

/** Goes on with a newly unlocked session; the one held until now is locked first. */
export function hold(app: App, session: VaultSession, keyBundle: KeyBundle): void {
  app.unlocked?.session.lock()
  app.unlocked = { session, keyBundle }
}
