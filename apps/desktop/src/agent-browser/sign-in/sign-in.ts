/**
 * Signing in with the saved login. The agent sees neither what is typed nor the page that gets it.
 *
 * What was found on a page holds for that page alone: it can leave while the vault is read, and the password would land
 * somewhere else. So each step names the document that it is meant for.
 */
import { setTimeout } from 'node:timers/promises'
import { askPage, assertNoSiteRefused, readFromPage, waitForPage } from '../gate/ask-page.ts'
import { BrowserRefusal } from '../gate/browser-refusal.ts'
import { record } from '../gate/record-decision.ts'
import { waitForSending, waitForWayOn } from '../gate/wait-for-way-on.ts'
import { openChangeWindow } from '../network/change-window.ts'
import type { NeedsOwnerReason } from '../owner/needs-owner.ts'
import type { ElementDescriptor, PageProbe } from '../page/page-answers.ts'
import { decideAction } from '../rules/action-rules.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { handOver, handOverIfStopped } from './hand-over.ts'
import type { LentLogin } from './login-lender.ts'
import {
  isSentToSignIn,
  isSignInAddress,
  type LoginPage,
  type LoginPurpose,
  purposeOf,
  purposeOfNext,
} from './login-purpose.ts'
import { hasSignedIn } from './signed-in-sites.ts'

/**
 * Null when all went well. `no_answer`: the form was sent, and no page came. `same_document`: a script has sent it, and has put
 * the next page in the place of the form.
 */
type Outcome = NeedsOwnerReason | 'no_answer' | 'same_document' | null

/** What a page asks for. */
type Asked = 'user_name' | 'password' | 'code'

type ProbedPage = PageProbe & { document: string }

interface LoginForm {
  asked: Asked
  page: ProbedPage
  /** "failed" where the sign-in that Tavra has just sent is asked for again. */
  purpose: LoginPurpose | 'failed'
  /** The button that sends it, or null when the browser itself doesn't send it: the gate would refuse what a script sends. */
  button: (ElementDescriptor & { id: string }) | null
}

/** Returns whether it has signed in. Fails when that is the owner's to do, or not allowed. */
export async function signInIfAsked(session: BrowserSession): Promise<boolean> {
  const page = await readFromPage(session, 'probe', [])
  if (page.document === session.ownersDocument) return false
  const { grant, services } = session
  // Nobody can tell what a frame does with the password.
  const isInFrame = page.frame !== null && isAllowedUrl(grant.allowedHosts, page.frame, services)
  if (isInFrame) return handOver(session, 'password_unsure')
  const form = await findForm(session, page)
  if (!form) return false

  const { purpose, asked } = form
  if (purpose === 'delete' || purpose === 'account_security') {
    record(session, purpose, 'blocked')
    throw new BrowserRefusal('ACTION_DENIED', { class: purpose })
  }
  if (purpose !== 'sign_in') return handOver(session, reasonFor(session, form))

  const { itemId } = grant
  const { credentials } = services
  if (!itemId || !credentials) return handOver(session, 'no_saved_login')
  if (decideAction(grant.actionRules, 'form_fill') === 'deny') {
    record(session, 'form_fill', 'blocked')
    throw new BrowserRefusal('ACTION_DENIED', { class: 'form_fill' })
  }
  if (!form.button) return handOver(session, asked === 'code' ? 'two_factor_code' : 'sign_in_unsupported')

  // Where the page wanted to go before has nothing to do with the sign-in.
  session.driver.takeBlocked()
  const { origin, host: site } = new URL(form.button.pageUrl)
  record(session, 'form_fill', 'allowed', site)
  let outcome: Outcome
  try {
    outcome = await credentials.withLogin({ itemId, site, origin, sessionId: session.id }, (login) => {
      session.redactor.add(login.password)
      return enter(session, form, login, origin)
    })
  } catch {
    outcome = 'sign_in_unsupported'
  }
  assertNoSiteRefused(session)
  handOverIfStopped(session)
  if (outcome === 'no_answer') throw new BrowserRefusal('PAGE_UNAVAILABLE')
  if (outcome === 'same_document') await loadAnew(session)
  else if (outcome) return handOver(session, outcome)
  if (session.signedInSites.has(site)) session.signedInSites.add(siteOf(session.driver.url()))
  // The page behind it may want the login too, and for something else.
  await signInIfAsked(session)
  return true
}

