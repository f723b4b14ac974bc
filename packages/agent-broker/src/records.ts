/** The records of governed agent access, as they are stored and as they go over the wire. Times are ISO 8601 in UTC. */

/** What an agent may be allowed to do with an item. */
export const VaultOperation = Object.freeze({
  /** A login is filled in, or an API key added to a request, without the agent seeing it. */
  USE: 'USE',
  /** The agent gets the secret itself. */
  REVEAL: 'REVEAL',
  EDIT: 'EDIT',
  /** An item or a vault is shared with another person. */
  SHARE: 'SHARE',
})
export type VaultOperation = keyof typeof VaultOperation

/** Why a use failed. A failure is named and never described, since a text could hold the secret. */
export const AGENT_USE_ERROR_CODES = Object.freeze([
  'target_unavailable',
  'injection_failed',
  'user_cancelled',
  'timeout',
  'host_not_allowed',
  'other',
] as const)
export type AgentUseErrorCode = (typeof AGENT_USE_ERROR_CODES)[number]

export type TargetType = 'item' | 'vault'
export type ApprovalMode = 'none' | 'per_use'
export type AgentChannel = 'cli' | 'mcp' | 'extension'

export interface GrantTarget {
  type: TargetType
  id: string
}

/** Where a secret is sent: a login to a web origin, an API secret to a host. */
export interface Destination {
  type: 'origin' | 'host'
  value: string
}

/** What is shown of an agent's credential, which never includes its secret. */
export interface AgentCredentialRecord {
  credentialId: string
  /** The agent's name. */
  agentId: string
  /** The install of that name to which the credential belongs. */
  agentUid: string
  /** What the owner calls this credential. */
  label: string
  channel: AgentChannel
  /** A replaced credential has a successor, and the time in which both worked is over. */
  status: 'active' | 'expired' | 'replaced' | 'revoked'
  createdAt: string
  expiresAt: string
  revokedAt: string | null
  /** The credential in whose place this one was issued. */
  replacesId: string | null
  /** Until then the credential works beside its successor. */
  overlapUntil: string | null
  /** A whole minute. */
  lastUsedAt: string | null
  lastUsedChannel: AgentChannel | null
}

/** The owner's permission for one agent to use one item, or the items of one vault. */
export interface AccessGrant {
  kind: 'vaultAccessGrant'
  version: 1
  id: string
  ownerUserId: string
  /** The agent's name. Which install of that name holds the grant is recorded beside it. */
  agentId: string
  target: GrantTarget
  operations: VaultOperation[]
  purpose: string
  /** Null for a grant that never expires. */
  expiresAt: string | null
  maxUses: number
  usedCount: number
  approvalMode: ApprovalMode
  status: 'active' | 'revoked'
  revision: number
  createdAt: string
  updatedAt: string
  category?: string
  allowedOrigins?: string[]
  /** Host names, or "*." and a domain for everything below it. */
  allowedHosts?: string[]
  /** Amounts are whole Australian cents. */
  spendPerUseCents?: number
  /** The owner chose no amount for a use. */
  unmetered?: boolean
  dailySpendLimitCents?: number
  /** Each use needs an intent that the agent has signed. */
  signedUse?: true
  /** What all uses together may cost. Only for signed uses. */
  missionBudgetCents?: number
  /** The next four are there together, on a grant that an agent has handed to another. */
  parentGrantId?: string
  taskRunId?: string
  delegationDepth?: number
  delegationReceiptId?: string
}

/** One use of a grant: one operation of one run of an agent, under one revision of the grant. */
export interface VaultUse {
  grantId: string
  grantRevision: number
  ownerUserId: string
  agentId: string
  runId: string
  operation: VaultOperation
  targetType: TargetType
  targetId: string
  purpose: string
  /** What the owner reads about the input. It holds no secret. */
  inputSummary: Record<string, unknown>
  /** "sha256:" and the digest of the summary in hexadecimal. Missing where only a part of the input is known. */
  inputDigest?: string
}

/** What an approval binds: one use, with one input. */
export interface ApprovalBinding extends VaultUse {
  inputDigest: string
}

export type ApprovalStatus = 'pending' | 'approved' | 'denied' | 'consumed'

/** The owner's answer to one request of an agent. */
export interface VaultApproval extends ApprovalBinding {
  kind: 'vaultApproval'
  id: string
  status: ApprovalStatus
  createdAt: string
  decidedAt: string | null
  consumedAt: string | null
  decidedBy: string | null
}

export type AuditEventType =
  | 'grant.denied'
  | 'approval.requested'
  | 'grant.consume_failed'
  | 'execution.started'
  | 'authority.denied'
  | 'execution.succeeded'
  | 'execution.failed'

export type AuditStatus = 'denied' | 'awaiting_approval' | 'running' | 'succeeded' | 'failed'

/** What the log and receipts both say about a use, or about the attempt of one. */
interface UseRecord {
  version: 1
  id: string
  grantId: string
  ownerUserId: string
  agentId: string
  actorId: string
  runId: string
  traceId: string
  operation: VaultOperation
  targetType: TargetType
  targetId: string
  purpose: string
  authorityRevision: string | null
  approvalId: string | null
  useOrdinal: number | null
  createdAt: string
}

/** One line of the account's log of what agents asked for and did. */
export interface VaultAuditEvent extends UseRecord {
  kind: 'vaultAuditEvent'
  eventType: AuditEventType
  status: AuditStatus
  receiptId: string | null
  /** Only the server writes the next four. */
  agentUid?: string
  channel?: AgentChannel | 'machine' | null
  detail?: string | null
  category?: string
}

/** What became of one use. */
export interface ExecutionReceipt extends UseRecord {
  kind: 'vaultExecutionReceipt'
  grantRevision: number
  status: 'succeeded' | 'failed' | 'denied'
  runtimeAdapterId: string | null
  plaintextDisclosed: boolean
  error: string | null
  /** The server's own receipts say more: who signed them, and what they cost. */
  [more: string]: unknown
}
