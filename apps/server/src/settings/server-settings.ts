import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Environment, isExactOrigin } from '../lib/environment.ts'

/** Where a standalone server keeps its data, unless a setting says otherwise. */
export const DATA_FOLDER = fileURLToPath(new URL('../../data', import.meta.url))

export interface ServerSettings {
  port: number
  bindAddress: string
  /** Where the web vault is served: the one origin whose pages may read the answers. */
  webOrigin: string
  /** Accepts key bundles with a password derivation too weak for anything but tests. */
  allowInsecureTestKdf: boolean
}

export function serverSettingsFromEnv(env: Environment): ServerSettings {
  assertKnownMode(env)
  return {
    port: portFromEnv(env),
    bindAddress: bindAddressFromEnv(env),
    webOrigin: webOriginFromEnv(env),
    allowInsecureTestKdf: allowInsecureTestKdfFromEnv(env),
  }
}

/** A server whose operator only thinks that it is in production would show everybody the sign-up codes. */
function assertKnownMode({ NODE_ENV = '' }: Environment) {
  if (!['', 'production', 'development', 'test'].includes(NODE_ENV)) {
    throw new Error('NODE_ENV must be production, development or test')
  }
}

export function portFromEnv({ PORT = '' }: Environment): number {
  if (PORT === '') return 4174
  if (!/^\d{1,5}$/.test(PORT) || Number(PORT) > 65_535) throw new Error('PORT must be a TCP port number')
  return Number(PORT)
}

export function bindAddressFromEnv(env: Environment): string {
  const address = env.ORVANE_TAVRA_BIND || '127.0.0.1'
  if (address !== '127.0.0.1' && address !== '0.0.0.0') {
    throw new Error('ORVANE_TAVRA_BIND must be 127.0.0.1 or 0.0.0.0')
  }
  return address
}

/** Browsers compare origins character by character, so any other way of writing it would lock every page out. */
export function webOriginFromEnv(env: Environment = process.env): string {
  const origin = env.ORVANE_TAVRA_WEB_ORIGIN || 'http://127.0.0.1:4173'
  if (!isExactOrigin(origin)) throw new Error("ORVANE_TAVRA_WEB_ORIGIN must be the web vault's exact origin")
  return origin
}

export function databasePathFromEnv(env: Environment): string {
  return resolve(env.ORVANE_TAVRA_DB || join(DATA_FOLDER, 'orvane-tavra.sqlite'))
}

/** The folder that a copy of the vault needs: it holds the database, and all secrets that aren't settings. */
export function dataFolderFromEnv(env: Environment): string {
  return dirname(databasePathFromEnv(env))
}

/** How much each account may store. Undefined when the operator leaves it to the store. */
export function accountMegabytesFromEnv({ ORVANE_TAVRA_MAX_ACCOUNT_MB: value }: Environment): number | undefined {
  if (!value) return undefined
  if (!/^[1-9]\d{0,6}$/.test(value)) throw new Error('ORVANE_TAVRA_MAX_ACCOUNT_MB must be a number of megabytes')
  return Number(value)
}

export function allowInsecureTestKdfFromEnv(env: Environment): boolean {
  return env.NODE_ENV === 'test'
}
