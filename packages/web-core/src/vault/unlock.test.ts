/*
 * Checks the ways into a vault: password, passkey and Recovery Key. One owner with one item is
 * shared by the tests, along with a second bundle that also has a passkey. Tests that depend on
 * the key derivation parameters or the adapter make vaults of their own. Most outcomes are judged
 * by the adapter kind, the vaults that opened, or whether the shared item decrypts.
 */
import { beforeAll, expect, it } from 'vitest'
import { anItem, aVault, type TestVault, WEAK_KDF } from '../../test/a-vault.ts'
import { KDF_FLOOR } from '../crypto.ts'
import type { KdfParameters, KeyBundle, LiveItemRecord } from '../records/index.ts'
import { createInitialVault } from './create-vault.ts'
import { recoverVault } from './recover.ts'
import { unlockVault, unlockVaultWithPasskey } from './unlock.ts'

let owner: TestVault
let item: LiveItemRecord
let withPasskey: KeyBundle
const passkey = {
  credentialId: 'a-credential-id',
  prfOutput: new Uint8Array(32).fill(1),
  prfSalt: new Uint8Array(32).fill(2),
}

beforeAll(async () => {
  owner = await aVault()
  item = (await anItem(owner)).record
  // Returns a new bundle. `owner.keyBundle` stays without a passkey, and later tests use it as
  // such.
  withPasskey = await owner.session.addPasskeyUnlock(owner.keyBundle, passkey)
})

it('makes a vault of handles that opens on either adapter, and one of raw keys when asked', async () => {
  const created = await createInitialVault('a password', 'user-2')
  expect(created.session.adapterKind).toBe('wasm')
  expect(created.session.vaultIds()).toEqual([created.vault.id])
  // Pins the fields and their order. There is no `passkeys` field until a passkey is added.
  expect(Object.keys(created.keyBundle)).toEqual([
    'kind',
    'userId',
    'revision',
    'salt',
    'kdf',
    'passwordRevision',
    'wrappedUserKey',
    'recoveryRevision',
    'recoveryWrappedUserKey',
  ])
  expect(created.keyBundle.kdf).toEqual(KDF_FLOOR)

  const { record } = await anItem(created)
  // The vault was made with handles, yet raw keys open it too: both adapters read the same
  // envelopes.
  for (const adapter of ['js', 'wasm'] as const) {
    const session = await unlockVault('a password', created.keyBundle, [created.vault], { adapter })
    expect(session.adapterKind).toBe(adapter)
    expect(await session.decryptItem(record)).toMatchObject({ title: 'Bank' })
  }
  expect(owner.session.adapterKind).toBe('js')
})

// Handles serve a bundle only when its parameters reach the floor and it has no passkey. One KiB
// or one iteration less is enough to choose raw keys. The passkey counts even though the password
// is used to unlock.
it.each<[string, KdfParameters, boolean, 'js' | 'wasm']>([
  ['at the floor', KDF_FLOOR, false, 'wasm'],
  ['with one KiB less', { ...KDF_FLOOR, memoryKiB: KDF_FLOOR.memoryKiB - 1 }, false, 'js'],
  ['with one iteration less', { ...KDF_FLOOR, iterations: KDF_FLOOR.iterations - 1 }, false, 'js'],
  ['at the floor, with a passkey', KDF_FLOOR, true, 'js'],
])('a bundle %s opens on the adapter that can serve it', async (_what, kdf, addPasskey, kind) => {
  // Making a vault below the floor takes this option. The unlocks further down go without it.
  const options = { adapter: 'js', allowInsecureTestKdf: true } as const
  const { session, keyBundle, vault } = await createInitialVault('a password', 'user-2', undefined, kdf, options)
  const bundle = addPasskey ? await session.addPasskeyUnlock(keyBundle, passkey) : keyBundle

  expect((await unlockVault('a password', bundle, [vault])).adapterKind).toBe(kind)
  if (kind === 'wasm') return
  // An explicit request for WASM fails instead of falling back to raw keys.
  await expect(unlockVault('a password', bundle, [vault], { adapter: 'wasm' })).rejects.toThrow(
    'requested WASM adapter cannot open this vault',
  )
})

it('takes the memory for the key derivation from memoryKiB or memory_kib', async () => {
  const { keyBundle, vault } = await createInitialVault('a password', 'user-2', undefined, KDF_FLOOR, { adapter: 'js' })
  const { memoryKiB, ...others } = keyBundle.kdf
  // Only the field's name changes. The unlock succeeds only if the same memory size reaches the
  // derivation, and WASM shows that it also counted as being at the floor.
  const renamed = { ...keyBundle, kdf: { ...others, memory_kib: memoryKiB } as never }
  expect((await unlockVault('a password', renamed, [vault])).adapterKind).toBe('wasm')
})

it('refuses an adapter that it does not know, before anything is derived', async () => {
  // The cast gets an unknown name past the type check, as a caller in plain JavaScript could.
  const adapter = 'fastest' as never
  await expect(createInitialVault('a password', 'user-2', 'v', undefined, { adapter })).rejects.toThrow(
    'unsupported vault adapter',
  )
  await expect(unlockVault(owner.password, owner.keyBundle, [], { adapter })).rejects.toThrow(
    'unsupported vault adapter',
  )
})

