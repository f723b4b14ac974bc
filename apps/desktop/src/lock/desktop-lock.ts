/**
 * The lock of all that can use the owner's keys in the main process. The vault in the window is another one, which only
 * its page can lock: `page-lock.ts`.
 */

/** Why cloud tickets end. A lock only suspends them. */
export const CLOUD_END_REASONS = ['quit', 'sign_out', 'account_switch', 'stop_all', 'revoke', 'expired'] as const
export type CloudEndReason = (typeof CLOUD_END_REASONS)[number]

interface LockDependencies<Keys> {
  keys: Keys
  /** Host and window are null until the app has made them. */
  shieldHost: () => KeyHost | null
  unlockWindow: () => { cancel(): unknown } | null
}

interface KeyHost {
  lock(): unknown
  endCloud?(reason: CloudEndReason): unknown
}

export function createDesktopLock<Keys extends { lock(): unknown }>(dependencies: LockDependencies<Keys>) {
  const { keys, shieldHost, unlockWindow } = dependencies
  const needed = [keys?.lock, shieldHost, unlockWindow]
  // Otherwise a missing one would show only when something stays open.
  if (!needed.every((part) => typeof part === 'function')) throw new TypeError('Lock dependencies required')

  /** Has locked when it returns. The promise tells whether every step has worked. */
  function lock(): Promise<void> {
    return runAll([
      // First what AI apps use without the owner being there.
      () => shieldHost()?.lock(),
      () => keys.lock(),
      () => unlockWindow()?.cancel(),
    ])
  }

  /** Ends every cloud ticket. */
  async function endCloud(reason: CloudEndReason): Promise<unknown> {
    if (!CLOUD_END_REASONS.includes(reason)) throw new TypeError('Unknown cloud end reason')
    return shieldHost()?.endCloud?.(reason)
  }

  async function signOut(): Promise<true> {
    // The lock doesn't wait until the tickets have ended.
    await Promise.all([endCloud('sign_out'), lock()])
    return true
  }

  return Object.freeze({ lock, keys: Object.freeze({ ...keys, lock }), endCloud, signOut })
}

/** Begins every step, whatever becomes of the others. The promise fails with any of them, but nobody has to look at it. */
function runAll(steps: readonly (() => unknown)[]): Promise<void> {
  const done = Promise.all(steps.map(async (step) => step())).then(() => {})
  done.catch((error) => console.error('A step of the lock has failed:', error))
  return done
}
