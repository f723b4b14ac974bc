/**
 * What this browser remembers of a new Recovery Key until its owner has confirmed it.
 *
 * The old one is dead as soon as the server has the new one, which is shown once. A lock takes it off the screen, and so does
 * a closed tab. Nothing may bring it back, but its owner must learn with the next unlock that they need another. Only the
 * nonce of its envelope is stored: it tells which Recovery Key is meant, and nothing about it.
 */
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { readStored, writeStored } from '../../lib/browser-storage.ts'

const storageKey = (userId: string) => `orvane-tavra:unconfirmed-recovery-key:${userId}`

const unconfirmed = (userId: string) => readStored('local', storageKey(userId))?.split(' ') ?? []

/** Comes before the key is sent. The server may refuse it, so one that has waited until now goes on waiting. */
export function rememberUnconfirmed({ userId, recoveryWrappedUserKey }: KeyBundle): void {
  writeStored('local', storageKey(userId), [...unconfirmed(userId), recoveryWrappedUserKey.nonce].join(' '))
}

export function isUnconfirmed({ userId, recoveryWrappedUserKey }: KeyBundle): boolean {
  return unconfirmed(userId).includes(recoveryWrappedUserKey.nonce)
}

/** Its owner has this Recovery Key. One that was made since, in another tab, goes on waiting. */
export function forgetConfirmed({ userId, recoveryWrappedUserKey }: KeyBundle): void {
  const others = unconfirmed(userId).filter((nonce) => nonce !== recoveryWrappedUserKey.nonce)
  writeStored('local', storageKey(userId), others.join(' ') || null)
}

/** For an account that is gone. */
export function forgetAllUnconfirmed(userId: string): void {
  writeStored('local', storageKey(userId), null)
}
