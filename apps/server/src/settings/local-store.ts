import { accessSync, closeSync, constants, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Environment } from '../lib/environment.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { databasePathFromEnv } from './server-settings.ts'

/** Opens the database file that the settings name, and creates it where there is none. */
export function openLocalStore(env: Environment): CiphertextStore {
  const path = databasePathFromEnv(env)
  mkdirSync(dirname(path), { recursive: true })
  // SQLite writes its journal into this folder. If it can't, the server would start and then fail at every write.
  accessSync(dirname(path), constants.W_OK)
  // SQLite would create a file that every user of the computer can read. The journal gets the same mode as the file.
  closeSync(openSync(path, 'a', 0o600))
  return new CiphertextStore(path)
}

const stores = new Map<string, CiphertextStore>()

/**
 * Returns this process's store over the database file that the settings name. All callers get the same store while it
 * is open. The first call opens it, so a host that brings its own store never creates the file.
 */
export function localStore(env: Environment = process.env): CiphertextStore {
  const path = databasePathFromEnv(env)
  const known = stores.get(path)
  if (known?.db.isOpen) return known
  const store = openLocalStore(env)
  stores.set(path, store)
  return store
}
