/*
 * Tests a session from outside: what it writes, what it refuses, which keys it lends and what is
 * left after a lock. One owner is set up for all tests, and each test opens its own sessions on
 * that owner's records, so a lock or an added key stays within the test. The owner's session often
 * serves as the other device that has to read the results.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { beforeAll, describe, expect, it } from 'vitest'
import { anItem, aVault, onAnotherDevice, type TestVault } from '../../test/a-vault.ts'
import { bytesToBase64 } from '../encoding.ts'
import type { ItemTombstone, LiveItemRecord, VaultRecord } from '../records/index.ts'
import { wasmAdapter } from './core-module-adapter.ts'
import { sealedItemKey } from './item-key-numbers.ts'
import type { KeyAdapter } from './key-adapter.ts'
import { rawKeyAdapter } from './raw-key-adapter.ts'
import type { VaultSession } from './vault-session.ts'

let owner: TestVault
let secondVault: VaultRecord
let item: LiveItemRecord
beforeAll(async () => {
  owner = await aVault()
  secondVault = await owner.session.createVault('second')
  item = (await anItem(owner)).record
})

type Operation = [name: string, operate: (session: VaultSession) => Promise<unknown>]

const adapters: [string, KeyAdapter][] = [
  ['raw keys', rawKeyAdapter],
  ['handles', wasmAdapter],
]

describe.each(adapters)('a session with %s', (_keys, adapter) => {
  const opened = () => onAnotherDevice(owner, adapter)

  it('writes items that every other session opens', async () => {
    const { session } = await opened()
    // The title has characters of two, three and four bytes in UTF-8, the last of them a surrogate
    // pair in JavaScript.
    const created = await session.createItem(owner.vault.id, 'item-1', { title: 'ß€𝄞' })
    const updated = await session.updateItem(created, { title: 'new' })

    const { encryptedItemKey, encryptedPayload, ...rest } = created
    expect(rest).toEqual({
      kind: 'item',
      id: 'item-1',
      vaultId: owner.vault.id,
      userId: 'user-1',
      revision: 1,
      deleted: false,
    })
    expect({ ...updated, encryptedItemKey, encryptedPayload }).toEqual({ ...created, revision: 2 })
    for (const reader of [session, owner.session]) {
      expect(await reader.decryptItem(created)).toEqual({ title: 'ß€𝄞' })
      expect(await reader.decryptItem(updated)).toEqual({ title: 'new' })
    }
  })

  it('seals for the device what only the same person opens, under the same name, whatever their vaults have become', async () => {
    const { session } = await opened()
    const sealed = await session.sealForDevice('note', { title: 'ß€𝄞', at: 1 })
    // This session gets no vault records, so what it opens can't depend on a Vault Key.
    const later = await onAnotherDevice(owner, adapter, [])
    for (const reader of [later.session, owner.session]) {
      expect(await reader.openFromDevice('note', sealed)).toEqual({ title: 'ß€𝄞', at: 1 })
    }
    const { session: stranger } = await aVault()
    const refusal = 'ciphertext authentication failed'
    await expect(stranger.openFromDevice('note', sealed)).rejects.toThrow(refusal)
    await expect(session.openFromDevice('other', sealed)).rejects.toThrow(refusal)
    session.lock()
    await expect(session.openFromDevice('note', sealed)).rejects.toThrow('vault is locked')
  })

  it('keeps the Item Key of an updated item, and replaces that of a re-keyed one', async () => {
    const { session } = await opened()
    const itemKeyOf = (record: LiveItemRecord) => session.withItemKey(record, bytesToBase64)
    const updated = await session.updateItem(item, { title: 'new' })
    const rekeyed = await session.rotateItemKey(updated)

    expect(await itemKeyOf(updated)).toBe(await itemKeyOf(item))
    expect(await itemKeyOf(rekeyed)).not.toBe(await itemKeyOf(item))
    expect(await session.decryptItem(rekeyed)).toEqual({ title: 'new' })
    expect(rekeyed.revision).toBe(item.revision + 2)
  })

  it('tells the keys apart that an item has had, however the server writes them', async () => {
    const { session } = await opened()
    const edited = await owner.session.updateItem(item, { title: 'new' })
    const rekeyed = await owner.session.rotateItemKey(edited)
    const { nonce, ciphertext } = item.encryptedItemKey
    // Base64 decoding with `atob` skips such white space, so one envelope can be written in
    // several ways that mean the same bytes.
    const spaced = {
      ...item,
      encryptedItemKey: { ...item.encryptedItemKey, nonce: `${nonce}\n`, ciphertext: ` ${ciphertext}` },
    }
    expect(sealedItemKey(spaced)).toBe(sealedItemKey(item))

    const elsewhere = (await anItem(owner)).record
    const sealedKeys = [rekeyed, edited, item, elsewhere].map(sealedItemKey)
    // Keys are numbered in the order in which they first appear. The re-keyed item comes first and
    // gets 1; the edited and the first version share a key, hence 2 twice. The key of another item
    // doesn't open as one of this item's and gets 0.
    expect(await session.numberItemKeys(item, [...sealedKeys, ''])).toEqual([1, 2, 2, 0, 0])
  })

  it.each([
    ['another revision', { revision: 7 }],
    ['another item', { id: 'item-2' }],
  ])('opens no record that was passed off as %s', async (_what, change) => {
    const { session } = await opened()
    await expect(session.decryptItem({ ...item, ...change })).rejects.toThrow('ciphertext authentication failed')
  })

  it('deletes an item of any vault, and opens nothing of a deleted one', async () => {
    const { session } = await opened()
    // A tombstone holds no envelopes, so it can be made without the key of its vault, which this
    // session lacks.
    const tombstone = session.deleteItem({ ...item, vaultId: 'elsewhere' })
    expect(tombstone).toEqual({
      kind: 'item',
      id: item.id,
      vaultId: 'elsewhere',
      userId: 'user-1',
      revision: 2,
      deleted: true,
    })
    expect(await session.decryptItem(tombstone)).toBeNull()
    await expect(session.updateItem(tombstone as unknown as LiveItemRecord, {})).rejects.toThrow(
      'vault key unavailable',
    )
    // Here the Vault Key is present, so the update gets further than above and fails on the
    // envelope that a tombstone lacks.
    const own = { ...session.deleteItem(item) } as ItemTombstone
    await expect(session.updateItem(own as unknown as LiveItemRecord, {})).rejects.toThrow(
      'unsupported encrypted envelope',
    )
  })

  it('lends copies of its keys, which are gone when the operation ends', async () => {
    const { session } = await opened()
    const lent: Uint8Array[] = []
    // Keeps a reference to the lent bytes themselves, not a copy, so that their state after the
    // operation can be seen.
    const keep = (key: Uint8Array) => lent.push(key)
    const fail = (key: Uint8Array) => {
      lent.push(key)
      throw new Error('the operation failed')
    }
    await session.withVaultKey(owner.vault.id, keep)
    await session.withItemKey(item, keep)
    await expect(session.withVaultKey(owner.vault.id, fail)).rejects.toThrow('the operation failed')
    await expect(session.withItemKey(item, fail)).rejects.toThrow('the operation failed')

    // Two operations that succeed and two that fail have lent four keys, and all four are
    // zero-filled by now.
    expect(lent).toEqual(Array(4).fill(new Uint8Array(32)))
    expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
  })

  // These work with handles as they are. A fresh session doesn't know `secondVault`, so taking its
  // record has to open a key.
  const onAnyKeys: Operation[] = [
    ['creating an item', (session) => session.createItem(owner.vault.id, 'item-2', { title: 'new' })],
    ['opening an item', (session) => session.decryptItem(item)],
    ['updating an item', (session) => session.updateItem(item, { title: 'new' })],
    ['learning of vault records', (session) => session.takeVaultRecords([secondVault])],
    ['telling Item Keys apart', (session) => session.numberItemKeys(item, [sealedItemKey(item), sealedItemKey(item)])],
  ]
  // These need raw keys, so a session with handles would first have to exchange them. The lock
  // test below therefore runs them with the raw-key adapter alone.
  const onRawKeys: Operation[] = [
    ['re-keying an item', (session) => session.rotateItemKey(item)],
    ['re-keying a vault', (session) => session.rotateVaultKey(owner.vault, [item, item])],
    ['creating a vault', (session) => session.createVault('third')],
    ['lending an Item Key', (session) => session.withItemKey(item, () => 'lent')],
  ]

  it.each(adapter === rawKeyAdapter ? [...onAnyKeys, ...onRawKeys] : onAnyKeys)(
    '%s ends with a lock, whatever step it lands on, and leaves no key behind',
    async (_name, operate) => {
      // Each round opens a new session and locks it one step later, until the operation ends
      // before its lock is due. For an operation of three steps, rounds 1 to 3 are refused, and in
      // round 4 it succeeds and ends the loop.
      for (let lockAt = 1, isOver = false; !isOver; lockAt++) {
        const { session, watch } = await opened()
        // Steps counted while the session was opened must not shift the lock, so it is set
        // relative to them.
        const stepOfLock = watch.steps + lockAt
        watch.onStep = async (step) => {
          if (step === stepOfLock) session.lock()
        }
        const refusal = await operate(session).then(
          () => undefined,
          (error) => error.message,
        )
        isOver = watch.steps < stepOfLock
        expect(refusal).toBe(isOver ? undefined : 'vault is locked')
        // No step may follow the lock. With 5 steps counted before an operation of three, a lock
        // at step 7 leaves the count at 7. A lock due at step 9 isn't reached, and the count ends
        // at 8, which is 9 - 1.
        expect(watch.steps).toBe(isOver ? stepOfLock - 1 : stepOfLock)
        // In the last round nothing has locked the session yet, so it would still hold its own
        // keys. In the others this is a second lock, which must do no harm.
        session.lock()
        expect(watch.unreleased()).toEqual([])
      }
    },
  )

  it('refuses every operation once it is locked', async () => {
    const { session } = await opened()
    session.lock()
    session.lock()

    expect(session.hasVault(owner.vault.id)).toBe(false)
    expect(() => session.vaultIds()).toThrow('vault is locked')
    expect(() => session.removeVaultKey(owner.vault.id)).toThrow('vault is locked')
    expect(() => session.deleteItem(item)).toThrow('vault is locked')
    expect(() => session.removePasskeyUnlock(owner.keyBundle, 'passkey')).toThrow('vault is locked')
    // All calls start while the list is built, so each must hand back a rejected promise; one that
    // throws at once would end the test here. Even a tombstone, which otherwise opens to null
    // without a key, is refused.
    for (const refused of [
      ...[...onAnyKeys, ...onRawKeys].map(([, operate]) => operate(session)),
      session.decryptItem(owner.session.deleteItem(item)),
      session.addVaultKey('third', new Uint8Array(32)),
      session.withVaultKey(owner.vault.id, () => 'lent'),
      session.changePassword(owner.keyBundle, 'new password'),
      session.regenerateRecoveryKey(owner.keyBundle),
    ]) {
      await expect(refused).rejects.toThrow('vault is locked')
    }
  })

  it('knows its own vaults from those that others shared', async () => {
    const { session } = await opened()
    const key = new Uint8Array(32).fill(7)
    await session.addVaultKey('theirs', key, { shared: true })
    // A shared vault takes up its id too, so creating a vault under that id must not overwrite the
    // key.
    await expect(session.createVault('theirs')).rejects.toThrow('vault already exists')
    await expect(session.addVaultKey('theirs', key.subarray(1))).rejects.toThrow('vault key must be 32 bytes')

    expect(session.hasVault('theirs')).toBe(true)
    expect(session.vaultIds()).toEqual([owner.vault.id])
    expect(await session.withVaultKey('theirs', (lent) => lent.slice())).toEqual(key)

    // Whoever shared it would read what is sealed there.
    const readOnly = 'a vault that was shared with you is for reading only'
    await expect(session.createItem('theirs', 'item-9', { title: 'a' })).rejects.toThrow(readOnly)
    await expect(session.updateItem({ ...item, vaultId: 'theirs' }, { title: 'a' })).rejects.toThrow(readOnly)

    await session.addVaultKey('theirs', key)
    expect(session.vaultIds()).toEqual([owner.vault.id, 'theirs'])

    session.removeVaultKey('theirs')
    session.removeVaultKey('theirs')
    expect(session.hasVault('theirs')).toBe(false)
    await expect(session.withVaultKey('theirs', () => 'lent')).rejects.toThrow('vault key unavailable')
  })

  it('makes vaults that open at the next unlock', async () => {
    const { session } = await opened()
    const record = await session.createVault('third')
    const inThird = await session.createItem('third', 'item-3', { title: 'third' })

    expect(record).toMatchObject({ kind: 'vault', id: 'third', userId: 'user-1', revision: 1, deleted: false })
    expect(session.vaultIds()).toEqual([owner.vault.id, 'third'])
    const { session: nextSession } = await onAnotherDevice(owner, adapter, [owner.vault, record])
    expect(await nextSession.decryptItem(inThird)).toEqual({ title: 'third' })
  })
})

it('keeps next to nothing of the vaults that a dishonest server invents with each answer', async () => {
  // The flag applies to contexts made after it is set, so `gc` is fetched from a new one.
  setFlagsFromString('--expose-gc')
  const collectGarbage: () => void = runInNewContext('gc')
  function usedMegabytes() {
    collectGarbage()
    return process.memoryUsage().heapUsed / 2 ** 20
  }
  const { session } = await onAnotherDevice(owner, rawKeyAdapter)
  const before = usedMegabytes()
  for (let revision = 1; revision <= 20; revision++) {
    // The other fields of an envelope are missing, so it can't open, and the random text makes
    // each one different.
    const wrappedVaultKey = () => ({ ciphertext: `${Math.random()}`.padEnd(500) }) as VaultRecord['wrappedVaultKey']
    const invent = (_: unknown, n: number) => ({
      ...owner.vault,
      id: `${n}`,
      revision,
      wrappedVaultKey: wrappedVaultKey(),
    })
    // The 20 rounds bring 100,000 envelopes of 500 characters, some 50 million characters in all.
    // The ids 0 to 4999 come back in each round with a higher revision and a new envelope, so
    // remembering every envelope that failed would go past the limit below.
    await session.takeVaultRecords(Array.from({ length: 5000 }, invent))
  }
  expect(usedMegabytes() - before).toBeLessThan(10)
})
