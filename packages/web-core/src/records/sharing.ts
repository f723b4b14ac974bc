import type { ItemRecord, VaultRecord } from './vault.ts'

/** The public half of a person's sharing keys, as the server's key directory holds it. */
export interface SharingIdentity {
  kind: 'sharingIdentity'
  version: 1
  userId: string
  revision: number
  /** "sha256:" and 64 lower-case hexadecimal digits, computed over both public keys. */
  keyId: string
  hpkePublicKey: string
  signingPublicKey: string
  createdAt: string
}

export interface VaultMembership {
  kind: 'vaultMembership'
  vaultId: string
  ownerUserId: string
  memberUserId: string
  revision: number
  /** The generation of the Vault Key that the member holds. Each new key has a higher one. */
  generation: number
  role: 'viewer'
  status: 'active' | 'revoked'
  createdAt: string
  updatedAt: string
}

interface SignedShareEnvelope {
  version: 1
  vaultId: string
  ownerUserId: string
  recipientUserId: string
  recipientKeyId: string
  generation: number
  signerKeyId: string
  encapsulatedSecret: string
  ciphertext: string
  signature: string
}

/** A Vault Key sealed to one recipient and signed by the owner. */
export interface VaultKeyEnvelope extends SignedShareEnvelope {
  kind: 'vaultKeyEnvelope'
  role: 'viewer'
}

/** An Item Key sealed to one recipient and signed by the owner. */
export interface ItemKeyEnvelope extends SignedShareEnvelope {
  kind: 'itemKeyEnvelope'
  itemId: string
}

export interface ItemShare {
  kind: 'itemShare'
  itemId: string
  vaultId: string
  ownerUserId: string
  recipientUserId: string
  revision: number
  generation: number
  status: 'active' | 'revoked'
  envelope: ItemKeyEnvelope | null
  createdAt: string
  updatedAt: string
}

/** What is stored when a vault gets a new key: its records sealed again, and the key for everybody who keeps access. */
export interface VaultRotationPlan {
  vault: VaultRecord
  items: ItemRecord[]
  memberships: VaultMembership[]
  envelopes: VaultKeyEnvelope[]
  itemShares?: ItemShare[]
}

/** What is stored when an item gets a new key: the item sealed again, and the key for everybody who keeps access. */
export interface ItemRotationPlan {
  item: ItemRecord
  shares: ItemShare[]
}

export interface IncomingVaultShare {
  membership: VaultMembership
  envelope: VaultKeyEnvelope
}
