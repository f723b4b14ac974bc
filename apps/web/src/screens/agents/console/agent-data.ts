/** What the sections of the agents console share. */
import type { AgentCredentialRecord, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type {
  AgentAccessRequest,
  AgentApprovalView,
  AgentGrantView,
  GrantBindings,
} from '@orvane-tavra/web-core/records'

/** An account may have tens of thousands of answered approvals. */
export const NEWEST_APPROVALS = 500

/** What the console has read from the server. */
export interface AgentData {
  /** Every grant of the account, also those that have ended. */
  grants: readonly AgentGrantView[]
  bindings: GrantBindings
  /** All that wait for the owner, and the newest that are answered. */
  approvals: readonly AgentApprovalView[]
  /** Only those that wait for the owner. */
  accessRequests: readonly AgentAccessRequest[]
  /** The newest 200 events, the newest first. */
  audit: readonly VaultAuditEvent[]
  /** The agents' tokens, also those that don't work any more. */
  tokens: readonly AgentCredentialRecord[]
}

/** Returns how many questions wait for the owner. */
export const countWaiting = ({ approvals, accessRequests }: Pick<AgentData, 'approvals' | 'accessRequests'>): number =>
  approvals.filter(({ status }) => status === 'pending').length + accessRequests.length

/** Runs the owner's changes, and shows how each ended. */
export interface AgentActions {
  /** The key of the change that was begun last and is still under way, or an empty text. */
  busy: string
  /** Never throws. Reads everything anew after a success, and then shows `done`. */
  run<Result>(key: string, work: () => Promise<Result>, done: (result: Result) => string): Promise<void>
}
