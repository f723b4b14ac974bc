/** Calls into the page of a session. A page may hang, leave or lie, so each of them can fail. */
import type { PageAnswer, PageMethod, PageMethods, PageRefusal } from '../page/page-answers.ts'
import { callPage } from '../page/page-controller.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { BrowserRefusal } from './browser-refusal.ts'
import { record } from './record-decision.ts'

/** Returns the page's answer, which may be an error of its own. Where `document` is given, no other page is touched. */
export async function askPage<Method extends PageMethod>(
  { driver }: BrowserSession,
  method: Method,
  args: Parameters<PageMethods[Method]>,
  document?: string,
): Promise<PageAnswer<Method>> {
  try {
    return await callPage(driver, method, args, document)
  } catch {
    throw new BrowserRefusal('PAGE_UNAVAILABLE')
  }
}

/** For calls that have no error to tell the agent about. */
export async function readFromPage<Method extends PageMethod>(
  session: BrowserSession,
  method: Method,
  args: Parameters<PageMethods[Method]>,
  document?: string,
): Promise<Exclude<PageAnswer<Method>, PageRefusal>> {
  const answer = await askPage(session, method, args, document)
  if (answer.error) throw new BrowserRefusal('PAGE_UNAVAILABLE')
  return answer as Exclude<PageAnswer<Method>, PageRefusal>
}

/** Waits for what an action has set off. Fails when the page wanted to go where it may not, or never came. */
export async function waitForPage(session: BrowserSession, loading: Promise<boolean> = Promise.resolve(true)) {
  const { driver } = session
  let hasCome = false
  try {
    hasCome = await loading
    hasCome = (await driver.settle()) && hasCome
  } catch {
    // The window is gone.
  }
  assertNoSiteRefused(session)
  if (!hasCome) throw new BrowserRefusal('PAGE_UNAVAILABLE')
}

/** Fails when the page itself has been kept from going to another site. A frame in it doesn't count. */
export function assertNoSiteRefused(session: BrowserSession) {
  const { driver, grant, services } = session
  const refused = driver.takeBlocked()
  const elsewhere = refused.find((address) => !isAllowedUrl(grant.allowedHosts, address, services))
  if (elsewhere !== undefined) {
    const site = siteOf(elsewhere)
    record(session, 'read', 'blocked', site)
    throw new BrowserRefusal('SITE_NOT_ALLOWED', { site })
  }
  if (refused.length > 0) throw new BrowserRefusal('PAGE_UNAVAILABLE')
}
