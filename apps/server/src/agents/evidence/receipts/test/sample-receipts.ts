/*
 * Builds the signers and sample receipts that tests write and check. `aReceipt` holds a full set
 * of fixed values and lets the caller replace some of them, and the two delegation builders go
 * through it with values read from the grants. A delegation is tied to what lies above it by the
 * id and digest of a receipt, so a test has to make the upper receipt first and pass its proof
 * down.
 */
import { generateKeyPairSync } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { grantScope } from '../../../access/lineage/child-grants.ts'
import { createReceiptSigner } from '../receipt-signer.ts'
import type { ServerReceipt } from '../receipt-writer.ts'

const NOON = '2027-01-01T12:00:00.000Z'

/**
 * Each call makes a new Ed25519 key, even for the same `keyId`. A test must therefore check
 * signatures with the public key of the very signer that wrote the receipts.
 */
export function aSigner(keyId = 'key-1') {
  return createReceiptSigner({ privateKey: generateKeyPairSync('ed25519').privateKey, keyId })
}

/** The receipt of a use of the grant that `aGrant` returns. */
export function aReceipt(id: string, over: Partial<ServerReceipt> = {}): ServerReceipt {
  return {
    kind: 'vaultExecutionReceipt',
    version: 1,
    id,
    receiptId: id,
    grantId: 'grant-1',
    ownerUserId: 'ada',
    agentId: 'bot',
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: 'Read the invoices',
    status: 'succeeded',
    useOrdinal: 1,
    plaintextDisclosed: false,
    createdAt: NOON,
    ...over,
  }
}

/** The receipt of handing `child` on from `parent`. For a parent that was handed on itself, `above` is its receipt. */
export function aDelegationReceipt(parent: AccessGrant, child: AccessGrant, above?: DelegationProof): ServerReceipt {
  // `useOrdinal: undefined` is needed: left out, the 1 from `aReceipt` would stay and the
  // delegation would look like a numbered use.
  return aReceipt(String(child.delegationReceiptId), {
    eventType: 'grant.delegated',
    grantId: child.id,
    agentId: parent.agentId,
    runId: String(child.taskRunId),
    operation: 'DELEGATE',
    targetType: child.target.type,
    targetId: child.target.id,
    useOrdinal: undefined,
    parentGrantId: parent.id,
    parentReceiptId: above?.id ?? null,
    parentReceiptDigest: above?.digest ?? null,
    parentGrant: grantScope(parent),
    childGrant: grantScope(child),
    targetVaultId: child.target.type === 'vault' ? child.target.id : 'vault-1',
    createdAt: child.createdAt,
  })
}

/** The receipt of a use of a grant that came of a delegation. */
export function aDelegatedUse(id: string, child: AccessGrant, proof: DelegationProof): ServerReceipt {
  return aReceipt(id, {
    grantId: child.id,
    agentId: child.agentId,
    runId: String(child.taskRunId),
    targetId: child.target.id,
    parentGrantId: child.parentGrantId,
    parentReceiptId: proof.id,
    parentReceiptDigest: proof.digest,
    taskRunId: child.taskRunId,
    delegationDepth: child.delegationDepth,
  })
}

/**
 * Names the delegation receipt that a later receipt rests on; both values go into it as
 * `parentReceiptId` and `parentReceiptDigest`.
 */
export interface DelegationProof {
  id: string
  digest: string
}
