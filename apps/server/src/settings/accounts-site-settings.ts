/**
 * The settings of the accounts site, and of the applications that sign people in through it.
 *
 * Mirel is the first of these applications. Its settings open the back channel, which the applications of the clients
 * file share.
 */
import { readFileSync } from 'node:fs'
import type { AccountsSiteSettings } from '../accounts-site/authority-v1.ts'
import type { DelegationSettings } from '../accounts-site/back-channel/back-channel-server.ts'
import { loadClientRegistry } from '../accounts-site/clients/client-registry.ts'
import { isSanEntry } from '../http/peer-identity.ts'
import { type Environment, isExactHttpsOrigin, isExactOrigin } from '../lib/environment.ts'
import type { OpenIdSwitches } from './openid-settings.ts'
import { portFromEnv } from './server-settings.ts'

/**
 * Either all of these are set or none. The error for a partial set lists the missing names in this
 * order.
 */
const DELEGATION_SETTINGS = [
  'ORVANE_TAVRA_BACKCHANNEL_LISTEN',
  'ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE',
  'ORVANE_TAVRA_BACKCHANNEL_TLS_KEY_FILE',
  'ORVANE_TAVRA_BACKCHANNEL_CA_FILE',
  'ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY',
  'ORVANE_TAVRA_MIREL_REDIRECT_URI',
] as const

/** Null where no accounts site is served. */
export function accountsSiteFromEnv(env: Environment): AccountsSiteSettings | null {
  const { ORVANE_TAVRA_ACCOUNTS_ORIGIN: origin, ORVANE_TAVRA_V1_CSRF_KEY_FILE: keyFile } = env
  // An empty text counts as unset. With just one of the two set, the checks below run and name the
  // one that is missing.
  if (!origin && !keyFile) return null
  const isOrigin = env.NODE_ENV === 'production' ? isExactHttpsOrigin : isExactOrigin
  if (!isOrigin(origin)) {
    throw new Error("ORVANE_TAVRA_ACCOUNTS_ORIGIN must be the accounts site's exact origin (https in production)")
  }
  if (!keyFile) throw new Error('ORVANE_TAVRA_V1_CSRF_KEY_FILE is required for the v1 routes')
  // Read without an encoding, so the length below counts bytes. A line break at the end of the
  // file counts as well and becomes part of the key. A file that can't be read stops the start
  // with Node's own error.
  const csrfKey = readFileSync(keyFile)
  if (csrfKey.length < 32) throw new Error('ORVANE_TAVRA_V1_CSRF_KEY_FILE must hold at least 32 bytes')
  return { origin, csrfKey }
}

/** Null where no application signs people in. */
export function delegationFromEnv(
  env: Environment,
  site: AccountsSiteSettings | null,
  openId: OpenIdSwitches = { oidc: false, oauthResources: false },
): DelegationSettings | null {
  // An empty name means no clients file, just like an absent one.
  const clientsFile = env.ORVANE_TAVRA_CLIENTS_FILE || null
  const missing = DELEGATION_SETTINGS.filter((name) => !env[name])
  if (missing.length === DELEGATION_SETTINGS.length) {
    // With the provider on, the clients file may serve its relying parties alone, and
    // `oidcFromEnv` loads it. With both off nothing would read it, so naming one is refused.
    if (clientsFile && !openId.oidc) throw new Error('ORVANE_TAVRA_CLIENTS_FILE needs Mirel delegation settings')
    return null
  }
  // From here on all six settings are known to be non-empty, which the `!` assertions below and in
  // `mirelRedirectUrisFromEnv` rely on.
  if (missing.length > 0) throw new Error(`Mirel delegation needs all of its settings; missing: ${missing.join(', ')}`)
  if (!site) {
    throw new Error(
      'Mirel delegation needs the v1 routes (ORVANE_TAVRA_ACCOUNTS_ORIGIN and ORVANE_TAVRA_V1_CSRF_KEY_FILE)',
    )
  }

  const listen = listenAddress(env.ORVANE_TAVRA_BACKCHANNEL_LISTEN!)
  if (!listen || listen.port === portFromEnv(env)) {
    throw new Error('ORVANE_TAVRA_BACKCHANNEL_LISTEN must be host:port on its own port')
  }
  const mirelIdentity = env.ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY
  if (!isSanEntry(mirelIdentity)) {
    throw new Error('ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY must be the exact SAN entry, DNS:… or URI:…')
  }
  const mirelRedirectUris = mirelRedirectUrisFromEnv(env)
  // Loaded even where the result is left out below, so a fault that the loader throws stops the
  // start in that case too.
  const registry = loadClientRegistry({ file: clientsFile, mirelRedirectUris, mirelIdentity, ...openId })
  const tls = {
    cert: readFileSync(env.ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE!, 'utf8'),
    key: readFileSync(env.ORVANE_TAVRA_BACKCHANNEL_TLS_KEY_FILE!, 'utf8'),
    ca: readFileSync(env.ORVANE_TAVRA_BACKCHANNEL_CA_FILE!, 'utf8'),
  }
  // One address fits into `redirectUri`. A second one, or a clients file, needs the registry to
  // carry it.
  const isMirelAlone = !clientsFile && mirelRedirectUris.length === 1
  // Spreading `false` adds nothing, so the key is absent rather than undefined. `oidcFromEnv` then
  // loads a registry of its own.
  return { listen, tls, mirelIdentity, redirectUri: mirelRedirectUris[0]!, ...(!isMirelAlone && { registry }) }
}

/** Reads "host:port", with an IPv6 address in brackets. */
export function listenAddress(value: string): { host: string; port: number } | null {
  // The unbracketed form allows no colon, so `::1:443` doesn't match. Without a match the empty
  // array leaves `port` undefined, which becomes NaN, fails both comparisons below and gives null.
  const [, host, bracketed, port] = /^(?:([A-Za-z0-9.-]+)|\[([0-9A-Fa-f:.]+)\]):(\d{1,5})$/.exec(value) ?? []
  // Five digits reach up to 99999, so the pattern alone would let 0 and 65536 through.
  const isPort = Number(port) >= 1 && Number(port) <= 65_535
  return isPort ? { host: (host ?? bracketed)!, port: Number(port) } : null
}

function mirelRedirectUrisFromEnv(env: Environment): string[] {
  const name = 'ORVANE_TAVRA_MIREL_REDIRECT_URI'
  const redirectUris = env[name]!.split(',').map((uri) => uri.trim())
  // A comma at the end leaves an empty last entry: `a,` splits into `a` and an empty text.
  if (redirectUris.includes('')) throw new Error(`${name} must not contain empty entries`)
  if (redirectUris.length > 5) throw new Error(`${name} accepts at most 5 URIs`)
  if (new Set(redirectUris).size < redirectUris.length) throw new Error(`${name} must not contain duplicate URIs`)
  for (const redirectUri of redirectUris) {
    const url = URL.parse(redirectUri)
    if (url?.protocol !== 'https:' || redirectUri !== `${url.origin}/auth/callback`) {
      throw new Error(
        `${name} must contain exact HTTPS <origin>/auth/callback URIs without userinfo, query or fragment`,
      )
    }
  }
  // The order is kept, since the caller takes the first entry as the main address.
  return redirectUris
}
