import { DEFAULT_KDF, isBelowFloor, randomBytes, withBytes } from '../crypto.ts'
import { prepareKdf } from '../kdf-internal.ts'
import type { KdfParameters, KeyBundle, VaultRecord } from '../records/index.ts'
import { type NewRecoveryKey, type Password, wrapUnderNewRecoveryKey, wrapUnderPassword } from './key-bundle.ts'
import { type AdapterChoice, assertAdapterChoice, unlockVault } from './unlock.ts'
import { newVaultId, VaultKind } from './vault-ids.ts'
import { VaultSession } from './vault-session.ts'

export interface NewVault extends NewRecoveryKey {
  session: VaultSession
  vault: VaultRecord
}

/** Makes the keys of a new account and its first vault. The caller uploads both records and shows the Recovery Key. */
export async function createInitialVault(
  password: Password,
  userId: string,
  vaultId = newVaultId(VaultKind.personal),
  kdf: KdfParameters = DEFAULT_KDF,
  { adapter = 'auto', allowInsecureTestKdf = false }: { adapter?: AdapterChoice; allowInsecureTestKdf?: boolean } = {},
): Promise<NewVault> {
  assertAdapterChoice(adapter)
  await prepareKdf()
  return withBytes(randomBytes(32), async (userKey) => {
    const session = new VaultSession(userId, new Uint8Array(userKey))
    try {
      const wrapped = await wrapUnderPassword(password, userKey, userId, 1, kdf, { allowInsecureTestKdf })
      const { recoveryCode, ...recovery } = await wrapUnderNewRecoveryKey(userKey, userId, 1)
      const keyBundle: KeyBundle = { kind: 'userKeyBundle', userId, revision: 1, ...wrapped, ...recovery }
      const vault = await session.createVault(vaultId)

      if (adapter === 'js' || (adapter === 'auto' && isBelowFloor(kdf))) {
        return { session, recoveryCode, keyBundle, vault }
      }
      // The vault is opened once more, so that the returned session holds only handles and no raw keys.
      const handles = await unlockVault(password, keyBundle, [vault], { adapter: 'wasm' })
      session.lock()
      return { session: handles, recoveryCode, keyBundle, vault }
    } catch (error) {
      session.lock()
      throw error
    }
  })
}
