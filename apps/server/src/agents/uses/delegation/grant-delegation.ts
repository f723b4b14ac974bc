/**
 * How an agent hands a part of its grant to another agent.
 *
 * The child grant belongs to the other agent's install, lives for one run, and allows nothing that the owner hasn't given
 * to the first agent already. Delegating spends no use: a use of the child counts on every grant above it, so all
 * children of a grant share the uses that it has left.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant, GrantTarget } from '@orvane-tavra/agent-broker'
import { immediate } from '../../../database/transaction.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { findVaultId, itemIsInVault } from '../../../records/targets.ts'
import type { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { decideUse, type PassportRules } from '../../access/decision/use-decision.ts'
import { createAgentSpeed } from '../../access/limits/agent-speed.ts'
import {
  assertDelegationRequest,
  buildChildGrant,
  CHILD_GRANT_TTL_MS,
  ChildGrantError,
  type DelegationRequest,
  grantLineage,
} from '../../access/lineage/child-grants.ts'
import type { ReceiptSigner } from '../../evidence/receipts/receipt-signer.ts'
import { createReceiptWriter, type ServerReceipt } from '../../evidence/receipts/receipt-writer.ts'
import type { AgentStore } from '../agent-store.ts'
import { UseRefusal } from '../reservation/reserve-decided.ts'
import { createDelegationProofs, type UseReceiptLinks } from './delegation-proofs.ts'
import { delegationReceipt } from './delegation-receipt.ts'

interface GrantDelegationOptions {
  store: AgentStore
  credentials: AgentCredentials
  /** Without it, nothing can be delegated, and no child grant can be used. */
  signer: ReceiptSigner | null
  /** Null where there are no passports. */
  passports: PassportRules | null
  /** Milliseconds. */
  now: () => number
  /** The owner has to approve every use. */
  strictMode?: boolean
  /** The owner has to approve every use whose category isn't "read". */
  categoriesMode?: boolean
}

export interface Delegated {
  status: 'delegated'
  grant: AccessGrant
  receipt: ServerReceipt
}

/**
 * How many grants may stand below one from the owner, whoever has handed them on. Each comes with a receipt, and the owner
 * has to find their way among them.
 */
const MAX_GRANTS_BELOW = 36
/** How many of them may stand below one that was handed on, so that the agents there leave room for the others. */
const MAX_GRANTS_BELOW_CHILD = 6

export class GrantDelegation {
  readonly #options
  readonly #proofs
  readonly #speed
  readonly #writeReceipt

  constructor(options: GrantDelegationOptions) {
    const { store, signer } = options
    this.#options = options
    this.#proofs = createDelegationProofs(options)
    this.#speed = createAgentSpeed(store.db)
    // The chain needs both grants as they are. A child in which anything looks like a secret is refused before.
    this.#writeReceipt = createReceiptWriter({ receipts: store, signer, redact: (receipt) => receipt })
  }

