/**
 * Reads an account's chain of receipts from the database and checks all of it, without holding up anybody else.
 *
 * A hundred thousand receipts take seconds. So they are read in parts, each with a statement of its own, and other
 * threads check the signatures: while they do, this thread is free for other requests. Nothing is remembered from one
 * request to the next, since somebody may have changed the database file in between.
 */
import { createPublicKey, type KeyObject } from 'node:crypto'
import { type Attestation, MerkleTree } from '@orvane-tavra/agent-broker'
import { createChainWalk, ReceiptChainError, withHead } from '../receipts/receipt-chain.ts'
import { verifyAttestationAside } from '../receipts/receipt-signer.ts'
import type { AgentReceipts, ChainLink, ChainRow } from '../receipts/receipt-store.ts'

/** How many receipts are read at once. That takes a few milliseconds, for which everybody else waits. */
const PART = 50

export type LogSource = Pick<AgentReceipts, 'readReceiptLogEnd' | 'listReceiptLinks'>

export interface VerifiedLog {
  /** Null before the account's first chained receipt. */
  logId: string | null
  /** By the ids of their receipts. */
  links: ReadonlyMap<string, ChainRow>
  /** Its leaves are the digests of the links. */
  tree: MerkleTree
}

/**
 * Returns a function that returns an account's log as it was at some moment after the call, or throws the first break of
 * its chain.
 *
 * An account's log is read once at a time. Everybody who asks meanwhile waits and then shares the next reading, so a
 * hundred requests at once cost two readings.
 */
export function createLogReader(store: LogSource, publicKey: string): (accountId: string) => Promise<VerifiedLog> {
  const key = createPublicKey(publicKey)
  const underWay = new Map<string, Promise<VerifiedLog>>()
  const next = new Map<string, Promise<VerifiedLog>>()

  async function readNext(accountId: string): Promise<VerifiedLog> {
    // Whoever asked for it hears of its failure.
    await underWay.get(accountId)?.catch(() => {})
    next.delete(accountId)
    const reading = readVerified(store, accountId, key)
    underWay.set(accountId, reading)
    try {
      return await reading
    } finally {
      if (underWay.get(accountId) === reading) underWay.delete(accountId)
    }
  }

  return (accountId) => {
    const reading = next.get(accountId) ?? readNext(accountId)
    next.set(accountId, reading)
    return reading
  }
}

async function readVerified(store: LogSource, accountId: string, key: KeyObject): Promise<VerifiedLog> {
  const { logId, head, lastSequence } = store.readReceiptLogEnd(accountId)
  let genuine = new Set<unknown>()
  const isGenuine = (attestation: unknown): attestation is Attestation => genuine.has(attestation)
  const verifyNext = createChainWalk(isGenuine, { accountId })
  const links = new Map<string, ChainRow>()
  const tree = new MerkleTree()

  let verified = verifyNext([])
  while (verified.ok) {
    const part = store.listReceiptLinks(accountId, { after: tree.size, upTo: lastSequence, atMost: PART })
    if (part.length === 0) break
    genuine = await genuineIn(part, key)
    verified = verifyNext(part)
    for (const { sequence, receiptId, digest } of part) {
      links.set(receiptId, { sequence, receiptId, digest })
      tree.add(Buffer.from(digest, 'hex'))
    }
  }

  // After a deletion the account's next receipt begins another log. What was read may be parts of both.
  if (store.readReceiptLogEnd(accountId).logId !== logId) return readVerified(store, accountId, key)
  const { firstBreak } = withHead(verified, head)
  if (firstBreak) throw new ReceiptChainError(firstBreak)
  return { logId, links, tree }
}

/** Returns the attestations that the key has signed. */
async function genuineIn(links: readonly ChainLink[], key: KeyObject): Promise<Set<unknown>> {
  const attestations = links.map(({ receipt }) => receipt?.attestation)
  const results = await Promise.all(attestations.map((attestation) => verifyAttestationAside(attestation, key)))
  return new Set(attestations.filter((_, index) => results[index]))
}
