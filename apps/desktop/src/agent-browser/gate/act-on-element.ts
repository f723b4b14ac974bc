/** The agent clicks an element or types into it. */
import { createHash } from 'node:crypto'
import { classifyAction } from '../classifier/classify-action.ts'
import { openChangeWindow } from '../network/change-window.ts'
import type { ActionKind, ElementDescriptor, ExpectedView, Money, PageError } from '../page/page-answers.ts'
import { redactAnswer } from '../redaction/digest-redactor.ts'
import { decideAction, type JudgedClass } from '../rules/action-rules.ts'
import { isAllowedUrl, siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession, ChangeWindow } from '../sessions/browser-session.ts'
import { checkForOwner } from '../sign-in/check-for-owner.ts'
import { closeOwnersPage, handOverIfStopped } from '../sign-in/hand-over.ts'
import { signInIfAsked } from '../sign-in/sign-in.ts'
import { addressWithoutKeys } from '../words/secrets-on-page.ts'
import { askPage, lookAtPage, readFromPage, waitForPage } from './ask-page.ts'
import { BrowserRefusal, RETRY_MS } from './browser-refusal.ts'
import type { Deed } from './declined-deeds.ts'
import { isOwnLink } from './offered-addresses.ts'
import { assertApproved, assertNotDeclined, type Question } from './owner-approval.ts'
import { originAndPath, placeOf } from './place-of.ts'
import { record, recordOrRefuse } from './record-decision.ts'
import { waitForSending, waitForWayOn } from './wait-for-way-on.ts'
import { failureOf, isForSending, REFUSED, SENT, withMessage } from './what-was-sent.ts'

const MAX_TEXT = 2000
/** The owner is shown all of it. */
const MAX_ACCOUNT = 40
const READ_AGAIN = { message: 'read() again to get current element ids' }

export interface ActionView {
  ok: true
  class: JudgedClass
  url: string
}

/** What is about to happen: one element, as it stood in one document, and the text to type there. */
interface Action {
  kind: ActionKind
  id: string
  text: string | null
  element: ElementDescriptor
  document: string
  site: string
  actionClass: JudgedClass
  /** What it costs, as far as that is certain. */
  paid: Money | null
  /** Where else the agent has read what it may be typing here. */
  readFrom: string[]
}

export async function clickElement(session: BrowserSession, args: { id?: unknown }): Promise<ActionView> {
  const action = await judgeAction(session, 'click', readId(args.id), null)
  const { element, site, actionClass } = action
  if (actionClass === 'pay_buy') reserveSpend(session)
  recordOrRefuse(session, actionClass, 'allowed', site)

  session.driver.takeBlocked()
  session.lateRefusal = 'none'
  session.ledByForm = formBehind(session, element, actionClass)
  const { hrefFull: linkTarget, submit } = element
  const changeWindow = openChangeWindow(session, { actionClass, site, linkTarget, submit })
  try {
    return await click(session, action, changeWindow)
  } catch (error) {
    session.isSentUntold = changeWindow.isSent
    handOverIfStopped(session)
    if (changeWindow.isSent) throw withMessage(error, SENT)
    // The agent will try again, so the page mustn't send it late.
    session.changeWindow = null
    throw changeWindow.hasRefusedChange ? withMessage(error, REFUSED) : error
  }
}

/** Sites ask for the password again behind a form, often with a page in between on which one only goes on. */
function formBehind(
  { ledByForm }: BrowserSession,
  { form, leadsHere, hrefFull }: ElementDescriptor,
  actionClass: JudgedClass,
) {
  // A harmless button in a form needn't send it.
  if (form && (actionClass !== 'read' || hrefFull))
    return ['read', 'form_fill'].includes(actionClass) && ledByForm !== 'serious' ? 'harmless' : 'serious'
  return hrefFull && !leadsHere && ledByForm === 'harmless' ? 'no' : ledByForm
}

