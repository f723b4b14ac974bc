import type { ItemRecord, KeyBundle, VaultRecord } from '@orvane-tavra/web-core/records'
import { type Database, openDatabase } from '../database/open.ts'
import { immediate, joinOrBegin } from '../database/transaction.ts'
import { createChangeFeed } from './change-feed.ts'
import { createItemStore } from './items.ts'
import { createKeyBundleStore } from './key-bundles.ts'
import { createVaultTables } from './tables.ts'
import { createVaultStore } from './vaults.ts'

/**
 * The server's one store: revisioned records that it never opens, in one SQLite database.
 *
 * Each method only calls the module where its rule lives. Other services keep their tables on `db` as well, so a
 * transaction that one of them has open takes in every call that is made meanwhile; an operation that begins its own
 * transaction fails there and writes nothing.
 */
export class CiphertextStore {
  readonly db: Database
  readonly #feed
  readonly #keyBundles
  readonly #vaults
  readonly #items

  /** Opens the database file at `path` and creates what is missing; without a path, a private one in memory. */
  constructor(path?: string) {
    this.db = openDatabase(path)
    createVaultTables(this.db)

    this.#feed = createChangeFeed(this.db)
    this.#keyBundles = createKeyBundleStore(this.db, this.#feed)
    this.#vaults = createVaultStore(this.db, this.#feed)
    this.#items = createItemStore(this.db, this.#feed)
  }

  close() {
    this.db.close()
  }

  // Records and their feed

  getKeyBundle(userId: string) {
    return this.#keyBundles.get(userId)
  }

  /** With `inTransaction` the write takes part in the transaction that the caller has open. */
  putKeyBundle(userId: string, record: KeyBundle, ifRevision: number | null = null, { inTransaction = false } = {}) {
    const run = inTransaction ? joinOrBegin : immediate
    return run(this.db, () => this.#keyBundles.put(userId, record, ifRevision))
  }

  putVault(userId: string, id: string, record: VaultRecord, ifRevision: number | null = null) {
    return immediate(this.db, () => this.#vaults.put(userId, id, record, ifRevision))
  }

  putItem(userId: string, id: string, record: ItemRecord, ifRevision: number | null = null) {
    return immediate(this.db, () => this.#items.put(userId, id, record, ifRevision))
  }

  sync(userId: string, after = 0) {
    return this.#feed.read(userId, after)
  }

  /** The answer of `sync` as JSON text in pieces, for feeds too long to be answered in one go. */
  syncText(userId: string, after = 0) {
    return this.#feed.readText(userId, after)
  }
}
