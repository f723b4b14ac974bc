/**
 * What a device keeps for itself, such as text that the person hasn't saved yet.
 *
 * It is sealed under a key of its own, and that key under the User Key. So no one with whom the person shares a vault can
 * open it, and it still opens after the person has changed their password or a vault has got a new key.
 */
import { withBytes } from '../crypto.ts'
import type { Envelope } from '../records/index.ts'
import { type ItemPlace, itemKeyContext, itemPayloadContext, vaultKeyContext } from './contexts.ts'
import { type Keyring, withKey } from './keyring.ts'
import { decodePayload, encodePayload, sealUnderNewKey } from './sealed-items.ts'

export interface SealedForDevice {
  wrappedKey: Envelope
  encryptedItemKey: Envelope
  encryptedPayload: Envelope
}

/** No record on the server has an id with a slash, so nothing of this can be passed off as an item. */
function placeOf(userId: string, name: string): ItemPlace {
  const id = `device/${userId}/${name}`
  return { id, vaultId: id, revision: 1 }
}

export async function sealForDevice(
  keys: Keyring,
  userId: string,
  name: string,
  content: object,
): Promise<SealedForDevice> {
  const { adapter, userKey } = keys
  const place = placeOf(userId, name)
  return withBytes(encodePayload(content), async (plaintext) =>
    withKey(adapter, await adapter.randomKey('VaultKey'), async (key) => ({
      wrappedKey: await adapter.wrap('wrapVaultKey', userKey, key, vaultKeyContext(place)),
      ...(await sealUnderNewKey(adapter, key, place, plaintext)),
    })),
  )
}

export async function openFromDevice(
  keys: Keyring,
  userId: string,
  name: string,
  sealed: SealedForDevice,
): Promise<object> {
  const { adapter, userKey } = keys
  const place = placeOf(userId, name)
  const { wrappedKey, encryptedItemKey, encryptedPayload } = sealed
  const key = await adapter.unwrap('unwrapVaultKey', userKey, wrappedKey, vaultKeyContext(place))
  return withKey(adapter, key, async () => {
    const itemKey = await adapter.unwrap('unwrapItemKey', key, encryptedItemKey, itemKeyContext(place))
    return withKey(adapter, itemKey, async () =>
      withBytes(await adapter.decrypt(itemKey, encryptedPayload, itemPayloadContext(place)), decodePayload),
    )
  })
}
