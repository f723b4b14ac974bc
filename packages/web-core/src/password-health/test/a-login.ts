import type { DecryptedItem } from '../../vault/index.ts'

/** A login as it comes out of the vault. Nothing here looks into its envelopes. */
export function aLogin(id: string, payload: object, vaultId = 'personal'): DecryptedItem {
  const record = { kind: 'item', id, vaultId, userId: 'ada', revision: 1, deleted: false } as DecryptedItem['record']
  return { record, payload: { type: 'login', title: `Login ${id}`, ...payload } }
}
