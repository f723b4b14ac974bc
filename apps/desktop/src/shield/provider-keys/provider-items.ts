/** Which items of the vault count as the API key of a provider. */
import { KEY_PROVIDERS, type KeyProvider } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'
import { ItemUnavailableError, type ProviderItem } from '../../lending/lending-vault.ts'
import { refuse } from '../sentences/shield-error.ts'
import type { UnlockedOwner } from '../shield-parts.ts'

/** Only the exact host of the provider counts, so that no look-alike address gets the key. */
export function providerItemFits({ hasSecret, endpoint }: ProviderItem, provider: KeyProvider): boolean {
  const address = URL.parse(endpoint)
  if (!hasSecret || address?.protocol !== 'https:' || address.username || address.password) return false
  // With the host's port, if there is any.
  return address.host === hostOf(provider)
}

export function hostOf(provider: KeyProvider): string {
  return new URL(KEY_PROVIDERS[provider]).host
}

export async function describeKey(owner: UnlockedOwner, itemId: string): Promise<ProviderItem> {
  try {
    return await owner.runtime.describeProviderItem(itemId)
  } catch (error) {
    if (!owner.isCurrent()) refuse('Unlock Tavra first.')
    if (error instanceof ItemUnavailableError) refuse("That isn't an API key in your vault.")
    refuse("Tavra can't read your vault just now. Check that its server can be reached.")
  }
}

/** Refuses when an item was changed since it was chosen, and no longer has the key of its provider. */
export async function recheckItems(owner: UnlockedOwner, items: ProviderItems): Promise<void> {
  for (const [provider, itemId] of Object.entries(items) as [KeyProvider, string][]) {
    if (providerItemFits(await describeKey(owner, itemId), provider)) continue
    refuse(`That ${provider} key has changed and no longer fits. Pick it again in Shield's Keys.`)
  }
}
