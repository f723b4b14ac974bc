/*
 * Checks the log of an account's receipts against a real store: receipts are written through the
 * receipt writer, read back as a Merkle tree, and the proofs are verified with the public key
 * alone. The tests then damage the tables with SQL, or change the store between two reads, to see
 * what the log publishes. Store and log are new for each test, while the signer is shared. Receipt
 * ids carry their place in the chain, so `ada-70` is the link with sequence 70, and the expected
 * values rely on that.
 */
import { verifyConsistency, verifyReceiptInclusion } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it } from 'vitest'
import { immediate } from '../../../database/transaction.ts'
import { NotFoundError } from '../../../lib/refusals.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { ValidationError } from '../../../validate/checks.ts'
import { deleteEvidence } from '../delete-evidence.ts'
import { verifyAccountChain } from '../receipts/receipt-chain.ts'
import { createReceiptWriter } from '../receipts/receipt-writer.ts'
import { aReceipt, aSigner } from '../receipts/test/sample-receipts.ts'
import { ReceiptTransparency } from './receipt-transparency.ts'

const signer = aSigner()
const { publicKey } = signer.publicKeyInfo
/**
 * The root hash, in hexadecimal, that the tests expect of a log of size 0.
 */
const EMPTY_HEAD = 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855'
/**
 * The last part is 32 zeros, which stand in for the log id as long as the account has no receipt.
 */
const NO_LOG = /^orvane-tavra\/agent-use-receipts\/key-1\/[0-9a-f]{32}\/0{32}$/

/** More than are read at once. */
const RECEIPTS = 120

let store: CiphertextStore
let log: ReceiptTransparency
beforeEach(() => {
  // The function returned below is run by Vitest after each test, so every store is closed before
  // the next one is opened.
  store = new CiphertextStore()
  log = new ReceiptTransparency({ store, signer })
  return () => store.close()
})

/**
 * Numbering goes on from the length of the chain: after 120 receipts, one more is `ada-121`. After
 * the evidence is deleted the length is 0, and the ids begin at `ada-1` again. All are written in
 * one transaction.
 */
function writeReceipts(count: number, ownerUserId = 'ada') {
  const write = createReceiptWriter({ receipts: store, signer })
  const written = store.listReceiptChain(ownerUserId).length
  immediate(store.db, () => {
    for (let place = written + 1; place <= written + count; place++) {
      write(aReceipt(`${ownerUserId}-${place}`, { ownerUserId }))
    }
  })
}

/** Lets `meanwhile` happen once, after the first receipts were read. */
function duringReading(meanwhile: () => void) {
  // The real method is put back before `meanwhile` runs, so the change happens once, even if
  // `meanwhile` throws. The links were read before it, so the log gets the old state for this part
  // and the new state for the next.
  const read = store.listReceiptLinks.bind(store)
  store.listReceiptLinks = (...asked) => {
    const links = read(...asked)
    store.listReceiptLinks = read
    meanwhile()
    return links
  }
}

it('has an empty log before the first receipt, and nothing to prove', async () => {
  const { origin, size, rootHash } = await log.checkpoint('ada')
  expect([origin, size, rootHash]).toEqual([log.origin('ada'), 0, EMPTY_HEAD])
  expect(origin).toMatch(NO_LOG)
  await expect(log.inclusionProof('ada', 'ada-1')).rejects.toThrow(NotFoundError)
  await expect(log.consistencyProof('ada', 1)).rejects.toThrow('from must be between 1 and the tree size')
})

it('proves each receipt, and that the log only grew, to whoever has the public key', async () => {
  writeReceipts(RECEIPTS)
  const expectedOrigin = log.origin('ada')
  // Pairs of a receipt's place and the tree size asked for; null asks for the whole log. Place 51
  // in a tree of 64 must give leaf index 50, as sequences count from 1 and leaves from 0.
  for (const [place, size] of [
    [1, 1],
    [50, 50],
    [51, 64],
    [3, 120],
    [120, null],
  ] as const) {
    const proof = await log.inclusionProof('ada', `ada-${place}`, size)
    expect(proof).toMatchObject({ sequence: place, leafIndex: place - 1, treeSize: size ?? RECEIPTS })
    // The receipt is taken from the store because the writer adds the place in the chain and the
    // attestation, which the sample lacks.
    const receipt = store.listChainedReceipts('ada')[place - 1]!.receipt!
    expect(await verifyReceiptInclusion(receipt, proof, { publicKey, expectedOrigin })).toMatchObject({ ok: true })
  }
  // Plays an outsider who kept the checkpoint of size 70 and now checks that the tree of 120
  // begins with it.
  const { checkpoint: held } = await log.checkpoint('ada', 70)
  const grown = await log.consistencyProof('ada', 70)
  expect(await verifyConsistency(grown, { publicKey, held, expectedTo: RECEIPTS })).toMatchObject({ ok: true })
})