it('refuses a wrong password with a code', async () => {
  const message = 'ciphertext authentication failed'
  // The second bundle opens on handles, and its refusal must look the same to the caller.
  for (const bundle of [owner.keyBundle, await aBundleForHandles()]) {
    const wrongPassword = await unlockVault('wrong', bundle, [owner.vault]).catch((error) => error)
    expect(wrongPassword).toMatchObject({ message, code: 'WRONG_PASSWORD' })
  }
})

it.each([
  ['passed off as another revision', { revision: 2 }],
  ['without an envelope', { wrappedVaultKey: null as never }],
])('leaves a vault closed whose record is %s, and opens all others', async (_what, damage) => {
  const damaged = { ...owner.vault, id: 'damaged', ...damage }
  // The damaged record comes first, so its failure must not stop the loop before the intact one.
  const records = [damaged, owner.vault]
  const sessions = [
    await unlockVault(owner.password, owner.keyBundle, records),
    await unlockVaultWithPasskey(passkey.credentialId, passkey.prfOutput, withPasskey, records),
    (await recoverVault(owner.recoveryCode, 'new password', owner.keyBundle, records)).session,
  ]
  for (const session of sessions) {
    expect(session.vaultIds()).toEqual([owner.vault.id])
    expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
  }
})

it('skips deleted vaults, and checks the password even without a vault', async () => {
  // With no vault to open, the unlock still succeeds, on the strength of the key bundle alone.
  const deleted = { ...owner.vault, deleted: true }
  expect((await unlockVault(owner.password, owner.keyBundle, [deleted])).vaultIds()).toEqual([])
  expect((await unlockVault(owner.password, owner.keyBundle, [])).vaultIds()).toEqual([])
})

it('opens with an enrolled passkey, and with no other', async () => {
  const open = (credentialId: string, prfOutput: Uint8Array<ArrayBuffer>, bundle = withPasskey) =>
    unlockVaultWithPasskey(credentialId, prfOutput, bundle, [owner.vault])

  const session = await open(passkey.credentialId, passkey.prfOutput)
  expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })

  const unknown = 'this passkey is not enrolled for this vault'
  const refused = 'passkey could not unlock this vault'
  // The entry is found under its new name and the PRF output is right, but it still doesn't open:
  // the credential id it was sealed for is part of what is authenticated.
  const renamed = { ...withPasskey, passkeys: [{ ...withPasskey.passkeys![0]!, credentialId: 'another' }] }
  await expect(open('another', passkey.prfOutput)).rejects.toThrow(unknown)
  await expect(open(passkey.credentialId, passkey.prfOutput, owner.keyBundle)).rejects.toThrow(unknown)
  // Zeros have the right length but differ from the enrolled ones, so the unwrapping fails. The 31
  // bytes below are refused for their length, with another message.
  await expect(open(passkey.credentialId, new Uint8Array(32))).rejects.toThrow(refused)
  await expect(open('another', passkey.prfOutput, renamed)).rejects.toThrow(refused)
  await expect(open(passkey.credentialId, new Uint8Array(31))).rejects.toThrow('passkey PRF output is required')
})

it('recovers with the Recovery Key as it was typed, and replaces it and the password', async () => {
  const typed = owner.recoveryCode.toLowerCase().replaceAll('-', ' ').replaceAll('0', 'o').replaceAll('1', 'l')
  const recovered = await recoverVault(typed, 'new password', withPasskey, [owner.vault])
  const { keyBundle, recoveryCode, session } = recovered

  expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
  // The password and the Recovery Key both change, yet the bundle moves on by one revision,
  // because `recoverVault` resets the revision between the two steps. The passkeys survive.
  expect(keyBundle).toMatchObject({
    revision: withPasskey.revision + 1,
    passwordRevision: 2,
    recoveryRevision: 2,
    kdf: KDF_FLOOR,
    passkeys: withPasskey.passkeys,
  })
  expect(keyBundle.salt).not.toBe(withPasskey.salt)
  // The old vault record still opens with the new bundle, since recovery wraps the same User Key
  // again and leaves the vaults alone.
  const again = await recoverVault(recoveryCode, 'newer password', keyBundle, [owner.vault])
  expect(await again.session.decryptItem(item)).toMatchObject({ title: 'Bank' })
  expect(await unlockVault('new password', keyBundle, [])).toBeTruthy()
  await expect(unlockVault(owner.password, keyBundle, [])).rejects.toMatchObject({ code: 'WRONG_PASSWORD' })
  // The used code is still well formed, so the refusal is about this vault and not about the text.
  await expect(recoverVault(owner.recoveryCode, 'new password', keyBundle, [])).rejects.toThrow(
    'recovery key does not open this vault',
  )
})

// "nonsense" consists of valid symbols once its o is read as 0, but has 8 of them instead of 52. A
// null code stands for the owner's real one, so that only the parameters can be at fault.
it.each([
  ['no Recovery Key', 'nonsense', undefined, 'recovery key is not valid'],
  ['weak parameters', null, WEAK_KDF, 'kdf parameters are below the minimum'],
])('recovers nothing with %s', async (_what, code, kdf, message) => {
  const recovery = recoverVault(code ?? owner.recoveryCode, 'new password', owner.keyBundle, [owner.vault], kdf)
  await expect(recovery).rejects.toThrow(message)
})

/**
 * Made with raw keys, but at the floor and without a passkey, so an unlock picks handles by
 * default.
 */
async function aBundleForHandles() {
  return (await createInitialVault('a password', 'user-2', 'v', KDF_FLOOR, { adapter: 'js' })).keyBundle
}
