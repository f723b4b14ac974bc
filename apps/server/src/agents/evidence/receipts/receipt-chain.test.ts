/*
 * Builds signed logs of receipts in fresh stores and checks that verification accepts the sound
 * ones and names the first break in the others. The first suite mainly damages links or the head
 * after signing, which the tests of order, digest, signature and copies must notice. The second
 * signs false statements about delegated grants as they are: signatures and links hold there, so
 * it is left to the delegation check to object. Each suite shares its sample logs or grants, so
 * cases spread them into copies instead of changing them.
 */
import { createPublicKey } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { describe, expect, it } from 'vitest'
import { immediate } from '../../../database/transaction.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { buildChildGrant } from '../../access/lineage/child-grants.ts'
import { aGrant } from '../../test/records.ts'
import { verifyAccountChain, verifyLogSnapshot, verifyReceiptChain } from './receipt-chain.ts'
import type { ChainLink, ReceiptLog } from './receipt-store.ts'
import { createReceiptWriter, type ServerReceipt } from './receipt-writer.ts'
import { aDelegatedUse, aDelegationReceipt, aReceipt, aSigner, type DelegationProof } from './test/sample-receipts.ts'

/**
 * `logOf` signs with this one key, so a link taken from another log still has a valid signature
 * and fails for its place in the chain instead.
 */
const signer = aSigner()
const { publicKey } = signer.publicKeyInfo

/** Signs and chains the receipts as they are. Some need the digest of an earlier one. */
function logOf(...receipts: (ServerReceipt | ((proofOf: (id: string) => DelegationProof) => ServerReceipt))[]) {
  const store = new CiphertextStore()
  const write = createReceiptWriter({ receipts: store, signer, redact: (receipt) => receipt })
  // A digest exists only once its receipt is in the chain. So a receipt that refers to an earlier
  // one is given as a function, which the loop below calls when its turn comes. An id that isn't
  // written yet makes this throw.
  const proofOf = (id: string) => ({
    id,
    digest: store.listReceiptChain('ada').find((row) => row.receiptId === id)!.digest,
  })
  for (const receipt of receipts) {
    immediate(store.db, () => write(typeof receipt === 'function' ? receipt(proofOf) : receipt))
  }
  return store.readReceiptLog('ada')
}

