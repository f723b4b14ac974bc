/** The audit rows of a session. */
import type { BrowserAuditRow } from '../audit/browser-audit.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import { siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { BrowserRefusal } from './browser-refusal.ts'

/**
 * Builds one audit row from a judged action, its outcome and the session's grant. The store's yes
 * or no either goes back to the caller or, in the stricter variant, turns into a refusal.
 */
type Outcome = BrowserAuditRow['outcome']

/** Returns whether the row is stored. */
export function record(
  session: BrowserSession,
  actionClass: JudgedClass,
  outcome: Outcome,
  site = siteOf(session.driver.url()),
): boolean {
  const { id: sessionId, grant, services } = session
  const { grantId, agentId, purpose, runId } = grant
  return services.audit.record({
    sessionId,
    grantId,
    agentId,
    runId: runId ?? sessionId,
    purpose,
    site,
    actionClass,
    outcome,
  })
}

/** For what mustn't happen without its row. */
export function recordOrRefuse(session: BrowserSession, actionClass: JudgedClass, outcome: Outcome, site?: string) {
  // An undefined site still triggers the default in record, so the row then names the site of the
  // driver's present address.
  if (!record(session, actionClass, outcome, site)) throw new BrowserRefusal('AUDIT_UNAVAILABLE')
}
