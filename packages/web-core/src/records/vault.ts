import type { Envelope } from './envelope.ts'

/** Argon2id parameters; memory in KiB. */
export interface KdfParameters {
  memoryKiB: number
  iterations: number
  parallelism: number
}

/** One passkey that opens the vault: the User Key wrapped under the key that the passkey's PRF yields. */
export interface PasskeyEntry {
  credentialId: string
  prfSalt: string
  label: string
  createdAt: string
  wrappedUserKey: Envelope
}

/** A person's User Key, wrapped under the password, the Recovery Key and each passkey. One per account. */
export interface KeyBundle {
  kind: 'userKeyBundle'
  userId: string
  revision: number
  salt: string
  kdf: KdfParameters
  passwordRevision: number
  wrappedUserKey: Envelope
  recoveryRevision: number
  recoveryWrappedUserKey: Envelope
  passkeys?: PasskeyEntry[]
}

export interface VaultRecord {
  kind: 'vault'
  id: string
  userId: string
  revision: number
  wrappedVaultKey: Envelope
  deleted: boolean
}

export interface LiveItemRecord {
  kind: 'item'
  id: string
  vaultId: string
  userId: string
  revision: number
  encryptedItemKey: Envelope
  encryptedPayload: Envelope
  deleted: false
}

/** What stays of a deleted item. */
export interface ItemTombstone {
  kind: 'item'
  id: string
  vaultId: string
  userId: string
  revision: number
  deleted: true
}

export type ItemRecord = LiveItemRecord | ItemTombstone
