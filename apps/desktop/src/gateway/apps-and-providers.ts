/** The AI apps that the gateway serves, and what they may call at which provider. */
import { AI_PROVIDERS, type AiProviderId } from '@orvane-tavra/local-agents/ai-providers'
import { KEY_APPS, type KeyAppId } from '@orvane-tavra/local-agents/key-apps'

export const GATEWAY_APPS = Object.freeze(Object.keys(KEY_APPS) as KeyAppId[])
export type GatewayApp = KeyAppId

/** Where a provider's routes begin. A key is sent nowhere else, and nothing changes that while the app runs. */
export const KEY_PROVIDERS = Object.freeze({
  openai: AI_PROVIDERS.openai.address,
  openrouter: AI_PROVIDERS.openrouter.address,
  anthropic: AI_PROVIDERS.anthropic.address,
})
export type KeyProvider = AiProviderId

export const PROVIDER_IDS = Object.freeze(Object.keys(KEY_PROVIDERS) as KeyProvider[])

export const ROUTES: Readonly<Record<KeyProvider, readonly string[]>> = Object.freeze({
  openai: ['chat/completions', 'responses', 'embeddings'],
  openrouter: ['chat/completions'],
  anthropic: ['messages'],
})

/** What a call is sent to. */
export interface ProviderTarget {
  provider: KeyProvider
  route: string
  url: string
}

export function isGatewayApp(value: unknown): value is GatewayApp {
  return GATEWAY_APPS.includes(value as GatewayApp)
}

export function isKeyProvider(value: unknown): value is KeyProvider {
  return PROVIDER_IDS.includes(value as KeyProvider)
}
