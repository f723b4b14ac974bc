/** Which of the owner's keys an app gets. */
import { AI_PROVIDERS } from '@orvane-tavra/local-agents/ai-providers'
import { KEY_APPS } from '@orvane-tavra/local-agents/key-apps'
import { type GatewayApp, type KeyProvider, PROVIDER_IDS } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'
import { assertProvider } from '../page-input.ts'
import { refuse } from '../sentences/shield-error.ts'

export const NO_KEY = 'Choose a provider key first: paste one or pick one from your vault.'

/** Returns the keys of these providers, as far as there are any, in the one order that providers have everywhere. */
export function keysOf(providers: readonly unknown[], keys: ProviderItems): ProviderItems {
  const found = PROVIDER_IDS.filter((provider) => providers.includes(provider) && keys[provider])
  return Object.fromEntries(found.map((provider) => [provider, keys[provider]]))
}

export function providersIn(items: ProviderItems): KeyProvider[] {
  return Object.keys(items) as KeyProvider[]
}

/** Refuses providers that the app can't call. */
export function assertCanCall(app: GatewayApp, wanted: readonly KeyProvider[]): void {
  const { name, providers } = KEY_APPS[app]
  const canCall = wanted.every((provider) => providers.some((id) => id === provider))
  if (!canCall) refuse(`${name} can only use ${namesOf(providers)} here.`)
}

const namesOf = (providers: readonly KeyProvider[]) => providers.map((id) => AI_PROVIDERS[id].name).join(' and ')

/** Returns those keys that the app can use. */
export function keysFor(app: GatewayApp, keys: ProviderItems): ProviderItems {
  const { name, providers } = KEY_APPS[app]
  const usable = keysOf(providers, keys)
  if (providersIn(usable).length > 0) return usable
  if (providers.length > 1) refuse(NO_KEY)
  refuse(`${name} needs an ${namesOf(providers)} key. Paste one or pick one from your vault, then connect.`)
}

/** Returns the keys of the providers that the page has named. */
export function chosenKeys(providers: unknown, keys: ProviderItems): ProviderItems {
  if (!Array.isArray(providers) || providers.length === 0) refuse("That isn't a valid request.")
  providers.forEach(assertProvider)
  if (!providers.every((provider) => keys[provider as KeyProvider])) refuse(NO_KEY)
  return keysOf(providers, keys)
}
