import { EnvelopePurpose, unwrapKey, withBytes } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import type { KdfParameters, KeyBundle, VaultRecord } from '../records/index.ts'
import { bundleContext } from './contexts.ts'
import type { NewRecoveryKey, Password } from './key-bundle.ts'
import { rawKeyAdapter } from './raw-key-adapter.ts'
import { decodeRecoveryKey } from './recovery-code.ts'
import { unlockVaultKeys } from './unlock.ts'
import type { VaultSession } from './vault-session.ts'

/**
 * Opens the vault with the Recovery Key, and sets a new password and a new Recovery Key in one revision of the
 * bundle. Once the bundle is uploaded, neither the old password nor the used Recovery Key opens the vault.
 */
export async function recoverVault(
  recoveryCode: string,
  newPassword: Password,
  keyBundle: KeyBundle,
  vaultRecords: VaultRecord[],
  kdf?: KdfParameters,
  options?: { allowInsecureTestKdf?: boolean },
): Promise<NewRecoveryKey & { session: VaultSession }> {
  const userKey = await withBytes(recoveryKeyOf(recoveryCode), (recoveryKey) => userKeyOf(keyBundle, recoveryKey))
  const session = await unlockVaultKeys(keyBundle.userId, userKey, vaultRecords, rawKeyAdapter)
  try {
    const withPassword = await session.changePassword(keyBundle, newPassword, kdf, options)
    return { session, ...(await session.regenerateRecoveryKey({ ...withPassword, revision: keyBundle.revision })) }
  } catch (error) {
    session.lock()
    throw error
  }
}

function recoveryKeyOf(recoveryCode: string): Bytes {
  try {
    return decodeRecoveryKey(recoveryCode)
  } catch {
    throw new Error('recovery key is not valid')
  }
}

function userKeyOf({ userId, recoveryRevision, recoveryWrappedUserKey }: KeyBundle, recoveryKey: Bytes) {
  const context = bundleContext(userId, recoveryRevision)
  return unwrapKey(recoveryKey, EnvelopePurpose.recoveryWrappedUserKey, context, recoveryWrappedUserKey).catch(() => {
    throw new Error('recovery key does not open this vault')
  })
}
