/**
 * OpenCode's settings: JSON files of the person's, in which each provider has an entry. In `opencode.json` it gets the
 * gateway's address and token, and all else in it stays.
 */
import type { KeyProvider } from '../../gateway/apps-and-providers.ts'
import { ConfigError } from '../config-error.ts'
import { type GatewayConnection, gatewayHeaders, pointsAtGateway } from './connection.ts'
import { readSettings, withoutComments } from './json-texts.ts'
import { type Merged, memberOf, type Settings } from './merged-settings.ts'

/** What the two versions of OpenCode call the entries, and within an entry the settings for its calls. */
const SCHEMAS = {
  1: { entries: 'provider', access: 'options' },
  2: { entries: 'providers', access: 'settings' },
}
export type OpenCodeVersion = keyof typeof SCHEMAS

/** With one of these, an entry sends its calls elsewhere, or in a form that the gateway doesn't take. */
const OVERRIDES = ['models', 'package', 'npm', 'env', 'body']
/** So do these in the file that is read after the one with the gateway's address, for a provider or one of its models. */
const LATER_OVERRIDES = ['package', 'npm', 'env', 'body', 'headers', 'api', 'canonical', 'apiKey', 'baseURL']

export function mergeOpenCodeConfig(
  config: Settings,
  { providers, baseUrl, token }: GatewayConnection,
  version: OpenCodeVersion,
): Merged {
  const schema = SCHEMAS[version]
  if (!schema) throw new ConfigError('unsupported_opencode_version')
  if (Object.hasOwn(config, SCHEMAS[version === 1 ? 2 : 1].entries)) throw new ConfigError('opencode_schema_mismatch')

  const entries = { ...memberOf(config, schema.entries) }
  const wasConnected = Object.values(entries).some((entry) => holdsGateway(entry, version))
  let replacesOwn = false
  for (const provider of providers) {
    const entry = memberOf(entries, provider)
    const access = memberOf(entry, schema.access)
    const [headers, strayHeaders] = version === 1 ? [access.headers, entry.headers] : [entry.headers, access.headers]
    const isOurs = holdsGateway(entry, version)
    if (OVERRIDES.some((name) => entry[name]) || strayHeaders || (headers && !isOurs)) throw requiresReview()
    if (!isOurs && (access.apiKey || access.baseURL)) replacesOwn = true

    const next = { ...access, baseURL: `${baseUrl}/${provider}`, apiKey: token }
    const ours = { headers: gatewayHeaders(token) }
    entries[provider] =
      version === 1 ? { ...entry, options: { ...next, ...ours } } : { ...entry, settings: next, ...ours }
  }
  return { config: { ...config, [schema.entries]: entries }, replacesOwn, wasConnected }
}

function holdsGateway(entry: unknown, version: OpenCodeVersion): boolean {
  const { headers, [SCHEMAS[version].access]: settings } = Object(entry)
  const access = Object(settings)
  // Version 1 keeps the headers beside the address.
  return pointsAtGateway(version === 1 ? access.headers : headers, access.apiKey, access.baseURL)
}

/**
 * Refuses when `opencode.jsonc` leads one of these providers past the gateway. OpenCode reads it after `opencode.json`, in
 * the form of either version, and what stands there wins.
 */
export function assertNoLaterOverride(jsonc: string, providers: readonly KeyProvider[]): void {
  const config = readSettings(withoutComments(jsonc), JSON.parse)
  for (const schema of Object.values(SCHEMAS)) {
    for (const provider of providers) {
      if (holdsOverride(memberOf(memberOf(config, schema.entries), provider))) throw requiresReview()
    }
  }
}

function holdsOverride(settings: object): boolean {
  return Object.entries(settings).some(([name, value]) => {
    if (value && LATER_OVERRIDES.includes(name)) return true
    return typeof value === 'object' && value !== null && holdsOverride(value)
  })
}

function requiresReview() {
  return new ConfigError('opencode_provider_override_requires_review')
}
