/** Which of the owner's keys an app gets. */
import { type GatewayApp, type KeyProvider, PROVIDER_IDS } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'
import { assertProvider } from '../page-input.ts'
import { refuse } from '../sentences/shield-error.ts'

export const NO_KEY = 'Choose a provider key first: paste one or pick one from your vault.'
const NO_KEY_FOR_CODEX = 'Codex needs an OpenAI key. Paste one or pick one from your vault, then connect.'

/** Returns the keys of these providers, as far as there are any, in the one order that providers have everywhere. */
export function keysOf(providers: readonly unknown[], keys: ProviderItems): ProviderItems {
  const found = PROVIDER_IDS.filter((provider) => providers.includes(provider) && keys[provider])
  return Object.fromEntries(found.map((provider) => [provider, keys[provider]]))
}

export function providersIn(items: ProviderItems): KeyProvider[] {
  return Object.keys(items) as KeyProvider[]
}

/** Returns those keys that the app can use. */
export function keysFor(app: GatewayApp, keys: ProviderItems): ProviderItems {
  const usable = keysOf(app === 'codex' ? ['openai'] : PROVIDER_IDS, keys)
  if (providersIn(usable).length === 0) refuse(app === 'codex' ? NO_KEY_FOR_CODEX : NO_KEY)
  return usable
}

/** Returns the keys of the providers that the page has named. */
export function chosenKeys(providers: unknown, keys: ProviderItems): ProviderItems {
  if (!Array.isArray(providers) || providers.length === 0) refuse("That isn't a valid request.")
  providers.forEach(assertProvider)
  if (!providers.every((provider) => keys[provider as KeyProvider])) refuse(NO_KEY)
  return keysOf(providers, keys)
}
