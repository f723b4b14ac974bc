import type { KeyProvider } from '../apps-and-providers.ts'

interface ProviderRoute {
  /** The label by which a flow policy allows the provider. */
  id: string
  /** Whether the provider answers itself. OpenRouter passes calls on to others. */
  knownComplete: boolean
}

export const KEY_GATEWAY_ROUTE_REGISTRY: Readonly<Record<KeyProvider, Readonly<ProviderRoute>>> = Object.freeze({
  openai: Object.freeze({ id: 'provider:openai', knownComplete: true }),
  anthropic: Object.freeze({ id: 'provider:anthropic', knownComplete: true }),
  openrouter: Object.freeze({ id: 'provider:openrouter', knownComplete: false }),
})
