/**
 * The tables of uses and of their receipts.
 *
 * Signed receipts of an account form a chain: each commits to the digest of the one before it. `log_id` names the chain.
 * Deleting the account's data ends the chain, and its next receipt begins another.
 */
export const USE_TABLES = `
  CREATE TABLE IF NOT EXISTS v1_agent_uses (
    handle_hash      TEXT PRIMARY KEY,
    account_id       TEXT NOT NULL,
    agent_id         TEXT NOT NULL,
    credential_id    TEXT NOT NULL,
    grant_id         TEXT NOT NULL,
    grant_revision   INTEGER NOT NULL,
    use_ordinal      INTEGER NOT NULL,
    run_id           TEXT NOT NULL,
    trace_id         TEXT NOT NULL,
    actor_id         TEXT NOT NULL,
    operation        TEXT NOT NULL,
    target_type      TEXT NOT NULL,
    target_id        TEXT NOT NULL,
    purpose          TEXT NOT NULL,
    approval_id      TEXT,
    channel          TEXT NOT NULL,
    created_at       INTEGER NOT NULL,
    result_status    TEXT,
    result_at        INTEGER,
    after_revocation INTEGER,
    spend_cents      INTEGER NOT NULL DEFAULT 0,
    intent_hash      TEXT,
    cap_approval_id  TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_v1_agent_uses_account ON v1_agent_uses (account_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_v1_agent_uses_intent ON v1_agent_uses (account_id, intent_hash)
    WHERE intent_hash IS NOT NULL;

  CREATE TABLE IF NOT EXISTS vault_agent_receipts (
    id            TEXT PRIMARY KEY,
    owner_user_id TEXT NOT NULL,
    grant_id      TEXT NOT NULL,
    run_id        TEXT NOT NULL,
    status        TEXT NOT NULL,
    record_json   TEXT NOT NULL,
    created_at    TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS idx_vault_agent_receipts_owner ON vault_agent_receipts (owner_user_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_vault_agent_receipts_run ON vault_agent_receipts (owner_user_id, grant_id, run_id);

  CREATE TABLE IF NOT EXISTS vault_agent_receipt_heads (
    account_id TEXT PRIMARY KEY,
    sequence   INTEGER NOT NULL CHECK (sequence >= 1),
    digest     TEXT NOT NULL CHECK (length(digest) = 64),
    log_id     TEXT NOT NULL CHECK (length(log_id) = 32)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS vault_agent_receipt_chain (
    account_id TEXT NOT NULL,
    sequence   INTEGER NOT NULL CHECK (sequence >= 1),
    receipt_id TEXT NOT NULL UNIQUE,
    digest     TEXT NOT NULL CHECK (length(digest) = 64),
    PRIMARY KEY (account_id, sequence)
  ) STRICT;
  CREATE TRIGGER IF NOT EXISTS vault_agent_receipt_chain_immutable BEFORE UPDATE ON vault_agent_receipt_chain BEGIN
    SELECT RAISE(ABORT, 'RECEIPT_CHAIN_IMMUTABLE');
  END;
`
