/*
 * Checks how receipts are signed, chained, stored, found and listed, with a new store for each
 * case. Receipts get in by two ways: `write` runs the receipt writer in a transaction and can add
 * links to the chain, while `saveAgentReceipt` stores a receipt outside it. The chain cases then
 * read the log back and compare places, digests and head. The listing cases need many stored
 * receipts and use the second way, which needs neither signature nor transaction.
 */
import { RECEIPT_CONTRACT_VERSION } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { immediate } from '../../../database/transaction.ts'
import { AccessDeniedError, RevisionConflictError } from '../../../lib/refusals.ts'
import { finish } from '../../../lib/steps.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { deleteEvidence } from '../delete-evidence.ts'
import { readOwnReceipts } from './agent-receipts.ts'
import { verifyLogSnapshot } from './receipt-chain.ts'
import { verifyAttestation } from './receipt-signer.ts'
import { createReceiptWriter, proofOfRefusal, type ServerReceipt } from './receipt-writer.ts'
import { aReceipt, aSigner } from './test/sample-receipts.ts'

function setUp() {
  const store = new CiphertextStore()
  const { db } = store
  const signer = aSigner()
  const writeReceipt = createReceiptWriter({ receipts: store, signer })
  // The transaction isn't optional: the store refuses to add a link without one, since the place
  // must be given out together with the receipt.
  const write = (...asked: Parameters<typeof writeReceipt>) => immediate(db, () => writeReceipt(...asked))
  return { db, store, signer, write, key: signer.publicKeyInfo.publicKey }
}

it('redacts, signs, chains and stores a receipt', () => {
  const { store, write, key } = setUp()
  const credential = `ota_${'a'.repeat(26)}_${'b'.repeat(43)}`
  // The returned purpose is already redacted, so the credential is in neither the result nor the
  // stored receipt that is compared with it below.
  const first = write(aReceipt('one', { purpose: `Use ${credential}` }))
  const second = write(aReceipt('two'))

  expect(first).toMatchObject({ purpose: 'Use [REDACTED]', signed: true, sequence: 1, previousDigest: null })
  // Read from the chain's own table, to compare it with what the second receipt has signed as its
  // predecessor.
  const { digest } = store.listReceiptChain('ada')[0]!
  expect(second).toMatchObject({ signed: true, sequence: 2, previousDigest: digest })
  // The place is inside the signed envelope and not only beside it, where anybody could change it
  // unnoticed.
  expect(second.attestation).toMatchObject({ envelope: { ...aReceipt('two'), sequence: 2, previousDigest: digest } })

  const log = store.readReceiptLog('ada')
  // Sixteen random bytes as hex, made with the first link and kept for the later ones.
  expect(log.logId).toMatch(/^[0-9a-f]{32}$/)
  expect(log.chain.map(({ receipt }) => receipt)).toEqual([first, second])
  expect(verifyLogSnapshot(log, key, 'ada')).toMatchObject({ ok: true, checked: 2, head: log.head })
  // The second argument is the last place to include, so 1 gives just the first link.
  expect(store.listChainedReceipts('ada', 1)).toEqual(log.chain.slice(0, 1))
})

it('keeps receipts out of the chain that stand alone or carry no signature', () => {
  const { store, write, key } = setUp()
  // Signed, but without a place: it can be checked by itself and says nothing about other
  // receipts.
  const alone = write(aReceipt('machine'), 'alone')
  expect(alone).toMatchObject({ signed: true })
  expect(alone).not.toHaveProperty('sequence')
  expect(verifyAttestation(alone.attestation, key)).toBe(true)
  const refused = aReceipt('refused', { status: 'denied', useOrdinal: null })
  // Stays unsigned although this writer has a signer.
  expect(write(refused, proofOfRefusal({ parentGrantId: 'grant-0' }))).toEqual({ ...refused, signed: false })

  const withoutKey = createReceiptWriter({ receipts: store, signer: null })
  // Works without a transaction, because without a signer no link is added.
  expect(withoutKey(aReceipt('no-key'))).toEqual({ ...aReceipt('no-key'), signed: false })
  // None of the three has begun a chain, so there isn't even a log id. They are stored and listed
  // all the same.
  expect(store.readReceiptLog('ada')).toEqual({ logId: null, head: null, chain: [] })
  expect(store.listAgentReceipts('ada')).toHaveLength(3)
})

