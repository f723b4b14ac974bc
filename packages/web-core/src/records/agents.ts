/**
 * What an account, its agents and the server tell each other beside the records of `@orvane-tavra/agent-broker`. Times
 * are ISO 8601 in UTC.
 */
import type {
  AccessGrant,
  AgentChannel,
  AgentUseErrorCode,
  Destination,
  GrantTarget,
  TargetType,
  VaultApproval,
  VaultOperation,
} from '@orvane-tavra/agent-broker'
import type { PassportRow } from '@orvane-tavra/passport-spec'

export type { PassportRow } from '@orvane-tavra/passport-spec'

/** "unknown" where only the use itself can tell, for example because it depends on its destination. */
export type AccessDecision = 'allow' | 'ask' | 'deny' | 'unknown'

/** A grant with what it allows at this moment. The server works the labels out anew for each reader and never stores them. */
export interface AgentGrantView extends AccessGrant {
  /** Absent on a grant that doesn't include "USE", like the other labels. */
  effectiveMode?: 'allowed' | 'ask' | 'never' | 'unknown'
  accessDecision?: AccessDecision
  accessReason?: string
  /** Some items of the granted vault are decided differently. */
  hasItemExceptions?: boolean
  itemExceptionsTruncated?: boolean
  /** The owner is asked before each use, although the grant itself doesn't say so. */
  categoryApprovalRequired?: true
}

/** Which install holds a grant: ids of grants and the ids of their installs. */
export type GrantBindings = Record<string, string>

export interface AgentApprovalView extends VaultApproval {
  /** The install that asked, where it is known. */
  agentUid?: string
}

/** One use of a grant, asked for on the owner's own session. */
export interface AgentUseReservationRequest {
  /** The revision of the grant that the caller has read. */
  expectedRevision: number
  agentId: string
  runId: string
  operation: VaultOperation
  targetType: TargetType
  targetId: string
  /** The vault in which the caller believes the item to be. */
  targetVaultId?: string | null
  purpose: string
  /** The digest of the input that the owner has approved. */
  inputDigest?: string
}

export interface AgentUseReservation {
  /** The grant after this use: `usedCount` and `revision` are one higher. */
  grant: AccessGrant
  /** 1 for the grant's first use. */
  useOrdinal: number
  /** Absent where the caller still has to consume the approval by itself. */
  approvalConsumed?: boolean
  category?: string
}

/** One use of a grant, asked for with an agent's own credential. */
export interface AgentUseRequest {
  version: 1
  grantId: string
  expectedRevision: number
  runId: string
  traceId?: string | null
  actorId?: string | null
  operation: 'USE'
  targetType: TargetType
  targetId: string
  targetVaultId?: string | null
  purpose: string
  approvalId?: string | null
  /** Where the secret is about to be sent. */
  destination?: Destination
}

/**
 * The use that an agent signs, as the payload of a compact JWS (RFC 7515). The signature is an Ed25519 signature by the
 * agent's intent key.
 */
export interface UseIntent
  extends Omit<AgentUseRequest, 'version' | 'traceId' | 'actorId' | 'approvalId' | 'targetVaultId'> {
  v: 2
  /** The public origin of the server. */
  aud: string
  /** Names this intent. The agent never uses it again with the same key. */
  jti: string
  /** When it was signed and when it ends, in seconds since 1970. */
  iat: number
  exp: number
  /** The most that the use may cost, in Australian cents. */
  maxSpendCents: number
  targetVaultId?: string
}

export interface AgentUse extends AgentUseReservation {
  version: 1
  /** Reports the result of this use, once. */
  handle: string
  approvalConsumed: boolean
  /** The use has consumed the approval that lets a paused agent go on. */
  capApprovalConsumed: boolean
  capApprovalId: string | null
}

/** What became of a use. */
export interface AgentUseResult {
  version: 1
  status: 'succeeded' | 'failed'
  runtimeAdapterId?: string | null
  authorityRevision?: string | null
  errorCode?: AgentUseErrorCode | null
}

/** The owner's limits for all agents together. */
export interface AccountGrantLimits {
  version: 1
  currency: 'AUD'
  dayTimeZone: 'Australia/Perth'
  dailySpendLimitCents: number
  agentUsesPerMinute: number
}

/** Says whether the owner has to approve every use of a saved secret. */
export interface AgentShieldStatus {
  version: 1
  mode: 'unavailable' | 'approval_required' | 'not_enabled'
  scope: 'tavra_managed_credential_use'
}

/** How much "Stop all agents" has ended. */
export interface StoppedAgents {
  version: 1
  /** Grants. */
  revoked: number
  /** Approvals that were waiting for the owner. */
  denied: number
  credentials: number
}

export interface NewAgentCredential {
  agentId: string
  /** What the owner calls this credential. */
  label: string
  channel: AgentChannel
  expiresInDays?: number
  /** The credential in whose place this one is issued. */
  replaces?: string | null
  /** How long both then work. */
  overlapHours?: number
}

/** All the owner's rules for one install. Each change makes a new version, and the newest one counts. */
export interface PassportVersion {
  version: number
  rows: PassportRow[]
  createdAt: string
}

export interface SavedPassport extends PassportVersion {
  /** The grants that carry out the rows which allow something. Absent when nothing has changed. */
  grants?: AccessGrant[]
  unchanged?: true
}

/** What one install may do with one item or vault, all its grants and rules taken together. */
export interface AgentAccessRow {
  target: GrantTarget
  /** Null when the target is gone. */
  vaultId: string | null
  grantIds: string[]
  decision: AccessDecision
  reason: string
  /** The rule that decided. */
  source: { kind: string }
  /** Items of the vault that are decided differently. */
  itemExceptions: { itemId: string; decision: AccessDecision; reason: string }[]
  /** There are more exceptions than are listed. */
  itemExceptionsTruncated: boolean
}

/** A hosted agent asks its owner for access to a site. */
export interface AgentAccessRequest {
  id: string
  agentId: string
  site: string
  host: string
  purpose: string
  operation: 'USE'
  status: 'pending' | 'approved' | 'denied' | 'expired'
  /** The grant that the owner gave in answer. */
  grantId: string | null
  createdAt: string
  expiresAt: string
  decidedAt: string | null
}

/** Counts how often the owner has stopped all agents. What was issued under an earlier count is dead. */
export interface StopEpoch {
  version: 1
  epoch: number
}

/** A way through the relay to the owner's desktop. The token is shown only once. */
export interface RelayRoute {
  routeId: string
  token: string
  expiresAt: string
}

export interface AgentAuditFilters {
  agent?: string
  agentUid?: string
  channel?: AgentChannel | 'machine'
  result?: string
  /** ISO dates or times; events at these very times are included. */
  from?: string
  to?: string
}
