/**
 * What this browser remembers of a new Recovery Key until its owner has confirmed it.
 *
 * The old key stops working as soon as the server has the new one. The new key is shown once: after a lock or a closed
 * tab nobody can see it again. Its owner must then learn at the next unlock that they need another one. The browser
 * stores only the nonce of the key's envelope, which tells Recovery Keys apart and reveals nothing about them.
 */
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { readStored, writeStored } from '../../lib/browser-storage.ts'

const storageKey = (userId: string) => `orvane-tavra:unconfirmed-recovery-key:${userId}`

const unconfirmed = (userId: string) => readStored('local', storageKey(userId))?.split(' ') ?? []

/** Called before a new key is sent. The server may refuse that key, so earlier unconfirmed keys stay remembered. */
export function rememberUnconfirmed({ userId, recoveryWrappedUserKey }: KeyBundle): void {
  writeStored('local', storageKey(userId), [...unconfirmed(userId), recoveryWrappedUserKey.nonce].join(' '))
}

export function isUnconfirmed({ userId, recoveryWrappedUserKey }: KeyBundle): boolean {
  return unconfirmed(userId).includes(recoveryWrappedUserKey.nonce)
}

/** Called when the owner has confirmed this Recovery Key. A newer key from another tab stays remembered. */
export function forgetConfirmed({ userId, recoveryWrappedUserKey }: KeyBundle): void {
  const others = unconfirmed(userId).filter((nonce) => nonce !== recoveryWrappedUserKey.nonce)
  writeStored('local', storageKey(userId), others.join(' ') || null)
}

/** Called when the account is deleted. */
export function forgetAllUnconfirmed(userId: string): void {
  writeStored('local', storageKey(userId), null)
}