it('answers for the sizes that the log has had', async () => {
  writeReceipts(5)
  const origin = log.origin('ada')
  expect(await log.checkpoint('ada', 0)).toMatchObject({ origin, size: 0, rootHash: EMPTY_HEAD })
  // Both notes are equal because they are signed over the same origin, size and root hash, with
  // nothing such as a time that changes between calls.
  expect(await log.checkpoint('ada', 5)).toEqual(await log.checkpoint('ada'))
  await expect(log.checkpoint('ada', 6)).rejects.toThrow(NotFoundError)
  for (const size of [1.5, -1]) {
    await expect(log.checkpoint('ada', size)).rejects.toThrow(new ValidationError('size is invalid'))
  }
  // The receipt exists, but as the third it lies outside the first two, so it counts as not found.
  // Below, 4 is greater than the 3 asked for as the end, which is an invalid request instead.
  await expect(log.inclusionProof('ada', 'ada-3', 2)).rejects.toThrow(NotFoundError)
  await expect(log.consistencyProof('ada', 4, 3)).rejects.toThrow(ValidationError)
  await expect(log.consistencyProof('ada', 0)).rejects.toThrow(ValidationError)
  await expect(log.consistencyProof('ada', 1.5)).rejects.toThrow(ValidationError)

  // A tree is trivially the beginning of itself, so the proof holds no hashes.
  const same = await log.consistencyProof('ada', 5)
  expect(same).toMatchObject({ from: 5, to: 5, proof: [] })
  expect(same.fromCheckpoint).toBe(same.toCheckpoint)
})

describe('after somebody changed the database file', () => {
  // A trigger refuses updates of the chain table, so the case that swaps two links drops it first.
  // The cases that delete links work with the trigger in place.
  const UNLOCKED = 'DROP TRIGGER vault_agent_receipt_chain_immutable;'

  // Each row has the damage, then the sequence, receipt id and reason of the first break. With
  // receipts 70 and 90 changed, 70 is named. A missing link shows at the next one present: without
  // 51, the gap is found at 52. Where the links end at odds with the head, the sequence is one
  // past the last link and there is no id: 110 links left give 111, and none give 1. The swap goes
  // through 'x' so that two links don't hold the same id at any moment.
  it.each([
    [
      'a receipt says something else',
      `UPDATE vault_agent_receipts SET record_json = replace(record_json, 'invoices',
      'accounts') WHERE id IN ('ada-70', 'ada-90')`,
      70,
      'ada-70',
      'bad_attestation',
    ],
    [
      'a receipt is no JSON',
      `UPDATE vault_agent_receipts SET record_json = '{' WHERE id = 'ada-2'`,
      2,
      'ada-2',
      'receipt_missing',
    ],
    ['a receipt is gone', `DELETE FROM vault_agent_receipts WHERE id = 'ada-50'`, 50, 'ada-50', 'receipt_missing'],
    [
      'a receipt is gone from the chain too',
      `DELETE FROM vault_agent_receipt_chain WHERE sequence = 51`,
      52,
      'ada-52',
      'sequence_gap',
    ],
    [
      'many are gone from the chain',
      `DELETE FROM vault_agent_receipt_chain WHERE sequence BETWEEN 2 AND 119`,
      120,
      'ada-120',
      'sequence_gap',
    ],
    [
      'two have changed places',
      `${UNLOCKED} UPDATE vault_agent_receipt_chain SET receipt_id = 'x' WHERE sequence = 60;
      UPDATE vault_agent_receipt_chain SET receipt_id = 'ada-60' WHERE sequence = 61;
      UPDATE vault_agent_receipt_chain SET receipt_id = 'ada-61' WHERE sequence = 60`,
      60,
      'ada-61',
      'sequence_mismatch',
    ],
    [
      'the last ones are gone',
      `DELETE FROM vault_agent_receipt_chain WHERE sequence > 110`,
      111,
      null,
      'head_mismatch',
    ],
    ['all are gone', `DELETE FROM vault_agent_receipt_chain`, 1, null, 'head_mismatch'],
    [
      'the head names an earlier one',
      `UPDATE vault_agent_receipt_heads SET sequence = 119,
      digest = (SELECT digest FROM vault_agent_receipt_chain WHERE sequence = 119)`,
      121,
      null,
      'head_mismatch',
    ],
    ['the head is gone', `DELETE FROM vault_agent_receipt_heads`, 121, null, 'head_mismatch'],
  ])('publishes nothing but the first break: %s', async (_what, damage, sequence, receiptId, reason) => {
    // The log is read once while it is still sound, so the refusals below also show that an
    // earlier good reading doesn't cover up later damage.
    writeReceipts(RECEIPTS)
    const { origin } = await log.checkpoint('ada')
    store.db.exec(damage)
    const refusal = { code: 'receipt_chain_broken', status: 409, firstBreak: { sequence, receiptId, reason } }
    // Size 1 is asked for although the break may lie as far on as 121: the whole chain has to hold
    // before even its first receipt is vouched for.
    await expect(log.checkpoint('ada', 1)).rejects.toMatchObject(refusal)
    await expect(log.inclusionProof('ada', 'ada-1', 1)).rejects.toMatchObject(refusal)
    await expect(log.consistencyProof('ada', 1, 1)).rejects.toMatchObject(refusal)
    // Read at once, the chain breaks in the same place.
    expect(verifyAccountChain(store, 'ada', publicKey).firstBreak).toEqual(refusal.firstBreak)

    // Deleting the evidence clears the break as well. The log that follows has another origin, so
    // its checkpoints can't pass for those of the deleted one.
    immediate(store.db, () => deleteEvidence(store.db, 'ada'))
    expect((await log.checkpoint('ada')).origin).not.toBe(origin)
  })
})