describe('a chain of three uses', () => {
  const log = logOf(aReceipt('one'), aReceipt('two'), aReceipt('three'))
  const [one, two, three] = log.chain as [ChainLink, ChainLink, ChainLink]
  // The stored receipt repeats its signed claims as members of its own. Taking the two apart lets
  // a case change either side alone.
  const { attestation, ...copies } = two.receipt as ServerReceipt & { attestation: { envelope: object } }
  const forged = { ...attestation, envelope: { ...attestation.envelope, purpose: 'Read nothing' } }
  // Signed with two ids, `id` and `x`, while its link names the first. As it stands the second is
  // wrong; with the link renamed to `x`, the first is. So two cases reach both halves of the
  // comparison.
  const twoIds = logOf(aReceipt('id', { receiptId: 'x' })).chain[0]!
  // Has place 2 and the id `two`, like the link it replaces, but its `previousDigest` is that of
  // `other`. Sequence and signature pass before that difference shows.
  const ofAnotherChain = logOf(aReceipt('other'), aReceipt('two')).chain[1]!

  it('is sound as a whole, and from any link that is trusted already', () => {
    const store = { readReceiptLog: () => log }
    const { head } = log
    expect(verifyAccountChain(store, 'ada', publicKey)).toEqual({ ok: true, checked: 3, head, firstBreak: null })
    expect(verifyReceiptChain([one], createPublicKey(publicKey), { accountId: 'ada' })).toMatchObject({ ok: true })
    // With `two` as the anchor, the walk expects place 3 and the digest of `two` before it.
    // `checked` would be 1 here, since it counts links and not places.
    expect(verifyReceiptChain([three], publicKey, { accountId: 'ada', anchor: two })).toMatchObject({ ok: true, head })
    expect(verifyReceiptChain([], publicKey, { accountId: 'ada' })).toMatchObject({ ok: true, checked: 0, head: null })
  })

  // Each row gives the damage, then the place, id and reason of the break. A broken link is
  // reported under its own sequence: with `two` gone, `three` is reported at 3, though 2 was
  // expected. A head mismatch belongs to no link, so its id is null and its place is one after the
  // last sound link: 3 when two links are left, 4 when all three are sound.
  it.each<[string, Partial<ReceiptLog>, number, string | null, string]>([
    ['a receipt is gone', { chain: [one, { ...two, receipt: null }, three] }, 2, 'two', 'receipt_missing'],
    ['a link is gone', { chain: [one, three] }, 3, 'three', 'sequence_gap'],
    [
      'a signed claim was changed',
      { chain: [one, { ...two, receipt: { ...copies, attestation: forged } }, three] },
      2,
      'two',
      'bad_attestation',
    ],
    [
      'a receipt stands in the place of another',
      { chain: [one, { ...two, receipt: one.receipt }, three] },
      2,
      'two',
      'sequence_mismatch',
    ],
    ['a receipt comes from another chain', { chain: [one, ofAnotherChain] }, 2, 'two', 'previous_digest_mismatch'],
    ['the digest of a link was changed', { chain: [{ ...one, digest: 'a'.repeat(64) }] }, 1, 'one', 'digest_mismatch'],
    ['a link names another receipt', { chain: [one, { ...two, receiptId: 'x' }] }, 2, 'x', 'receipt_id_mismatch'],
    ['the first of its two ids is another', { chain: [{ ...twoIds, receiptId: 'x' }] }, 1, 'x', 'receipt_id_mismatch'],
    ['the second is another', { chain: [twoIds] }, 1, 'id', 'receipt_id_mismatch'],
    ...[{ sequence: 3 }, { purpose: 'Read nothing' }, { status: 'denied' as const }, { more: null }].map(
      (changed): [string, Partial<ReceiptLog>, number, string, string] => [
        `beside the signed claims stands ${JSON.stringify(changed)}`,
        { chain: [one, { ...two, receipt: { ...two.receipt!, ...changed } }] },
        2,
        'two',
        'outer_mismatch',
      ],
    ),
    [
      'nothing stands beside the signed claims',
      { chain: [one, { ...two, receipt: { attestation } as never }] },
      2,
      'two',
      'outer_mismatch',
    ],
    ['the last link is gone', { chain: [one, two] }, 3, null, 'head_mismatch'],
    ['all links are gone', { chain: [] }, 1, null, 'head_mismatch'],
    ['the head is gone', { head: null }, 4, null, 'head_mismatch'],
    ['the head has another place', { head: { ...log.head!, sequence: 4 } }, 4, null, 'head_mismatch'],
    ['the head has another digest', { head: { ...log.head!, digest: one.digest } }, 4, null, 'head_mismatch'],
  ])('shows when %s', (_what, damage, sequence, receiptId, reason) => {
    const found = verifyLogSnapshot({ ...log, ...damage }, publicKey, 'ada')
    expect(found).toMatchObject({ ok: false, firstBreak: { sequence, receiptId, reason } })
    // The walk starts at place 1 and stops at the first break, so the place of the last sound link
    // is also the number of sound links.
    expect(found.head?.sequence ?? 0).toBe(found.checked)
  })

  // The signature is tested before the owner: `bob` gets past it with the right key, while a
  // strange key fails first. An empty account is refused when the walk is created, even with no
  // links to check.
  it('is nobody else’s, and needs an account', () => {
    expect(verifyLogSnapshot(log, publicKey, 'bob').firstBreak?.reason).toBe('owner_mismatch')
    expect(verifyLogSnapshot(log, aSigner().publicKeyInfo.publicKey, 'ada').firstBreak?.reason).toBe('bad_attestation')
    expect(() => verifyReceiptChain([], publicKey, { accountId: '' })).toThrow('needs the accountId the chain is for')
  })
})