async function click(session: BrowserSession, action: Action, changeWindow: ChangeWindow): Promise<ActionView> {
  const { id, element, document, actionClass } = action
  const mayOpenForm = ['send_post', 'unknown'].includes(actionClass)
  const fieldsBefore = mayOpenForm ? await countFields(session) : 0
  const { error } = await askPage(session, 'click', [id, judgedView(element)], document)
  assertDone(session, action, error)
  await waitForPage(session)
  if (isForSending(actionClass, element)) {
    await waitForSending(session, changeWindow)
    const hasCome = await (changeWindow.isSent ? waitForWayOn(session, changeWindow) : session.driver.settle())
    await waitForPage(session, Promise.resolve(hasCome))
  }
  handOverIfStopped(session)

  let hasSignedIn = false
  return lookAtPage(session, async () => {
    const { document: nextDocument } = await readFromPage(session, 'probe', [])
    const isSamePage = nextDocument === document
    const hasMoreFields = mayOpenForm && isSamePage && (await countFields(session)) > fieldsBefore
    const failure = failureOf(changeWindow, isSamePage, hasMoreFields)
    if (failure) {
      session.lateRefusal = 'none'
      throw new BrowserRefusal('PAGE_UNAVAILABLE', { message: failure })
    }
    hasSignedIn = (await signInIfAsked(session)) || hasSignedIn
    const isPlainRead = actionClass === 'read' && element.href !== '' && !hasSignedIn
    const page = await checkForOwner(session, isPlainRead ? element.hrefFull : null)
    if (actionClass === 'read') session.readableDocument = page.document
    return redactAnswer<ActionView>(session.redactor, {
      ok: true,
      class: actionClass,
      url: addressWithoutKeys(page.url),
    })
  })
}

export async function typeText(session: BrowserSession, args: { id?: unknown; text?: unknown }): Promise<ActionView> {
  const id = readId(args.id)
  const { text } = args
  if (typeof text !== 'string' || text.length > MAX_TEXT) {
    throw new BrowserRefusal('BAD_REQUEST', { message: 'text must be a string of up to 2000 characters' })
  }
  const action = await judgeAction(session, 'type', id, text)
  const { element, document, site, actionClass } = action
  recordOrRefuse(session, actionClass, 'allowed', site)

  session.driver.takeBlocked()
  session.lateRefusal = 'none'
  // What is typed now mustn't go with an earlier change.
  session.changeWindow = null
  session.written.add(element, text, document)
  const { error } = await askPage(session, 'type', [id, text, judgedView(element)], document)
  assertDone(session, action, error)
  await waitForPage(session)
  const url = addressWithoutKeys(originAndPath(session.driver.url()))
  return redactAnswer(session.redactor, { ok: true, class: actionClass, url })
}

/** Returns what the rules or the owner allow, and fails for everything else. */
async function judgeAction(session: BrowserSession, kind: ActionKind, id: string, text: string | null) {
  await closeOwnersPage(session)
  handOverIfStopped(session)
  const { grant, services, agentsDocument } = session
  // On another page the same id is another element.
  if (!agentsDocument) throw refusalFor('not_found', READ_AGAIN)
  const answer = await askPage(session, 'describe', [id, kind], agentsDocument)
  if (answer.error) throw refusalFor(answer.error, READ_AGAIN)
  const { descriptor: element, document } = answer
  const site = siteOf(element.pageUrl)
  if (!isAllowedUrl(grant.allowedHosts, element.pageUrl, services)) {
    record(session, 'read', 'blocked', site)
    throw new BrowserRefusal('SITE_NOT_ALLOWED', { site }, 'OWNER_ENDED')
  }

  const isByPeople = element.isByPeople || (element.hrefFull !== '' && !isOwnLink(session, element.hrefFull, site))
  const ownClass = classifyAction({ ...element, isByPeople, hasSocket: session.sockets.isOpen() })
  const isNearDeclined = element.hrefFull !== '' && session.declined.isNear({ method: 'GET', url: element.hrefFull })
  const actionClass = ownClass === 'read' && isNearDeclined ? 'unknown' : ownClass
  const readFrom = kind === 'type' ? [...session.readSites].filter((other) => other !== site) : []
  const judged = { kind, id, text, element, document, site, actionClass, readFrom }
  const action: Action = { ...judged, paid: paymentIn(session, judged) }
  const rule = decideAction(grant.actionRules, actionClass)
  if (rule === 'deny') {
    // The same address may stand elsewhere under harmless words.
    if (kind === 'click') for (const deed of deedsOf(action)) session.declined.add(deed, element.pageUrl, actionClass)
    recordOrRefuse(session, actionClass, 'blocked', site)
    throw new BrowserRefusal('ACTION_DENIED', { class: actionClass })
  }
  assertNotDeclined(session, deedsOf(action), actionClass)
  if (kind === 'click' && actionClass === 'pay_buy' && !action.paid) {
    record(session, actionClass, 'blocked', site)
    throw new BrowserRefusal('ACTION_DENIED', { class: actionClass, reason: 'amount_unreadable' })
  }
  // A page can read each key, so typing sends what the agent has read elsewhere.
  if (rule === 'ask' || (actionClass === 'form_fill' && readFrom.length > 0)) {
    assertApproved(session, questionAbout(action))
  }
  return action
}

