/** Unlocks a vault with the password or a passkey. A failed unlock leaves no key in memory. */

import { derivePasskeyWrappingKey, EnvelopePurpose, isBelowFloor, unwrapKey, withBytes } from '../crypto.ts'
import { type Bytes, base64ToBytes } from '../encoding.ts'
import type { KdfParameters, KeyBundle, PasskeyEntry, VaultRecord } from '../records/index.ts'
import { passkeyContext } from './contexts.ts'
import { wasmAdapter } from './core-module-adapter.ts'
import type { AdapterKind, KeyAdapter } from './key-adapter.ts'
import { openUserKey, type Password } from './key-bundle.ts'
import { rawKeyAdapter } from './raw-key-adapter.ts'
import { tagWrongPassword } from './vault-errors.ts'
import { VaultSession } from './vault-session.ts'

/** How a session holds its keys. "auto" takes handles of the core module unless the key bundle needs raw keys. */
export type AdapterChoice = 'auto' | AdapterKind

interface UnlockOptions {
  adapter?: AdapterChoice
  /** Carries out `derivePasswordKey` elsewhere, such as in another thread. The session then holds raw keys. */
  derivePasswordKey?: typeof derivePasswordKey
}

/** Returns the key that a password yields, as raw bytes. The computation takes a while. */
export const derivePasswordKey = rawKeyAdapter.deriveKek

export async function unlockVault(
  password: Password,
  keyBundle: KeyBundle,
  vaultRecords: VaultRecord[],
  { adapter: choice = 'auto', derivePasswordKey: deriveKek }: UnlockOptions = {},
): Promise<VaultSession> {
  const adapter: KeyAdapter = deriveKek ? { ...rawKeyAdapter, deriveKek } : adapterFor(keyBundle, choice)
  const userKey = await openUserKey(adapter, password, keyBundle).catch((error) => {
    throw tagWrongPassword(error)
  })
  return unlockVaultKeys(keyBundle.userId, userKey, vaultRecords, adapter, keyBundle)
}

/** Opens the vault with the secret that an enrolled passkey returned. The caller zero-fills `prfOutput`. */
export async function unlockVaultWithPasskey(
  credentialId: string,
  prfOutput: Bytes,
  keyBundle: KeyBundle,
  vaultRecords: VaultRecord[],
): Promise<VaultSession> {
  const entry = keyBundle.passkeys?.find((passkey) => passkey.credentialId === credentialId)
  if (!entry) throw new Error('this passkey is not enrolled for this vault')
  const wrappingKey = await withBytes(base64ToBytes(entry.prfSalt), (salt) =>
    derivePasskeyWrappingKey(prfOutput, salt, credentialId),
  )
  const userKey = await withBytes(wrappingKey, (key) => openPasskeyEntry(key, keyBundle.userId, entry))
  return unlockVaultKeys(keyBundle.userId, userKey, vaultRecords, rawKeyAdapter, keyBundle)
}

function openPasskeyEntry(wrappingKey: Bytes, userId: string, { credentialId, wrappedUserKey }: PasskeyEntry) {
  const context = passkeyContext(userId, credentialId)
  return unwrapKey(wrappingKey, EnvelopePurpose.passkeyWrappedUserKey, context, wrappedUserKey).catch(() => {
    throw new Error('passkey could not unlock this vault')
  })
}

/**
 * Returns a session that takes over the User Key and opens the keys of the given vaults. A vault whose key doesn't open
 * stays closed. If it made the unlock fail, one bad record would take all other vaults from their owner.
 */
export async function unlockVaultKeys<Key>(
  userId: string,
  userKey: Key,
  vaultRecords: VaultRecord[],
  adapter: KeyAdapter<Key>,
  keyBundle?: KeyBundle,
): Promise<VaultSession> {
  const session = new VaultSession(userId, userKey, adapter, keyBundle)
  await session.takeVaultRecords(vaultRecords)
  return session
}

type StoredKdf = Partial<KdfParameters> & { memory_kib?: number }

function adapterFor(keyBundle: KeyBundle, choice: AdapterChoice): KeyAdapter {
  assertAdapterChoice(choice)
  // The core module also takes the memory from `memory_kib`.
  const { memoryKiB, memory_kib, iterations = 0, parallelism = 0 }: StoredKdf = keyBundle.kdf
  const kdf = { memoryKiB: memoryKiB ?? memory_kib ?? 0, iterations, parallelism }
  const needsRawKeys = Boolean(keyBundle.passkeys?.length) || isBelowFloor(kdf)
  if (choice === 'wasm' && needsRawKeys) throw new Error('requested WASM adapter cannot open this vault')
  return choice === 'js' || needsRawKeys ? rawKeyAdapter : wasmAdapter
}

export function assertAdapterChoice(choice: unknown): asserts choice is AdapterChoice {
  if (choice !== 'auto' && choice !== 'js' && choice !== 'wasm') throw new Error('unsupported vault adapter')
}
