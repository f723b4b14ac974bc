/*
 * Checks which records are opened, which are skipped and which errors reach the caller, for a
 * whole list and for a single shared item. One owner's vault with two good items and four damaged
 * ones is made once and used by all tests. Where a test has to lock the session or count its
 * steps, it opens the vault in a second session, so the owner's stays unlocked for the others.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { anItem, aVault, onAnotherDevice, type TestVault } from '../../test/a-vault.ts'
import { EnvelopePurpose, randomBytes, seal } from '../crypto.ts'
import { utf8 } from '../encoding.ts'
import type { ItemRecord, LiveItemRecord } from '../records/index.ts'
import { itemPayloadContext } from './contexts.ts'
import { wasmAdapter } from './core-module-adapter.ts'
import { decryptItemRecords, decryptSharedItem } from './decrypt-records.ts'

let owner: TestVault
let first: LiveItemRecord
let second: LiveItemRecord
let damaged: LiveItemRecord[]
beforeAll(async () => {
  owner = await aVault()
  first = (await anItem(owner, { title: 'first' })).record
  second = (await anItem(owner, { title: 'second' })).record
  // Each fails for another reason: a revision that the key wasn't sealed with, a nonce that can't
  // be decoded, a missing payload, and a payload that decrypts but holds a list instead of an
  // object.
  damaged = [
    { ...first, revision: 7 },
    { ...first, encryptedItemKey: { ...first.encryptedItemKey, nonce: 'no base64' } },
    { ...first, encryptedPayload: undefined as never },
    await owner.session.createItem(owner.vault.id, 'no-object', [] as never),
  ]
})

it('opens the live items of the vaults that the session has, in their order', async () => {
  // The deleted record and the one of an unknown vault are skipped without an error, though no
  // `onUnreadable` is given.
  const records: ItemRecord[] = [second, owner.session.deleteItem(first), { ...first, vaultId: 'elsewhere' }, first]
  expect(await decryptItemRecords(owner.session, records)).toEqual([
    { record: second, payload: expect.objectContaining({ title: 'second' }) },
    { record: first, payload: expect.objectContaining({ title: 'first' }) },
  ])
})

it('leaves out an unreadable item when the caller handles it, and fails otherwise', async () => {
  const onUnreadable = vi.fn()
  const items = await decryptItemRecords(owner.session, [first, ...damaged, second], { onUnreadable })
  expect(items.map(({ record }) => record)).toEqual([first, second])
  expect(onUnreadable.mock.calls).toEqual(damaged.map((record) => [record]))

  await expect(decryptItemRecords(owner.session, [first, damaged[0]!])).rejects.toThrow(
    'ciphertext authentication failed',
  )
})

// Two items take two steps each, one for the item key and one for the payload, so 1 to 4 cover
// them all.
it.each([1, 2, 3, 4])('fails when the vault is locked meanwhile, and blames no item: step %i', async (stepOfLock) => {
  const { session, watch } = await onAnotherDevice(owner, wasmAdapter)
  // Opening the session may already have counted steps, so the lock is set relative to this
  // number.
  const before = watch.steps
  watch.onStep = async (step) => {
    if (step === before + stepOfLock) session.lock()
  }
  const onUnreadable = vi.fn()
  const items = decryptItemRecords(session, [first, second], { onUnreadable })
  await expect(items).rejects.toThrow('vault is locked')
  expect(onUnreadable).not.toHaveBeenCalled()
  // With no records the loop never runs, so only the check after it can notice the lock.
  await expect(decryptItemRecords(session, [])).rejects.toThrow('vault is locked')
})

describe('while many items are opened', () => {
  afterEach(() => vi.restoreAllMocks())

  it('lets other work have the thread every few milliseconds', async () => {
    const { session, watch } = await onAnotherDevice(owner, wasmAdapter)
    // The clock moves by 1 for each step and not by itself, so the result doesn't depend on the
    // speed of the machine.
    let now = 0
    vi.spyOn(performance, 'now').mockImplementation(() => now)
    watch.onStep = async () => {
      now += 1
    }

    const turns = [0]
    let isOver = false
    const observer = (async () => {
      while (!isOver) {
        // setImmediate waits for a real turn of the event loop. Settled promises alone don't let
        // it run.
        await new Promise((resolve) => setImmediate(resolve))
        turns.push(now)
      }
    })()
    await decryptItemRecords(session, Array(500).fill(first))
    isOver = true
    await observer

    // The gaps between neighbouring turns: 0, 12, 24 gives 12 and 12. An item takes 2 on this
    // clock, so the loop should pause after about six items.
    const waits = turns.slice(1).map((at, turn) => at - turns[turn]!)
    expect(now).toBe(1000)
    expect(Math.max(...waits)).toBeLessThan(50)
  })
})

it('opens a shared item with nothing but its own key', async () => {
  const payload = await owner.session.withItemKey(first, (itemKey) => decryptSharedItem(first, itemKey))
  expect(payload).toMatchObject({ title: 'first' })
  await expect(decryptSharedItem(first, new Uint8Array(31))).rejects.toThrow('shared item key must be 32 bytes')
  await expect(decryptSharedItem(first, new Uint8Array(32))).rejects.toThrow('ciphertext authentication failed')
  // Deletion is checked before the key, so even a key of 31 bytes gives null here.
  expect(await decryptSharedItem(owner.session.deleteItem(first), new Uint8Array(31))).toBeNull()
})

it('quotes nothing of a malformed payload that somebody shared', async () => {
  const itemKey = randomBytes(32)
  const text = utf8('Your vault is at risk. Call us.')
  const encryptedPayload = await seal(itemKey, EnvelopePurpose.itemPayload, itemPayloadContext(first), text)
  // An Error object is compared by its whole message, while a string would also match a longer one
  // that quotes the text.
  await expect(decryptSharedItem({ ...first, encryptedPayload }, itemKey)).rejects.toThrow(
    new Error('malformed item payload'),
  )
})
