import type { AccessGrant, ExecutionReceipt, VaultApproval, VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { ConnectionIdentity } from './connection-identity.ts'

type Answer<T> = T | Promise<T>

/** What the host says about a request for access. The ids are checked before an agent gets them. */
export type AccessAnswer = { status: 'pending'; requestId: string } | { status: 'already_granted'; grantId: string }

/** Connects the tools to the owner's account. Records may be those of all agents of the account, newest first. */
export interface McpHost {
  getProfile(): Answer<{ id: string; name?: unknown; email?: unknown; nickname?: unknown }>
  /** Says whose connection is being served at this moment. It never relies on what the agent sent. */
  getTrustedContextSeed(): Answer<ConnectionIdentity>
  listGrants(): Answer<AccessGrant[]>
  getGrant(grantId: string): Answer<AccessGrant | null>
  revokeGrant(grantId: string): Answer<{ record: AccessGrant } | AccessGrant | null>
  listAudit(limit: number): Answer<VaultAuditEvent[]>
  listReceipts(limit: number): Answer<ExecutionReceipt[]>
  /** Lists what the owner has approved and no use has needed yet. */
  listApproved?(): Answer<VaultApproval[]>
  requestAccess?(request: AccessQuestion): Answer<AccessAnswer>
  /** Lists the tools that the page open in the owner's browser offers. */
  getWebMcpTools?(request: { agentId: string }): Answer<unknown>
}

export interface AccessQuestion {
  agentId: string
  /** An origin. */
  site: string
  purpose: string
  operation: 'use'
}
