import { mkdirSync } from 'node:fs'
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
    store = new CiphertextStore(path)
  }
  return store
}
