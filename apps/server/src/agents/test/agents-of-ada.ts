import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { AgentCredentials } from '../access/credentials/agent-credentials.ts'
import type { PassportMode } from '../access/decision/decision-lookups.ts'
import type { AccessSources } from '../access/overview/access-context.ts'
import { adaAndBob } from './ada-and-bob.ts'
import { aGrant } from './records.ts'

export const NOON = Date.parse('2027-01-01T12:00:00.000Z')

/** Ada's vaults, with what decisions about her agents are made from. Her agent "bot" has the install "one". */
export function agentsOfAda() {
  const now = () => NOON
  const store = adaAndBob(undefined, now)
  const { db } = store
  const credentials = new AgentCredentials(db, { now })
  const passports = new Map<string, { version: number; rows: ReturnType<typeof ruleRow>[] }>()
  const sources: AccessSources = {
    store,
    credentials,
    passports: { latest: (_, agentUid) => passports.get(agentUid) ?? null, effectiveMode: () => null },
    now,
  }

  /** An install whose credential works. */
  function addInstall(agentUid: string, agentId = 'bot') {
    db.prepare('INSERT INTO v1_agents (agent_uid, account_id, agent_id, created_at) VALUES (?, ?, ?, 0)').run(
      agentUid,
      'ada',
      agentId,
    )
    db.prepare(`
      INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, agent_uid, label, secret_hash, created_at,
        expires_at, stop_epoch_at_issue, channel)
      VALUES (?1, 'ada', ?2, ?1, '', x'', 0, ?3, 0, 'cli')`).run(agentUid, agentId, NOON + 1)
  }

  /** Connects an install through the hosted endpoint, with a token that ends at this time. */
  function connectHosted(agentUid = 'one', expiresAt = NOON + 1) {
    db.exec(`
      INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, agent_uid, label, secret_hash, created_at,
        expires_at, stop_epoch_at_issue, channel)
      VALUES ('hosted', 'ada', 'bot', '${agentUid}', '', x'', 0, ${NOON + 1}, 0, 'mcp');
      INSERT INTO remote_mcp_tokens (token_hash, kind, client_id, account_id, credential_id, expires_at)
      VALUES ('', 'refresh', 'client', 'ada', 'hosted', ${expiresAt})`)
  }

  /** Gives an install a passport, with rules such as "item login-1 never". */
  function setPassport(agentUid: string, ...rules: string[]) {
    passports.set(agentUid, { version: 1, rows: rules.map(ruleRow) })
  }

  /** Stores a grant, which belongs to the given install if there is one. */
  function addGrant(over: Partial<AccessGrant> = {}, agentUid: string | null = null): AccessGrant {
    const { record } = store.putAgentGrant('ada', aGrant(over))
    credentials.bindGrant('ada', record.id, agentUid)
    return record
  }

  db.exec(`INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at)
    VALUES ('ada', 'ada@example.org', '', 0, 0)`)
  addInstall('one')
  return { store, sources, credentials, addInstall, addGrant, connectHosted, setPassport }
}

function ruleRow(rule: string) {
  const [targetType, targetId, mode] = rule.split(' ') as ['item' | 'vault', string, PassportMode]
  return { targetType, targetId, operation: 'USE' as const, mode }
}
