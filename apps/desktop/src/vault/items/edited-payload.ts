import { type DecryptedItem, type ItemPayload, itemTypeOf, normaliseCollection } from '@orvane-tavra/web-core/vault'
import { refuseUnless } from '../refuse-unless.ts'
import { itemView } from './item-view.ts'
import { keptPasskeys } from './passkeys.ts'
import { readMetadata, type SaveRequest } from './save-request.ts'

/** Returns what a save makes of an item, or a new item. An API key still has its old value, or none. */
export async function editedPayload(request: SaveRequest, item: DecryptedItem | null): Promise<ItemPayload> {
  const type = item ? itemTypeOf(item.payload) : (request.type ?? 'api_secret')
  refuseUnless(type && (request.type ?? type) === type)
  refuseUnless(type === 'api_secret' || !request.replaceSecret)

  const { passkeys, ...texts } = readMetadata(type, request.metadata)
  const shown = item && (await itemView(item.record, item.payload))
  // A text that comes back as it was shown hasn't been edited. The view may have cut it, or left a secret out of it.
  const edits = Object.entries(texts).filter(([key, text]) => text !== shown?.[key])
  const payload: ItemPayload = { ...item?.payload, ...Object.fromEntries(edits), type }
  if (payload.collection !== item?.payload.collection) payload.collection = normaliseCollection(payload.collection)
  if (passkeys) payload.passkeys = keptPasskeys(passkeys, item?.payload ?? null)
  return payload
}
