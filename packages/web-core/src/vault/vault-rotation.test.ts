/*
 * Follows a vault through a change of its key, both on devices that learn of it from records and
 * in the session that makes it. The setup runs once and keeps the records from before and after
 * the rotation, from which the tests open fresh sessions. The owner's session holds both keys and
 * the former member's just the first, so the two show under which key a record was sealed.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { anItem, aVault, onAnotherDevice, type TestVault } from '../../test/a-vault.ts'
import { bytesToBase64 } from '../encoding.ts'
import type { LiveItemRecord, VaultRecord } from '../records/index.ts'
import { wasmAdapter } from './core-module-adapter.ts'
import type { KeyAdapter } from './key-adapter.ts'
import { rawKeyAdapter } from './raw-key-adapter.ts'
import { VaultSession } from './vault-session.ts'

let owner: TestVault
let vaultId: string
let item: LiveItemRecord
/** The vault's records, oldest first: the owner removed a member, which gave the vault another key. */
let original: VaultRecord
let rotated: VaultRecord
let rotatedItem: LiveItemRecord
/** The session of the removed member, who still has the first Vault Key. */
let formerMember: VaultSession

beforeAll(async () => {
  owner = await aVault()
  original = owner.vault
  vaultId = original.id
  item = (await anItem(owner)).record

  formerMember = new VaultSession('user-2', new Uint8Array(32).fill(1))
  // The key is handed over inside the callback because the lent copy is zero-filled once the
  // operation ends.
  await owner.session.withVaultKey(vaultId, (key) => formerMember.addVaultKey(vaultId, key, { shared: true }))
  const rotation = await owner.session.rotateVaultKey(original, [item])
  // A rotation doesn't install its key, so the owner's session has to take it before it can open
  // rotated records.
  await owner.session.addVaultKey(vaultId, rotation.vaultKey)
  rotated = rotation.vault
  rotatedItem = rotation.items[0]!
})

const unreadable = 'ciphertext authentication failed'

