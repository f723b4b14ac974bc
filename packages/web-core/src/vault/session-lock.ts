import type { KeyAdapter } from './key-adapter.ts'

/**
 * Makes a lock win over every operation under way.
 *
 * An operation waits between its steps. Meanwhile a lock, the exchange of handles for raw keys or the removal of a
 * vault may take away the keys that it uses. Such keys are released only when all operations under way have ended, so
 * no operation ever uses a zero-filled key or a released handle. After a lock no operation takes another step, and each
 * fails with "vault is locked", even if it already has a result.
 */
export class SessionLock {
  #locked = false
  #underWay = 0
  #unreleased: (() => void)[] = []

  get isLocked(): boolean {
    return this.#locked
  }

  lock(): void {
    this.#locked = true
  }

  assertUnlocked(): void {
    if (this.#locked) throw new Error('vault is locked')
  }

  /**
   * Runs an operation that uses keys of the session. No key is released until the operation has ended, so it must wait
   * for nothing but cryptography.
   */
  async run<T>(operation: () => Promise<T>): Promise<T> {
    this.assertUnlocked()
    this.#underWay++
    try {
      return await operation()
    } finally {
      this.#underWay--
      this.#releaseUnused()
      this.assertUnlocked()
    }
  }

  /** Calls `release` for a key that was taken away, now or when the operations under way have ended. */
  releaseUnused(release: () => void): void {
    this.#unreleased.push(release)
    this.#releaseUnused()
  }

  #releaseUnused(): void {
    if (this.#underWay > 0) return
    for (const release of this.#unreleased.splice(0)) release()
  }

  /** Returns the adapter with steps that throw after a lock. */
  guard<Key>(adapter: KeyAdapter<Key>): KeyAdapter<Key> {
    const unlessLocked =
      <Step extends unknown[], Answer>(step: (...args: Step) => Answer) =>
      (...args: Step) => {
        this.assertUnlocked()
        return step(...args)
      }
    return {
      ...adapter,
      randomKey: unlessLocked(adapter.randomKey),
      deriveKek: unlessLocked(adapter.deriveKek),
      unwrap: unlessLocked(adapter.unwrap),
      wrap: unlessLocked(adapter.wrap),
      encrypt: unlessLocked(adapter.encrypt),
      decrypt: unlessLocked(adapter.decrypt),
    }
  }
}
