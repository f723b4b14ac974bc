import type { AgentPrincipal } from '../../http/callers.ts'
import type { AgentGrants } from '../access/grants/grant-store.ts'
import type { HostedConnections } from '../access/overview/access-context.ts'
import type { AgentAudit } from '../evidence/audit/audit-log.ts'
import type { AgentReceipts } from '../evidence/receipts/receipt-store.ts'
import type { AgentApprovals } from './approvals/approval-store.ts'
import type { AccountGrantCaps } from './caps/account-grant-caps.ts'
import type { ReserveUse } from './reservation/reserve-use.ts'

/** All that the server's store has for agents. */
export interface AgentStore
  extends AgentGrants,
    HostedConnections,
    AgentAudit,
    AgentReceipts,
    AgentApprovals,
    HostedApprovals {
  readonly accountGrantCaps: AccountGrantCaps
  reserveAgentGrantUse: ReserveUse
}

/** What the hosted endpoint knows of the approvals for which it has asked the owner. */
interface HostedApprovals {
  /** Returns, by the ids of these approvals, the installs whose connections have asked. */
  approvalOrigins(accountId: string, approvalIds: readonly string[]): ReadonlyMap<string, string | null>
  /** Returns whether the approval was asked for by another install than this one. */
  isAskedByOther(agent: Pick<AgentPrincipal, 'userId' | 'agentUid'>, approvalId: string): boolean
  /** Denies what still waits for the owner and would lead to nothing any more. */
  denyOverdueApprovals(accountId: string, now: number): void
}
