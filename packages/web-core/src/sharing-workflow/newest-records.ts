import { type OrvaneTavraApi, reduceSyncChanges, type SyncState } from '../api/index.ts'
import type { VaultSession } from '../vault/index.ts'

/**
 * Reads the account's records as they are now. The session learns every key that its vaults have had, since another
 * device may have given a vault a new key after this device was unlocked.
 */
export async function readNewestRecords(
  api: Pick<OrvaneTavraApi, 'sync'>,
  session: Pick<VaultSession, 'assertUnlocked' | 'takeVaultRecords'>,
): Promise<SyncState> {
  session.assertUnlocked()
  const { changes } = await api.sync()
  await session.takeVaultRecords(changes.flatMap((change) => (change.entityType === 'vault' ? change.record : [])))
  return reduceSyncChanges({}, changes)
}