describe.each<[string, KeyAdapter]>([
  ['raw keys', rawKeyAdapter],
  ['handles', wasmAdapter],
])('after a rotation on another device, a session with %s', (_keys, adapter) => {
  const unlockedBefore = async () => (await onAnotherDevice(owner, adapter, [original])).session

  it('writes nothing any more that a former member can read', async () => {
    const session = await unlockedBefore()
    const late = await session.createItem(vaultId, 'late', { title: 'late' })
    expect(await formerMember.decryptItem(late)).toEqual({ title: 'late' })

    await session.takeVaultRecords([original, rotated])
    const created = await session.createItem(vaultId, 'new', { title: 'new' })
    const updated = await session.updateItem(rotatedItem, { title: 'updated' })
    for (const record of [created, updated]) {
      await expect(formerMember.decryptItem(record)).rejects.toThrow(unreadable)
      expect(await owner.session.decryptItem(record)).toEqual(await session.decryptItem(record))
    }
  })

  it('finds what was written late under the old key, and seals it anew', async () => {
    const session = await unlockedBefore()
    const late = await session.createItem(vaultId, 'late', { title: 'late' })
    await session.takeVaultRecords([original, rotated])
    expect(await session.decryptItem(late)).toEqual({ title: 'late' })
    expect(await session.decryptItem(rotatedItem)).toMatchObject({ title: 'Bank' })
    // The clones are new objects with the same contents, so the answer can't hang on the identity
    // of a record that the session has already opened.
    for (const records of [[late, rotatedItem], structuredClone([late, rotatedItem])]) {
      expect(records.map((record) => session.isUnderOldKey(record))).toEqual([true, false])
    }

    const resealed = await session.updateItem(late, { title: 'late' })
    expect(await owner.session.decryptItem(resealed)).toEqual({ title: 'late' })
    // An update otherwise keeps the Item Key. Here it must not: the former member can open the old
    // envelope, and with the same Item Key could read later payloads too.
    expect(await session.withItemKey(resealed, bytesToBase64)).not.toBe(
      await formerMember.withItemKey(late, bytesToBase64),
    )
  })

  // The rotated record has revision 2, so a served revision of 3 passes for a newer record. None
  // of these answers may push the session back to sealing with the first key, or cost it a key
  // that it has.
  it.each<[string, () => VaultRecord[]]>([
    ['only the old record', () => [original]],
    ['nothing at all', () => []],
    ['the old record as the newest', () => [{ ...original, revision: 3 }]],
    ['the old envelope in the newest record', () => [{ ...rotated, wrappedVaultKey: original.wrappedVaultKey }]],
    ['null in place of the envelope', () => [{ ...rotated, revision: 3, wrappedVaultKey: null as never }]],
    ['a revision that is no number', () => [{ ...rotated, revision: Number.NaN }]],
    ['the vault as deleted', () => [{ ...rotated, revision: 3, deleted: true }]],
  ])('keeps to the newest key that it knows when a server serves %s', async (_what, served) => {
    const session = await unlockedBefore()
    await session.takeVaultRecords([original, rotated])
    await session.takeVaultRecords(served())
    const created = await session.createItem(vaultId, 'new', { title: 'new' })
    expect(await owner.session.decryptItem(created)).toEqual({ title: 'new' })
    expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
  })

  it('has all keys of the vault after it has exchanged handles for raw keys', async () => {
    const session = await unlockedBefore()
    await session.takeVaultRecords([original, rotated])
    // Lending a raw key makes a session with handles switch adapters, hence `js` below in both
    // runs.
    const key = await session.withVaultKey(vaultId, bytesToBase64)
    expect(key).toBe(await owner.session.withVaultKey(vaultId, bytesToBase64))
    expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
    expect(session.adapterKind).toBe('js')
  })

  it('misses no key that it learns of while it exchanges handles for raw keys', async () => {
    const newest = await owner.session.withVaultKey(vaultId, bytesToBase64)
    // Each round lets the exchange run for one more turn of the event loop before the rotated
    // record arrives: none in the first round, 19 in the last. A key that arrives midway could
    // otherwise be dropped with the handles.
    for (let moment = 0; moment < 20; moment++) {
      const session = await unlockedBefore()
      const upgraded = session.withVaultKey(vaultId, () => {})
      for (let turn = 0; turn < moment; turn++) await new Promise((resolve) => setImmediate(resolve))
      await Promise.all([session.takeVaultRecords([original, rotated]), upgraded])
      expect(await session.withVaultKey(vaultId, bytesToBase64)).toBe(newest)
    }
  })

  it('learns of a vault that another device has made since', async () => {
    const session = await unlockedBefore()
    // The owner is shared by both runs and a taken vault id is refused, so the id carries the
    // adapter's kind.
    const second = await owner.session.createVault(`second-${adapter.kind}`)
    await session.takeVaultRecords([original, rotated, second])
    expect(session.vaultIds()).toEqual([vaultId, second.id])
  })
})

