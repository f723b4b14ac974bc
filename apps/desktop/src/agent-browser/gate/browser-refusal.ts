/** Why a call of the agent has failed. Nothing from the page stands in it. */
import { NEEDS_OWNER_TEXT, type NeedsOwnerReason } from '../owner/needs-owner.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import type { EndCode } from '../sessions/end-codes.ts'

export const RETRY_MS = 2000

export type RefusalCode =
  | EndCode
  | 'BROWSER_OFF'
  | 'TOO_MANY_SESSIONS'
  | 'SESSION_EXISTS'
  | 'BROWSER_UNAVAILABLE'
  | 'NO_SESSION'
  | 'NEEDS_OWNER'
  | 'BAD_REQUEST'
  | 'SIGNING_IN'
  | 'ELEMENT_NOT_FOUND'
  | 'NOT_TYPEABLE'
  | 'PAGE_UNAVAILABLE'
  | 'SITE_NOT_ALLOWED'
  | 'ACTION_DENIED'
  | 'AUDIT_UNAVAILABLE'

export interface Refusal {
  ok: false
  code: RefusalCode
  /** The session is over. */
  ended?: true
  class?: JudgedClass
  reason?: string
  site?: string
  message?: string
  retryAfterMs?: number
}

/** Ends the agent's call with an answer, and maybe its session too. */
export class BrowserRefusal extends Error {
  readonly answer: Refusal
  readonly sessionEnd: EndCode | null

  constructor(code: RefusalCode, fields: Omit<Refusal, 'ok' | 'code'> = {}, sessionEnd: EndCode | null = null) {
    super(code)
    this.answer = { ok: false, code, ...fields }
    this.sessionEnd = sessionEnd
  }
}

export function ownerIsNeeded(reason: NeedsOwnerReason) {
  return new BrowserRefusal('NEEDS_OWNER', { reason, message: NEEDS_OWNER_TEXT[reason], retryAfterMs: RETRY_MS })
}

/** It stays declined in this session. Where her rules have done it, `deniedClass` is the class that they don't allow. */
export function ownerHasDeclined(actionClass: JudgedClass, deniedClass: JudgedClass | null = null) {
  if (deniedClass) return new BrowserRefusal('ACTION_DENIED', { class: deniedClass })
  return new BrowserRefusal('ACTION_DENIED', { class: actionClass, reason: 'owner_declined' })
}

/** For steps that wait: nobody is asked anything for a session that has ended meanwhile. */
export function assertLive({ hasEnded }: { hasEnded: boolean }) {
  if (hasEnded) throw new BrowserRefusal('NO_SESSION')
}
