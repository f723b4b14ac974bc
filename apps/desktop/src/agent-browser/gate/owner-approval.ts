/**
 * The owner's yes to exactly one action, once, and her no for as long as the session lasts.
 *
 * What she is asked about is kept as a digest of all that matters in it. The agent repeats its call to hear her answer, and
 * if anything has changed by then, the call is another question. A question that has expired is no answer, so the agent may
 * ask it again. Only she takes back a no: by doing it herself, or in another session.
 */
import { createHash } from 'node:crypto'
import type { ActionDetail } from '../owner/owner-queue.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import type { BrowserSession, OwnerApproval } from '../sessions/browser-session.ts'
import { assertLive, BrowserRefusal, ownerHasDeclined, RETRY_MS } from './browser-refusal.ts'
import type { Deed } from './declined-deeds.ts'
import { recordOrRefuse } from './record-decision.ts'

const MAX_APPROVALS = 3

export interface Question {
  subject: string
  /** All that makes this action this one. */
  capture: object
  /** What it would send, as far as that is known. */
  deeds: readonly Deed[]
  actionClass: JudgedClass
  site: string
  detail: ActionDetail
}

/** Fails for what the owner or her rules have declined, also where she wouldn't be asked about it. */
export function assertNotDeclined({ declined }: BrowserSession, deeds: readonly Deed[], actionClass: JudgedClass) {
  const found = deeds.map(declined.find).find((each) => each !== undefined)
  if (found) throw ownerHasDeclined(actionClass, found.deniedClass)
}

/** Returns once for each yes. Otherwise it fails, and the owner is being asked or has refused. */
export function assertApproved(session: BrowserSession, question: Question): void {
  const { approvals, declinedQuestions } = session
  const digest = digestOf(question.capture)
  dropOutdated(session, question.subject, digest)
  if (declinedQuestions.has(asReadByOwner(question))) throw ownerHasDeclined(question.actionClass)

  const approval = approvals.get(digest) ?? ask(session, digest, question)
  approval.subject = question.subject
  if (approval.status === 'pending') {
    throw new BrowserRefusal('NEEDS_OWNER', {
      reason: 'approval',
      class: question.actionClass,
      message: 'Your agent needs you in Tavra.',
      retryAfterMs: RETRY_MS,
    })
  }
  approvals.delete(digest)
  if (approval.status === 'approved') return
  if (approval.status === 'failed') throw ownerHasDeclined(question.actionClass)
  throw new BrowserRefusal('ACTION_DENIED', { class: question.actionClass, reason: 'approval_expired' })
}

const digestOf = (what: object) => createHash('sha256').update(JSON.stringify(what)).digest('hex')

/** Another delivery note makes no other payment: it costs the same and goes to the same. Another message is another one. */
function asReadByOwner({ actionClass, capture, detail }: Question): string {
  if (actionClass !== 'pay_buy') return digestOf(capture)
  return digestOf({ ...detail, heading: detail.heading?.replace(/\d+/g, '') })
}

function dropOutdated({ approvals }: BrowserSession, subject: string, digest: string) {
  for (const [other, approval] of approvals) {
    if (approval.subject !== subject || other === digest) continue
    approvals.delete(other)
    approval.asked.cancel()
  }
}

/** The agent may have asked about the same in several ways at once. */
function dropDeclined({ approvals, declined }: BrowserSession) {
  for (const [digest, { deeds, asked }] of approvals) {
    if (!deeds.some(declined.has)) continue
    approvals.delete(digest)
    asked.cancel()
  }
}

function ask(session: BrowserSession, digest: string, question: Question): OwnerApproval {
  const { subject, deeds, actionClass, site, detail } = question
  const { id: sessionId, approvals, services, driver } = session
  const pageUrl = driver.url()
  assertLive(session)
  makeRoom(approvals, actionClass)
  recordOrRefuse(session, actionClass, 'asked', site)
  const asked = services.owner.ask({ kind: 'approve_action', sessionId, site, actionClass, detail })
  const approval: OwnerApproval = { subject, deeds, status: 'pending', asked }
  approvals.set(digest, approval)

  function answered(status: OwnerApproval['status']) {
    approval.status = status
    services.changed()
  }
  function declined() {
    session.declinedQuestions.add(asReadByOwner(question))
    for (const deed of deeds) session.declined.add(deed, pageUrl)
    approvals.delete(digest)
    dropDeclined(session)
    services.changed()
  }
  asked.result.then(
    (answer) => (answer === 'approved' || answer === 'expired' ? answered(answer) : declined()),
    () => answered('failed'),
  )
  services.changed()
  return approval
}

/** An answer that the agent hasn't fetched makes room for the next question. An open question doesn't. */
function makeRoom(approvals: BrowserSession['approvals'], actionClass: JudgedClass) {
  if (approvals.size < MAX_APPROVALS) return
  const answered = [...approvals].find(([, { status }]) => status !== 'pending')
  if (!answered) throw new BrowserRefusal('ACTION_DENIED', { class: actionClass, reason: 'too_many_pending' })
  approvals.delete(answered[0])
}
