/**
 * The secrets that people need to get in. Each is a setting, or a file beside the database.
 *
 * Where there is neither, a new one is made, but never for people who have signed up with another: they would only read that
 * their password is wrong.
 */
import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { AccountService } from '../accounts/account-service.ts'
import { isServerSetupOf, isTwoStepKeyOf } from '../accounts/server-secrets.ts'
import { assertServerSetup } from '../accounts/sign-in/opaque-server.ts'
import { readTwoStepKey } from '../accounts/two-step/authenticator-secrets.ts'
import type { Database } from '../database/open-database.ts'
import type { Environment } from '../lib/environment.ts'
import { readOrCreatePrivateFile } from '../lib/private-file.ts'
import { DATA_FOLDER, dataFolderFromEnv } from './server-settings.ts'

export interface SecretsPlace {
  /** The database as it was left. Null where there is none yet. */
  db: Database | null
  /** Where the files are. By default beside the database that the settings name. */
  folder?: string
  /** Where they were in earlier releases, which didn't look where the database was. */
  earlierFolder?: string
}

interface Secret {
  setting: string
  file: string
  create: () => string
  /** Throws if the secret is damaged. */
  assertWhole: (secret: string) => void
  isSecretOf: (db: Database, secret: string | null) => boolean
  /** Who is kept out without it. */
  whom: string
}

const SERVER_SETUP: Secret = {
  setting: 'ORVANE_TAVRA_OPAQUE_SETUP',
  file: 'opaque-server-setup.txt',
  create: AccountService.createServerSetup,
  assertWhole: assertServerSetup,
  isSecretOf: isServerSetupOf,
  whom: 'nobody',
}

const TWO_STEP_KEY: Secret = {
  setting: 'ORVANE_TAVRA_2FA_KEY',
  file: 'two-step-key.txt',
  create: () => randomBytes(32).toString('base64'),
  assertWhole(secret) {
    if (!readTwoStepKey(secret)) throw new Error('the two-step key is empty')
  },
  isSecretOf: isTwoStepKeyOf,
  whom: 'nobody who uses two-step sign-in',
}

const MISSING = 'is missing'
const DAMAGED = 'is damaged'
const OF_ANOTHER = "isn't the secret that belongs to this vault"

/** The secret with which people signed in until now isn't there. A server stops with this before it has changed anything. */
export class LostSecretError extends Error {
  override name = 'LostSecretError'
  /** The file or the setting where it has to be. */
  readonly place: string
  constructor(place: string, fault: string, { whom }: Secret, help: string) {
    super(`${place} ${fault}, so ${whom} could sign in: ${help}.`)
    this.place = place
  }
}

/** To be called once the OPAQUE library is ready. */
export function accountSecretsFromEnv(env: Environment, place: SecretsPlace) {
  if (env.NODE_ENV === 'production' && !env.ORVANE_TAVRA_OPAQUE_SETUP) {
    throw new Error('ORVANE_TAVRA_OPAQUE_SETUP is required in production')
  }
  return { serverSetup: secretFromEnv(env, SERVER_SETUP, place), twoFactorKey: secretFromEnv(env, TWO_STEP_KEY, place) }
}

function secretFromEnv(env: Environment, secret: Secret, place: SecretsPlace): string {
  const { db, folder = dataFolderFromEnv(env), earlierFolder = place.folder ? undefined : DATA_FOLDER } = place
  const { setting, file } = secret
  const isRight = (value: string | null) => db === null || secret.isSecretOf(db, value)

  // In production the operator decides where the secrets are kept.
  if (env[setting] || env.NODE_ENV === 'production') {
    const value = env[setting] ?? ''
    if (isRight(value)) return value
    const fault = value ? OF_ANOTHER : MISSING
    throw new LostSecretError(setting, fault, secret, `set it as before, or to what ${file} held beside the database`)
  }

  const path = join(folder, file)
  const help = `copy it from where the database was before, or set ${setting} if that was set`
  const value = readOrCreatePrivateFile(path, () => {
    if (isRight(null)) return secret.create()
    const earlier = earlierFolder && readIfThere(join(earlierFolder, file))
    if (earlier && isWhole(earlier, secret) && isRight(earlier)) return earlier
    throw new LostSecretError(path, MISSING, secret, help)
  })
  if (!isWhole(value, secret)) {
    throw new LostSecretError(path, DAMAGED, secret, `${help}. If nobody has needed it yet, delete it`)
  }
  if (isRight(value)) return value
  throw new LostSecretError(path, OF_ANOTHER, secret, help)
}

function isWhole(value: string, { assertWhole }: Secret): boolean {
  try {
    assertWhole(value)
    return true
  } catch {
    return false
  }
}

function readIfThere(path: string): string | null {
  return existsSync(path) ? readFileSync(path, 'utf8').trim() : null
}
