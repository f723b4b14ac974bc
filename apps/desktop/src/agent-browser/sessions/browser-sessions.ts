/**
 * The sessions of the agent browser.
 *
 * Each has a window of its own and ends with it. The agent has five calls, which run one after the other. Each passes the
 * same gate: the session lives, its grant holds, and the owner isn't at work in the window. What the call itself has to pass
 * stands in its own file.
 */
import { createTurns } from '@orvane-tavra/durable-rows'
import type { CreateBrowserDriver, PageRequest } from '../driver/browser-driver.ts'
import { clickElement, typeText } from '../gate/act-on-element.ts'
import { BrowserRefusal, ownerIsNeeded, type Refusal, type RefusalCode } from '../gate/browser-refusal.ts'
import { noticeTeller } from '../gate/notices.ts'
import { openPage } from '../gate/open-page.ts'
import { readPage } from '../gate/read-page.ts'
import { isDeclined } from '../network/declined-requests.ts'
import { allowsRequest, noteRefusedWindow } from '../network/network-gate.ts'
import { createChangeMemory } from '../risk/change-memory.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import { windowWasClosed } from '../sign-in/hand-over.ts'
import { type BrowserGrant, type BrowserGrantInput, normalizeGrant } from './browser-grant.ts'
import { type BrowserSession, newSession, type SessionServices } from './browser-session.ts'
import { type EndCode, endCodeOr } from './end-codes.ts'
import { createLocalLimits, type GrantLimits } from './grant-limits.ts'
import { viewOf } from './session-view.ts'

export const MAX_SESSIONS = 4
export const IDLE_MS = 15 * 60_000
/** How long an agent can still learn why its session has ended. */
export const TOMBSTONE_MS = 10 * 60_000
/** A longer timer would fire at once. */
const MAX_TIMER_MS = 2 ** 31 - 1

export interface BrowserSessionsOptions
  extends Pick<SessionServices, 'owner' | 'audit' | 'credentials' | 'allowInsecureLoopback'>,
    Partial<Pick<SessionServices, 'changeMemory' | 'clock'>> {
  enabled: boolean
  driverFactory: CreateBrowserDriver
  /** Limits that somebody else keeps for a grant. Without them, only its expiry counts. */
  limitsFor?: (grant: BrowserGrant) => GrantLimits | null | undefined
  idleMs?: number
  /** Called after a session has started or ended, or waits for the owner, or has her answer. */
  onChange?: () => void
}

interface LiveSession extends BrowserSession {
  inTurn: ReturnType<typeof createTurns>
  timers: { idle?: NodeJS.Timeout; expiry?: NodeJS.Timeout }
}

type Arguments = Record<string, unknown>

export type BrowserSessions = ReturnType<typeof createBrowserSessions>

