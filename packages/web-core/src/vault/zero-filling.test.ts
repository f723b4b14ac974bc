/*
 * Runs the vault's key-handling flows, successful and failing, and checks that the buffers which
 * passed through Web Crypto hold nothing but zeros afterwards. The owner, item and key bundle are
 * made once, before any spy exists, so their own buffers don't count. Before each case, spies on
 * `crypto.subtle` start a fresh list and collect buffers by reference, so a later zero-fill by the
 * code under test shows up in it. Each case ends by locking its session or by failing, and then
 * the list is checked.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { anItem, aVault, onAnotherDevice, type TestVault, WEAK_KDF } from '../../test/a-vault.ts'
import type { KeyBundle, LiveItemRecord } from '../records/index.ts'
import { wasmAdapter } from './core-module-adapter.ts'
import { createInitialVault } from './create-vault.ts'
import { recoverVault } from './recover.ts'
import { unlockVault, unlockVaultWithPasskey } from './unlock.ts'

let owner: TestVault
let item: LiveItemRecord
let bundle: KeyBundle
const passkey = { credentialId: 'key', prfOutput: new Uint8Array(32).fill(1), prfSalt: new Uint8Array(32).fill(2) }
const weak = { allowInsecureTestKdf: true }

beforeAll(async () => {
  owner = await aVault()
  item = (await anItem(owner)).record
  bundle = await owner.session.addPasskeyUnlock(owner.keyBundle, passkey)
})

/** Every buffer that Web Crypto got as a key or a plaintext, or that it returned. */
let buffers: Uint8Array[]
beforeEach(() => {
  buffers = []
  const { subtle } = crypto
  // The originals are taken before the spies replace them. They are called with `subtle` as
  // receiver, because Web Crypto methods refuse any other.
  const { importKey, encrypt, decrypt, deriveBits } = subtle
  const keep = <T extends ArrayBuffer>(result: T) => {
    // A view on the same memory that the caller gets, not a copy. With a copy, the caller's
    // zero-fill would go unnoticed.
    buffers.push(new Uint8Array(result))
    return result
  }
  vi.spyOn(subtle, 'importKey').mockImplementation((...args: unknown[]) => {
    // The passkey's PRF output belongs to the test and serves several cases, so nobody may
    // zero-fill it. It is recognized by identity: a copy of it is collected and must be wiped.
    if (args[1] !== passkey.prfOutput) buffers.push(args[1] as Uint8Array)
    return Reflect.apply(importKey, subtle, args)
  })
  vi.spyOn(subtle, 'encrypt').mockImplementation((...args) => {
    buffers.push(args[2] as Uint8Array)
    return encrypt.apply(subtle, args)
  })
  vi.spyOn(subtle, 'decrypt').mockImplementation(async (...args) => keep(await decrypt.apply(subtle, args)))
  vi.spyOn(subtle, 'deriveBits').mockImplementation(async (...args) => keep(await deriveBits.apply(subtle, args)))
})
// Otherwise the next `beforeEach` would take the spies for the originals.
afterEach(() => vi.restoreAllMocks())

const damagedVault = () => ({ ...owner.vault, revision: 7 })
/**
 * The sealed Item Key stays intact and only the payload is replaced, by a ciphertext that isn't a
 * payload.
 */
const damagedItem = () => ({ ...item, encryptedPayload: item.encryptedItemKey })
const opened = () => unlockVault(owner.password, bundle, [owner.vault])

it.each<[string, () => Promise<unknown>]>([
  ['making a vault', async () => (await createInitialVault('new', 'user-2', 'v', WEAK_KDF, weak)).session.lock()],
  ['making a vault of handles', async () => (await createInitialVault('new', 'user-2')).session.lock()],
  ['unlocking', async () => (await opened()).lock()],
  ['a wrong password', () => unlockVault('wrong', bundle, [owner.vault])],
  ['a damaged vault', async () => (await unlockVault(owner.password, bundle, [owner.vault, damagedVault()])).lock()],
  ['a passkey', async () => (await unlockVaultWithPasskey('key', passkey.prfOutput, bundle, [owner.vault])).lock()],
  [
    'a passkey for a damaged vault',
    async () => (await unlockVaultWithPasskey('key', passkey.prfOutput, bundle, [damagedVault()])).lock(),
  ],
  [
    'a recovery',
    async () => (await recoverVault(owner.recoveryCode, 'new', bundle, [owner.vault], WEAK_KDF, weak)).session.lock(),
  ],
  ['a refused recovery', () => recoverVault(owner.recoveryCode, 'new', bundle, [owner.vault], WEAK_KDF)],
  [
    'everything that a session does',
    async () => {
      const session = await opened()
      await session.updateItem(await session.createItem(owner.vault.id, 'new', {}), {})
      await session.decryptItem(await session.rotateItemKey(item))
      await session.createVault('second')
      // The session hands out a copy of the new key, which the caller has to wipe.
      const { vaultKey } = await session.rotateVaultKey(owner.vault, [item])
      // The session copies the key again, so wiping this one below doesn't harm the session.
      await session.addVaultKey(owner.vault.id, vaultKey)
      vaultKey.fill(0)
      // `addVaultKey` has replaced all keys of this vault. The old key must come back from its
      // record, since `item` is still sealed under it.
      await session.takeVaultRecords([owner.vault])
      await session.withItemKey(item, () => {})
      await session.changePassword(bundle, 'new', WEAK_KDF, weak)
      await session.regenerateRecoveryKey(bundle)
      await session.addPasskeyUnlock(owner.keyBundle, passkey)
      session.removeVaultKey('second')
      session.lock()
    },
  ],
  [
    'everything that a session fails to do',
    async () => {
      const session = await opened()
      const refused = [
        session.decryptItem(damagedItem()),
        session.rotateItemKey(damagedItem()),
        session.rotateVaultKey(owner.vault, [item, { ...item, encryptedItemKey: { version: 2 } as never }]),
        session.changePassword(bundle, 'new', WEAK_KDF),
        session.updateItem(item, { count: 1n }),
      ]
      // Locking only after all of them have settled lets each fail for its own reason and not
      // because of the lock.
      await Promise.allSettled(refused)
      session.lock()
    },
  ],
  [
    'exchanging handles for raw keys',
    async () => {
      const { session } = await onAnotherDevice(owner, wasmAdapter)
      // Lending a Vault Key needs raw bytes, so this call sets off the exchange.
      await session.withVaultKey(owner.vault.id, () => {})
      session.lock()
    },
  ],
  [
    'exchanging handles when the vault is locked',
    async () => {
      const { session } = await onAnotherDevice(owner, wasmAdapter)
      const lent = session.withVaultKey(owner.vault.id, () => {})
      // Holds the lock back until Web Crypto has received or returned something, while the call
      // above is still pending.
      while (buffers.length === 0) await new Promise((resolve) => setImmediate(resolve))
      session.lock()
      // The check must not run before the interrupted call has ended and done its cleanup.
      await lent
    },
  ],
])('%s leaves no key and no plaintext in memory', async (_what, operate) => {
  // Some cases reject on purpose, and what they leave in memory matters just as much.
  await operate().catch(() => {})
  // Without this, a case that never reached the spies would pass with an empty list.
  expect(buffers.length).toBeGreaterThan(0)
  expect(buffers.filter((buffer) => buffer.some((byte) => byte !== 0))).toEqual([])
})
