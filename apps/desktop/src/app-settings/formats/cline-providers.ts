/**
 * Cline's store of providers. An entry gets the gateway's address and token. The model stays the person's choice, so each
 * provider has to be set up in Cline before.
 *
 * Shield doesn't connect Cline yet, which now keeps its keys where only Cline itself gets at them.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import type { KeyProvider } from '../../gateway/apps-and-providers.ts'
import { ConfigError } from '../config-error.ts'
import { type GatewayConnection, gatewayHeaders, pointsAtGateway } from './connection.ts'
import type { Merged, Settings } from './merged-settings.ts'

/** The form of the store that is known here. */
export type ClineFormat = 'providers-v1'

const KNOWN_SETTINGS = [
  'provider',
  'model',
  'apiKey',
  'baseUrl',
  'headers',
  'protocol',
  'client',
  'maxTokens',
  'contextWindow',
  'timeout',
  'reasoning',
  'capabilities',
]

export function mergeClineGatewayConfig(store: Settings, { providers, baseUrl, token }: GatewayConnection): Merged {
  if (store.version !== 1 || !isPlainObject(store.providers) || !isPlainObject(store.modes)) {
    throw new ConfigError('cline_provider_schema_mismatch')
  }
  const entries = { ...store.providers }
  let replacesOwn = false
  let wasConnected = false
  for (const provider of providers) {
    const entry = entries[provider]
    const settings = isPlainObject(entry) ? entry.settings : null
    if (!isPlainObject(entry) || !isPlainObject(settings) || !hasModel(settings, provider)) {
      throw new ConfigError('cline_existing_provider_model_required')
    }
    const isOurs = pointsAtGateway(settings.headers, settings.apiKey, settings.baseUrl)
    const isKnown = Object.keys(settings).every((name) => KNOWN_SETTINGS.includes(name))
    if (!isKnown || (settings.headers && !isOurs)) throw new ConfigError('cline_provider_override_requires_review')
    if (isOurs) wasConnected = true
    else if (settings.apiKey || settings.baseUrl) replacesOwn = true

    const isAnthropic = provider === 'anthropic'
    entries[provider] = {
      ...entry,
      settings: {
        ...settings,
        apiKey: token,
        baseUrl: `${baseUrl}/${provider}`,
        headers: gatewayHeaders(token),
        protocol: isAnthropic ? 'anthropic' : 'openai-chat',
        client: isAnthropic ? 'anthropic' : 'openai-compatible',
      },
      updatedAt: new Date().toISOString(),
      tokenSource: 'manual',
    }
  }
  const lastUsedProvider = providers.find((provider) => provider === store.lastUsedProvider) ?? providers[0]
  return { config: { ...store, providers: entries, lastUsedProvider }, replacesOwn, wasConnected }
}

function hasModel({ provider, model }: Settings, expected: KeyProvider): boolean {
  return provider === expected && typeof model === 'string' && model.trim() !== ''
}