it('gives the next place only to a receipt that commits to it, in the transaction of its caller', () => {
  const { db, store, signer, write } = setUp()
  write(aReceipt('one'))
  // Builds a receipt for the place it is given, with `committed` and `integrity` laid over it. The
  // false claims are signed as well, so the store has to compare them with the place and can't
  // rely on the signature.
  const build =
    (committed: object, integrity: object = {}) =>
    (place: object) => {
      const claims = { contractVersion: RECEIPT_CONTRACT_VERSION, ...aReceipt('two'), ...place, ...committed }
      const attestation = signer.attest(claims)
      return {
        ...aReceipt('two'),
        attestation: { ...attestation, integrity: { ...attestation.integrity, ...integrity } },
      }
    }
  const save = (next: ReturnType<typeof build>) => immediate(db, () => store.saveChainedAgentReceipt('ada', next))
  // Thrown before the head is read or `build` is called.
  expect(() => store.saveChainedAgentReceipt('ada', build({}))).toThrow('RECEIPT_CHAIN_TRANSACTION_REQUIRED')
  // The head is at 1, so the only place to commit to is 2. Skipping one would leave a gap that
  // looks like a deleted receipt.
  expect(() => save(build({ sequence: 3 }))).toThrow('RECEIPT_CHAIN_LINK_MISMATCH')
  expect(() => save(build({ previousDigest: 'a'.repeat(64) }))).toThrow('RECEIPT_CHAIN_LINK_MISMATCH')
  expect(() => save(build({}, { digest: 'no digest' }))).toThrow('RECEIPT_CHAIN_LINK_MISMATCH')
  // The link is checked before anything is inserted, so the failed attempts leave no receipt and
  // use up no place: the next good one still gets 2.
  expect(store.listAgentReceipts('ada')).toHaveLength(1)
  expect(save(build({}))).toMatchObject({ sequence: 2 })
  // Changes no value and is refused nevertheless. The database itself keeps links from being
  // updated, whichever code tries it.
  expect(() => db.exec('UPDATE vault_agent_receipt_chain SET digest = digest')).toThrow('RECEIPT_CHAIN_IMMUTABLE')
})

it('refuses an id that is taken, and the receipt of somebody else', () => {
  const { store, write } = setUp()
  write(aReceipt('one'))
  // The second `write` fails when the receipt is inserted, before its link is added, so the chain
  // stays at one.
  expect(() => write(aReceipt('one'))).toThrow(new RevisionConflictError(0))
  // The id belongs to ada's receipt. Bob is told only that it is unavailable, and gets no conflict
  // as ada does.
  expect(() => write(aReceipt('one', { ownerUserId: 'bob' }))).toThrow(new AccessDeniedError('id is unavailable'))
  // Here the id is free, but the receipt names ada as its owner while it is to be stored for bob.
  expect(() => store.saveAgentReceipt('bob', aReceipt('two'))).toThrow(AccessDeniedError)
  expect(store.readReceiptLog('ada').chain).toHaveLength(1)
  expect(store.readReceiptLog('bob').chain).toHaveLength(0)
})

it('finds the receipt of one use, and shows each account its own', () => {
  const { store } = setUp()
  // Stores for the owner that the receipt itself names, as the store refuses a different one.
  const save = (id: string, over: Partial<ServerReceipt> = {}) => {
    const receipt = aReceipt(id, over)
    return store.saveAgentReceipt(receipt.ownerUserId, receipt).record
  }
  // The first four differ from `own` in one respect each: owner, grant, run or ordinal. A lookup
  // that left one of them out could return the wrong receipt.
  save('bobs', { ownerUserId: 'bob' })
  save('of-another-grant', { grantId: 'grant-2' })
  save('of-another-run', { runId: 'run-0' })
  save('of-another-use', { useOrdinal: 2 })
  const own = save('own')
  const use = { grantId: 'grant-1', runId: 'run-1', useOrdinal: 1 }
  expect(store.getUseReceipt('ada', use)).toEqual(own)
  expect(store.getUseReceipt('ada', { ...use, useOrdinal: 3 })).toBeNull()
  // The stored text is returned as it is, not parsed and written again.
  expect(store.getAgentReceiptText('ada', 'own')).toBe(JSON.stringify(own))
  expect(store.getAgentReceiptText('ada', 'bobs')).toBeNull()
  expect(store.listAgentReceipts('bob').map(({ id }) => id)).toEqual(['bobs'])
  expect(store.listAgentReceipts('bob', 9, 'bot').map(({ id }) => id)).toEqual(['bobs'])
})

