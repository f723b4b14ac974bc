/**
 * What became of a use.
 *
 * The agent that made a use reports its result once, with the handle that it got. A revoked credential may still do so:
 * its agent may have had the secret before. Where the owner's browser has carried out the use, the browser reports in the
 * agent's place. Whatever the result, the use stays counted and paid.
 */
import { randomUUID } from 'node:crypto'
import type { AgentUseResult } from '@orvane-tavra/web-core/records'
import { immediate } from '../../../database/transaction.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { AgentUseError } from '../../access/agent-use-error.ts'
import type { AgentIdentity } from '../../access/credentials/agent-credentials.ts'
import { forgetComingResult } from '../../access/growth-refusal.ts'
import type { ServerReceipt } from '../../evidence/receipts/receipt-writer.ts'
import type { UseReceiptLinks } from '../delegation/delegation-proofs.ts'
import { assertUseResult } from '../use-bodies.ts'
import type { UseRow } from '../use-table.ts'
import type { UseParts } from '../use-transaction.ts'

interface ResultStatus {
  status: 'pending' | 'succeeded' | 'failed'
  resultAt: string | null
}

const HANDLE = /^[A-Za-z0-9_-]{43}$/

type Reporter = Omit<AgentIdentity, 'channel'>
/** Who has made a use. A credential is one agent's alone. */
type Holder = Pick<Reporter, 'accountId' | 'credentialId'>

export function createUseResults({
  store,
  credentials,
  now,
  signer,
  delegation,
  proofExports,
  uses,
  audit,
  writeReceipt,
}: UseParts) {
  function record(agent: Reporter, handle: string, body: unknown): ServerReceipt {
    if (!HANDLE.test(handle)) throw new AgentUseError('not_found', 404)
    assertUseResult(body)
    return immediate(store.db, () => close(agent, sha256Hex(handle), body))
  }

  /** Only in a transaction. */
  function close(agent: Reporter, handleHash: string, result: AgentUseResult): ServerReceipt {
    const use = findOwn(agent, handleHash)
    if (!use) throw new AgentUseError('not_found', 404)
    if (use.result_status) throw new AgentUseError('result_already_recorded', 409)

    const grant = store.getAgentGrant(use.account_id, use.grant_id)
    // The receipt of such a use leads to the receipt that created its grant, which nobody could check.
    if (grant?.parentGrantId !== undefined && !signer) throw new AgentUseError('receipts_unsigned', 409)
    const links = delegation.useReceiptLinks(use.account_id, use.grant_id)
    const afterRevocation = grant?.status === 'revoked' || !credentials.isLive(use.credential_id)
    const at = now()
    // A grant that is used up may have made room for new ones. If another agent had handed it on, the receipt can't say so
    // any more, and would make the whole chain unsound.
    const proof = grant ? 'chained' : 'alone'
    const receipt = writeReceipt(receiptOf(use, result, links, afterRevocation, at), proof)
    proofExports?.bindReceipt(use.account_id, handleHash, receipt)
    uses.close(handleHash, result.status, at, afterRevocation)
    audit({
      accountId: use.account_id,
      agentId: use.agent_id,
      agentUid: agent.agentUid,
      channel: use.channel,
      grantId: use.grant_id,
      runId: use.run_id,
      traceId: use.trace_id,
      actorId: use.actor_id,
      operation: use.operation,
      targetType: use.target_type,
      targetId: use.target_id,
      purpose: use.purpose,
      eventType: `execution.${result.status}`,
      status: result.status,
      authorityRevision: result.authorityRevision,
      approvalId: use.approval_id,
      useOrdinal: use.use_ordinal,
      receiptId: receipt.id,
      detail: afterRevocation ? 'after_revocation' : errorOf(result),
    })
    forgetComingResult(store.db, use.account_id, use.agent_id)
    return receipt
  }

  function statusByHash({ userId: accountId, credentialId }: AgentPrincipal, handleHash: string): ResultStatus | null {
    const use = findOwn({ accountId, credentialId }, handleHash)
    if (!use) return null
    const { result_status, result_at } = use
    return {
      status: result_status ?? 'pending',
      resultAt: result_at === null ? null : new Date(result_at).toISOString(),
    }
  }

  function status(principal: AgentPrincipal, handle: string): ResultStatus | null {
    return statusByHash(principal, sha256Hex(handle))
  }

  /** Returns null while the use has no result. */
  function receiptByHash({ userId: accountId, credentialId }: AgentPrincipal, handleHash: string) {
    const use = findOwn({ accountId, credentialId }, handleHash)
    if (!use) return null
    const { grant_id: grantId, run_id: runId, use_ordinal: useOrdinal } = use
    return store.getUseReceipt(accountId, { grantId, runId, useOrdinal })
  }

  /** Another credential's use looks like one that was never made. */
  function findOwn({ accountId, credentialId }: Holder, handleHash: string): UseRow | undefined {
    const use = uses.find(handleHash)
    return use?.account_id === accountId && use.credential_id === credentialId ? use : undefined
  }

  return { record, close, status, statusByHash, receiptByHash }
}

function receiptOf(
  use: UseRow,
  result: AgentUseResult,
  links: UseReceiptLinks | null,
  afterRevocation: boolean,
  at: number,
): ServerReceipt {
  const id = randomUUID()
  return {
    kind: 'vaultExecutionReceipt',
    version: 1,
    id,
    receiptId: id,
    grantId: use.grant_id,
    grantRevision: use.grant_revision,
    ownerUserId: use.account_id,
    agentId: use.agent_id,
    actorId: use.actor_id,
    runId: use.run_id,
    traceId: use.trace_id,
    operation: use.operation,
    targetType: use.target_type,
    targetId: use.target_id,
    purpose: use.purpose,
    status: result.status,
    authorityRevision: result.authorityRevision ?? null,
    approvalId: use.approval_id,
    capApprovalId: use.cap_approval_id,
    useOrdinal: use.use_ordinal,
    runtimeAdapterId: result.runtimeAdapterId ?? null,
    plaintextDisclosed: false,
    error: errorOf(result),
    channel: use.channel,
    afterRevocation,
    spendCents: use.spend_cents,
    currency: 'AUD',
    ...links,
    createdAt: new Date(at).toISOString(),
  }
}

function errorOf({ status, errorCode }: AgentUseResult) {
  return status === 'succeeded' ? null : (errorCode ?? 'other')
}
