import { accessSync, closeSync, constants, existsSync, fstatSync, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import { type Database, openDatabase } from '../database/open-database.ts'
import type { Environment } from '../lib/environment.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { accountMegabytesFromEnv, databasePathFromEnv } from './server-settings.ts'

/** Opens the database file that the settings name, and creates it where there is none. */
export function openLocalStore(env: Environment): CiphertextStore {
  const path = databasePathFromEnv(env)
  const maxMegabytes = accountMegabytesFromEnv(env)
  mkdirSync(dirname(path), { recursive: true })
  // SQLite writes its journal into this folder. If it can't, the server would start and then fail at every write.
  accessSync(dirname(path), constants.W_OK)
  // SQLite would create a file that every user of the computer can read. The journal gets the same mode as the file.
  const file = openSync(path, 'a', 0o600)
  // Where people have used a vault, its file is lost or its disk isn't mounted. They would only read that their password
  // is wrong.
  if (fstatSync(file).size === 0) console.warn(`There was no vault yet, so a new, empty one begins in ${path}`)
  closeSync(file)
  return new CiphertextStore(path, undefined, { maxMegabytes })
}

/**
 * Lends `look` the database as it was left, before a start upgrades it: that of `store`, or else the file that the settings
 * name. Null stands for a file that isn't there yet.
 */
export async function lookAtDatabase<T>(
  env: Environment,
  store: CiphertextStore | undefined,
  look: (db: Database | null) => T,
): Promise<Awaited<T>> {
  if (store) return await look(store.db)
  const path = databasePathFromEnv(env)
  if (!existsSync(path)) return await look(null)
  // SQLite's own error wouldn't name the file.
  accessSync(path, constants.R_OK | constants.W_OK)
  using db = openDatabase(path)
  return await look(db)
}

let store: CiphertextStore | undefined

/**
 * Returns this process's one default store. The first call opens the database file that its settings name, so a host
 * that brings its own store never creates the file. While the store is open, later calls return it whatever their
 * settings name: a server that is put together with several calls would otherwise work on several databases.
 */
export function localStore(env: Environment = process.env): CiphertextStore {
  if (!store?.db.isOpen) store = openLocalStore(env)
  return store
}
