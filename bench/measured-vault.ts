/** Measures the cryptography that people wait for. Runs both in Node and in a page. */
import { gcm } from '@noble/ciphers/aes.js'
import setUpArgon2id from 'argon2id/lib/setup.js'
import {
  DEFAULT_KDF,
  type EnvelopeContext,
  EnvelopePurpose,
  encodeEnvelopeAad,
} from '../packages/web-core/src/crypto.ts'
import { type Bytes, base64ToBytes, utf8, utf8Decoder } from '../packages/web-core/src/encoding.ts'
import type { Envelope, LiveItemRecord } from '../packages/web-core/src/records/index.ts'
import { createInitialVault, decryptItemRecords, unlockVault } from '../packages/web-core/src/vault/index.ts'
import type { AdapterKind } from '../packages/web-core/src/vault/key-adapter.ts'
import { longestTaskDuring, ratio } from './compare.ts'

const PASSWORD = 'a vault password'
const ITEMS = 10_000

/** Compares an unlock with the password to one bare call of the library's Argon2id with the same parameters. */
export async function unlockRatio(adapter: AdapterKind): Promise<number> {
  // The bundle holds the salt that both sides of the comparison use, so they derive from the same
  // password and salt.
  const { keyBundle, vault } = await createInitialVault(PASSWORD, 'ada')
  // The module is set up before the timing starts, so the bare call below pays only for hashing,
  // not for loading WebAssembly.
  const argon2id = await setUpArgon2id(instantiate('simd'), instantiate('no-simd'))
  const { memoryKiB, iterations, parallelism } = DEFAULT_KDF
  const parameters = { memorySize: memoryKiB, passes: iterations, parallelism, tagLength: 32 }
  const password = utf8(PASSWORD)
  const salt = base64ToBytes(keyBundle.salt)

  // Each measured turn locks the session that it opened, so 31 turns don't leave a row of unlocked
  // vaults behind.
  return ratio(
    async () => (await unlockVault(PASSWORD, keyBundle, [vault], { adapter })).lock(),
    () => argon2id({ password, salt, ...parameters }),
    { turns: 31 },
  )
}

/**
 * Returns a loader and not an instance: the library supplies the imports when it calls it, and the
 * bytes are read only then.
 */
function instantiate(name: 'simd' | 'no-simd') {
  return async (imports: WebAssembly.Imports) => {
    // The import is dynamic because only one of the two modules suits the platform; a static
    // import would load the Node one in a page too.
    const { readWasm } =
      typeof document === 'undefined'
        ? await import('../packages/web-core/wasm/files.node.ts')
        : await import('../packages/web-core/wasm/files.page.ts')
    return WebAssembly.instantiate(await readWasm(name), imports)
  }
}

/** Compares opening a large vault to a plain loop over the same steps, and measures its longest task. */
export async function openItems(adapter: AdapterKind): Promise<{ ratio: number; longestTaskMs: number }> {
  // The items are prepared with the `js` adapter whichever adapter is measured. The one under test
  // comes in at `unlockVault` below.
  const { session, keyBundle, vault } = await createInitialVault(PASSWORD, 'ada', undefined, undefined, {
    adapter: 'js',
  })
  const payload = {
    type: 'login',
    title: 'Bank',
    username: 'ada@example.com',
    password: 'a long secret',
    notes: 'n'.repeat(200),
  }
  const records: LiveItemRecord[] = []
  for (let i = 0; i < ITEMS; i++) records.push(await session.createItem(vault.id, `item-${i}`, payload))
  // The copy outlives the callback, so the plain loop can use the key without going back to the
  // session in each turn.
  const vaultKey = await session.withVaultKey(vault.id, (key) => key.slice())
  const unlocked = await unlockVault(PASSWORD, keyBundle, [vault], { adapter })
  // The floor depends on the adapter: `js` is held against WebCrypto, any other adapter against
  // the synchronous cipher.
  const open = adapter === 'js' ? openWithWebCrypto : openSynchronously

  async function plainLoop() {
    const payloads: unknown[] = []
    for (const { id, vaultId, revision, encryptedItemKey, encryptedPayload } of records) {
      const place = { vaultId, revision }
      // The place is authenticated together with the ciphertext. For `item-0` the key is bound to
      // `item-key:item-0` and the payload to `item:item-0`; with another id, vault or revision,
      // decryption throws.
      const keyPlace = { objectId: `item-key:${id}`, ...place }
      // The order is fixed: the vault key opens the item's key, and only that key opens the
      // payload.
      const itemKey = await open(vaultKey, EnvelopePurpose.vaultWrappedItemKey, keyPlace, encryptedItemKey)
      const text = await open(
        itemKey,
        EnvelopePurpose.itemPayload,
        { objectId: `item:${id}`, ...place },
        encryptedPayload,
      )
      payloads.push(JSON.parse(utf8Decoder.decode(text)))
    }
    return payloads
  }

  const openAll = () => decryptItemRecords(unlocked, records)
  const value = await ratio(openAll, plainLoop, { turns: 7 })
  // The longest task is taken from a further run, after the turns of the ratio, so watching for it
  // doesn't weigh on the ratio.
  return { ratio: value, longestTaskMs: await longestTaskDuring(openAll) }
}

async function openWithWebCrypto(key: Bytes, purpose: EnvelopePurpose, place: EnvelopeContext, envelope: Envelope) {
  const algorithm = {
    name: 'AES-GCM',
    iv: base64ToBytes(envelope.nonce),
    additionalData: encodeEnvelopeAad(purpose, place),
  }
  // The key is imported anew for each envelope. An item has two, so one pass over 10,000 items
  // makes 20,000 imports, of which half are of the same vault key.
  const aesKey = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['decrypt'])
  return new Uint8Array(await crypto.subtle.decrypt(algorithm, aesKey, base64ToBytes(envelope.ciphertext)))
}

function openSynchronously(key: Bytes, purpose: EnvelopePurpose, place: EnvelopeContext, envelope: Envelope): Bytes {
  // The cipher is bound to one nonce and one place, so it can't be kept for the next envelope.
  const cipher = gcm(key, base64ToBytes(envelope.nonce), encodeEnvelopeAad(purpose, place))
  return cipher.decrypt(base64ToBytes(envelope.ciphertext)) as Bytes
}
