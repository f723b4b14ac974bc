/** What the views of sharing show, and what their flows answer. */
import { type DecryptedItem, type ParsedSharingCode, textOf } from '@orvane-tavra/web-core'
import type { SharingIdentity, VaultRecord } from '@orvane-tavra/web-core/records'

export type ShareTarget = { type: 'vault'; vault: VaultRecord } | { type: 'item'; item: DecryptedItem }

export function nameOfTarget(target: ShareTarget): string {
  return target.type === 'vault' ? 'Personal vault' : textOf(target.item.payload.title) || 'Untitled item'
}

/** Somebody to share with, as the key directory answered for them. */
export interface Recipient {
  identity: SharingIdentity
  fingerprint: string
  /** Names the right key, when it was a sharing code that was looked up. */
  code: ParsedSharingCode | null
}

export interface Access {
  userId: string
  /** Of what was shared with them; null for somebody who can open an item only because they have its whole vault. */
  generation: number | null
  /** Taking the item back from them takes nothing. */
  hasVault?: boolean
}

/** User ids. */
export type People = readonly [string, ...string[]]

/** What has become of giving or taking access. */
export interface AccessChange {
  /** Null when it succeeded. */
  problem: ChangeProblem | null
  /** Completes when the vault was read anew. The next change has to wait for it. */
  refreshed: Promise<unknown>
}

export interface ChangeProblem {
  text: string
  /** Who can only lose access together. */
  together?: People
}

export interface IncomingShare {
  type: 'vault' | 'item'
  id: string
  ownerUserId: string
  /** The key that it was signed with. The server could give anybody's share another owner's name, but not their key. */
  signerKeyId: string
}

export interface OpenedShare {
  title: string
  items: DecryptedItem[]
  /** How many more there are that nobody can open. */
  unreadableCount: number
}
