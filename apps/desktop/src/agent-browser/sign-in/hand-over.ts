/**
 * The window in the owner's hands.
 *
 * She gets it when a page wants something of her. Until she is done, every call of the agent hears what she is asked for.
 * Then the page that she has used is closed to the agent: it may show what she has typed.
 */
import { assertLive, BrowserRefusal, ownerIsNeeded } from '../gate/browser-refusal.ts'
import { record } from '../gate/record-decision.ts'
import type { NeedsOwnerReason } from '../owner/needs-owner.ts'
import { callPage } from '../page/page-controller.ts'
import { siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession, HandOver } from '../sessions/browser-session.ts'

/** Always fails, with what the agent is to hear. */
export function handOver(session: BrowserSession, reason: NeedsOwnerReason, isGuarded = false): never {
  const { reason: asked } = session.handOver ?? begin(session, reason, isGuarded)
  throw ownerIsNeeded(asked)
}

/**
 * Hands it over when the gate has stopped the page on its way on from what was sent. After a sign-in she can go on herself.
 * Otherwise the page could get past the gate in that way: a "Like" would send money at the bank after all.
 */
export function handOverIfStopped(session: BrowserSession): void {
  const { changeWindow } = session
  if (changeWindow?.hasRefusedWay) handOver(session, 'way_stopped', !changeWindow.isSignIn)
}

function begin(session: BrowserSession, reason: NeedsOwnerReason, isGuarded: boolean): HandOver {
  assertLive(session)
  const { id: sessionId, driver, services } = session
  const site = siteOf(driver.url())
  const asked = services.owner.ask({ kind: 'needs_owner', sessionId, site, reason })
  const current: HandOver = { reason, asked, sites: new Set([site]), isGuarded }
  session.handOver = current
  session.changeWindow = null
  session.lastTyped = null
  record(session, 'unknown', 'asked')
  try {
    driver.reveal()
  } catch {
    // She can still answer.
  }
  services.changed()
  asked.result.then(
    (answer) => (answer === 'done' || answer === 'approved' ? takeBack(session, current) : decline(session, current)),
    () => decline(session, current),
  )
  return current
}

/** Closing the window means the same as "Done". */
export function windowWasClosed(session: BrowserSession) {
  const current = session.handOver
  if (!current) return
  current.asked.cancel()
  void takeBack(session, current)
}

async function takeBack(session: BrowserSession, current: HandOver) {
  if (session.handOver !== current) return
  session.isBarrierDue = true
  if (!(await stillWantsLogin(session, current))) for (const site of current.sites) session.signedInSites.add(site)
  await closeOwnersPage(session).catch(() => {})
  if (session.handOver !== current) return
  session.handOver = null
  session.driver.hide()
  session.services.changed()
}

/** She may have solved no more than a captcha. Whatever else she was asked for belongs to signing in. */
async function stillWantsLogin({ driver }: BrowserSession, { reason }: HandOver): Promise<boolean> {
  if (reason !== 'captcha') return false
  const page = await callPage(driver, 'probe', []).catch(() => null)
  return page !== null && !page.error && (page.login !== null || page.userName !== null)
}

/**
 * Closes the page that the owner has used to the agent, if that is still due. It is done when she is, but the page may hang
 * then. So each call of the agent does it first.
 */
export async function closeOwnersPage(session: BrowserSession): Promise<void> {
  if (!session.isBarrierDue) return
  try {
    const { document } = await callPage(session.driver, 'barrier', [])
    session.ownersDocument = document
    session.isBarrierDue = false
  } catch {
    throw new BrowserRefusal('PAGE_UNAVAILABLE')
  }
}

function decline(session: BrowserSession, current: HandOver) {
  if (session.handOver === current) void session.services.end(session, 'OWNER_DECLINED')
}
