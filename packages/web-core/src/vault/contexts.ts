/**
 * What each envelope of a vault is bound to, so that it opens nowhere else.
 *
 * Stored records depend on every label. The envelopes of the password and the Recovery Key share a label, but each has
 * a purpose and a revision of its own. So a change of one leaves the other working.
 */
import type { EnvelopeContext } from '../crypto.ts'
import type { ItemRecord, VaultRecord } from '../records/index.ts'

export type ItemPlace = Pick<ItemRecord, 'id' | 'vaultId' | 'revision'>

export function bundleContext(userId: string, revision: number): EnvelopeContext {
  return { objectId: `user-key-bundle:${userId}`, revision }
}

export function passkeyContext(userId: string, credentialId: string): EnvelopeContext {
  return { objectId: `passkey:${userId}:${credentialId}`, revision: 1 }
}

export function vaultKeyContext({ id, revision }: Pick<VaultRecord, 'id' | 'revision'>): EnvelopeContext {
  return { objectId: `vault-key:${id}`, vaultId: id, revision }
}

export function itemKeyContext({ id, vaultId, revision }: ItemPlace): EnvelopeContext {
  return { objectId: `item-key:${id}`, vaultId, revision }
}

export function itemPayloadContext({ id, vaultId, revision }: ItemPlace): EnvelopeContext {
  return { objectId: `item:${id}`, vaultId, revision }
}
