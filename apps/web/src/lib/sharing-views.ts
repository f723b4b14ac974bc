/** What the views of sharing show, and what their flows return. */
import { type DecryptedItem, drawnName, type ParsedSharingCode, textOf } from '@orvane-tavra/web-core'
import type { SharingIdentity, VaultRecord } from '@orvane-tavra/web-core/records'

export type ShareTarget = { type: 'vault'; vault: VaultRecord } | { type: 'item'; item: DecryptedItem }

export function nameOfTarget(target: ShareTarget): string {
  return target.type === 'vault' ? 'Personal vault' : drawnName(textOf(target.item.payload.title)) || 'Untitled item'
}

/** Somebody to share with, and the key that the server's directory holds for them. */
export interface Recipient {
  identity: SharingIdentity
  fingerprint: string
  /** The sharing code, if the person typed one. It names the right key. */
  code: ParsedSharingCode | null
}

export interface FoundRecipient extends Recipient {
  /** Returns the items that still keep previous secrets, as they are now. Nothing is shared before these are confirmed. */
  itemsToConfirm: () => DecryptedItem[]
}

/** What the person has decided about when they press "Share". */
export interface NewShare extends Recipient {
  /** Items whose present secrets work, as the person saw them. Their previous ones are deleted before the share. */
  confirmedItems?: readonly DecryptedItem[]
  onProgress?: OnProgress
}

export type OnProgress = (items: number, allItems: number) => void

export interface Access {
  userId: string
  /** The generation of their share; null for somebody who can open an item only because they have its whole vault. */
  generation: number | null
  /** They have the whole vault, so they can open the item even after it is taken back from them. */
  hasVault?: boolean
}

/** User ids. */
export type People = readonly [string, ...string[]]

/** How giving or taking access has ended. */
export interface AccessChange {
  /** Null when it succeeded. */
  problem: ChangeProblem | null
  /** Resolves when the vault is refreshed. The next change has to wait for that. */
  refreshed: Promise<unknown>
}

export interface ChangeProblem {
  text: string
  /** People whose access can only be revoked together. */
  together?: People
}

export interface IncomingShare {
  type: 'vault' | 'item'
  id: string
  ownerUserId: string
  /** The key that signed the share. The server could put a wrong owner's name on it, but not sign it with their key. */
  signerKeyId: string
}

export interface OpenedShare {
  title: string
  items: DecryptedItem[]
  /** How many further items can't be opened. */
  unreadableCount: number
}
