/** The whole agent browser over a real Chromium. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createChromiumShell } from '../../../chromium-shell/chromium-shell.ts'
import { createBrowserAudit } from '../audit/browser-audit.ts'
import { createEngineDriverFactory } from '../driver/engine-driver.ts'
import { createOwnerQueue, type OwnerAnswer } from '../owner/owner-queue.ts'
import type { BrowserGrantInput } from '../sessions/browser-grant.ts'
import { createBrowserSessions } from '../sessions/browser-sessions.ts'
import type { LoginLender } from '../sign-in/login-lender.ts'
import { aGrant } from './a-session.ts'

/** Each session starts a Chromium of its own, which takes its time on a busy machine. */
const PATIENT_MS = 60_000

export const LOGIN = { username: 'ada@example.com', password: 'vT7!xkQ9$rWm2-Zp4+Lc', totp: () => '493021' }

export async function aRealBrowser() {
  const folder = await mkdtemp(join(tmpdir(), 'real-browser-'))
  const shell = createChromiumShell({ home: folder, dataFolder: folder })
  // The app ends with its last window.
  new shell.runtime.BrowserWindow({ title: 'Vault' })
  const driverFactory = createEngineDriverFactory({ engine: shell.runtime, loadTimeoutMs: PATIENT_MS })

  /** A session on these sites, with the login that is saved for one of them, or for each where that is null. */
  async function startSession(
    grant: Partial<BrowserGrantInput>,
    loginOrigin: string | null,
    whileVaultIsRead = async () => {},
  ) {
    const owner = createOwnerQueue()
    /** The pages that got the login. */
    const lent: string[] = []
    const credentials: LoginLender = {
      async withLogin({ origin }, callback) {
        await whileVaultIsRead()
        if (loginOrigin !== null && origin !== loginOrigin) throw new Error('the login is for another site')
        lent.push(origin)
        return callback(LOGIN)
      },
    }
    const audit = createBrowserAudit()
    const options = { enabled: true, driverFactory, owner, audit, credentials, allowInsecureLoopback: true }
    const sessions = createBrowserSessions(options)
    const started = await sessions.start(aGrant({ itemId: 'login', ...grant }))
    if (!started.ok) throw new Error(started.code)
    const { sessionId: id } = started

    async function page() {
      const answer = await sessions.read(id)
      if (!('elements' in answer)) throw new Error(JSON.stringify(answer))
      return answer
    }
    async function idOf(label: string): Promise<string> {
      const { elements, text } = await page()
      const element = elements.find((each) => each.label === label)
      if (!element) throw new Error(`no "${label}" among ${elements.map((each) => each.label)} in ${text}`)
      return element.id
    }
    return {
      owner,
      lent,
      /** Where something was refused. */
      blocked: () => audit.rows().flatMap(({ site, outcome }) => (outcome === 'blocked' ? [site] : [])),
      site: () => sessions.list()[0]?.site,
      page,
      read: () => sessions.read(id),
      open: (url: string) => sessions.open(id, { url }),
      click: async (label: string) => sessions.click(id, { id: await idOf(label) }),
      type: async (label: string, text: string) => sessions.type(id, { id: await idOf(label), text }),
      /** Answers what the owner is asked now, and returns the question. */
      async ownerSays(answer: OwnerAnswer) {
        const [request] = owner.list()
        owner.answer(request!.id, answer)
        await new Promise(setImmediate)
        return request!.text
      },
      end: () => sessions.endAll('OWNER_ENDED'),
    }
  }

  return {
    shell,
    startSession,
    async close() {
      await shell.close()
      await rm(folder, { recursive: true })
    },
  }
}
