/** The providers' keys among the vault's items. */
import { type DecryptedItem, drawnName, textOf } from '@orvane-tavra/web-core'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { SHIELD_PROVIDERS, type ShieldProvider } from './apps-and-providers.ts'

export interface ShieldVaultKey {
  /** The id of the vault's item. */
  id: string
  title: string
  /** The last characters of the key, or an empty text. */
  tail: string
  savedAt: string | null
}

/** By the ids of providers. */
export type VaultKeys = Readonly<Record<ShieldProvider['id'], readonly ShieldVaultKey[]>>

/** The host in an address that can be a provider's, or an empty text. */
function providerKeyHost(endpoint: string): string {
  const url = URL.parse(endpoint)
  return url?.protocol === 'https:' && !url.port && !url.username && !url.password ? url.hostname : ''
}

/** A short secret would be half told. */
const keyTail = (secret: string) => (secret.length >= 12 ? `…${secret.slice(-4)}` : '')

export function vaultKeysByProvider(items: readonly DecryptedItem[]): VaultKeys {
  const secrets = items.filter(({ payload }) => payload.type === 'api_secret')
  return forEachProvider(({ name, address }) =>
    secrets
      .filter(({ payload }) => providerKeyHost(textOf(payload.endpoint)) === new URL(address).hostname)
      .map(({ record, payload }) => ({
        id: record.id,
        title: drawnName(textOf(payload.title)) || name,
        tail: keyTail(textOf(payload.secret)),
        savedAt: textOf(payload.updatedAt) || textOf(payload.createdAt) || null,
      })),
  )
}

/** For each provider the one key that Shield uses, if the vault still has it. */
export function assignedVaultKeys(
  items: readonly DecryptedItem[],
  { available, providerKeys }: Pick<ShieldSnapshot, 'available' | 'providerKeys'>,
): VaultKeys {
  const keys = vaultKeysByProvider(items)
  return forEachProvider(({ id }) => (available ? keys[id].filter((key) => key.id === providerKeys?.[id]) : []))
}

const forEachProvider = (keysOf: (provider: ShieldProvider) => readonly ShieldVaultKey[]) =>
  Object.fromEntries(SHIELD_PROVIDERS.map((provider) => [provider.id, keysOf(provider)])) as VaultKeys & object
