/**
 * What a key envelope is bound to. The sealed key is tied to the encoded metadata, and the signature covers it too, so
 * an envelope serves one recipient, one place and one generation. Stored envelopes depend on every byte.
 */
import { type Bytes, utf8 } from '../encoding.ts'
import type { ItemKeyEnvelope, VaultKeyEnvelope } from '../records/index.ts'

export type ShareMetadata = readonly (string | number)[]

type Recipient = 'ownerUserId' | 'recipientUserId' | 'recipientKeyId' | 'generation'

const LABEL = 'orvane-tavra-share-1'

export function vaultMetadata(envelope: Pick<VaultKeyEnvelope, 'vaultId' | 'role' | Recipient>): ShareMetadata {
  const { vaultId, ownerUserId, recipientUserId, recipientKeyId, generation, role } = envelope
  return [LABEL, 1, 'vault', vaultId, ownerUserId, recipientUserId, recipientKeyId, generation, role]
}

export function itemMetadata(envelope: Pick<ItemKeyEnvelope, 'itemId' | 'vaultId' | Recipient>): ShareMetadata {
  const { itemId, vaultId, ownerUserId, recipientUserId, recipientKeyId, generation } = envelope
  return [LABEL, 1, 'item', itemId, vaultId, ownerUserId, recipientUserId, recipientKeyId, generation]
}

export function encodeMetadata(metadata: ShareMetadata): Bytes {
  return utf8(JSON.stringify(metadata))
}