export function createBrowserSessions({
  enabled,
  driverFactory,
  owner,
  audit,
  credentials,
  allowInsecureLoopback = false,
  changeMemory = createChangeMemory(),
  clock = Date.now,
  limitsFor = () => null,
  idleMs = IDLE_MS,
  onChange = () => {},
}: BrowserSessionsOptions) {
  const live = new Map<string, LiveSession>()
  const tombstones = new Map<string, { code: EndCode; at: number }>()
  const services: SessionServices = {
    owner,
    audit,
    credentials,
    allowInsecureLoopback,
    changeMemory,
    clock,
    changed,
    end: ({ id }, code) => end(id, code),
  }

  function changed() {
    try {
      onChange()
    } catch {
      // Whoever shows the sessions reads them again anyway.
    }
  }

  // From start to end

  /** Throws for a malformed grant. */
  async function start(input: BrowserGrantInput) {
    if (!enabled) return refusal('BROWSER_OFF')
    const grant = normalizeGrant(input)
    if (live.size >= MAX_SESSIONS) return refusal('TOO_MANY_SESSIONS')
    if ([...live.values()].some((session) => session.grant.grantId === grant.grantId)) return refusal('SESSION_EXISTS')
    const limits = limitsFor(grant) ?? createLocalLimits({ expiresAt: grant.expiresAt, clock })
    const check = limits.check()
    if (!check.ok) return refusal(endCodeOr(check.code, 'LIMIT_REACHED'))
    if (!limits.consumeUse().ok) return refusal('LIMIT_REACHED')

    const session: LiveSession = { ...newSession(grant, limits, services), inTurn: createTurns(), timers: {} }
    const { id } = session
    live.set(id, session)
    try {
      const driver = await driverFactory({
        partition: `tavra-browser-${id}`,
        allowNavigation: (url) => isAllowedUrl(grant.allowedHosts, url, services),
        allowRequest: (request) => mayLoad(session, request),
        onClosedByOwner: () => windowWasClosed(session),
        onWindowRefused: (url) => noteRefusedWindow(session, url),
      })
      // A lock while the window was being made has found none to close.
      if (session.hasEnded) {
        await driver.destroy()
        return endedAnswer(id)
      }
      session.driver = driver
    } catch {
      live.delete(id)
      return session.hasEnded ? endedAnswer(id) : refusal('BROWSER_UNAVAILABLE')
    }
    armExpiry(session)
    touch(session)
    changed()
    return { ok: true as const, sessionId: id, expiresAt: grant.expiresAt }
  }

  function mayLoad(session: LiveSession, request: PageRequest): boolean {
    if (session.hasEnded || isDeclined(session, request) || !allowsRequest(session, request)) return false
    session.sockets.note(request)
    return true
  }

  function touch(session: LiveSession) {
    session.lastActiveAt = clock()
    clearTimeout(session.timers.idle)
    session.timers.idle = setTimeout(end, idleMs, session.id, 'IDLE_TIMEOUT').unref()
  }

  function armExpiry(session: LiveSession) {
    const leftMs = session.grant.expiresAt - clock()
    session.timers.expiry = setTimeout(
      () => {
        if (clock() >= session.grant.expiresAt) void end(session.id, 'GRANT_EXPIRED')
        else armExpiry(session)
      },
      Math.min(Math.max(leftMs, 1), MAX_TIMER_MS),
    ).unref()
  }

  /** Returns whether a live session was ended, once nothing is left of its window. */
  async function end(id: string, code: string): Promise<boolean> {
    const session = live.get(id)
    if (!session) return false
    live.delete(id)
    session.hasEnded = true
    clearTimeout(session.timers.idle)
    clearTimeout(session.timers.expiry)
    const windowGone = session.driver.destroy().catch(() => {})
    for (const { asked } of [...session.approvals.values(), ...(session.handOver ? [session.handOver] : [])]) {
      asked.cancel()
    }
    session.approvals.clear()
    session.handOver = null
    session.redactor.clear()
    sweepTombstones()
    tombstones.set(id, { code: endCodeOr(code, 'OWNER_ENDED'), at: clock() })
    changed()
    await windowGone
    return true
  }

  async function endAll(code: string, isMeant: (session: BrowserSession) => boolean = () => true): Promise<void> {
    const ids = [...live.values()].filter(isMeant).map(({ id }) => id)
    await Promise.all(ids.map((id) => end(id, code)))
  }

  function sweepTombstones() {
    for (const [id, { at }] of tombstones) if (at + TOMBSTONE_MS <= clock()) tombstones.delete(id)
  }

  function tombstone(id: string) {
    sweepTombstones()
    return tombstones.get(id) ?? null
  }

  // The agent's calls

  function endedAnswer(id: string): Refusal {
    const ended = tombstone(id)
    return ended ? refusal(ended.code, { ended: true }) : refusal('NO_SESSION')
  }

  /** Whatever a call has found is dropped when its session has ended meanwhile. */
  async function serve<View extends { ok: boolean }>(
    id: string,
    call: (session: BrowserSession) => Promise<View>,
  ): Promise<View | Refusal> {
    const session = live.get(id)
    if (!session) return endedAnswer(id)
    return session.inTurn(async () => {
      const tell = noticeTeller(session)
      try {
        if (session.hasEnded) return endedAnswer(id)
        passGate(session)
        const view = await call(session)
        return session.hasEnded ? endedAnswer(id) : tell(view)
      } catch (error) {
        if (session.hasEnded) return endedAnswer(id)
        if (!(error instanceof BrowserRefusal)) throw error
        if (error.sessionEnd) await end(id, error.sessionEnd)
        return tell(error.answer)
      }
    })
  }

  function passGate(session: LiveSession) {
    const check = session.limits.check(siteOf(session.driver.url()))
    if (!check.ok) {
      const code = endCodeOr(check.code, 'LIMIT_REACHED')
      throw new BrowserRefusal(code, { ended: true }, code)
    }
    touch(session)
    if (session.handOver) throw ownerIsNeeded(session.handOver.reason)
  }

  /** The agent does something, so what the page asks for next has nothing to do with Tavra's sign-in. */
  function act<View extends { ok: boolean }>(call: (session: BrowserSession, args: Arguments) => Promise<View>) {
    return (id: string, args: Arguments = {}) =>
      serve(id, (session) => {
        session.lastTyped = null
        return call(session, args)
      })
  }

  return {
    enabled,
    get liveCount() {
      return live.size
    },
    start,
    end,
    endByGrant: (grantId: string, code: string) => endAll(code, ({ grant }) => grant.grantId === grantId),
    endAll: (code: string) => endAll(code),

    open: act(openPage),
    click: act(clickElement),
    type: act(typeText),
    read: (id: string) => serve(id, readPage),
    /** Doesn't wait for the other calls: they end with the session. */
    async close(id: string): Promise<{ ok: true } | Refusal> {
      return (await end(id, 'SESSION_CLOSED')) ? { ok: true } : endedAnswer(id)
    },

    isLive: (id: string) => live.has(id),
    /** Returns the login that a live session may sign in with. */
    itemOf: (id: string) => live.get(id)?.grant.itemId ?? null,
    tombstone,
    list: () => [...live.values()].map(viewOf),
  }
}

function refusal(code: RefusalCode, fields: Partial<Refusal> = {}): Refusal {
  return { ok: false, code, ...fields }
}