describe('while a long log is read', () => {
  it('leaves out what is written meanwhile', async () => {
    writeReceipts(RECEIPTS)
    duringReading(() => writeReceipts(1))
    const { size, checkpoint } = await log.checkpoint('ada')
    expect(size).toBe(RECEIPTS)
    // Asked for again at size 120, the log gives the same note, so the first answer was an exact
    // beginning of the log that now has 121.
    expect((await log.checkpoint('ada', RECEIPTS)).checkpoint).toBe(checkpoint)
    expect((await log.checkpoint('ada')).size).toBe(RECEIPTS + 1)
  })

  it.each([
    ['nothing new', 0],
    ['fewer receipts', 60],
    ['more receipts', 130],
  ])('starts again when the account’s data is deleted and followed by %s', async (_what, count) => {
    // The counts lie below and above the 120 of the old log, and the new ids repeat the old ones,
    // so neither length nor ids tell the two logs apart. A mix of both would fail here on size or
    // on the chain.
    writeReceipts(RECEIPTS)
    duringReading(() => {
      immediate(store.db, () => deleteEvidence(store.db, 'ada'))
      writeReceipts(count)
    })
    expect(await log.checkpoint('ada')).toMatchObject({ origin: log.origin('ada'), size: count })
  })

  it('lets other work in, and other accounts pass', async () => {
    // Ada's log has 600 receipts and Bob's has one. Ada's is asked for first but must finish last,
    // and the `setImmediate` callback must get its turn in between, which needs a reader that
    // yields to the event loop.
    writeReceipts(RECEIPTS * 5)
    writeReceipts(1, 'bob')
    const answered: string[] = []
    const ofAda = log.checkpoint('ada').then(() => answered.push('ada'))
    const ofBob = log.checkpoint('bob').then(() => answered.push('bob'))
    setImmediate(() => answered.push('other work'))
    await Promise.all([ofAda, ofBob])
    expect(answered.at(-1)).toBe('ada')
    expect(answered).toContain('other work')
  })

  it('reads an account’s log once at a time, and once more for all who asked meanwhile', async () => {
    writeReceipts(RECEIPTS)
    let readings = 0
    const read = store.listReceiptLinks.bind(store)
    store.listReceiptLinks = (accountId, range) => {
      // A reading starts after sequence 0, so counting those calls counts whole readings and not
      // their parts.
      if (range.after === 0) readings++
      return read(accountId, range)
    }
    const asked: Promise<{ size: number }>[] = [log.checkpoint('ada')]
    // Gives the first reading time to begin. The receipt written next comes too late for it, so
    // the ten later requests can't share its result; they share a second reading and get 121,
    // while the first request gets 120.
    await new Promise(setImmediate)
    expect(readings).toBe(1)
    writeReceipts(1)
    for (let count = 0; count < 10; count++) asked.push(log.checkpoint('ada'))
    const sizes = (await Promise.all(asked)).map(({ size }) => size)
    expect(sizes).toEqual([RECEIPTS, ...Array(10).fill(RECEIPTS + 1)])
    expect(readings).toBe(2)
  })

  it('goes on for the next request after a failure', async () => {
    writeReceipts(RECEIPTS)
    // Only the first read fails, as the real method is back before the error is thrown. The second
    // request must then get a reading of its own and not inherit the error.
    duringReading(() => {
      throw new Error('the disk is gone')
    })
    const failing = log.checkpoint('ada')
    await Promise.resolve()
    const next = log.checkpoint('ada')
    await expect(failing).rejects.toThrow('the disk is gone')
    expect(await next).toMatchObject({ size: RECEIPTS })
  })
})

it('needs a store and a signer', () => {
  // The casts get past the compiler, so that the check in the constructor is what refuses the
  // missing part.
  const message = 'a receipt transparency log needs a store and a signer'
  expect(() => new ReceiptTransparency({ store, signer: null as never })).toThrow(message)
  expect(() => new ReceiptTransparency({ store: null as never, signer })).toThrow(message)
})
