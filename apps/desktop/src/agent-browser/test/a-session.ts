/*
 * Runs the session code over played pages, with an owner's queue and an audit that the test can
 * look into. sessionsOver joins these parts without starting anything. aSession builds on it,
 * starts one session with a grant from aGrant and binds its id into the calls. What the agent asks
 * goes through the sessions to the played window, while questions wait in the queue until
 * ownerSays answers them.
 */
import { createBrowserAudit } from '../audit/browser-audit.ts'
import { createOwnerQueue, type OwnerAnswer } from '../owner/owner-queue.ts'
import type { BrowserGrantInput } from '../sessions/browser-grant.ts'
import { type BrowserSessionsOptions, createBrowserSessions } from '../sessions/browser-sessions.ts'
import { aPlayedBrowser, type PlayedPage } from './a-played-browser.ts'
import { SHOP } from './played-forms.ts'

export const HOUR_MS = 3_600_000

export function aGrant(change: Partial<BrowserGrantInput> = {}): BrowserGrantInput {
  return { grantId: 'tb_1', allowedHosts: ['shop.example'], expiresAt: Date.now() + HOUR_MS, ...change }
}

/** The sessions over played pages of the shop, named by their paths or whole addresses. */
export function sessionsOver(pages: Record<string, PlayedPage>, options: Partial<BrowserSessionsOptions> = {}) {
  const whole = Object.entries(pages).map(([path, page]) => [path.startsWith('/') ? SHOP + path : path, page])
  const browser = aPlayedBrowser(Object.fromEntries(whole))
  const owner = createOwnerQueue()
  const audit = createBrowserAudit()
  const { driverFactory } = browser
  // The options come last, so a test can put in another driverFactory. The played browser then
  // gets no windows.
  const sessions = createBrowserSessions({ enabled: true, driverFactory, owner, audit, ...options })
  return {
    sessions,
    browser,
    owner,
    audit,
    /** Answers what the owner is asked now, and returns the question. */
    async ownerSays(answer: OwnerAnswer) {
      const [request] = owner.list()
      owner.answer(request!.id, answer)
      // Lets the promise callbacks that the answer set off run before the test goes on. With no
      // question waiting, the lines above throw.
      await new Promise(setImmediate)
      return request!.text
    },
    /** What the owner's list says: the site, what was done there, and what came of it. */
    rows: () => audit.rows().map(({ site, actionClass, outcome }) => `${site} ${actionClass} ${outcome}`),
  }
}

export async function aSession(
  pages: Record<string, PlayedPage>,
  grant: Partial<BrowserGrantInput> = {},
  options: Partial<BrowserSessionsOptions> = {},
) {
  const parts = sessionsOver(pages, options)
  const started = await parts.sessions.start(aGrant(grant))
  if (!started.ok) throw new Error(started.code)
  const { sessionId: id } = started
  const { open, read, click, type } = parts.sessions
  // The window is read once, right after the start, so it stays the one of this session even if
  // the test starts more.
  return {
    ...parts,
    id,
    window: parts.browser.window,
    open: (path: string) => open(id, { url: path.startsWith('/') ? SHOP + path : path }),
    read: () => read(id),
    click: (element: string) => click(id, { id: element }),
    type: (element: string, text: string) => type(id, { id: element, text }),
  }
}
