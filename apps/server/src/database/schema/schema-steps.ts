import type { Database } from '../open-database.ts'
import { query } from '../query.ts'
import { immediate } from '../transaction.ts'
import { createAccountStorageTable } from './account-storage-table.ts'
import { createAgentListIndexes } from './agent-list-indexes.ts'
import { createAgentTables } from './agent-tables/create-agent-tables.ts'
import { createDeletedVaultTable } from './deleted-vault-table.ts'
import { createFirstTables } from './first-tables.ts'
import { createGuessTables } from './guess-tables.ts'
import { createLargeGrantIndex } from './large-grant-index.ts'
import { createLiveItemIndex } from './live-item-index.ts'
import { createNewestChangeIndexes } from './newest-change-indexes.ts'
import { addOpaqueIdentifiers } from './opaque-identifiers.ts'
import { createReceiptAgentIndex } from './receipt-agent-index.ts'
import { addRefreshChain } from './refresh-chain-column.ts'
import { addRefreshKey } from './refresh-key-column.ts'
import { createRelayRouteTable } from './relay-route-table.ts'
import { createServerSetupTable } from './server-setup-table.ts'
import { createShareListIndexes } from './share-list-indexes.ts'
import { createSharerIndexes } from './sharer-indexes.ts'
import { createVaultEnrolment } from './vault-enrolment.ts'

type SchemaStep = (db: Database) => void

/**
 * The steps that create the schema of the server's database, in order. A database keeps in `user_version` how many of
 * them it has run.
 *
 * A new table, column, index or trigger is a new step at the end, in a file of its own in this folder. A step that has
 * been released never changes: databases that have it never run it again.
 */
export const SCHEMA_STEPS: readonly SchemaStep[] = [
  createFirstTables, // 1
  createGuessTables, // 2
  createShareListIndexes, // 3
  createVaultEnrolment, // 4
  createAgentTables, // 5
  createReceiptAgentIndex, // 6
  addRefreshKey, // 7
  createLiveItemIndex, // 8
  createAccountStorageTable, // 9
  createSharerIndexes, // 10
  createDeletedVaultTable, // 11
  addRefreshChain, // 12
  createNewestChangeIndexes, // 13
  createRelayRouteTable, // 14
  createAgentListIndexes, // 15
  createServerSetupTable, // 16
  addOpaqueIdentifiers, // 17
  createLargeGrantIndex, // 18
]

const LATER_RELEASE =
  'The database was written by a later release of Orvane Tavra. Start that release, or one that came after it.'

/** Runs the steps that the database lacks, all of them or none. */
export function upgradeSchema(db: Database, steps = SCHEMA_STEPS) {
  // Checked first without the write lock: a database that is up to date opens even while another process writes to it.
  if (countSteps(db, steps.length) === steps.length) return
  immediate(db, () => {
    // Counted again, since another server may have upgraded the database meanwhile.
    for (const step of steps.slice(countSteps(db, steps.length))) step(db)
    db.exec(`PRAGMA user_version = ${steps.length}`)
  })
}

/** Returns how many steps the database has run. Throws when a later release has run more steps than are known here. */
function countSteps(db: Database, known: number): number {
  const { user_version: count } = query<{ user_version: number }>(db, 'PRAGMA user_version').get()!
  if (count > known) throw new Error(LATER_RELEASE)
  return count
}
