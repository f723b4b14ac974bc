/** What the broker is built from. Each part may be on a server, in a browser or in memory. */
import type { TrustedExecutionContext } from '../execution-context.ts'
import type { ExecutionTarget } from '../grant-attempts.ts'
import type {
  AccessGrant,
  ApprovalBinding,
  Destination,
  ExecutionReceipt,
  VaultApproval,
  VaultAuditEvent,
  VaultOperation,
} from '../records.ts'

/** One use of a grant, as the broker asks for it after every check of its own. */
export interface UseReservationRequest {
  grantId: string
  /** The revision of the grant that the broker has read. */
  expectedRevision: number
  agentId: string
  runId: string
  operation: VaultOperation
  target: ExecutionTarget
  purpose: string
  approvalId: string | null
  inputDigest: string
  traceId: string
  actorId: string
  destination: Destination | null
}

export interface UseReservation {
  /** The grant after this use. */
  grant: AccessGrant
  /** 1 for the grant's first use. */
  useOrdinal: number
  /** Absent where the broker still has to consume the approval. */
  approvalConsumed?: boolean
}

/**
 * Keeps grants, approvals, the log and receipts.
 *
 * A reservation that needs an approval it didn't bring fails with the code "approval_required". One by an agent that is
 * paused for being too fast fails with the code "agent_velocity_paused", and with the `approval` for which the owner was
 * asked. One under an earlier revision of the grant fails with "revision_conflict". One whose answer was lost fails with
 * `UseResultUnknownError`, since the use may have been counted. Every other failure of it is a refusal.
 */
export interface GovernanceStore {
  getGrant(grantId: string): Promise<AccessGrant | null>
  findApproval(binding: ApprovalBinding): Promise<VaultApproval | null>
  requestApproval(binding: ApprovalBinding): Promise<VaultApproval>
  reserveUse(request: UseReservationRequest): Promise<UseReservation>
  consumeApproval(approvalId: string): Promise<unknown>
  appendAudit(event: VaultAuditEvent): Promise<unknown>
  /** Returns the receipt as it was stored, which may be another one than it was given. */
  saveReceipt(receipt: ExecutionReceipt): Promise<unknown>
}

export interface AuthorityRequest {
  context: TrustedExecutionContext
  grant: AccessGrant
  operation: VaultOperation
  target: ExecutionTarget
  purpose: string
  stage: 'pre_approval' | 'pre_execution'
}

export interface AuthorityDecision {
  allowed: boolean
  /** Names the state of the connection's authority that was looked at. */
  revision?: string | null
  reason?: string
  effectiveCapabilities?: string[]
}

/** Says whether the connection may still do this now. */
export interface AuthorityAdapter {
  recheck(request: AuthorityRequest): Promise<AuthorityDecision>
}

/** Where an item's secret belongs. It holds no secret. */
export type SecretDescription = { kind: 'login'; origin: string } | { kind: 'api_secret'; endpoint: string }

export type SecretMaterial =
  | { kind: 'login'; username: string; password: string; origin: string }
  | { kind: 'api_secret'; service: string; endpoint: string; secret: string }
  | { kind: 'secure_note'; notes: string }

export interface ResolverOptions {
  context: TrustedExecutionContext
  grant: AccessGrant
}

export interface ShareOptions extends ResolverOptions {
  recipientUserId: string
  /** The key that the owner has approved for this person. */
  expectedRecipientKeyId: string
}

export interface OperationResult {
  adapterId?: string
  output?: unknown
}

/** Reads and changes the items of the unlocked vault. */
export interface SecretResolver {
  describe?(target: ExecutionTarget, options: ResolverOptions): Promise<SecretDescription | null>
  resolve(target: ExecutionTarget, options: ResolverOptions): Promise<SecretMaterial>
  edit(target: ExecutionTarget, patch: unknown, options: ResolverOptions): Promise<OperationResult>
  share(target: ExecutionTarget, options: ShareOptions): Promise<OperationResult>
}

export interface CredentialUse {
  context: TrustedExecutionContext
  target: ExecutionTarget
  purpose: string
  material: SecretMaterial
  destination: Destination
}

/** Fills in a login or adds an API secret to a request. */
export interface CredentialRuntime {
  id?: string
  /** Says where the secret will really go. */
  preflight?(use: Pick<CredentialUse, 'context' | 'target' | 'purpose'>): Promise<unknown>
  /**
   * Fails when the secret wasn't used, so that the agent may ask for the same again. A runtime that can't know, since the
   * page's answer was lost, fails with `UseResultUnknownError`.
   */
  useCredential(use: CredentialUse): Promise<OperationResult>
}
