/*
 * Runs the same checks on both kinds of keys, raw bytes and module handles, since a vault written
 * with one must open with the other. A helper seals a chain from the password down to an item's
 * payload, and another walks it back to the item key. Keys are passed along without a look inside,
 * because their form differs by adapter. The refusals must match too, down to the message.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { DEFAULT_KDF } from '../crypto.ts'
import { utf8 } from '../encoding.ts'
import type { Envelope } from '../records/index.ts'
import { wasmAdapter } from './core-module-adapter.ts'
import type { KeyAdapter } from './key-adapter.ts'
import { rawKeyAdapter } from './raw-key-adapter.ts'

const adapters: KeyAdapter[] = [rawKeyAdapter, wasmAdapter]
const salt = new Uint8Array(16).fill(7)
const payload = utf8('{"title":"Bank"}')
/**
 * The vault key, the item key and the payload share this context. Each is sealed under a different
 * key.
 */
const context = { objectId: 'anything', vaultId: 'personal', revision: 3 }
const userContext = { objectId: 'user', vaultId: null, revision: 1 }

/** Seals every key of a vault with one item, each under the key before it, and the item's payload. */
async function writeVault(adapter: KeyAdapter) {
  // The password is text here and UTF-8 bytes in `openItemKey`, so both forms must yield the same
  // key.
  const passwordKey = await adapter.deriveKek('correct horse', salt, DEFAULT_KDF)
  const userKey = await adapter.randomKey('UserKey')
  const vaultKey = await adapter.randomKey('VaultKey')
  const itemKey = await adapter.randomKey('ItemKey')
  return {
    user: await adapter.wrap('wrapUserKey', passwordKey, userKey, userContext),
    vault: await adapter.wrap('wrapVaultKey', userKey, vaultKey, context),
    item: await adapter.wrap('wrapItemKey', vaultKey, itemKey, context),
    payload: await adapter.encrypt(itemKey, payload, context),
  }
}

async function openItemKey(adapter: KeyAdapter, vault: Awaited<ReturnType<typeof writeVault>>) {
  const passwordKey = await adapter.deriveKek(utf8('correct horse'), salt, DEFAULT_KDF)
  const userKey = await adapter.unwrap('unwrapUserKey', passwordKey, vault.user, userContext)
  const vaultKey = await adapter.unwrap('unwrapVaultKey', userKey, vault.vault, context)
  return adapter.unwrap('unwrapItemKey', vaultKey, vault.item, context)
}

// Writer and reader are combined in all four pairs. The mixed pairs show that the formats agree,
// the others that each adapter can read its own.
describe.each(adapters)('a vault written by the adapter "$kind"', (writer) => {
  it.each(adapters)('is opened by the adapter "$kind"', async (reader) => {
    const vault = await writeVault(writer)
    const itemKey = await openItemKey(reader, vault)
    expect(await reader.decrypt(itemKey, vault.payload, context)).toEqual(payload)
  })
})

describe.each(adapters)('the adapter "$kind"', (adapter) => {
  let vault: Awaited<ReturnType<typeof writeVault>>
  let itemKey: unknown
  // Made once for each adapter, as deriving a key from a password is slow by design. The tests
  // below must not change the vault or release the item key.
  beforeAll(async () => {
    vault = await writeVault(adapter)
    itemKey = await openItemKey(adapter, vault)
  })

  it('refuses a wrong password with the message that callers look for', async () => {
    const wrongKey = await adapter.deriveKek('wrong horse', salt, DEFAULT_KDF)
    await expect(adapter.unwrap('unwrapUserKey', wrongKey, vault.user, userContext)).rejects.toThrow(
      new Error('ciphertext authentication failed'),
    )
  })

  // Each row changes one field of the context. The payload was sealed with revision 3, so 3.5 must
  // be refused by name: cut down to 3, it would open the payload.
  it.each([
    ['another object', { objectId: 'other' }, 'ciphertext authentication failed'],
    ['no vault', { vaultId: null }, 'ciphertext authentication failed'],
    ['another revision', { revision: 4 }, 'ciphertext authentication failed'],
    ['half a revision', { revision: 3.5 }, /3.5/],
  ])('opens no payload when the context names %s', async (_name, changed, refusal) => {
    await expect(adapter.decrypt(itemKey, vault.payload, { ...context, ...changed })).rejects.toThrow(refusal)
  })

  // 'AAAA' decodes to 3 bytes, too few for a nonce of 12 or a tag of 16. Such envelopes are
  // refused for their form, with another message than a wrong key gives.
  it.each([
    ['absent', undefined, 'unsupported encrypted envelope'],
    ['of another version', { version: 2 }, 'unsupported encrypted envelope'],
    ['with a short nonce', { nonce: 'AAAA' }, 'malformed encrypted envelope'],
    ['shorter than its tag', { ciphertext: 'AAAA' }, 'malformed encrypted envelope'],
  ])('refuses an envelope that is %s', async (_name, changed, refusal) => {
    // Spreading undefined would leave the valid envelope as it was, so the absent one is passed on
    // as undefined.
    const envelope = changed && { ...vault.payload, ...changed }
    await expect(adapter.decrypt(itemKey, envelope as Envelope, context)).rejects.toThrow(refusal)
  })

  it('can release a key twice, and ignores null', async () => {
    const key = await adapter.randomKey('ItemKey')
    // The key is listed twice on purpose. Cleanup code can therefore call `free` without tracking
    // whether a key was made or already released.
    for (const value of [key, key, null, undefined]) expect(() => adapter.free(value)).not.toThrow()
  })
})
