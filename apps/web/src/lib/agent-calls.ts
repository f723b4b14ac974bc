/**
 * The calls of the vault server that the pages about agents make.
 *
 * Revoking a token and widening a passport take a fresh sign-in. The call then asks the owner for the vault password.
 *
 * A call fails with an error whose `message` is for the person. A refusal also has the server's `status` and `code`. A
 * lock of the vault overtakes every call, and removes the page that waits for it.
 */
import type { AccessGrant, AgentCredentialRecord, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type {
  AccountGrantLimits,
  AgentAccessRequest,
  AgentAccessRow,
  AgentApprovalView,
  AgentAuditFilters,
  AgentGrantView,
  GrantBindings,
  PassportRow,
  PassportVersion,
  SavedPassport,
  StoppedAgents,
} from '@orvane-tavra/web-core/records'
import { sentenceOf } from './sentence-of.ts'

export interface AgentCalls {
  /** The account that owns everything here. */
  readonly userId: string
  listAgentGrantsWithBindings(): Promise<{ records: AgentGrantView[]; bindings: GrantBindings }>
  putAgentGrant(record: AccessGrant, ifRevision: null): Promise<unknown>
  /** Returns null when there is no such grant. */
  getAgentGrant(grantId: string): Promise<AgentGrantView | null>
  revokeAgentGrant(grantId: string): Promise<unknown>

  listAgentApprovals(status?: 'pending' | 'approved' | null, limit?: number): Promise<AgentApprovalView[]>
  decideAgentApproval(approvalId: string, decision: 'approve' | 'deny'): Promise<unknown>

  listAgentAccessRequests(): Promise<AgentAccessRequest[]>
  getAgentAccessRequest(requestId: string): Promise<AgentAccessRequest>
  approveAgentAccessRequest(requestId: string, record: AccessGrant): Promise<unknown>
  denyAgentAccessRequest(requestId: string): Promise<unknown>

  /** The newest first. */
  listAgentAudit(limit: number, filters?: AgentAuditFilters): Promise<VaultAuditEvent[]>
  getAccountGrantLimits(): Promise<AccountGrantLimits>

  listAgentCredentials(): Promise<AgentCredentialRecord[]>
  revokeAgentCredential(credentialId: string): Promise<unknown>

  /** The owner's build servers, also those that were revoked. */
  listMachines(): Promise<{ machineUid: string; label: string }[]>

  listAgentPassportVersions(agentUid: string): Promise<PassportVersion[]>
  listAgentPassportAccess(agentUid: string): Promise<AgentAccessRow[]>
  /** `latest` is the version that the owner has changed, or none before the first. */
  saveAgentPassport(
    agentUid: string,
    rows: readonly PassportRow[],
    latest?: Pick<PassportVersion, 'version' | 'rows'>,
  ): Promise<{ record: SavedPassport }>

  stopAllAgents(): Promise<StoppedAgents>

  /**
   * Returns the address for AI apps that run at their provider, or null where the server lets none in. Returns undefined in
   * the desktop window, which can't ask.
   */
  readMcpAddress(): Promise<string | null | undefined>
}

/** The server's status and code of a refusal. */
export const refusalOf = (error: unknown): { status?: number; code?: string } => Object(error)

export function messageOf(error: unknown, fallback = 'Something went wrong. Nothing was changed.'): string {
  return sentenceOf(error, fallback)
}
