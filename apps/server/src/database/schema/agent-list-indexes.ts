import type { Database } from '../open-database.ts'

/**
 * An account can have thousands of agent credentials and machines, and a hundred thousand approvals, all of them of one
 * run. By these indexes the server finds the few that somebody asks for, and lists all in their order without reading whole
 * rows.
 */
export function createAgentListIndexes(db: Database) {
  db.exec(`
    CREATE INDEX idx_v1_agent_credentials_install ON v1_agent_credentials (agent_uid, revoked_at);
    CREATE INDEX idx_v1_agent_credentials_age ON v1_agent_credentials (account_id, created_at DESC, credential_id);
    CREATE INDEX idx_v1_machines_age ON v1_machines (account_id, created_at);
    CREATE INDEX idx_tavra_intent_key_age ON tavra_agent_intent_keys (account_id, created_at, kid);
    CREATE INDEX idx_vault_approvals_run ON vault_agent_approvals (owner_user_id, grant_id, run_id, created_at);
    DROP INDEX idx_vault_approvals_owner_agent;
    CREATE INDEX idx_vault_approvals_owner_agent ON vault_agent_approvals
      (owner_user_id, json_extract(record_json, '$.agentId'), created_at);
    CREATE INDEX idx_remote_mcp_operations_approval ON remote_mcp_operations (approval_id)
      WHERE approval_id IS NOT NULL;
    CREATE INDEX idx_remote_mcp_operations_step_up ON remote_mcp_operations (cap_approval_id)
      WHERE cap_approval_id IS NOT NULL`)
}
