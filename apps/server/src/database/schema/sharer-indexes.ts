import type { Database } from '../open-database.ts'

/** Holds what is shared with a person by the accounts that share it, since a list takes only so much from each. */
export function createSharerIndexes(db: Database) {
  db.exec(`
    DROP INDEX idx_memberships_member;
    CREATE INDEX idx_memberships_member ON vault_memberships (member_user_id, status, owner_user_id, vault_id);

    DROP INDEX idx_item_shares_recipient;
    CREATE INDEX idx_item_shares_recipient ON item_shares (recipient_user_id, status, owner_user_id, item_id);
  `)
}
