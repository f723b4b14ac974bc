import { type PassportMode, type PassportRow, sortPassportRows } from '@orvane-tavra/passport-spec'
import { aClock } from '../../../../../test/clock.ts'
import type { AccountSession } from '../../../../http/callers.ts'
import { CiphertextStore } from '../../../../store/ciphertext-store.ts'
import { anItem, aVault } from '../../../../store/test/records.ts'
import { AgentCredentials } from '../../credentials/agent-credentials.ts'
import { AgentPassports } from '../agent-passports.ts'

/** "item login-1 ask" and the like. */
export type Rule = `${PassportRow['targetType']} ${string} ${PassportMode}`

export const fresh = { accountId: 'ada', fresh: true } as AccountSession
export const stale = { ...fresh, fresh: false }

/**
 * Ada has the logins 1 and 2 in the vault "personal" and login 3 in "work". Her agent "bot" has the installs "one" and
 * "two", and another of her agents the retired install "old".
 */
export function adaAndHerAgent() {
  const clock = aClock()
  const store = new CiphertextStore()
  for (const id of ['personal', 'work', '__keys']) store.putVault('ada', id, aVault({ id }))
  const items = { 'login-1': 'personal', 'login-2': 'personal', 'login-3': 'work', 'private-key': '__keys' }
  for (const [id, vaultId] of Object.entries(items)) store.putItem('ada', id, anItem({ id, vaultId }))
  store.db.exec(`
    INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at)
      VALUES ('ada', 'ada@example.org', '', 0, 0), ('bob', 'bob@example.org', '', 0, 0);
    INSERT INTO v1_agents (agent_uid, account_id, agent_id, created_at, retired_at)
      VALUES ('one', 'ada', 'bot', 1, NULL), ('two', 'ada', 'bot', 2, NULL), ('old', 'ada', 'other', 1, 2),
        ('bobs', 'bob', 'bot', 1, NULL)`)
  const credentials = new AgentCredentials(store.db, { now: clock.now })
  const passports = new AgentPassports({ store, credentials, now: clock.now })

  /** Saves these rules on top of the newest version. */
  function save(rules: readonly Rule[], session = fresh, agentUid = 'one') {
    const baseVersion = passports.latest('ada', agentUid)?.version ?? 0
    return passports.save(session, agentUid, { version: 1, rows: rules.map(rowOf), baseVersion })
  }

  /** Gives the install a credential, so that it is live. */
  function connect(agentUid: string) {
    store.db
      .prepare(
        `INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, agent_uid, label, secret_hash, created_at,
           expires_at, stop_epoch_at_issue, channel)
         SELECT agent_uid, account_id, agent_id, agent_uid, '', x'', 0, ?, 0, 'cli' FROM v1_agents WHERE agent_uid = ?`,
      )
      .run(clock.now() + 1, agentUid)
  }

  return { clock, store, credentials, passports, save, connect }
}

export function rowOf(rule: Rule): PassportRow {
  const [targetType, targetId, mode] = rule.split(' ') as [PassportRow['targetType'], string, PassportMode]
  return { targetType, targetId, operation: 'USE', mode }
}

export const stored = (rules: readonly Rule[]) => sortPassportRows(rules.map(rowOf))
