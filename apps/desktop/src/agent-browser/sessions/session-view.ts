/** What the owner's screen shows of a session: hosts alone, no address, and nothing of a page. */
import { siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from './browser-session.ts'

export interface SessionView {
  id: string
  grantId: string
  site: string
  allowedHosts: string[]
  expiresAt: number
  startedAt: number
  lastActiveAt: number
  state: 'active' | 'waiting_for_you' | 'needs_you'
}

export function viewOf({
  id,
  grant,
  driver,
  createdAt,
  lastActiveAt,
  handOver,
  approvals,
}: BrowserSession): SessionView {
  return {
    id,
    grantId: grant.grantId,
    site: siteOf(driver.url()),
    allowedHosts: [...grant.allowedHosts],
    expiresAt: grant.expiresAt,
    startedAt: createdAt,
    lastActiveAt,
    state: handOver ? 'needs_you' : approvals.size > 0 ? 'waiting_for_you' : 'active',
  }
}
