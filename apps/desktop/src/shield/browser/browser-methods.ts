/** How the owner lets an agent elsewhere work in a browser on this computer, answers what it waits for, and ends it. */
import { randomBytes } from 'node:crypto'
import type { BrowserState, CopiedTicket, ShieldBrowserMethods } from '@orvane-tavra/desktop-bridge'
import type { OwnerQueue } from '../../agent-browser/owner/owner-queue.ts'
import { normalizeActionRules } from '../../agent-browser/rules/action-rules.ts'
import { normalizeAllowedHosts } from '../../agent-browser/rules/allowed-sites.ts'
import { type BrowserGrant, isId, isPurpose } from '../../agent-browser/sessions/browser-grant.ts'
import { isWithin } from '../../lib/plain-records.ts'
import { fieldsOf } from '../page-input.ts'
import { refusal, refuse } from '../sentences/shield-error.ts'
import type { ShieldParts } from '../shield-parts.ts'
import { isoTime } from '../tickets/ticket-view.ts'

interface BrowserParts extends Pick<ShieldParts, 'unlockedOwner' | 'requireUnlocked' | 'installId' | 'clock'> {
  isBrowserOffered(): boolean
  /** What agents wait for. */
  ownerQueue: OwnerQueue
}

/**
 * The audit's last rows are turned round for the page, newest first: of 60 rows it gets the 60th
 * down to the 11th.
 */
const SHOWN_DECISIONS = 50
const MINUTE_MS = 60_000
const MAX_MINUTES = 24 * 60

/**
 * The methods share one condition, that the browser is offered, but treat it differently: the
 * listing answers with empty lists, while the three that change something refuse.
 */
export function createBrowserMethods(parts: BrowserParts) {
  const { isBrowserOffered, ownerQueue, unlockedOwner, requireUnlocked, installId, clock } = parts

  function assertOffered() {
    if (!isBrowserOffered()) refuse("The Tavra browser isn't switched on.")
  }

  async function browserSessions(): Promise<BrowserState> {
    const on = isBrowserOffered()
    // Being locked isn't an error here. The lists are then empty while on stays true, which lets
    // the page tell a locked vault from a browser that isn't offered.
    const browser = on ? unlockedOwner()?.runtime.browser : null
    if (!browser) return { on, sessions: [], requests: [], activity: [] }
    return {
      on,
      sessions: browser.sessions.list().map((session) => ({
        ...session,
        expiresAt: isoTime(session.expiresAt),
        startedAt: isoTime(session.startedAt),
        lastActiveAt: isoTime(session.lastActiveAt),
      })),
      requests: ownerQueue.list().map((request) => ({
        ...request,
        createdAt: isoTime(request.createdAt),
        expiresAt: isoTime(request.expiresAt),
      })),
      activity: browser.audit
        .rows()
        .slice(-SHOWN_DECISIONS)
        .reverse()
        .map(({ at, site, actionClass, outcome, sessionId, agentId, purpose }) => {
          return { time: isoTime(at), site, actionClass, outcome, sessionId, agentId, purpose }
        }),
    }
  }

  async function endBrowserSession(id: unknown): Promise<true> {
    assertOffered()
    if (!isId(id)) refuse("That isn't a browser session.")
    // While locked there is no runtime, and the empty object leads to the same refusal as a
    // session that is over.
    const { browser, cloud } = unlockedOwner()?.runtime ?? {}
    if (!browser?.sessions.isLive(id)) refuse('That browser session has already ended.')
    // The session has the id of its ticket, and ends with it.
    cloud!.revoke(id)
    return true
  }

  async function answerBrowser(id: unknown, answer: unknown): Promise<true> {
    assertOffered()
    // One error serves a malformed id, an answer that isn't text and an answer that the queue
    // doesn't take, so the page can't tell these apart.
    const nothingWaits = refusal('There is nothing waiting for that answer.')
    if (!isId(id) || typeof answer !== 'string') throw nothingWaits
    // Asked before the queue, so that a question lost to a lock is answered with the reason and
    // not as unknown.
    if (!unlockedOwner()) refuse('Unlock Tavra first.')
    if (!ownerQueue.answer(id, answer)) throw nothingWaits
    return true
  }

  async function createBrowserSession(input: unknown): Promise<CopiedTicket> {
    assertOffered()
    // The shape is checked before the unlock, so input that isn't a record is refused without
    // waiting for the owner.
    const request = fieldsOf(input, "That isn't a valid browser session.")
    const owner = await requireUnlocked()
    const { browser, cloud } = owner.runtime
    if (!browser || !cloud) refuse("Cloud tickets aren't available.")
    // The clock is read after the unlock, so the time spent there takes nothing off the session.
    // The id is "tb_" and 24 hex digits, from 12 random bytes.
    const grant = { grantId: `tb_${randomBytes(12).toString('hex')}`, ...grantIn(request, clock()) }
    // Its result isn't used, but if it fails, no ticket is made.
    await installId()
    const { id } = await cloud.createBrowserTicket(grant)
    // A lock has ended the session.
    if (!owner.isCurrent()) refuse('Unlock Tavra first.')
    return { id, copied: true, expiresAt: isoTime(grant.expiresAt) }
  }

  return {
    browserSessions,
    endBrowserSession,
    answerBrowser,
    createBrowserSession,
  } satisfies ShieldBrowserMethods
}

/** Checks what the owner has filled in. Each refusal is a sentence for her. */
function grantIn(request: Record<string, unknown>, now: number): Omit<BrowserGrant, 'grantId' | 'runId'> {
  // A request without an item and one with null mean the same: no saved login.
  const itemId = request.itemId ?? null
  if (itemId !== null && !isId(itemId)) refuse('Choose a saved login from your vault.')
  const allowedHosts = orRefuse(() => normalizeAllowedHosts(request.allowedHosts), 'Add at least one site.')
  const actionRules = orRefuse(
    () => normalizeActionRules(request.actionRules),
    "Those action rules aren't valid. Security changes and delete can't be switched on, and payments always ask.",
  )
  // An empty text gets the default as well, before the check below sees it.
  const purpose = request.purpose || 'Browser session'
  if (!isPurpose(purpose)) refuse('Say what the session is for in up to 200 characters.')
  const { expiresInMinutes } = request
  // The upper bound comes before the lower one: 5 and 1440 minutes pass, 4 and 1441 don't.
  if (!isWithin(expiresInMinutes, MAX_MINUTES, 5)) refuse('A browser session lasts from 5 minutes to 24 hours.')
  // For 60 minutes this is now plus 3,600,000 milliseconds.
  const expiresAt = now + expiresInMinutes * MINUTE_MS
  return { agentId: 'owner-started', itemId, allowedHosts, actionRules, purpose, expiresAt }
}

/**
 * Swaps whatever the check throws for one sentence that the owner can act on. The first error is
 * dropped, so a check shouldn't be used here if its own message matters.
 */
function orRefuse<Checked>(check: () => Checked, sentence: string): Checked {
  try {
    return check()
  } catch {
    refuse(sentence)
  }
}
