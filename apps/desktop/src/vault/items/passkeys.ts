/** The passkeys of a login: as they are shown, and as a save hands them back. */
import { type ItemPayload, listOf } from '@orvane-tavra/web-core/vault'
import { plainRecord } from '../../lib/plain-records.ts'
import { refuseUnless } from '../refuse-unless.ts'
import { mapEntries, PASSKEY_FIELDS, readFields } from './item-fields.ts'

export const MAX_PASSKEYS = 100

export type PasskeyView = Record<keyof typeof PASSKEY_FIELDS, string | null>

/** Whether a stored value can be shown as a passkey. */
export function isPasskey(stored: unknown): stored is { credentialId: string; [key: string]: unknown } {
  const id = Object(stored).credentialId
  return typeof id === 'string' && id !== '' && id === PASSKEY_FIELDS.credentialId.show(id)
}

export function passkeyView(stored: Readonly<Record<string, unknown>>): PasskeyView {
  return mapEntries(PASSKEY_FIELDS, (field, key) => field.show(stored[key])) as PasskeyView
}

/** Returns a list of passkeys that was handed over. A save may name only some of their fields. */
export function readPasskeys(given: unknown, required: readonly string[] = ['credentialId']): Partial<PasskeyView>[] {
  refuseUnless(Array.isArray(given) && given.length <= MAX_PASSKEYS)
  const passkeys = Array.from(given, (entry) => {
    const passkey = plainRecord(entry, { required, optional: Object.keys(PASSKEY_FIELDS) })
    refuseUnless(passkey?.credentialId)
    return readFields(PASSKEY_FIELDS, passkey)
  })
  refuseUnless(new Set(passkeys.map(({ credentialId }) => credentialId)).size === passkeys.length)
  return passkeys
}

/** Returns the stored passkeys that a save keeps, in its order. It can't add one, or change what one says. */
export function keptPasskeys(asked: readonly Partial<PasskeyView>[], previous: ItemPayload | null): unknown[] {
  const stored = listOf(previous?.passkeys).filter(isPasskey)
  return asked.map((passkey) => {
    const kept = stored.find(({ credentialId }) => credentialId === passkey.credentialId)
    refuseUnless(kept)
    const shown: Readonly<Record<string, unknown>> = passkeyView(kept)
    refuseUnless(Object.entries(passkey).every(([key, value]) => value === shown[key]))
    return kept
  })
}
