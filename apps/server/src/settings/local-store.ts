import { accessSync, closeSync, constants, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import type { Environment } from './environment.ts'
import { databasePathFromEnv } from './server-settings.ts'

let store: CiphertextStore | undefined

/** The one store of a standalone server. It is opened when first asked for, so a host with its own never creates it. */
export function localStore(env: Environment = process.env): CiphertextStore {
  if (!store) {
    const path = databasePathFromEnv(env)
    mkdirSync(dirname(path), { recursive: true })
    // SQLite keeps its journal beside the file: where it can't, the server would start and then fail at every write.
    accessSync(dirname(path), constants.W_OK)
    // SQLite would let every user of the machine read a new file. The journal gets the same mode.
    closeSync(openSync(path, 'a', 0o600))
    store = new CiphertextStore(path)
  }
  return store
}
