/** What an agent's companion reads of an item and may change in it, by the item's type. */
import type { SecretDescription, SecretMaterial } from '@orvane-tavra/agent-broker'
import { type ItemPayload, type ItemType, itemTypeOf, textOf } from '../item-types/index.ts'

const EDITABLE_FIELDS: Readonly<Partial<Record<ItemType, readonly string[]>>> = {
  login: ['title', 'username', 'password', 'url', 'notes', 'totpSecret'],
  api_secret: ['title', 'service', 'endpoint', 'secret', 'notes'],
  secure_note: ['title', 'notes'],
}

/** Says where an item's secret belongs; null for an item that agents can't use. */
export function describeSecret(payload: ItemPayload): SecretDescription | null {
  switch (payload.type) {
    case 'login':
      return { kind: 'login', origin: textOf(payload.url) }
    case 'api_secret':
      return { kind: 'api_secret', endpoint: textOf(payload.endpoint) }
    default:
      return null
  }
}

export function secretMaterial(payload: ItemPayload): SecretMaterial {
  const { type, username, password, url, service, endpoint, secret, notes } = payload
  switch (type) {
    case 'login':
      return { kind: type, username: textOf(username), password: textOf(password), origin: textOf(url) }
    case 'api_secret':
      return { kind: type, service: textOf(service), endpoint: textOf(endpoint), secret: textOf(secret) }
    case 'secure_note':
      return { kind: type, notes: textOf(notes) }
    default:
      throw new Error('unsupported vault item type')
  }
}

/** Returns the payload with an agent's changes. */
export function editedPayload(payload: ItemPayload, patch: object): ItemPayload {
  const type = itemTypeOf(payload)
  const fields = type && EDITABLE_FIELDS[type]
  if (!fields) throw new Error('this item type cannot be agent-edited')
  const unsupported = Object.keys(patch).filter((field) => !fields.includes(field))
  if (unsupported.length > 0) throw new Error(`edit patch contains unsupported fields: ${unsupported.join(', ')}`)
  return { ...payload, ...patch }
}
