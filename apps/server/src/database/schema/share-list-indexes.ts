import type { Database } from '../open-database.ts'

/**
 * Indexes that keep the lists of shares cheap, however many shares other people send.
 *
 * A list is read in pieces and in its order, so an index must hold that order: without it SQLite would sort the whole
 * list again for each piece. The `…_owner` indexes count what one account shares with one other.
 */
export function createShareListIndexes(db: Database) {
  db.exec(`
    DROP INDEX idx_memberships_member;
    CREATE INDEX idx_memberships_member ON vault_memberships (member_user_id, status, vault_id);
    CREATE INDEX idx_memberships_owner ON vault_memberships (owner_user_id, member_user_id, status);

    DROP INDEX idx_item_shares_recipient;
    CREATE INDEX idx_item_shares_recipient ON item_shares (recipient_user_id, status, item_id);
    CREATE INDEX idx_item_shares_owner ON item_shares (owner_user_id, recipient_user_id, status);
  `)
}