describe('a chain with grants that agents handed on', () => {
  // Grants of today need an amount, and a category only while the server knows categories. This one is older.
  const root = aGrant({ target: { type: 'vault', id: 'vault-1' }, category: 'money', unmetered: undefined })
  // The root covers a vault. The child narrows it to one item at depth 1, and the grandchild
  // stands at depth 2. The last argument is the id of the receipt that hands the grant on, which
  // the check compares with the grant's `delegationReceiptId`.
  const child = handOn(root, 'helper', 'child', 'delegation-1')
  const grandchild = handOn(child, 'second-helper', 'grandchild', 'delegation-2')

  function handOn(parent: AccessGrant, agentId: string, id: string, receiptId: string): AccessGrant {
    const request = {
      version: 1,
      parentGrantId: parent.id,
      expectedRevision: 1,
      childAgentUid: 'agt_helper',
      runId: 'run-1',
      target: { type: 'item', id: 'login-1' },
      maxUses: 2,
    }
    // The parent's own time serves as the clock, so the cases below can name exact times.
    const now = Date.parse(parent.createdAt)
    return buildChildGrant(parent, request, { id, receiptId, agentId, now, itemInVault: () => true })
  }

  const found = (...receipts: Parameters<typeof logOf>) => verifyLogSnapshot(logOf(...receipts), publicKey, 'ada')

  it('is sound when each agent stayed within what it had', () => {
    // Hands on the whole vault. The check compares items only when the child grant is for an item,
    // so `use-3` may name `login-1`.
    const whole = { ...child, id: 'whole', target: root.target, delegationReceiptId: 'delegation-3' }
    const log = logOf(
      aReceipt('own-use'),
      aDelegationReceipt(root, child),
      (proofOf) => aDelegatedUse('use-1', child, proofOf('delegation-1')),
      (proofOf) => aDelegationReceipt({ ...child, usedCount: 0 }, grandchild, proofOf('delegation-1')),
      (proofOf) => aDelegatedUse('use-2', grandchild, proofOf('delegation-2')),
      aReceipt('another-own-use'),
      aDelegationReceipt(root, whole),
      (proofOf) => ({ ...aDelegatedUse('use-3', whole, proofOf('delegation-3')), targetId: 'login-1' }),
    )
    expect(verifyLogSnapshot(log, publicKey, 'ada')).toMatchObject({ firstBreak: null, checked: 8 })

    // Whoever begins after a delegation can't know what it allowed.
    const later = verifyReceiptChain(log.chain.slice(2), publicKey, { accountId: 'ada', anchor: log.chain[1]! })
    // The anchor vouches for place and digest but tells nothing of grants. The new walk knows no
    // delegations, so `use-1` at place 3 is refused, as its parent receipt stands at place 2.
    expect(later.firstBreak).toEqual({ sequence: 3, receiptId: 'use-1', reason: 'delegation_parent_missing' })
  })

  // The changes go to the parent grant, the child grant and the claims, in this order, and are
  // made before signing. All rows end in the same reason, so a second fault in a row could hide
  // that the first goes unnoticed. The receipt `other` changes both of its ids, or the id test
  // would stop it before the delegation check. A grant without an end gets a lifetime of NaN,
  // which fails both comparisons.
  it.each<[string, Partial<AccessGrant>, Partial<AccessGrant>, Partial<ServerReceipt>]>([
    ['more uses than were left', { usedCount: 4 }, {}, {}],
    ['more operations', {}, { operations: ['USE', 'REVEAL'] }, {}],
    ['another purpose', {}, { purpose: 'Read everything' }, {}],
    ['more than an hour', {}, { expiresAt: '2027-01-01T13:00:00.001Z' }, {}],
    ['no time at all', {}, { expiresAt: root.createdAt }, {}],
    ['no end', {}, { expiresAt: null }, {}],
    ['a used grant', {}, { usedCount: 1 }, {}],
    ['a grant too deep', {}, { delegationDepth: 2 }, {}],
    ['a revoked grant', { status: 'revoked' }, {}, {}],
    ['a grant that is revoked from the start', {}, { status: 'revoked' }, {}],
    ['a part of what is no grant', { version: 2 as never }, {}, {}],
    ['what is no grant', {}, { version: 2 as never }, {}],
    ['a grant of somebody else', { ownerUserId: 'bob' }, { ownerUserId: 'bob' }, {}],
    ['the item of another vault', {}, {}, { targetVaultId: 'vault-2' }],
    ['the grant of another agent', {}, {}, { agentId: 'stranger' }],
    ['a grant for another run', {}, {}, { runId: 'run-2' }],
    ['a secret', {}, {}, { plaintextDisclosed: true }],
    ['another grant than its receipt says', {}, {}, { grantId: 'grant-9' }],
    ['a part of another grant than its receipt says', {}, {}, { parentGrantId: 'grant-9' }],
    ['a part of another grant', {}, { parentGrantId: 'grant-9' }, {}],
    ['what another receipt tells of', {}, {}, { id: 'other', receiptId: 'other' }],
    ['another item than its receipt says', {}, {}, { targetId: 'login-2' }],
    ['an item as if it were a vault', {}, {}, { targetType: 'vault' }],
    ['something by using it', {}, {}, { operation: 'USE' }],
    ['something and failed', {}, {}, { status: 'failed' }],
    ['the owner’s grant as if an agent had handed it on', {}, {}, { parentReceiptDigest: 'a'.repeat(64) }],
    ['the owner’s grant without saying so', {}, {}, { parentReceiptId: undefined }],
  ])('shows when an agent handed on %s', (_what, parent, handedOn, said) => {
    const receipt = aDelegationReceipt({ ...root, ...parent }, { ...child, ...handedOn })
    expect(found({ ...receipt, ...said }).firstBreak?.reason).toBe('delegation_scope_invalid')
  })

  // `between` changes what the second receipt says the child was, `last` changes the grandchild.
  // Where a change runs through both, only the comparison with the first receipt can object:
  // depths 2 and 3 fit each other, but the child was handed on at depth 1.
  it.each<[string, Partial<AccessGrant>, Partial<AccessGrant>]>([
    ['was another agent’s in between', { agentId: 'stranger' }, {}],
    ['was wider than it had been', { maxUses: 3 }, {}],
    ['was from another delegation', { delegationReceiptId: 'delegation-0' }, {}],
    ['was from another grant', { parentGrantId: 'grant-9' }, {}],
    ['was another grant in between', { id: 'grant-9' }, { parentGrantId: 'grant-9' }],
    ['was for another run in between', { taskRunId: 'run-2' }, { taskRunId: 'run-2' }],
    ['was deeper than it had been', { delegationDepth: 2 }, { delegationDepth: 3 }],
    ['ended in another run', {}, { taskRunId: 'run-2' }],
  ])('shows when a grant that was handed on twice %s', (_what, between, last) => {
    const { firstBreak } = found(aDelegationReceipt(root, child), (proofOf) =>
      aDelegationReceipt({ ...child, ...between }, { ...grandchild, ...last }, proofOf('delegation-1')),
    )
    expect(firstBreak).toEqual({ sequence: 2, receiptId: 'delegation-2', reason: 'delegation_scope_invalid' })
  })

  it('shows when what an agent had handed on doesn’t lead back to the owner', () => {
    // The child has a parent grant, so handing it on must name the receipt it came from. Without
    // that proof the check finds nothing above it, even though the receipt is in the chain.
    const withoutProof = aDelegationReceipt(child, grandchild)
    expect(found(aDelegationReceipt(root, child), withoutProof).firstBreak?.reason).toBe('delegation_scope_invalid')
    const unknown = aReceipt('use', { parentGrantId: root.id })
    expect(found(unknown).firstBreak?.reason).toBe('delegation_use_mismatch')
  })

  it('shows when one grant came of two delegations', () => {
    // Sound by itself, under its own receipt id. It is refused because the chain already knows a
    // grant with this id; otherwise it would replace the first delegation as the measure for later
    // uses.
    const again = aDelegationReceipt(root, { ...child, delegationReceiptId: 'delegation-3' })
    expect(found(aDelegationReceipt(root, child), again).firstBreak?.reason).toBe('delegation_scope_invalid')
  })

  // Each row changes a sound use of the child, which allows two uses of `login-1`: 3 and 0 are out
  // of range, 1.5 is no whole number, and even a denied use needs one. The parent receipt is
  // looked up first, so an unknown id or a wrong digest gives `delegation_parent_missing`. Leaving
  // out the parent doesn't turn it into the owner's grant, since the grant id is known from the
  // delegation.
  it.each<[string, Partial<ServerReceipt>, string]>([
    ['once too often', { useOrdinal: 3 }, 'delegation_use_mismatch'],
    ['without a number', { useOrdinal: null, status: 'denied' }, 'delegation_use_mismatch'],
    ['half a time', { useOrdinal: 1.5 }, 'delegation_use_mismatch'],
    ['for the time before the first', { useOrdinal: 0 }, 'delegation_use_mismatch'],
    ['by another agent', { agentId: 'stranger' }, 'delegation_use_mismatch'],
    ['in another run', { runId: 'run-2' }, 'delegation_use_mismatch'],
    ['in another run of its task', { taskRunId: 'run-2' }, 'delegation_use_mismatch'],
    ['for another item', { targetId: 'login-2' }, 'delegation_use_mismatch'],
    ['for a vault', { targetType: 'vault' }, 'delegation_use_mismatch'],
    ['for another purpose', { purpose: 'Read everything' }, 'delegation_use_mismatch'],
    ['to reveal a secret', { operation: 'REVEAL' }, 'delegation_use_mismatch'],
    ['as if the owner had given it', { parentReceiptId: null, parentGrantId: undefined }, 'delegation_use_mismatch'],
    ['as if it came of another grant', { parentGrantId: 'grant-9' }, 'delegation_use_mismatch'],
    ['as if it had been handed on twice', { delegationDepth: 2 }, 'delegation_use_mismatch'],
    ['under another grant', { grantId: 'grant-1' }, 'delegation_use_mismatch'],
    ['under the owner’s grant', { grantId: 'grant-1', parentGrantId: undefined }, 'delegation_use_mismatch'],
    ['after a delegation that never was', { parentReceiptId: 'delegation-0' }, 'delegation_parent_missing'],
    ['after another delegation', { parentReceiptDigest: 'a'.repeat(64) }, 'delegation_parent_missing'],
  ])('shows when a grant that was handed on was used %s', (_how, said, reason) => {
    const { firstBreak } = found(aDelegationReceipt(root, child), (proofOf) => ({
      ...aDelegatedUse('use', child, proofOf('delegation-1')),
      ...said,
    }))
    expect(firstBreak).toEqual({ sequence: 2, receiptId: 'use', reason })
  })
})
