/*
 * Puts the parts of sharing together over one database and hands them out as one object. The
 * stores for shares are made first, because the rotations write through them.
 */
import type { Database } from '../../database/open-database.ts'
import type { AccountStorage } from '../account-storage.ts'
import type { createItemStore } from '../item-store.ts'
import type { createVaultStore } from '../vault-store.ts'
import { createSharingIdentities } from './identities.ts'
import { createIncomingShares } from './incoming-share-store.ts'
import { createItemRotation } from './item-rotation.ts'
import { createItemShares } from './item-share-store.ts'
import { createVaultRotation } from './vault-rotation.ts'
import { createVaultShares } from './vault-share-store.ts'

interface RecordStores {
  storage: AccountStorage
  vaults: ReturnType<typeof createVaultStore>
  items: ReturnType<typeof createItemStore>
}

/** Everything about sharing between people. A rotation also writes vaults and items, each through its own store. */
export function createSharingStore(db: Database, { storage, vaults, items }: RecordStores) {
  // The rotations get these same two objects that callers get, so a share written by a rotation
  // passes the same checks as one written directly. For items, those are the checks in `put`.
  const vaultShares = createVaultShares(db, storage)
  const itemShares = createItemShares(db, storage)
  return {
    identities: createSharingIdentities(db),
    vaultShares,
    itemShares,
    vaultRotation: createVaultRotation(db, { vaults, items, vaultShares, itemShares }),
    itemRotation: createItemRotation(db, { items, itemShares }),
    incoming: createIncomingShares(db),
  }
}
