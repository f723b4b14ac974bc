/**
 * The person who unlocks the main process's vault for AI apps.
 *
 * A lock wins over an unlock that is under way, also while the window for it isn't even open yet.
 */
import type { VaultRuntimes } from '../runtimes/vault-runtimes.ts'
import { refuse } from '../sentences/shield-error.ts'
import type { UnlockedOwner } from '../shield-parts.ts'

interface VaultOwnerOptions {
  runtimes: VaultRuntimes
  getOrigin(): string
  /** Opens the unlock window, and completes when it's closed for any reason. */
  promptUnlock(): Promise<void>
  /** Gets ready what the owner has set. Only then are apps connected. */
  onUnlock(owner: UnlockedOwner): Promise<void>
}

export type VaultOwner = ReturnType<typeof createVaultOwner>

export function createVaultOwner({ runtimes, getOrigin, promptUnlock, onUnlock }: VaultOwnerOptions) {
  /** Those who ask while an unlock is under way wait for the same one. */
  let unlocking: Promise<void> | null = null
  /** The owner for whom everything is ready. */
  let ready: UnlockedOwner | null = null
  /** Who has used the vault of which server. */
  let last = { origin: '', ownerId: '' }
  let locks = 0

  function unlocked(): UnlockedOwner | null {
    const runtime = runtimes.chosen()
    const { unlocked: isUnlocked, context } = runtime?.state ?? {}
    if (!runtime || !isUnlocked || !context) return null
    const isCurrent = () => {
      const now = runtimes.chosen() === runtime ? runtime.state : null
      return now?.unlocked === true && now.context?.generation === context.generation
    }
    return { ownerId: context.ownerId, runtime, isCurrent }
  }

  function lastOwner(): string | null {
    return unlocked()?.ownerId ?? (last.origin === getOrigin() && last.ownerId ? last.ownerId : null)
  }

  /** Says whether the vault is unlocked in the end. */
  async function unlock(): Promise<boolean> {
    if (!ready?.isCurrent()) {
      unlocking ??= begin()
      await unlocking
    }
    return unlocked() !== null
  }

  function begin(): Promise<void> {
    const begun = open().finally(() => {
      if (unlocking === begun) unlocking = null
    })
    return begun
  }

  async function open() {
    const locksBefore = locks
    const runtime = await runtimes.ensure()
    if (locks !== locksBefore) return
    if (!unlocked()) await promptUnlock()
    if (locks !== locksBefore) return
    const owner = unlocked()
    // A sign-in may still be waiting for its second step or for the server.
    if (!owner) return runtime.lock()

    last = { origin: getOrigin(), ownerId: owner.ownerId }
    await onUnlock(owner)
    if (!owner.isCurrent()) return
    ready = owner
    // If the gateway can't listen yet, it tries again when an app is connected.
    await owner.runtime.keys.listen().catch(() => {})
  }

  async function requireUnlocked(): Promise<UnlockedOwner> {
    await unlock()
    const owner = unlocked()
    if (!owner) refuse('Unlock Tavra first.')
    return owner
  }

  return {
    unlocked,
    lastOwner,
    unlock,
    requireUnlocked,
    lock() {
      locks++
      unlocking = null
      runtimes.lock()
    },
    /** The next person mustn't see whose apps were connected here. */
    forget() {
      last = { origin: '', ownerId: '' }
    },
  }
}
