import type { ProviderKeys } from '../model/shield-snapshot.ts'
import { SHIELD_APPS, SHIELD_PROVIDERS, type ShieldProvider } from '../pieces/apps-and-providers.ts'
import type { VaultKeys } from '../pieces/vault-keys.ts'

/** The providers that an app can call through Shield. */
export function appProviderChoices(appId: string): readonly ShieldProvider[] {
  const app = SHIELD_APPS.find(({ id }) => id === appId)
  return SHIELD_PROVIDERS.filter(({ id }) => !app || app.providers.includes(id))
}

interface ProviderOptions {
  offered: readonly ShieldProvider[]
  /** The owner's choice, if they have made one. */
  chosen: string | null
  keys: VaultKeys
  providerKeys: ProviderKeys | null
}

/** Without a choice of the owner's it is a provider whose key Shield has, or that the vault has at least. */
export function providerInEffect({ offered, chosen, keys, providerKeys }: ProviderOptions): ShieldProvider {
  return (
    offered.find(({ id }) => id === chosen) ??
    offered.find(({ id }) => keys[id].some((key) => key.id === providerKeys?.[id])) ??
    offered.find(({ id }) => keys[id].length > 0) ??
    offered[0]!
  )
}
