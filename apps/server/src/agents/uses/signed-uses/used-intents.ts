/**
 * Each signed intent is good for one use.
 *
 * The table keeps used intents until they expire, and after that the clock refuses them. A clock can be set back, so the
 * uses themselves are asked too: they stay, and name the intent that they were made with.
 */
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { AgentUseError } from '../../access/agent-use-error.ts'
import type { AgentIntentKeys } from '../../access/intent-keys/agent-intent-keys.ts'
import { intentKeyId } from '../../access/intent-keys/intent-public-key.ts'
import type { UseTable } from '../use-table.ts'
import { assertNotExpired, type VerifiedIntent } from './verify-use-intent.ts'

interface UsedIntentsParts {
  intentKeys: AgentIntentKeys
  uses: UseTable
  now: () => number
}

export type UsedIntents = ReturnType<typeof createUsedIntents>

/** Both functions run in the transaction of the use. */
export function createUsedIntents(db: Database, { intentKeys, uses, now }: UsedIntentsParts) {
  const deleteExpired = query(db, 'DELETE FROM tavra_use_intent_replay WHERE account_id = ? AND expires_at <= ?')
  const find = query(db, 'SELECT 1 FROM tavra_use_intent_replay WHERE account_id = ? AND kid = ? AND jti = ?')
  const insert = query(
    db,
    'INSERT INTO tavra_use_intent_replay (account_id, kid, jti, intent_hash, expires_at) VALUES (?, ?, ?, ?, ?)',
  )

  /** Since the intent was verified, its key may have been replaced, and another process may have used it. */
  function assertUsable({ userId, agentUid }: AgentPrincipal, { intentHash, kid, payload }: VerifiedIntent) {
    const key = intentKeys.activeKey(userId, agentUid)
    if (!key || intentKeyId(key) !== kid) {
      throw new AgentUseError('wrong_key', 403, "the intent was not signed with this agent's active key")
    }
    const time = now()
    assertNotExpired(payload, time)
    deleteExpired.run(userId, time)
    if (find.get(userId, kid, payload.jti) || uses.hasIntent(userId, intentHash)) {
      throw new AgentUseError('intent_already_used', 409, 'this signed intent was already used')
    }
  }

  function add(accountId: string, { intentHash, kid, payload }: VerifiedIntent) {
    insert.run(accountId, kid, payload.jti, intentHash, payload.exp * 1000)
  }

  return { assertUsable, add }
}
