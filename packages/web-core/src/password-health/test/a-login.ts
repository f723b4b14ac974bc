import type { DecryptedItem } from '../../vault/index.ts'

/** A decrypted login. Its record has no envelopes, since password health doesn't read them. */
export function aLogin(id: string, payload: object, vaultId = 'personal'): DecryptedItem {
  const record = { kind: 'item', id, vaultId, userId: 'ada', revision: 1, deleted: false } as DecryptedItem['record']
  return { record, payload: { type: 'login', title: `Login ${id}`, ...payload } }
}
