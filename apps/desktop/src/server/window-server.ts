import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { DesktopSettings } from '../settings/desktop-settings.ts'
import { DATABASE, type LocalServer, LocalVaultError, startLocalServer } from './local-server.ts'
import { initialServerChoice, serverStatus, switchServer } from './server-choice.ts'

interface WindowServerOptions {
  /** The folder of the vault on this computer. */
  folder: string
  environment: Record<string, string | undefined>
  settings: DesktopSettings
  /** Locks the vault in the window and everywhere else in the app. */
  lock: () => unknown
}

/** The vault server that the window works with. Starts, changes and the end wait for each other. */
export function createWindowServer({ folder, environment, settings, lock }: WindowServerOptions) {
  let origin = ''
  let pageAddress: Pick<LocalServer, 'origin' | 'headers'> = { origin, headers: {} }
  let local: LocalServer | null = null
  let last: Promise<unknown> = Promise.resolve()

  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = last.then(work)
    last = done.catch(() => {})
    return done
  }

  async function startLocal(): Promise<string> {
    local ??= await startLocalServer(folder, environment)
    return local.origin
  }

  async function startChosen(): Promise<string> {
    try {
      return await startLocal()
    } catch (cause) {
      if (cause instanceof LocalVaultError) throw cause
      const sentence =
        "The vault on this computer couldn't be opened. Check that the disk has space left, then try again."
      throw new Error(sentence, { cause })
    }
  }

  async function stopLocal() {
    const stopping = local
    local = null
    // Nobody can do anything about a failure, and a change that has been made is no failure for it.
    await stopping?.close().catch((error) => console.error('The local vault server did not close as it should:', error))
  }

  async function start() {
    const { choice, fresh } = initialServerChoice(settings.values.serverChoice, existsSync(join(folder, DATABASE)))
    if (fresh) settings.change({ serverChoice: choice, serverConfirmed: false })
    origin = choice?.mode === 'remote' ? choice.url : await startLocal()
  }

  async function change(asked: unknown): Promise<true> {
    const before = origin
    const setOrigin = (next: string) => {
      origin = next
    }
    try {
      const { choice } = await switchServer(settings.values.serverChoice, asked, {
        lock,
        startLocal: startChosen,
        setOrigin,
      })
      settings.change({ serverChoice: choice, serverConfirmed: true })
      return true
    } catch (error) {
      origin = before
      throw error
    } finally {
      // Only now is it certain whether the window still needs it.
      if (origin !== local?.origin) await stopLocal()
    }
  }

  async function status() {
    pageAddress = { origin, headers: origin === local?.origin ? local.headers : {} }
    return serverStatus(settings.values)
  }

  /** Sends a request of the main process. The server in here knows it as the owner's by the same headers as the page's. */
  async function request(url: string, init: RequestInit): Promise<Response> {
    const headers = new Headers(init.headers)
    // Otherwise the owner finds an unknown device in their list, and signs it out.
    headers.set('user-agent', 'Orvane Tavra Desktop')
    if (local && url.startsWith(`${local.origin}/`)) {
      for (const [name, value] of Object.entries(local.headers)) headers.set(name, value)
    }
    return fetch(url, { ...init, headers })
  }

  return {
    request,
    /** The vault server that is chosen now. */
    get origin() {
      return origin
    },
    /** The same, but null while the vault is on this computer. */
    get remoteOrigin() {
      return settings.values.serverChoice?.mode === 'remote' ? origin : null
    },
    /**
     * Where the requests of the page go, with the headers that they need there. After a change, the old page still has a
     * moment in which it may send what belongs to the server before.
     */
    get pageAddress() {
      return pageAddress
    },
    start: () => inTurn(start),
    /** Each page asks for this before anything else, and works with that server until another page asks. */
    status: () => inTurn(status),
    /** Fails with a sentence for the person. Then everything stays as it was, except that the vault may be locked. */
    change: (choice: unknown) => inTurn(() => change(choice)),
    /** Stops the server in this app. Its data stays. */
    close: () => inTurn(stopLocal),
  }
}