/** Returns what the owner can be told of a payment, or null unless sum and recipient are certain. */
function paymentIn(
  { written, driver }: BrowserSession,
  { kind, element, actionClass }: Omit<Action, 'paid'>,
): Money | null {
  // Nothing is paid yet while the agent types, and no letter costs the price that stands beside it.
  if (kind === 'type' || !['pay_buy', 'unknown'].includes(actionClass)) return null
  const { amount, currency, recipient, isForOthers } = element.money
  const isCertain = amount && currency && (recipient || !isForOthers) && !written.areBehind(element.money, driver.url())
  if (!isCertain) return null
  const [account, ...others] = recipient ? written.accountsOf(recipient) : []
  if (!account) return element.money
  // One of them may only pass for the account in a name.
  const isClear = others.length === 0 && account.length <= MAX_ACCOUNT && !/\d{4}/.test(recipient!)
  return isClear ? { ...element.money, recipient: `${recipient}, ${account}` } : null
}

/** Returns what would be sent, as far as the page shows it. */
function deedsOf({ kind, element: { hrefFull, submit, pageUrl }, text }: Action): Deed[] {
  if (kind === 'type') return [{ method: 'POST', url: pageUrl, body: new URLSearchParams({ text: text! }).toString() }]
  if (submit) return [{ method: 'POST', url: submit.url, body: submit.body }]
  return hrefFull ? [{ method: 'GET', url: hrefFull }] : []
}

/** Nobody knows these. But what the owner declines mustn't happen at their addresses either. */
function scriptDeedsOf({ element: { scriptUrls = [] } }: Action): Deed[] {
  return scriptUrls.map((url) => ({ method: 'POST', url, body: '' }))
}

function questionAbout(action: Action): Question {
  const { kind, id, text, element, site, actionClass, readFrom, paid } = action
  const { label, heading, tag, type, role, hrefFull, formActionFull, form, money, submit, pageUrl } = element
  return {
    subject: `${kind}:${id}`,
    capture: {
      version: 1,
      kind,
      site,
      page: pageUrl,
      label,
      // Time may run down in it.
      heading: heading.replace(/\d+/g, ''),
      tag,
      type,
      role,
      link: hrefFull,
      formAction: formActionFull,
      method: form?.method ?? null,
      text,
      money,
      submit: submit && {
        method: submit.method,
        url: submit.url,
        body: createHash('sha256').update(submit.body).digest('hex'),
      },
      class: actionClass,
      readFrom,
    },
    deeds: actionClass === 'read' ? [] : [...deedsOf(action), ...scriptDeedsOf(action)],
    actionClass,
    site,
    detail: {
      page: placeOf(pageUrl),
      what: label,
      heading,
      value: text?.slice(0, 200) ?? null,
      // A link leads to its own address, whatever form it stands in.
      destination: placeOf(hrefFull || formActionFull),
      amount: paid?.amount ?? null,
      currency: paid?.currency ?? null,
      recipient: paid?.recipient ?? null,
      readFrom,
    },
  }
}

/** If any of this has changed by the time of the action, the page does nothing. */
function judgedView({ label, hrefFull, formActionFull, money }: ElementDescriptor): ExpectedView {
  return { label, hrefFull, formActionFull, money }
}

function reserveSpend(session: BrowserSession) {
  if (session.limits.reserveSpend().ok) return
  record(session, 'pay_buy', 'blocked')
  throw new BrowserRefusal('LIMIT_REACHED', { ended: true }, 'LIMIT_REACHED')
}

function assertDone(session: BrowserSession, { actionClass, site }: Action, error: PageError | undefined) {
  if (!error) return
  if (error !== 'changed' && error !== 'other_document') throw refusalFor(error)
  record(session, actionClass, 'blocked', site)
  throw new BrowserRefusal('ACTION_DENIED', { class: actionClass, reason: 'page_changed' })
}

async function countFields(session: BrowserSession): Promise<number> {
  const { elements } = await readFromPage(session, 'snapshotInternal', [])
  return elements.filter(({ tag, value }) => tag !== 'select' && value !== undefined).length
}

function refusalFor(error: PageError, fields = {}): BrowserRefusal {
  if (error === 'signing_in') {
    const message = 'Tavra is signing in. Read again after the page changes.'
    return new BrowserRefusal('SIGNING_IN', { message, retryAfterMs: RETRY_MS })
  }
  return new BrowserRefusal(error === 'not_typeable' ? 'NOT_TYPEABLE' : 'ELEMENT_NOT_FOUND', fields)
}

function readId(id: unknown): string {
  if (typeof id === 'string' && /^e\d{1,6}$/.test(id)) return id
  throw new BrowserRefusal('BAD_REQUEST', { message: 'id must be an element id from read()' })
}
