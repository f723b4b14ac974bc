/**
 * The table of what allowed each use, from servers on which proofs of uses are tried out.
 *
 * A row holds a snapshot, or the reason why the use can't be proven. All that ever happens to it is that it gets its
 * receipt.
 */
export const PROOF_EXPORT_TABLE = `
  CREATE TABLE IF NOT EXISTS v1_agent_use_proof_exports (
    handle_hash        TEXT PRIMARY KEY REFERENCES v1_agent_uses(handle_hash) ON DELETE CASCADE,
    account_id         TEXT NOT NULL,
    version            TEXT NOT NULL,
    snapshot_json      TEXT,
    unsupported_reason TEXT,
    receipt_id         TEXT,
    CHECK ((snapshot_json IS NULL) <> (unsupported_reason IS NULL))
  ) STRICT;
  CREATE INDEX IF NOT EXISTS v1_agent_use_proof_exports_account ON v1_agent_use_proof_exports (account_id);
  CREATE TRIGGER IF NOT EXISTS v1_agent_use_proof_exports_immutable
    BEFORE UPDATE OF handle_hash, account_id, version, snapshot_json, unsupported_reason ON v1_agent_use_proof_exports
    BEGIN SELECT RAISE(ABORT, 'PROOF_CAPTURE_IMMUTABLE'); END;
  CREATE TRIGGER IF NOT EXISTS v1_agent_use_proof_receipt_immutable
    BEFORE UPDATE OF receipt_id ON v1_agent_use_proof_exports
    WHEN OLD.receipt_id IS NOT NULL AND NEW.receipt_id IS NOT OLD.receipt_id
    BEGIN SELECT RAISE(ABORT, 'PROOF_RECEIPT_IMMUTABLE'); END;
`
