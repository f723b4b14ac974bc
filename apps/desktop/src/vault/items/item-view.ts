/**
 * An item as the main process shows it: built anew from the fields that may be shown, never a copy of what is stored.
 *
 * Of an API key there is everything but its value. The texts of the other items are shown, their passwords included.
 */
import { type ItemPayload, type ItemType, itemTypeOf, listOf, type NeededRotation } from '@orvane-tavra/web-core/vault'
import { isVaultId } from '../../lib/plain-records.ts'
import { hideSecrets } from './hidden-secrets.ts'
import { ITEM_FIELDS, isoDate, mapEntries, text } from './item-fields.ts'
import { isPasskey, MAX_PASSKEYS, type PasskeyView, passkeyView } from './passkeys.ts'

/** A text is null when it held the item's API key. */
type Text = string | null

export interface ItemView {
  id: string
  vaultId: string
  revision: number
  type: ItemType
  title: Text
  collection: Text
  createdAt: Text
  updatedAt: Text
  /** Of an API key. */
  hasSecret?: boolean
  needsRotation?: boolean
  /** Of every other item, like the next one. */
  rotation?: { status: Text; reason: Text; flaggedAt: Text; lastTouchedAt: Text; agents: Text[]; operations: Text[] }
  secretChangedAt?: Text
  /** Of a login, like the next one. */
  secretHistory?: { field: Text; value: Text; replacedAt: Text }[]
  passkeys?: PasskeyView[]
  conflictOf?: string
  conflictAt?: Text
  hasProtectedMetadata?: true
  /** The fields of the item's type. */
  [field: string]: unknown
}

export const AGENT = text(160)
export const REPLACED_PASSWORD = text(65_536)
export const MAX_AGENTS = 10
export const OPERATIONS: readonly unknown[] = ['USE', 'REVEAL', 'EDIT']

/** Returns null for what is no item of a person. Refuses an item with its API key in its id. */
export async function itemView(
  { id, vaultId, revision }: Pick<ItemView, 'id' | 'vaultId' | 'revision'>,
  payload: ItemPayload,
): Promise<ItemView | null> {
  const type = itemTypeOf(payload)
  if (!type) return null
  const source = withShownEntries(payload)
  const { title, collection, ...fields } = mapEntries(ITEM_FIELDS[type], (field, key) => field.show(payload[key]))
  const view = {
    id,
    vaultId,
    revision,
    type,
    title: title!,
    collection: collection!,
    createdAt: isoDate(payload.createdAt),
    updatedAt: isoDate(payload.updatedAt),
    ...fields,
    ...(type === 'api_secret' ? aboutKey(payload) : aboutSecret(source)),
    ...(type === 'login' && aboutLogin(source)),
    ...(isVaultId(payload.conflictOf) && { conflictOf: payload.conflictOf, conflictAt: isoDate(payload.conflictAt) }),
  }
  await hideSecrets(view, source, payload)
  return view
}

function aboutKey({ secret, rotation }: ItemPayload) {
  return { hasSecret: typeof secret === 'string' && secret !== '', needsRotation: rotation?.status === 'needed' }
}

/** Returns the payload with only those entries of its lists that are shown, so that they stand where the view has them. */
function withShownEntries(payload: ItemPayload): ItemPayload {
  const { rotation, secretHistory, passkeys } = payload
  const passwords = listOf(secretHistory).filter((old) => old?.field === 'password' && typeof old.value === 'string')
  return {
    ...payload,
    rotation: rotation?.status === 'needed' ? withShownAgents(rotation) : undefined,
    secretHistory: passwords,
    passkeys: Array.isArray(passkeys) ? passkeys.slice(0, MAX_PASSKEYS).filter(isPasskey) : undefined,
  }
}

function withShownAgents(rotation: NeededRotation): NeededRotation {
  const agents = listOf(rotation.agents).filter((agent) => typeof agent === 'string')
  const operations = listOf(rotation.operations).filter((operation) => OPERATIONS.includes(operation))
  return { ...rotation, agents: agents.slice(0, MAX_AGENTS), operations: operations.slice(0, OPERATIONS.length) }
}

/** What the payload of an item without an API key remembers about its secret. */
function aboutSecret({ rotation, secretChangedAt }: ItemPayload): Partial<ItemView> {
  return {
    ...(rotation && {
      rotation: {
        status: 'needed',
        reason: rotation.reason === 'agents_stopped' ? rotation.reason : '',
        flaggedAt: isoDate(rotation.flaggedAt),
        lastTouchedAt: isoDate(rotation.lastTouchedAt),
        agents: rotation.agents.map(AGENT.show),
        operations: [...rotation.operations],
      },
    }),
    ...(typeof secretChangedAt === 'string' && { secretChangedAt: isoDate(secretChangedAt) }),
  }
}

function aboutLogin({ secretHistory = [], passkeys }: ItemPayload): Partial<ItemView> {
  const replaced = secretHistory.map(({ value, replacedAt }) => ({
    field: 'password',
    value: REPLACED_PASSWORD.show(value),
    replacedAt: isoDate(replacedAt),
  }))
  return {
    ...(replaced.length > 0 && { secretHistory: replaced }),
    ...(passkeys && { passkeys: passkeys.map((passkey) => passkeyView(Object(passkey))) }),
  }
}