/** The agent gets nothing of a document that has had the password, whatever it shows by now. */
async function loadAnew(session: BrowserSession) {
  const { driver, lastTyped, wantedUrl } = session
  const here = driver.url()
  const url = wantedUrl && placeOf(here) === placeOf(lastTyped?.url ?? '') ? wantedUrl : here
  openChangeWindow(session, { actionClass: 'read', site: siteOf(url), linkTarget: url })
  await waitForPage(session, driver.navigate(url))
}

/** Returns null where nobody is asked for a login. */
async function findForm(session: BrowserSession, page: ProbedPage): Promise<LoginForm | null> {
  const { login, otp, userName, document } = page
  const asked = askedOn(page)
  const field = asked === 'password' ? login : asked === 'code' ? otp : userName
  if (!asked || !field) return null

  const button = field.submitId ? await describeButton(session, field.submitId, document) : null
  const form = { asked, page, button: button?.submit ? button : null }
  const { url, title, headings } = await readFromPage(session, 'snapshotInternal', [], document)
  const words = {
    address: session.driver.url() || url,
    title,
    headings: [...headings, ...page.headings],
    about: page.about,
    label: button?.label ?? '',
    sendsTo: page.sendsTo,
    money: button?.money ?? { amount: null, currency: null, recipient: null },
  }
  const purpose = belongsToSignIn(session, asked) ? purposeOfNext(words) : purposeOfFirst(session, form, words)
  // A field for an address of mail can be for anything, such as a newsletter.
  const isAskedAgain = purpose === 'failed' && session.lastTyped?.what === 'user_name'
  const isForLogin = purpose === 'sign_in' && (userName?.isCertain || isSignInAddress(words.address))
  return asked === 'user_name' && !isForLogin && !isAskedAgain ? null : { ...form, purpose }
}

function askedOn({ login, otp, userName }: PageProbe): Asked | null {
  if (login && !login.passwordFilled) return 'password'
  if (otp && !otp.filled) return 'code'
  return userName && !userName.filled ? 'user_name' : null
}

async function describeButton(session: BrowserSession, id: string, document: string) {
  const answer = await askPage(session, 'describe', [id, 'click'], document)
  // Behind the barrier, Tavra has typed already.
  return answer.error ? null : { ...answer.descriptor, id }
}

/**
 * A user name leads to the password, and a password to a code, on the same site. But once the agent is where it wanted to go,
 * the sign-in is over, and a code confirms something else.
 */
function belongsToSignIn({ lastTyped, wantedUrl, driver }: BrowserSession, asked: Asked): boolean {
  if (!lastTyped) return false
  const here = driver.url()
  const isThere = placeOf(here) === placeOf(wantedUrl) && placeOf(here) !== placeOf(lastTyped.url)
  const expected = { user_name: 'password', password: 'code' } as const
  return expected[lastTyped.what] === asked && siteOf(lastTyped.url) === siteOf(here) && !isThere
}

function purposeOfFirst(
  session: BrowserSession,
  { asked, page, button }: Omit<LoginForm, 'purpose'>,
  words: LoginPage,
): LoginForm['purpose'] {
  const purpose = purposeOf(words)
  // A page that asks for a code tells nothing of the account.
  if (asked === 'code') return purpose === 'delete' ? 'delete' : 'other'
  if (purpose !== 'sign_in' && purpose !== 'unsure') return purpose
  const { fieldCount = 0, passwordCount = 0, hasNewPassword = false, hasPayment = false } = button?.form ?? {}
  if (passwordCount > 1 || hasNewPassword || hasPayment) return 'other'
  const { lastTyped, ledByForm, driver } = session
  if (lastTyped && purpose === 'sign_in') {
    const isSameForm = placeOf(lastTyped.url) === placeOf(driver.url()) || lastTyped.sentTo === button?.submit?.url
    return isSameForm ? 'failed' : 'other'
  }
  if (lastTyped || ledByForm !== 'no' || hasSignedIn(session, siteOf(driver.url()))) return 'other'
  // What is sent to the sign-in needs no name that Tavra knows, and some devices want a password alone.
  const isWhole = page.login ? page.login.hasUserName || isSentToSignIn(words.sendsTo) : fieldCount <= 2
  return isWhole ? purpose : 'unsure'
}

