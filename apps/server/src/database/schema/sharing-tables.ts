/**
 * The tables of vaults and items that people share. `record_json` holds a whole record as it was written; the columns
 * beside it repeat what ownership and revision checks need. Times are ISO 8601 in UTC.
 */
export const SHARING_TABLES = `
  CREATE TABLE IF NOT EXISTS sharing_identities (
    user_id     TEXT PRIMARY KEY,
    revision    INTEGER NOT NULL,
    record_json TEXT NOT NULL,
    updated_at  TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS vault_memberships (
    vault_id       TEXT NOT NULL,
    member_user_id TEXT NOT NULL,
    owner_user_id  TEXT NOT NULL,
    revision       INTEGER NOT NULL,
    generation     INTEGER NOT NULL,
    status         TEXT NOT NULL,
    record_json    TEXT NOT NULL,
    updated_at     TEXT NOT NULL,
    PRIMARY KEY (vault_id, member_user_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_memberships_member ON vault_memberships (member_user_id, status);

  CREATE TABLE IF NOT EXISTS vault_key_envelopes (
    vault_id          TEXT NOT NULL,
    recipient_user_id TEXT NOT NULL,
    generation        INTEGER NOT NULL,
    record_json       TEXT NOT NULL,
    created_at        TEXT NOT NULL,
    PRIMARY KEY (vault_id, recipient_user_id, generation)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS item_shares (
    item_id           TEXT NOT NULL,
    recipient_user_id TEXT NOT NULL,
    owner_user_id     TEXT NOT NULL,
    revision          INTEGER NOT NULL,
    generation        INTEGER NOT NULL,
    status            TEXT NOT NULL,
    record_json       TEXT NOT NULL,
    updated_at        TEXT NOT NULL,
    PRIMARY KEY (item_id, recipient_user_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_item_shares_recipient ON item_shares (recipient_user_id, status);
`
