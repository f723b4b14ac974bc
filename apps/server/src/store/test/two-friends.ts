/*
 * Fills a store with two accounts that mirror each other, and counts where a piece of text turns
 * up in it. Together they let a test compare the tables before and after something is removed.
 */
import { query } from '../../database/query.ts'
import { CiphertextStore } from '../ciphertext-store.ts'
import { aKeyBundle, anItem, aVault } from './records.ts'

const SIGN_UP = `
  INSERT INTO accounts (id, email, password_record, recovery_record, created_at, credentials_updated_at)
  VALUES (?, ?, 'record', 'record', 1, 1)`

/** Ada and Bob, who each have an account with a vault, and share it and the login in it with the other. */
export function twoFriends() {
  const store = new CiphertextStore()
  addPerson(store, 'ada', 'bob')
  addPerson(store, 'bob', 'ada')
  return store
}

/**
 * Adds rows that name the friend before the friend's account exists, which works because these
 * tables have no foreign keys.
 */
function addPerson(store: CiphertextStore, userId: string, friend: string) {
  const vaultId = `${userId}-home`
  const itemId = `${userId}-login`
  query(store.db, SIGN_UP).run(userId, `${userId}@example.org`)
  store.putKeyBundle(userId, aKeyBundle({ userId }))
  store.putVault(userId, vaultId, aVault({ id: vaultId, userId }))
  store.putItem(userId, itemId, anItem({ id: itemId, vaultId, userId }))
  store.enrolApp(userId, 'tavra', 1)
  store.consumePrivacyPassDailyCount(userId, '2026-03-01', 5)
  // The values follow the column order of the tables, so a new column has to be added here too.
  // The records are empty objects, so only the columns are of use.
  store.db.exec(`
    INSERT INTO sharing_identities VALUES ('${userId}', 1, '{}', '');
    INSERT INTO vault_memberships VALUES ('${vaultId}', '${friend}', '${userId}', 1, 1, 'active', '{}', '');
    INSERT INTO vault_key_envelopes VALUES ('${vaultId}', '${friend}', 1, '{}', '');
    INSERT INTO item_shares VALUES ('${itemId}', '${friend}', '${userId}', 1, 1, 'active', '{}', '');`)
}

/** Counts the rows of each table that contain `text` in any column. */
export function rowsNaming({ db }: CiphertextStore, text: string): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const { name } of query<{ name: string }>(db, "SELECT name FROM sqlite_schema WHERE type = 'table'").all()) {
    const rows = query<object>(db, `SELECT * FROM ${name}`).all()
    const naming = rows.filter((row) => JSON.stringify(row).includes(text))
    if (naming.length > 0) counts[name] = naming.length
  }
  return counts
}