function reasonFor({ lastTyped }: BrowserSession, { asked, purpose }: LoginForm): NeedsOwnerReason {
  if (purpose === 'failed') return 'sign_in_failed'
  if (asked === 'code') return 'code_again'
  if (purpose === 'unsure') return 'password_unsure'
  // A user name can also lead to the sign-in of another site.
  return lastTyped?.what === 'user_name' ? 'sign_in_unsupported' : 'password_again'
}

const placeOf = (address: string) => address.replace(/[?#].*/, '')

/** Fills in what the page asks for, and then what the next ones do. */
async function enter(session: BrowserSession, form: LoginForm, login: LentLogin, origin: string): Promise<Outcome> {
  const { asked, page, button } = form
  const code = asked === 'code' ? login.totp() : null
  if (asked === 'code' && !(button && code)) return 'two_factor_code'
  // The vault has lent the login to the first page, and so to no other site.
  if (!button || new URL(button.pageUrl).origin !== origin) return 'sign_in_unsupported'
  const fill = (id: string, text: string) => readFromPage(session, 'fill', [id, text], page.document)
  if (typeof code === 'string') {
    await fill(page.otp!.inputId, code)
  } else if (asked === 'user_name') {
    if (!login.username) return 'sign_in_unsupported'
    await fill(page.userName!.inputId, login.username)
  } else {
    const { usernameId, hasUserName, passwordId } = page.login!
    // Once Tavra has typed it, another field is for something else.
    const isForUserName = hasUserName || !session.lastTyped
    if (usernameId && isForUserName && login.username) await fill(usernameId, login.username)
    await fill(passwordId, login.password)
    session.signedInSites.add(siteOf(button.pageUrl))
  }
  const failure = await send(session, page.document, button)
  if (failure) return failure

  session.lastTyped = asked === 'code' ? null : { what: asked, url: button.pageUrl, sentTo: button.submit!.url }
  const next = await findNextForm(session, page.document)
  if (next === 'same_page') return (await hasGone(session, asked)) ? 'same_document' : 'sign_in_failed'
  return next?.purpose === 'sign_in' ? enter(session, next, login, origin) : null
}

/** Returns null where nothing more belongs to the sign-in, or the page is still on its way: it is looked at again then. */
async function findNextForm(session: BrowserSession, document: string): Promise<LoginForm | 'same_page' | null> {
  try {
    const next = await readFromPage(session, 'probe', [])
    if (next.document === document) return 'same_page'
    const asked = askedOn(next)
    return asked && belongsToSignIn(session, asked) ? await findForm(session, next) : null
  } catch {
    return null
  }
}

const ANSWER_MS = 3000

/** Whether the page asks for this no more. A script may need a moment for the answer. */
async function hasGone(session: BrowserSession, asked: Asked): Promise<boolean> {
  const untilMs = performance.now() + ANSWER_MS
  while (performance.now() < untilMs) {
    const page = await readFromPage(session, 'probe', []).catch(() => null)
    if (page && !(asked === 'password' ? page.login : asked === 'code' ? page.otp : page.userName)) return true
    await setTimeout(100)
  }
  return false
}

/** Presses the button, and lets through the one request that it stands for. */
async function send(session: BrowserSession, document: string, button: LoginForm['button'] & object): Promise<Outcome> {
  const { submit } = await readFromPage(session, 'submitInfo', [button.id], document)
  // The page has turned the form elsewhere since it was judged.
  if (!submit || submit.url !== button.submit?.url) return 'sign_in_unsupported'
  const site = siteOf(button.pageUrl)
  const changeWindow = openChangeWindow(session, { actionClass: 'form_fill', site, submit, isSignIn: true })
  await readFromPage(session, 'tavraClick', [button.id], document)
  await waitForSending(session, changeWindow)
  const hasSettled = await waitForWayOn(session, changeWindow)
  if (!changeWindow.isSent) {
    // Nothing of it may go late.
    session.changeWindow = null
    return 'sign_in_unsupported'
  }
  return hasSettled ? null : 'no_answer'
}
