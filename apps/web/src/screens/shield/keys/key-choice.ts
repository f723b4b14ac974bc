/** Which key an AI provider gets. */
import type { ConnectedApp } from '@orvane-tavra/desktop-bridge'
import type { ItemPayload } from '@orvane-tavra/web-core'
import type { ProviderKeys } from '../model/shield-snapshot.ts'
import type { ShieldProvider } from '../pieces/apps-and-providers.ts'
import type { ShieldVaultKey } from '../pieces/vault-keys.ts'

export interface KeyChoice {
  source: 'vault' | 'paste'
  /** The id of the vault's item. */
  pick: string | null
  /** What the owner has pasted. Until it is saved in the vault, it is nowhere else. */
  secret: string
}

/** What takes several calls for one press of a button. */
export interface KeyFlows {
  /** Makes this the key that Shield uses for the provider. A pasted one is saved in the vault first. */
  applyKeyChoice(provider: ShieldProvider, choice: KeyChoice): Promise<void>
  /** Connects an app that uses this key. If that fails, the provider has its former key again. */
  connectWithKey(request: ConnectRequest): Promise<ConnectedApp>
}

export interface ConnectRequest {
  app: string
  /** Whether to keep a copy of the app's settings. */
  backup: boolean
  provider: ShieldProvider
  choice: KeyChoice
  /** The keys that Shield uses now. */
  providerKeys: ProviderKeys
}

/** What counts until the owner chooses: the key that Shield uses now, else the first in the vault. */
export function defaultKeyChoice(
  candidates: readonly ShieldVaultKey[],
  assigned: string | null | undefined,
  canPaste: boolean,
): KeyChoice {
  const pick = candidates.find(({ id }) => id === assigned) ?? candidates[0]
  return { source: pick || !canPaste ? 'vault' : 'paste', pick: pick?.id ?? null, secret: '' }
}

export const keyChoiceReady = ({ source, pick, secret }: KeyChoice, canPaste: boolean) =>
  canPaste && source === 'paste' ? secret.trim() !== '' : pick !== null

/** The vault's new item with a pasted key. Fails with a sentence for the owner where the text can't be a key. */
export function pastedKeyItem({ name, address }: ShieldProvider, pasted: string): ItemPayload {
  const secret = pasted.trim()
  if (!secret) throw new Error(`Paste your ${name} key first.`)
  if (/\s/.test(secret)) {
    throw new Error('That key has spaces in it. Copy it again from the provider and paste it here.')
  }
  return { type: 'api_secret', title: `${name} key`, service: name, endpoint: address, secret }
}
