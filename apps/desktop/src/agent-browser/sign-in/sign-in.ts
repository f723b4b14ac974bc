/**
 * Signing in with the saved login. The agent sees neither what is typed nor the page that gets it.
 *
 * What was found on a page holds for that page alone: it can leave while the vault is read, and the password would land
 * somewhere else. So each step names the document that it is meant for.
 */
import { askPage, assertNoSiteRefused, readFromPage } from '../gate/ask-page.ts'
import { BrowserRefusal } from '../gate/browser-refusal.ts'
import { assertNotAboutSecurity } from '../gate/page-views.ts'
import { record } from '../gate/record-decision.ts'
import { openChangeWindow } from '../network/change-window.ts'
import type { NeedsOwnerReason } from '../owner/needs-owner.ts'
import type { ElementDescriptor, PageProbe } from '../page/page-answers.ts'
import { decideAction } from '../rules/action-rules.ts'
import { siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { handOver } from './hand-over.ts'
import type { LentLogin } from './login-lender.ts'
import { isCodeButton, isPlainSignIn, isSignInButton, isUserNameButton } from './sign-in-buttons.ts'

const MAX_SIGN_INS = 2

/** Null when all went well. `no_answer`: the form was sent, and no page came. */
type Outcome = NeedsOwnerReason | 'no_answer' | null

/** A form whose button was judged. */
interface JudgedForm {
  document: string
  submitId: string
  button: ElementDescriptor
}

type ProbedPage = PageProbe & { document: string }

/** Returns whether it has signed in. Fails when that is the owner's to do, or not allowed. */
export async function signInIfAsked(session: BrowserSession): Promise<boolean> {
  const page = await readFromPage(session, 'probe', [])
  if (page.document === session.ownersDocument) return false
  const userNameForm = await judgeUserName(session, page)
  if (!asksForLogin(page) && !asksForCode(page) && !userNameForm) {
    session.isSigningIn = false
    return false
  }
  if (asksForLogin(page)) await assertSignsIn(session, page)

  const { grant, services } = session
  const { itemId } = grant
  const { credentials } = services
  if (!itemId || !credentials) return handOver(session, 'no_saved_login')
  if (decideAction(grant.actionRules, 'form_fill') === 'deny') {
    record(session, 'form_fill', 'blocked')
    throw new BrowserRefusal('ACTION_DENIED', { class: 'form_fill' })
  }
  if (session.signIns >= MAX_SIGN_INS) return handOver(session, 'sign_in_failed')
  const form = asksForLogin(page) ? await judgeLogin(session, page) : (userNameForm ?? (await judgeCode(session, page)))
  if (!form) return handOver(session, 'sign_in_unsupported')

  // Where the page wanted to go before has nothing to do with the sign-in.
  session.driver.takeBlocked()
  session.signIns++
  const { origin, host: site } = new URL(form.button.pageUrl)
  record(session, 'form_fill', 'allowed', site)
  let outcome: Outcome
  try {
    outcome = await credentials.withLogin({ itemId, site, origin, sessionId: session.id }, (login) => {
      session.redactor.add(login.password)
      const enter = userNameForm ? enterUserName : asksForLogin(page) ? enterLogin : enterCode
      return enter(session, page, form, login)
    })
  } catch {
    outcome = 'sign_in_unsupported'
  }
  // Nothing that the page sends later rides on the sign-in.
  session.changeWindow = null
  assertNoSiteRefused(session)
  if (outcome === 'no_answer') throw new BrowserRefusal('PAGE_UNAVAILABLE')
  return outcome ? handOver(session, outcome) : true
}

/** Fails on a page about the account's security that asks for the password again: the agent may never see it. */
async function assertSignsIn(session: BrowserSession, { login, document }: ProbedPage) {
  const { url, path, elements } = await readFromPage(session, 'snapshotInternal', [], document)
  const button = elements.find(({ id }) => id === login?.submitId)
  if (!isPlainSignIn(url, button?.label ?? '')) assertNotAboutSecurity(session, path)
}

/** Some sites ask for the password on the next page. */
async function enterUserName(
  session: BrowserSession,
  page: ProbedPage,
  form: JudgedForm,
  login: LentLogin,
): Promise<Outcome> {
  if (!login.username) return 'sign_in_unsupported'
  await readFromPage(session, 'fill', [page.userName!.inputId, login.username], form.document)
  const failure = await send(session, form)
  if (failure) return failure

  const next = await readFromPage(session, 'probe', [])
  if (!asksForLogin(next)) return (await judgeUserName(session, next)) ? 'sign_in_failed' : null
  const nextForm = await judgeLogin(session, next)
  // The vault has lent the login to the first page, and so to no other site.
  if (!nextForm || originOf(nextForm) !== originOf(form)) return 'sign_in_unsupported'
  return enterLogin(session, next, nextForm, login)
}

async function enterLogin(
  session: BrowserSession,
  page: ProbedPage,
  form: JudgedForm,
  login: LentLogin,
): Promise<Outcome> {
  const { usernameId, passwordId } = page.login!
  if (usernameId && login.username) await readFromPage(session, 'fill', [usernameId, login.username], form.document)
  await readFromPage(session, 'fill', [passwordId, login.password], form.document)
  const failure = await send(session, form)
  if (failure) return failure

  session.isSigningIn = true
  const next = await readFromPage(session, 'probe', [])
  if (asksForLogin(next)) return 'sign_in_failed'
  if (asksForCode(next)) return enterCode(session, next, await judgeCode(session, next), login)
  return next.login && !asksForCode(page) ? 'sign_in_failed' : null
}

async function enterCode(
  session: BrowserSession,
  page: ProbedPage,
  form: JudgedForm | null,
  login: LentLogin,
): Promise<Outcome> {
  const code = login.totp()
  if (typeof code !== 'string' || !code || !page.otp?.submitId) return 'two_factor_code'
  if (!form) return 'sign_in_unsupported'
  session.redactor.add(code)
  await readFromPage(session, 'fill', [page.otp.inputId, code], form.document)
  return send(session, form)
}

/** Presses the button, and lets through the one request that it stands for. */
async function send(session: BrowserSession, { document, submitId, button }: JudgedForm): Promise<Outcome> {
  const { submit } = await readFromPage(session, 'submitInfo', [submitId], document)
  // The page has turned the form elsewhere since it was judged.
  if (!submit || submit.url !== button.submit?.url) return 'sign_in_unsupported'
  const changeWindow = openChangeWindow(session, { actionClass: 'form_fill', site: siteOf(button.pageUrl), submit })
  await readFromPage(session, 'tavraClick', [submitId], document)
  const hasSettled = await session.driver.settle()
  if (!changeWindow.isSent) return 'sign_in_unsupported'
  return hasSettled ? null : 'no_answer'
}

async function judgeUserName(session: BrowserSession, page: ProbedPage): Promise<JudgedForm | null> {
  return judge(session, page.document, page.userName?.submitId, isUserNameButton)
}

async function judgeLogin(session: BrowserSession, page: ProbedPage): Promise<JudgedForm | null> {
  return judge(session, page.document, page.login?.submitId, isSignInButton)
}

/** Elsewhere a code confirms something, and only the owner knows what. */
async function judgeCode(session: BrowserSession, page: ProbedPage): Promise<JudgedForm | null> {
  return session.isSigningIn ? judge(session, page.document, page.otp?.submitId, isCodeButton) : null
}

async function judge(
  session: BrowserSession,
  document: string,
  submitId: string | null | undefined,
  isRight: (button: ElementDescriptor) => boolean,
): Promise<JudgedForm | null> {
  if (!submitId) return null
  const answer = await askPage(session, 'describe', [submitId, 'click'], document)
  // A form that isn't sent by the browser itself would be refused once the password stands in it.
  if (answer.error || !answer.descriptor.submit || !isRight(answer.descriptor)) return null
  return { document, submitId, button: answer.descriptor }
}

const originOf = ({ button }: JudgedForm) => new URL(button.pageUrl).origin

function asksForLogin({ login }: PageProbe): boolean {
  return login !== null && !login.passwordFilled
}

function asksForCode({ otp }: PageProbe): boolean {
  return otp !== null && !otp.filled
}
