import type { ItemKeyEnvelope } from './sharing.ts'
import type { LiveItemRecord } from './vault.ts'

/** A machine's public key, as its owner has signed it for one environment. */
export interface MachinePublicKeyRecord {
  kind: 'machinePublicKey'
  version: 1
  ownerUserId: string
  environment: string
  keyId: string
  hpkePublicKey: string
  signerKeyId: string
  signature: string
}

/** What a machine gets for one use of an API secret. It opens the envelope, and with the key in it the item. */
export interface MachineUse {
  /** Reports the result of this use, once. */
  handle: string
  envelopeRecord: ItemKeyEnvelope
  generation: number
  item: LiveItemRecord
}
