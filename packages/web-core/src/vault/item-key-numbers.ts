/**
 * Tells apart the keys that an item has had. Each revision seals the item's key anew, so the envelopes alone don't show
 * which of them hold the same key.
 */
import { AES_GCM_ALGORITHM, ENVELOPE_VERSION, wipe, withBytes } from '../crypto.ts'
import type { Envelope, ItemRecord, LiveItemRecord } from '../records/index.ts'
import { itemKeyContext, itemPayloadContext } from './contexts.ts'
import { type Keyring, withKey } from './keyring.ts'
import { isAuthenticationFailure, isUnreadable } from './vault-errors.ts'

/** The revision, the nonce and the ciphertext. In these lengths, the same bytes have only one form in base64. */
const SEALED_KEY = /^(\d{1,16}):([A-Za-z\d+/]{16}):([A-Za-z\d+/]{64})$/

/** Returns the sealed Item Key of a record as a text that a device can keep, or an empty one if the key is malformed. */
export function sealedItemKey({ revision, encryptedItemKey }: LiveItemRecord): string {
  const { nonce, ciphertext } = Object(encryptedItemKey)
  const sealed = `${revision}:${nonce}:${ciphertext}`
  if (SEALED_KEY.test(sealed)) return sealed
  // An envelope also opens with blanks in it. A server could add some to make it look like another one.
  const withoutBlanks = sealed.replace(/\s/g, '')
  return SEALED_KEY.test(withoutBlanks) ? withoutBlanks : ''
}

/**
 * Returns a number for each sealed key of an item: the same one for the same key, and 0 for a key that doesn't open with
 * the vault's newest key.
 */
export async function numberItemKeys<Key>(
  keys: Keyring<Key>,
  { id, vaultId }: Pick<ItemRecord, 'id' | 'vaultId'>,
  sealedKeys: readonly string[],
): Promise<number[]> {
  const { adapter } = keys
  const vaultKey = keys.sealingKey(vaultId)
  const context = itemPayloadContext({ id, vaultId, revision: 0 })
  /** Something sealed under each key so far, which only that key opens. The keys themselves may be handles. */
  const samples: Envelope[] = []

  async function numberOf(itemKey: Key): Promise<number> {
    for (const [index, sample] of samples.entries()) {
      try {
        wipe(await adapter.decrypt(itemKey, sample, context))
        return index + 1
      } catch (error) {
        if (!isAuthenticationFailure(error)) throw error
      }
    }
    return samples.push(await withBytes(Uint8Array.of(1), (content) => adapter.encrypt(itemKey, content, context)))
  }

  const numbers: number[] = []
  for (const sealed of sealedKeys) {
    const [, revision, nonce = '', ciphertext = ''] = SEALED_KEY.exec(sealed) ?? []
    const envelope: Envelope = { version: ENVELOPE_VERSION, algorithm: AES_GCM_ALGORITHM, nonce, ciphertext }
    const place = itemKeyContext({ id, vaultId, revision: Number(revision ?? 0) })
    try {
      const itemKey = await adapter.unwrap('unwrapItemKey', vaultKey, envelope, place)
      numbers.push(await withKey(adapter, itemKey, numberOf))
    } catch (error) {
      if (!isUnreadable(error)) throw error
      numbers.push(0)
    }
  }
  return numbers
}
