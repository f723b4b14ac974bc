/** What a save may ask for. */
import { type ItemType, isItemType } from '@orvane-tavra/web-core/vault'
import { isRevision, isVaultId, plainRecord } from '../../lib/plain-records.ts'
import { refuseUnless } from '../refuse-unless.ts'
import { ITEM_FIELDS, readFields } from './item-fields.ts'
import { type PasskeyView, readPasskeys } from './passkeys.ts'

export interface SaveRequest {
  /** The item to change, with the revision that the caller has seen. A new item has neither. */
  id?: string
  revision?: number
  /** Where a new item goes. */
  vaultId?: string
  /** An API key unless it says otherwise. */
  type?: ItemType
  /** Asks the owner for the new value of an API key. It is never part of a request. */
  replaceSecret?: boolean
  /** The fields to change. `readMetadata` checks them, once the type is known. */
  metadata: unknown
}

export interface Metadata {
  passkeys?: Partial<PasskeyView>[]
  [field: string]: unknown
}

export function readSaveRequest(given: unknown): SaveRequest {
  const request = plainRecord(given, {
    required: ['metadata'],
    optional: ['id', 'revision', 'vaultId', 'type', 'replaceSecret'],
  })
  refuseUnless(request)
  const { id, revision, vaultId, type, replaceSecret } = request
  refuseUnless(vaultId === undefined || isVaultId(vaultId))
  refuseUnless(id === undefined ? revision === undefined && vaultId : isVaultId(id) && isRevision(revision))
  refuseUnless(type === undefined || isItemType(type))
  refuseUnless(replaceSecret === undefined || typeof replaceSecret === 'boolean')
  return request as Record<string, unknown> & SaveRequest
}

export function readMetadata(type: ItemType, given: unknown): Metadata {
  const metadata = plainRecord(given, { optional: [...Object.keys(ITEM_FIELDS[type]), 'passkeys'] })
  refuseUnless(metadata)
  const { passkeys, ...texts } = metadata
  if (passkeys === undefined) return readFields(ITEM_FIELDS[type], texts)
  refuseUnless(type === 'login')
  return { ...readFields(ITEM_FIELDS[type], texts), passkeys: readPasskeys(passkeys) }
}

/** Reads what names an item at the revision that the caller has seen. */
export function readItemVersion(given: unknown): { id: string; revision: number } {
  const version = plainRecord(given, { required: ['id', 'revision'] })
  refuseUnless(version && isVaultId(version.id) && isRevision(version.revision))
  return { id: version.id, revision: version.revision }
}
