/**
 * The owner's yes to exactly one action, once.
 *
 * What she is asked about is kept as a digest of all that matters in it. The agent repeats its call to hear her answer, and
 * if anything has changed by then, the call is another question.
 */
import { createHash } from 'node:crypto'
import type { ActionDetail } from '../owner/owner-queue.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import type { BrowserSession, OwnerApproval } from '../sessions/browser-session.ts'
import { assertLive, BrowserRefusal, RETRY_MS } from './browser-refusal.ts'
import { recordOrRefuse } from './record-decision.ts'

const MAX_APPROVALS = 3

export interface Question {
  subject: string
  /** All that makes this action this one. */
  capture: object
  actionClass: JudgedClass
  site: string
  detail: ActionDetail
}

/** Returns once for each yes. Otherwise it fails, and the owner is being asked or has refused. */
export function assertApproved(session: BrowserSession, question: Question): void {
  const { approvals } = session
  const digest = createHash('sha256').update(JSON.stringify(question.capture)).digest('hex')
  dropOutdated(session, question.subject, digest)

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
  const reason = approval.status === 'expired' ? 'approval_expired' : 'owner_declined'
  throw new BrowserRefusal('ACTION_DENIED', { class: question.actionClass, reason })
}

function dropOutdated({ approvals }: BrowserSession, subject: string, digest: string) {
  for (const [other, approval] of approvals) {
    if (approval.subject !== subject || other === digest) continue
    approvals.delete(other)
    approval.asked.cancel()
  }
}

function ask(session: BrowserSession, digest: string, { subject, actionClass, site, detail }: Question): OwnerApproval {
  const { id: sessionId, approvals, services } = session
  assertLive(session)
  makeRoom(approvals, actionClass)
  recordOrRefuse(session, actionClass, 'asked', site)
  const asked = services.owner.ask({ kind: 'approve_action', sessionId, site, actionClass, detail })
  const approval: OwnerApproval = { subject, status: 'pending', asked }
  approvals.set(digest, approval)

  function answered(status: OwnerApproval['status']) {
    approval.status = status
    services.changed()
  }
  asked.result.then(
    (answer) => answered(answer === 'approved' || answer === 'expired' ? answer : 'declined'),
    () => answered('declined'),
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
