/*
 * Serves each call on vault items through a resolver built for that call alone. The public methods
 * all go through `#resolver()`, which asks `getSession` first, then hands that session and the
 * other parts to a new `VaultSessionSecretResolver`. Without a session the call ends in the
 * `VAULT_LOCKED` error.
 */
import type { SecretResolver } from '@orvane-tavra/agent-broker'
import { VaultSessionSecretResolver } from '@orvane-tavra/web-core/agents'
import type { VaultSession } from '@orvane-tavra/web-core/vault'
import { assertFunctions } from '../required-functions.ts'
import { vaultLocked } from './vault-locked.ts'

type ResolverParts = ConstructorParameters<typeof VaultSessionSecretResolver>[0]

export interface LiveResolverParts extends Omit<ResolverParts, 'session'> {
  /** Returns nothing while the vault is locked. */
  getSession: () => VaultSession | null | undefined
}

/** Opens items with the session that is there when an operation begins. No session is kept after it. */
export class LiveVaultSessionSecretResolver implements Required<SecretResolver> {
  readonly #parts

  constructor(parts: LiveResolverParts) {
    assertFunctions(parts, ['getSession', 'getRemote'])
    this.#parts = parts
  }

  /**
   * `#resolver()` throws at once when the vault is locked. As the method is `async`, the caller
   * gets that as a rejected promise, as with failures of the work itself.
   */
  async describe(...args: Parameters<VaultSessionSecretResolver['describe']>) {
    return this.#resolver().describe(...args)
  }

  async resolve(...args: Parameters<VaultSessionSecretResolver['resolve']>) {
    return this.#resolver().resolve(...args)
  }

  async edit(...args: Parameters<VaultSessionSecretResolver['edit']>) {
    return this.#resolver().edit(...args)
  }

  async share(...args: Parameters<VaultSessionSecretResolver['share']>) {
    return this.#resolver().share(...args)
  }

  #resolver(): VaultSessionSecretResolver {
    const { getSession, ...parts } = this.#parts
    const session = getSession()
    if (!session) throw vaultLocked()
    return new VaultSessionSecretResolver({ ...parts, session })
  }
}
