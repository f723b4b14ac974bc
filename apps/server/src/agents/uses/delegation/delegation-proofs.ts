/**
 * What must still hold of a grant that one agent has handed to another, at each of its uses.
 *
 * A signed receipt holds the child grant as it was handed on. The owner may have narrowed the grant since then. If it was
 * changed in any other way, nobody vouches for it any more.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import type { PlainObject } from '../../../validate/checks.ts'
import type { AgentCredentials } from '../../access/credentials/agent-credentials.ts'
import { grantLineage, scopeOnlyNarrows } from '../../access/lineage/child-grants.ts'
import { type ReceiptSigner, verifyAttestation } from '../../evidence/receipts/receipt-signer.ts'
import type { ChainedReceipt } from '../../evidence/receipts/receipt-store.ts'
import type { AgentStore } from '../agent-store.ts'

interface ProofSources {
  store: AgentStore
  credentials: AgentCredentials
  signer: ReceiptSigner | null
}

/** By these the receipt of a use leads to the receipt that created its grant. */
export interface UseReceiptLinks {
  parentGrantId: string
  parentReceiptId: string
  parentReceiptDigest: string
  taskRunId: string
  delegationDepth: number
}

/** What a child grant keeps for as long as it exists. */
const FIXED_FIELDS = ['id', 'agentId', 'parentGrantId', 'taskRunId', 'delegationDepth', 'delegationReceiptId'] as const

export function createDelegationProofs({ store, credentials, signer }: ProofSources) {
  function assertAuthority(ownerUserId: string, grant: AccessGrant) {
    for (const link of grantLineage(store, ownerUserId, grant)) {
      if (link.parentGrantId !== undefined) vouchingReceipt(ownerUserId, link)
    }
  }

  /** Returns null for a grant from the owner. */
  function useReceiptLinks(ownerUserId: string, grantId: string): UseReceiptLinks | null {
    const grant = store.getAgentGrant(ownerUserId, grantId)
    if (grant?.parentGrantId === undefined) return null
    const { attestation } = vouchingReceipt(ownerUserId, grant)
    return {
      parentGrantId: grant.parentGrantId,
      parentReceiptId: String(attestation.envelope.id),
      parentReceiptDigest: attestation.integrity.digest,
      taskRunId: String(grant.taskRunId),
      delegationDepth: Number(grant.delegationDepth),
    }
  }

  /** Returns the receipt that created the child grant, if the child still is what the receipt says, or less. */
  function vouchingReceipt(ownerUserId: string, child: AccessGrant): ChainedReceipt {
    const text = store.getAgentReceiptText(ownerUserId, String(child.delegationReceiptId))
    if (text === null) throw new AccessDeniedError('delegation receipt unavailable')
    const receipt: ChainedReceipt = JSON.parse(text)
    const isSigned = signer && verifyAttestation(receipt.attestation, signer.publicKeyInfo.publicKey)
    if (!isSigned || !vouchesFor(receipt.attestation.envelope, child)) {
      throw new AccessDeniedError('delegation receipt mismatch')
    }
    return receipt
  }

  /** Returns the name of the agent whose install this is. Refuses an install without a credential that works. */
  function liveAgent(accountId: string, agentUid: string): string {
    const agentId = credentials.install(accountId, agentUid)?.agentId
    if (agentId === undefined || !credentials.liveAgentUids(accountId, agentId).includes(agentUid)) {
      throw new AccessDeniedError('agent unavailable')
    }
    return agentId
  }

  return { assertAuthority, useReceiptLinks, vouchingReceipt, liveAgent }
}

/** `claims` are signed, so their copy of the child grant is as the server has written it. */
function vouchesFor(claims: PlainObject, child: AccessGrant): boolean {
  // No other receipt has such a copy.
  const handedOn = claims.childGrant as AccessGrant | undefined
  return FIXED_FIELDS.every((field) => handedOn?.[field] === child[field]) && scopeOnlyNarrows(handedOn, child)
}
