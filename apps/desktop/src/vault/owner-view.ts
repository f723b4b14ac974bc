import type { OrvaneTavraApi } from '@orvane-tavra/web-core/api'
import type { ItemRecord, KeyBundle, VaultRecord } from '@orvane-tavra/web-core/records'
import type { VaultSession } from '@orvane-tavra/web-core/vault'

/** The newest records of the owner's account, from a feed that was checked and accepted as a whole. */
export interface LatestRecords {
  readonly keyBundle: KeyBundle | null
  readonly vaults: ReadonlyMap<string, VaultRecord>
  readonly items: ReadonlyMap<string, ItemRecord>
}

/** The owner's unlocked vault, lent for one callback. */
export interface OwnerView {
  readonly session: VaultSession
  readonly api: OrvaneTavraApi
  readonly ownerId: string
  /** False once the vault was locked or somebody signed in anew. */
  validateSession(): boolean
  /** Reads the account's feed and has it accepted. Whoever waits meanwhile shares the next read, which begins after they came. */
  readLatest(): Promise<LatestRecords>
  /** Runs a write with its acknowledgement while no feed is read: a feed that it overtook would look like older data. */
  writeAlone<Answer>(write: () => Promise<Answer>): Promise<Answer>
}
