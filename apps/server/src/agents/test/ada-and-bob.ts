import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { anItem, aVault } from '../../store/test/records.ts'

/** Ada's vaults "home" and "work" with the logins "login-1" and "login-2" in the first, and an internal vault; and Bob's. */
export function adaAndBob(path?: string, now?: () => number) {
  const store = new CiphertextStore(path, now)
  for (const [userId, id] of [
    ['ada', 'home'],
    ['ada', 'work'],
    ['ada', '__sharing'],
    ['bob', 'bobs-home'],
  ] as const) {
    store.putVault(userId, id, aVault({ id, userId }))
  }
  addItem(store, 'ada', 'login-1', 'home')
  addItem(store, 'ada', 'login-2', 'home')
  addItem(store, 'ada', 'sharing-keys', '__sharing')
  addItem(store, 'bob', 'bobs-login', 'bobs-home')
  return store
}

function addItem(store: CiphertextStore, userId: string, id: string, vaultId: string) {
  store.putItem(userId, id, anItem({ id, userId, vaultId }))
}
