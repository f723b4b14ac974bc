/*
 * Turns a session's answer into an HTTP status: success first, then an ended session, then the
 * refusal's code.
 */
import type { RefusalCode } from '../gate/browser-refusal.ts'

const STATUSES: Partial<Record<RefusalCode, number>> = {
  BAD_REQUEST: 400,
  NOT_TYPEABLE: 400,
  ACTION_DENIED: 403,
  SITE_NOT_ALLOWED: 403,
  BROWSER_OFF: 404,
  NO_SESSION: 404,
  ELEMENT_NOT_FOUND: 404,
  NEEDS_OWNER: 409,
  SIGNING_IN: 409,
  SESSION_EXISTS: 409,
  TOO_MANY_SESSIONS: 429,
  LIMIT_REACHED: 429,
  PAGE_UNAVAILABLE: 502,
  BROWSER_UNAVAILABLE: 503,
  AUDIT_UNAVAILABLE: 503,
}

/** Returns the HTTP status for a session's answer. */
export function statusOf(answer: { ok: boolean; ended?: true; code?: RefusalCode }): number {
  if (answer.ok) return 200
  // Comes before the code: LIMIT_REACHED gives 410 once the session has ended, otherwise 429.
  if (answer.ended) return 410
  return (answer.code && STATUSES[answer.code]) ?? 400
}
