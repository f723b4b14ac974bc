/**
 * The check of a whole chain of receipts. It reads nothing: whoever has an account's receipts and the public key can run
 * it. It walks from the first link on and reports the first that is wrong.
 */
import { createPublicKey, KeyObject } from 'node:crypto'
import { type Attestation, repeatsClaims } from '@orvane-tavra/agent-broker'
import { createDelegationCheck, type DelegationBreak } from './chained-delegations.ts'
import { verifyAttestation } from './receipt-signer.ts'
import type { ChainHead, ChainLink, LogHead, ReceiptLog } from './receipt-store.ts'

/** In the order in which a link is tested. */
export type BreakReason =
  | 'receipt_missing'
  | 'sequence_gap'
  | 'bad_attestation'
  | 'sequence_mismatch'
  | 'previous_digest_mismatch'
  | 'digest_mismatch'
  | 'receipt_id_mismatch'
  | 'owner_mismatch'
  | 'outer_mismatch'
  | DelegationBreak
  | 'head_mismatch'

export interface ChainBreak {
  sequence: number
  receiptId: string | null
  reason: BreakReason
}

export interface ChainVerification {
  ok: boolean
  /** How many links are sound. */
  checked: number
  /** The last sound link. */
  head: ChainHead | null
  firstBreak: ChainBreak | null
}

interface ChainOptions {
  accountId: string
  /** A receipt that the caller already trusts, where the first link isn't the first of the chain. */
  anchor?: ChainHead | null
}

export class ReceiptChainError extends Error {
  override name = 'ReceiptChainError'
  readonly status = 409
  readonly code = 'receipt_chain_broken'
  readonly firstBreak: ChainBreak
  constructor(firstBreak: ChainBreak) {
    super('the receipt chain failed verification')
    this.firstBreak = firstBreak
  }
}

/** `publicKey` is PEM or a parsed key. */
export function verifyReceiptChain(
  links: readonly ChainLink[],
  publicKey: string | KeyObject,
  options: ChainOptions,
): ChainVerification {
  const key = publicKey instanceof KeyObject ? publicKey : createPublicKey(publicKey)
  return createChainWalk((attestation) => verifyAttestation(attestation, key), options)(links)
}

/** Says whether an attestation keeps its rules and was signed by the log's key. */
type IsGenuine = (attestation: unknown) => attestation is Attestation

/**
 * Returns a function that takes the next links of a chain and returns what is known of the chain up to them. So a long
 * chain can be checked in parts. After the first break, no more links are looked at.
 */
export function createChainWalk(isGenuine: IsGenuine, { accountId, anchor = null }: ChainOptions) {
  if (!accountId) throw new TypeError('verifyReceiptChain needs the accountId the chain is for')
  const walk = { isGenuine, accountId, findDelegationBreak: createDelegationCheck(accountId) }
  let head = anchor
  let checked = 0
  let firstBreak: ChainBreak | null = null

  return function verifyNext(links: readonly ChainLink[]): ChainVerification {
    for (const link of links) {
      if (firstBreak) break
      const reason = findBreak(link, head, walk)
      if (reason) {
        const { sequence = nextSequence(head), receiptId = null } = link
        firstBreak = { sequence, receiptId, reason }
      } else {
        head = { sequence: link.sequence, digest: link.digest }
        checked++
      }
    }
    return { ok: firstBreak === null, checked, head, firstBreak }
  }
}

export function verifyLogSnapshot(
  { chain, head }: ReceiptLog,
  publicKey: string | KeyObject,
  accountId: string,
): ChainVerification {
  return withHead(verifyReceiptChain(chain, publicKey, { accountId }), head)
}

/** Adds to what is known of a whole chain whether its head row names the last link: otherwise links at the end are gone. */
export function withHead(verified: ChainVerification, head: LogHead['head']): ChainVerification {
  const isLast = head?.sequence === verified.head?.sequence && head?.digest === verified.head?.digest
  if (!verified.ok || isLast) return verified
  const firstBreak = { sequence: nextSequence(verified.head), receiptId: null, reason: 'head_mismatch' } as const
  return { ...verified, ok: false, firstBreak }
}

export function verifyAccountChain(
  store: { readReceiptLog: (accountId: string) => ReceiptLog },
  accountId: string,
  publicKey: string | KeyObject,
): ChainVerification {
  return verifyLogSnapshot(store.readReceiptLog(accountId), publicKey, accountId)
}

interface Walk {
  isGenuine: IsGenuine
  accountId: string
  findDelegationBreak: ReturnType<typeof createDelegationCheck>
}

function findBreak(link: ChainLink, before: ChainHead | null, walk: Walk): BreakReason | null {
  const { receipt, receiptId, digest } = link
  const sequence = nextSequence(before)
  if (!receipt) return 'receipt_missing'
  if (link.sequence !== sequence) return 'sequence_gap'
  if (!walk.isGenuine(receipt.attestation)) return 'bad_attestation'

  const { envelope, integrity } = receipt.attestation
  if (envelope.sequence !== sequence) return 'sequence_mismatch'
  if (envelope.previousDigest !== (before?.digest ?? null)) return 'previous_digest_mismatch'
  if (integrity.digest !== digest) return 'digest_mismatch'
  if (envelope.id !== receiptId || envelope.receiptId !== receiptId) return 'receipt_id_mismatch'
  if (envelope.ownerUserId !== walk.accountId) return 'owner_mismatch'
  // Stored receipts always repeat their claims, so one without an id isn't as the server wrote it.
  if (receipt.id !== receiptId || !repeatsClaims(receipt)) return 'outer_mismatch'
  return walk.findDelegationBreak(envelope, digest)
}

function nextSequence(head: ChainHead | null): number {
  return (head?.sequence ?? 0) + 1
}
