/**
 * What this browser remembers of Recovery Keys: which of them their owner has confirmed, and which not yet.
 *
 * The old key stops working as soon as the server has the new one. The new key is shown once: after a lock or a closed
 * tab nobody can see it again. Its owner must then learn at the next unlock that they need another one, and nobody must
 * be told that a key works which they never saved. The browser stores only the nonce of the key's envelope, which tells
 * Recovery Keys apart and reveals nothing about them. The other devices learn of it from `recovery-key-note.ts`.
 */
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { readLasting, writeLasting } from '../../lib/lasting-storage.ts'

type Known = 'confirmed' | 'unconfirmed'

const storageKey = (known: Known, userId: string) => `orvane-tavra:${known}-recovery-key:${userId}`

const remembered = (known: Known, userId: string) => readLasting(storageKey(known, userId))?.split(' ') ?? []

/** Called before a new key is sent. The server may refuse that key, so earlier unconfirmed keys stay remembered. */
export function rememberUnconfirmed({ userId, recoveryWrappedUserKey }: KeyBundle): void {
  const nonces = new Set([...remembered('unconfirmed', userId), recoveryWrappedUserKey.nonce])
  writeLasting(storageKey('unconfirmed', userId), [...nonces].join(' '))
}

/** Called when the owner has confirmed this Recovery Key. A newer key from another tab stays unconfirmed. */
export function rememberConfirmed({ userId, recoveryWrappedUserKey: { nonce } }: KeyBundle): void {
  const others = remembered('unconfirmed', userId).filter((other) => other !== nonce)
  writeLasting(storageKey('unconfirmed', userId), others.join(' ') || null)
  writeLasting(storageKey('confirmed', userId), nonce)
}

/** Nothing is known of a key that was made before devices told each other, and confirmed in another browser. */
export function recoveryKeyState({ userId, recoveryWrappedUserKey: { nonce } }: KeyBundle): Known | 'unknown' {
  if (remembered('confirmed', userId).includes(nonce)) return 'confirmed'
  return remembered('unconfirmed', userId).includes(nonce) ? 'unconfirmed' : 'unknown'
}

/** Whether the owner may never have saved this Recovery Key. */
export const isUnconfirmed = (keyBundle: KeyBundle) => recoveryKeyState(keyBundle) !== 'confirmed'

/** Called when the account is deleted. */
export function forgetRecoveryKeys(userId: string): void {
  writeLasting(storageKey('unconfirmed', userId), null)
  writeLasting(storageKey('confirmed', userId), null)
}
