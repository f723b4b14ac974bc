import type { KdfParameters, KeyBundle, VaultRecord } from '../src/records/index.ts'
import { createInitialVault, type DecryptedItem, type VaultSession } from '../src/vault/index.ts'
import type { KeyAdapter } from '../src/vault/key-adapter.ts'
import { openUserKey } from '../src/vault/key-bundle.ts'
import { unlockVaultKeys } from '../src/vault/unlock.ts'
import { recordingAdapter } from './recording-adapter.ts'

/** So weak that a derivation takes no time. Only tests may use these parameters. */
export const WEAK_KDF: KdfParameters = { memoryKiB: 8, iterations: 1, parallelism: 1 }

export interface TestVault {
  userId: string
  password: string
  recoveryCode: string
  session: VaultSession
  keyBundle: KeyBundle
  vault: VaultRecord
}

/** A new account's vault, unlocked with raw keys. */
export async function aVault({ userId = 'user-1', password = 'correct horse battery' } = {}): Promise<TestVault> {
  const options = { adapter: 'js', allowInsecureTestKdf: true } as const
  return { userId, password, ...(await createInitialVault(password, userId, undefined, WEAK_KDF, options)) }
}

/** A login in the given vault, sealed as the app would seal it. */
export async function anItem(
  { session, vault }: Pick<TestVault, 'session' | 'vault'>,
  changes: object = {},
): Promise<DecryptedItem> {
  const payload = { type: 'login', title: 'Bank', username: 'ada', password: 'a long secret', ...changes }
  return { record: await session.createItem(vault.id, crypto.randomUUID(), payload), payload }
}

/** Unlocks the same vault on another device. `watch` observes the adapter that holds the keys there. */
export async function onAnotherDevice(
  { userId, password, keyBundle, vault }: TestVault,
  adapter: KeyAdapter,
  vaultRecords = [vault],
) {
  const watch = recordingAdapter(adapter)
  const userKey = await openUserKey(watch.adapter, password, keyBundle)
  const session = await unlockVaultKeys(userId, userKey, vaultRecords, watch.adapter, keyBundle)
  session.setReunlockHandler(() => password)
  return { session, watch }
}