it('begins another chain after the account’s data was deleted', () => {
  const { db, store, write } = setUp()
  write(aReceipt('one'))
  const { logId } = store.readReceiptLog('ada')
  immediate(db, () => deleteEvidence(db, 'ada'))
  // The id is free again and the count starts at 1, so the head must have gone together with the
  // receipts and links.
  expect(write(aReceipt('one'))).toMatchObject({ sequence: 1, previousDigest: null })
  // Two chains of one account both begin at 1. Only the log id shows that this isn't the old one
  // cut short.
  expect(store.readReceiptLog('ada').logId).not.toBe(logId)
})

it('lists the newest receipts first, at most 500 of them', () => {
  const { store } = setUp()
  // In the other order as a text, since its clock is eight hours ahead.
  store.saveAgentReceipt('ada', aReceipt('old', { createdAt: '2027-01-01T13:00:00+08:00' }))
  // With the old one there are 502 receipts, two more than a list can hold. The two left out must
  // be `old` and `receipt-0`.
  for (let count = 0; count < 501; count++) store.saveAgentReceipt('ada', aReceipt(`receipt-${count}`))
  const listed = (limit?: unknown) => store.listAgentReceipts('ada', limit).length
  // What converts to 0 or to no number counts as no limit given, so '0' means 100 and not an empty
  // list.
  expect([listed(), listed(null), listed(''), listed('0'), listed('abc')]).toEqual([100, 100, 100, 100, 100])
  // Other numbers are cut to a whole one and kept within 1 and 500: -3 becomes 1, 2.5 becomes 2,
  // and 1000 becomes 500.
  expect([listed('-3'), listed('2.5'), listed('1000'), listed(Infinity)]).toEqual([1, 2, 500, 500])
  expect(store.listAgentReceipts('ada', 2).map(({ id }) => id)).toEqual(['receipt-500', 'receipt-499'])
  expect(store.listAgentReceipts('ada', 500).some(({ id }) => id === 'old')).toBe(false)
})

it('finds the few receipts of an agent that stand behind hundreds of others, in parts', () => {
  const { db, store } = setUp()
  for (const id of ['first', 'second']) store.saveAgentReceipt('ada', aReceipt(id, { grantId: 'own' }))
  // These have the same agent name and differ only in their grant, so a query by name finds all
  // 453 and `ownsGrant` has to sort them out.
  for (let count = 0; count < 450; count++) store.saveAgentReceipt('ada', aReceipt(`other-${count}`))
  store.saveAgentReceipt('ada', aReceipt('last', { grantId: 'own' }))
  const find = (limit: number) => {
    const ownsGrant = (grantId: string) => grantId === 'own'
    const read = () => readOwnReceipts(db, 'ada', { agentId: 'bot', limit, ownsGrant })
    // Reads twice, since a generator can be run only once: first for the result, then to count how
    // often it yields.
    return { ids: finish(read()).map(({ id }) => id), parts: [...read()].length }
  }
  expect(find(100)).toEqual({ ids: ['last', 'second', 'first'], parts: 3 })
  // The second match lies behind the 450 others, so even a limit of 2 takes as many parts as a
  // limit of 100. With a limit of 1 the newest receipt is enough, and the search ends in its first
  // part.
  expect(find(2)).toEqual({ ids: ['last', 'second'], parts: 3 })
  expect(find(1)).toEqual({ ids: ['last'], parts: 1 })
})
