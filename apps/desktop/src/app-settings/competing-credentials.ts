import fs from 'node:fs'
import { isAbsolute, join } from 'node:path'
import type { GatewayApp } from '../gateway/apps-and-providers.ts'
import { OPENCODE_ENV_CREDENTIALS } from './opencode-env-credentials.ts'

/** The name of an environment variable or the path of a file. A variable for several providers names none. */
export type CompetingCredential = { kind: 'env'; provider?: string; name: string } | { kind: 'file'; name: string }

type FileStatus = Pick<typeof fs, 'statSync'>

interface Options {
  app: GatewayApp
  home: string
  env: NodeJS.ProcessEnv
  fsImpl?: FileStatus
}

/**
 * Finds what lets an app call a provider directly, past the gateway with its caps and its record of calls. It looks only whether
 * something is there: no value and no file is read, so the owner can be shown all of the answer.
 */
export function detectCompetingCredentials({ app, home, env, fsImpl = fs }: Options) {
  const found: CompetingCredential[] = []
  // No other app takes up a provider merely because a credential for it is there.
  if (app !== 'opencode') return found

  for (const [name, provider] of Object.entries(OPENCODE_ENV_CREDENTIALS)) {
    if (Object.hasOwn(env, name)) found.push({ kind: 'env', provider, name })
  }
  // It holds whole settings, which may name credentials of any provider.
  if (Object.hasOwn(env, 'OPENCODE_CONFIG_CONTENT')) found.push({ kind: 'env', name: 'OPENCODE_CONFIG_CONTENT' })
  const logins = openCodeAuthPath(home, env)
  if (isAbsolute(home) && isFilledFile(logins, fsImpl)) found.push({ kind: 'file', name: logins })
  return found
}

/** The file in which OpenCode keeps the logins and keys that it was given. */
export function openCodeAuthPath(home: string, env: NodeJS.ProcessEnv): string {
  const { XDG_DATA_HOME: chosen } = env
  const dataFolder = chosen && isAbsolute(chosen) ? chosen : join(home, '.local', 'share')
  return join(dataFolder, 'opencode', 'auth.json')
}

function isFilledFile(path: string, { statSync }: FileStatus): boolean {
  try {
    const status = statSync(path)
    return status.isFile() && status.size > 0
  } catch {
    return false
  }
}
