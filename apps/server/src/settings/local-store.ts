import { accessSync, closeSync, constants, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Environment } from '../lib/environment.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { databasePathFromEnv } from './server-settings.ts'

/** Opens the database file that the settings name, and creates it where there is none. */
export function openLocalStore(env: Environment): CiphertextStore {
  const path = databasePathFromEnv(env)
  mkdirSync(dirname(path), { recursive: true })
  // SQLite keeps its journal beside the file: where it can't, the server would start and then fail at every write.
  accessSync(dirname(path), constants.W_OK)
  // SQLite would let every user of the machine read a new file. The journal gets the same mode.
  closeSync(openSync(path, 'a', 0o600))
  return new CiphertextStore(path)
}

const stores = new Map<string, CiphertextStore>()

/**
 * The store of this process over the file that the settings name. Whoever asks again gets the same one, as long as it is
 * open. A host with a store of its own never creates it.
 */
export function localStore(env: Environment = process.env): CiphertextStore {
  const path = databasePathFromEnv(env)
  const known = stores.get(path)
  if (known?.db.isOpen) return known
  const store = openLocalStore(env)
  stores.set(path, store)
  return store
}
