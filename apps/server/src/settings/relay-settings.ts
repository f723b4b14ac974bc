/** The settings of cloud tickets, and of the listener where a relay asks about their routes. */
import { readFileSync } from 'node:fs'
import type { DelegationSettings } from '../accounts-site/back-channel/back-channel-server.ts'
import { isSanEntry } from '../http/peer-identity.ts'
import { type Environment, switchFromEnv } from '../lib/environment.ts'
import { listenAddress } from './accounts-site-settings.ts'
import { portFromEnv } from './server-settings.ts'

/**
 * What the listener needs to start, complete and checked: `relayVerifyFromEnv` returns either all
 * of it or `null`.
 */
export interface RelayVerifySettings {
  host: string
  port: number
  /** The name in the relay's certificate. */
  identity: string
  /** PEM texts. */
  tls: { cert: string; key: string; ca: string }
}

/**
 * All five are needed once cloud tickets are on. The order here is the order in which the error
 * names those that are missing.
 */
const RELAY_VERIFY_SETTINGS = [
  'ORVANE_TAVRA_RELAY_VERIFY_LISTEN',
  'ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE',
  'ORVANE_TAVRA_RELAY_VERIFY_TLS_KEY_FILE',
  'ORVANE_TAVRA_RELAY_VERIFY_CA_FILE',
  'ORVANE_TAVRA_RELAY_VERIFY_IDENTITY',
] as const

/**
 * An unset switch counts as off.
 */
export function cloudTicketsEnabled(env: Environment = process.env): boolean {
  return switchFromEnv(env, 'TAVRA_CLOUD_TICKETS') ?? false
}

/** Null while cloud tickets are off. */
export function relayVerifyFromEnv(
  env: Environment,
  auth: { mode: string; delegation?: DelegationSettings | null },
): RelayVerifySettings | null {
  // With tickets off nothing below is looked at, so leftover or wrong relay settings don't stop
  // the start.
  if (!cloudTicketsEnabled(env)) return null
  // An empty value counts as missing too. The `!` on the settings further down relies on this
  // check having passed.
  const missing = RELAY_VERIFY_SETTINGS.filter((name) => !env[name])
  if (missing.length > 0) {
    throw new Error(`TAVRA_CLOUD_TICKETS=1 needs the relay verify settings; missing: ${missing.join(', ')}`)
  }
  if (auth.mode !== 'accounts') throw new Error('TAVRA_CLOUD_TICKETS=1 needs accounts mode')

  const listen = listenAddress(env.ORVANE_TAVRA_RELAY_VERIFY_LISTEN!)
  // Only ports are compared, not hosts: with `PORT=4176`, `[::1]:4176` is refused even if the
  // server binds 127.0.0.1. Without `PORT` the comparison is with 4174.
  if (!listen || listen.port === portFromEnv(env)) {
    throw new Error('ORVANE_TAVRA_RELAY_VERIFY_LISTEN must be host:port on its own port')
  }
  // Without a delegation the right side is `undefined`, which no port equals.
  if (listen.port === auth.delegation?.listen.port) {
    throw new Error("ORVANE_TAVRA_RELAY_VERIFY_LISTEN must not share the back channel's port")
  }
  const identity = env.ORVANE_TAVRA_RELAY_VERIFY_IDENTITY
  if (!isSanEntry(identity)) {
    throw new Error('ORVANE_TAVRA_RELAY_VERIFY_IDENTITY must be the exact SAN entry, DNS:... or URI:...')
  }
  // Read last, after the cheaper checks. A file that can't be read throws the file system's own
  // error, with its `ENOENT` or other code.
  const tls = {
    cert: readFileSync(env.ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE!, 'utf8'),
    key: readFileSync(env.ORVANE_TAVRA_RELAY_VERIFY_TLS_KEY_FILE!, 'utf8'),
    ca: readFileSync(env.ORVANE_TAVRA_RELAY_VERIFY_CA_FILE!, 'utf8'),
  }
  return { ...listen, identity, tls }
}
