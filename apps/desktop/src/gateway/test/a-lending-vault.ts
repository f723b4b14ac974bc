/*
 * Stands in for the vault in tests. The owner and the generation live in one closure, which
 * `lock`, `unlock` and the lending share.
 */
import { KEY_PROVIDERS, type KeyProvider } from '../apps-and-providers.ts'
import type { KeyGatewayOptions } from '../key-gateway.ts'

export const KEY = 'sk-tidal-lantern-0123456789'

/** An unlocked vault that lends the key of every provider to whoever names the right generation. */
export function aLendingVault(secret = KEY) {
  let generation = 1
  let owner: string | null = 'ada'
  const vault: NonNullable<KeyGatewayOptions['vault']> = {
    isUnlocked: () => owner !== null,
    context: () => (owner === null ? null : { ownerId: owner, generation }),
    lock() {
      owner = null
      generation++
    },
    async withApiSecret({ sessionGeneration, provider }, callback) {
      // Locking raises the generation and unlocking leaves it, so a connection made at 1 is still
      // refused after the owner returns at 2.
      if (!owner || sessionGeneration !== generation) throw new Error('Vault operation unavailable.')
      const endpoint = KEY_PROVIDERS[provider as KeyProvider]
      return callback({ kind: 'api_secret', service: provider, endpoint, secret })
    },
  }
  function unlock(ownerId: string) {
    owner = ownerId
  }
  return { ...vault, unlock }
}