describe('re-keying a vault', () => {
  it('seals its live items anew, and leaves the session its key until the new one is installed', async () => {
    const { session } = await onAnotherDevice(owner, rawKeyAdapter, [original])
    const elsewhere = { ...item, vaultId: 'elsewhere' }
    // Of the three records, the tombstone and the item of another vault are left out, so one item
    // comes back.
    const { vault, items, vaultKey } = await session.rotateVaultKey(original, [
      session.deleteItem(item),
      item,
      elsewhere,
    ])
    const [rekeyed] = items

    expect(vault).toMatchObject({ ...original, revision: 2, wrappedVaultKey: expect.anything() })
    expect(items).toHaveLength(1)
    expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
    await expect(session.decryptItem(rekeyed!)).rejects.toThrow(unreadable)

    await session.addVaultKey(vaultId, vaultKey)
    expect(await session.decryptItem(rekeyed!)).toMatchObject({ title: 'Bank' })

    // A feed that was read before the rotation brings the old key back, to open with and not to seal with.
    await session.takeVaultRecords([original])
    expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
    expect(await session.withVaultKey(vaultId, bytesToBase64)).toBe(bytesToBase64(vaultKey))
    const again = await session.rotateVaultKey(vault, [rekeyed!])
    await session.addVaultKey(vaultId, again.vaultKey)
    expect(await session.decryptItem(again.items[0]!)).toMatchObject({ title: 'Bank' })
  })

  // The first two cases swap in an envelope that is well formed but was sealed for another
  // purpose, so it doesn't open. The third fails earlier, while its base64 is decoded.
  it.each<[string, (record: LiveItemRecord) => object]>([
    ['whose key opens nowhere', ({ encryptedPayload }) => ({ encryptedItemKey: encryptedPayload })],
    ['whose payload is damaged', ({ encryptedItemKey }) => ({ encryptedPayload: encryptedItemKey })],
    [
      'whose envelope is no base64',
      () => ({ encryptedItemKey: { version: 1, algorithm: 1, nonce: '!', ciphertext: '' } }),
    ],
  ])('takes an item along unopened %s', async (_what, damage) => {
    const { session } = await onAnotherDevice(owner, rawKeyAdapter, [original])
    const damaged = { ...item, id: 'damaged', ...damage(item) }
    const { items } = await session.rotateVaultKey(original, [damaged, item])
    // The damaged item keeps its envelopes and its place in the list, and just its revision rises
    // from 1 to 2.
    expect(items).toEqual([{ ...damaged, revision: 2 }, expect.objectContaining({ id: item.id, revision: 2 })])
  })

  // An item that doesn't open may be damaged, or may need a key that the session lacks. Passing it
  // along in the second case would strand it under a key that is being replaced, so the rotation
  // has to fail.
  it('treats no item as damaged while it lacks a key that the vault has had', async () => {
    const { session } = await onAnotherDevice(owner, rawKeyAdapter, [original])
    await expect(session.rotateVaultKey(rotated, [rotatedItem])).rejects.toThrow(unreadable)

    const { session: unlockedSince } = await onAnotherDevice(owner, rawKeyAdapter, [rotated])
    // With another id the envelopes open under no key, so it is the set of known keys, not the
    // item, that decides between the refusal and the pass below.
    const late = { ...item, id: 'late' }
    await expect(unlockedSince.rotateVaultKey(rotated, [late])).rejects.toThrow(unreadable)
    await unlockedSince.takeVaultRecords([original, rotated])
    const { items } = await unlockedSince.rotateVaultKey(rotated, [late])
    expect(items).toEqual([{ ...late, revision: 2 }])
  })

  it('shuts somebody out of a vault that also has a record without a key', async () => {
    // A wrapped Item Key can't open as a Vault Key, so no key comes from this record. The damaged
    // item below is passed along only if that no longer counts as a missing key.
    const junk = { ...original, revision: 2, wrappedVaultKey: item.encryptedItemKey }
    const { session } = await onAnotherDevice(owner, rawKeyAdapter, [original, junk])
    const renewed = await session.renewVaultKey(junk)
    await session.takeVaultRecords([renewed])
    const damaged = { ...item, id: 'damaged', encryptedItemKey: item.encryptedPayload }
    const { items } = await session.rotateVaultKey(renewed, [damaged])
    expect(items).toEqual([{ ...damaged, revision: 2 }])
  })

  it('treats no item as damaged when a key of its vault only failed to open for once', async () => {
    let isFailing = false
    const adapter: typeof rawKeyAdapter = {
      ...rawKeyAdapter,
      // The message `out of memory` says nothing about the envelope, in contrast to those that
      // `isUnreadable` accepts, so the first key has to count as missing rather than as junk.
      unwrap: (method, ...rest) =>
        isFailing && method === 'unwrapVaultKey'
          ? Promise.reject(new Error('out of memory'))
          : rawKeyAdapter.unwrap(method, ...rest),
    }
    const { session } = await onAnotherDevice(owner, adapter, [rotated])
    isFailing = true
    await session.takeVaultRecords([original])
    isFailing = false
    await expect(session.rotateVaultKey(rotated, [{ ...item, id: 'late' }])).rejects.toThrow(unreadable)
  })

  it('leaves a shared key alone, whatever records are served for its vault', async () => {
    const { session } = await onAnotherDevice(owner, rawKeyAdapter, [])
    const shared = new Uint8Array(32).fill(7)
    await session.addVaultKey(vaultId, shared, { shared: true })
    // These records carry the same vault id and wrap keys for this very person, yet they must not
    // replace the shared key or make the vault count as the person's own.
    await session.takeVaultRecords([original, rotated])
    expect(session.vaultIds()).toEqual([])
    expect(await session.withVaultKey(vaultId, (key) => key.slice())).toEqual(shared)
  })
})
