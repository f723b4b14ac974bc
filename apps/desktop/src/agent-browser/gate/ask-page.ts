/** Calls into the page of a session. A page may hang, leave or lie, so each of them can fail. */
import type { PageAnswer, PageMethod, PageMethods, PageRefusal } from '../page/page-answers.ts'
import { callPage } from '../page/page-controller.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { BrowserRefusal, ownerHasDeclined } from './browser-refusal.ts'
import { record } from './record-decision.ts'

/** The page has gone on to another one meanwhile, or doesn't answer. */
class PageHasLeft extends BrowserRefusal {
  constructor() {
    super('PAGE_UNAVAILABLE')
  }
}

const MOST_TRIES = 4
const TRIES_MS = 5000

/** Looks at a page that may just be on its way, and looks again where it has gone on meanwhile. */
export async function lookAtPage<View>(session: BrowserSession, look: () => Promise<View>): Promise<View> {
  const untilMs = performance.now() + TRIES_MS
  for (let tries = 1; ; tries++) {
    try {
      return await look()
    } catch (error) {
      if (!(error instanceof PageHasLeft) || tries === MOST_TRIES || performance.now() > untilMs) throw error
      await waitForPage(session)
    }
  }
}

/** Returns the page's answer, which may be an error of its own. Where `document` is given, no other page is touched. */
export async function askPage<Method extends PageMethod>(
  { driver, sockets }: BrowserSession,
  method: Method,
  args: Parameters<PageMethods[Method]>,
  document?: string,
): Promise<PageAnswer<Method>> {
  try {
    const answer = await callPage(driver, method, args, document)
    sockets.see(answer.document)
    return answer
  } catch {
    throw new PageHasLeft()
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
  if (answer.error) throw new PageHasLeft()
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
  const { changeWindow } = session
  if (changeWindow?.declined) {
    const { deniedClass } = changeWindow.declined
    changeWindow.declined = null
    throw ownerHasDeclined(changeWindow.actionClass, deniedClass)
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