  /** Gives the child grant that the agent asks for to the other install. A refusal leaves nothing behind. */
  delegate(principal: AgentPrincipal, request: unknown): Delegated {
    assertDelegationRequest(request)
    if (!this.#options.signer) throw new ChildGrantError('receipts_unsigned', 409)
    return immediate(this.#options.store.db, () => this.#handOn(principal, request))
  }

  /**
   * Refuses a grant that was handed on unless signed receipts still vouch for it and for what is above it. A grant from the
   * owner is always accepted. Whether the agents above still may use what they gave is for the decision to say.
   */
  assertAuthority(ownerUserId: string, grant: AccessGrant) {
    this.#proofs.assertAuthority(ownerUserId, grant)
  }

  /** Returns what the receipt of a use says about the delegation of its grant. */
  useReceiptLinks(ownerUserId: string, grantId: string): UseReceiptLinks | null {
    return this.#proofs.useReceiptLinks(ownerUserId, grantId)
  }

  #handOn(principal: AgentPrincipal, request: DelegationRequest): Delegated {
    const { store, credentials, now } = this.#options
    const { userId } = principal
    const at = now()
    // The agent's own right comes first, so that nobody without it learns anything about the target.
    const parent = this.#parentGrant(at, principal, request)
    const child = this.#childGrant(at, principal, parent, request)
    // The other agent's passport may forbid the target.
    this.#decide(at, { userId, agentUid: request.childAgentUid }, null, child.target)

    const above = parent.parentGrantId === undefined ? null : this.#proofs.vouchingReceipt(userId, parent)
    const targetVaultId = findVaultId(store.db, userId, child.target)!
    const receipt = delegationReceipt({ parent, child, above, targetVaultId, channel: principal.channel })
    store.putChildAgentGrant(userId, child)
    if (!credentials.bindGrant(userId, child.id, request.childAgentUid)) throw new AccessDeniedError()
    return { status: 'delegated', grant: child, receipt: this.#writeReceipt(receipt) }
  }

  /** Returns the grant to hand on, if the agent may use it itself. If it belongs to no install, it becomes this one's. */
  #parentGrant(at: number, principal: AgentPrincipal, request: DelegationRequest): AccessGrant {
    const { store, credentials } = this.#options
    const { userId, agentId, agentUid, credentialId } = principal
    // The credential may have been revoked while the request was still arriving.
    credentials.assertLive(credentialId)
    const parent = store.getAgentGrant(userId, request.parentGrantId)
    if (parent?.agentId !== agentId || !credentials.bindGrant(userId, parent.id, agentUid)) {
      throw new AccessDeniedError('grant unavailable')
    }
    if (parent.revision !== request.expectedRevision) throw new RevisionConflictError(parent.revision)
    this.assertAuthority(userId, parent)
    this.#decide(at, principal, parent, parent.target)
    if (this.#speed.isPaused(userId, agentId)) throw new ChildGrantError()
    return parent
  }

  /** Returns the grant for the other agent. Refuses whatever the agent can't give without asking the owner. */
  #childGrant(at: number, principal: AgentPrincipal, parent: AccessGrant, request: DelegationRequest): AccessGrant {
    const { store } = this.#options
    const { userId } = principal
    const agentId = this.#proofs.liveAgent(userId, request.childAgentUid)
    if (request.childAgentUid === principal.agentUid) throw new ChildGrantError('distinct_subagent_required')

    const itemInVault = (itemId: string, vaultId: string) => itemIsInVault(store.db, userId, itemId, vaultId)
    const options = { id: randomUUID(), receiptId: randomUUID(), agentId, now: at, itemInVault }
    const child = buildChildGrant(parent, request, options)
    const needsApproval = this.#decide(at, principal, parent, child.target) === 'ask'
    // Otherwise the agent could get around an approval by choosing an agent that doesn't need it.
    if (needsApproval) child.approvalMode = 'per_use'
    const dropsApproval = needsApproval && request.approvalMode === 'none'
    const lineage = grantLineage(store, userId, parent)
    const isWithinUses = lineage.every(({ maxUses, usedCount }) => child.maxUses <= maxUses - usedCount)
    const hasRoom = lineage.every((above) => this.#hasRoomBelow(above, at))
    if (dropsApproval || !isWithinUses || !hasRoom || child.operations.some((operation) => operation !== 'USE')) {
      throw new ChildGrantError('consent_required', 409)
    }
    return child
  }

  /**
   * Whether more may be handed on of this grant, by any agent below it. A grant that was used makes room once it is
   * revoked or used up. One that never was counts until its hour is over: otherwise agents could end and replace their
   * grants forever.
   */
  #hasRoomBelow({ ownerUserId, id, parentGrantId }: AccessGrant, at: number): boolean {
    const most = parentGrantId === undefined ? MAX_GRANTS_BELOW : MAX_GRANTS_BELOW_CHILD
    const since = new Date(at - CHILD_GRANT_TTL_MS).toISOString()
    return this.#options.store.countGrantsBelow(ownerUserId, id, since) < most
  }

  /** Refuses a target that the agent couldn't use itself. Returns "ask" when the owner has to approve its uses. */
  #decide(
    at: number,
    { userId: accountId, agentUid, hosted = false }: { userId: string; agentUid: string; hosted?: boolean },
    grant: AccessGrant | null,
    { type: targetType, id: targetId }: GrantTarget,
  ) {
    const actor = { kind: 'agent', agentUid, hosted } as const
    const asked = { accountId, grant, actor, operation: 'USE', targetType, targetId } as const
    const decided = decideUse({ ...this.#options, now: () => at }, asked)
    if (decided.decision === 'deny') throw new UseRefusal(decided.reason)
    return decided.decision
  }
}
