import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { Database } from '../../../database/open-database.ts'
import { sharedQuery } from '../../../database/query.ts'
import type { AgentGrants } from '../grants/grant-store.ts'
import { grantLineage } from '../lineage/child-grants.ts'

/** Returns whether the account accepts only uses for which the agent has signed an intent. */
export function accountSignedOnly(db: Database, accountId: string): boolean {
  const row = sharedQuery<{ signed_only: number }>(
    db,
    'SELECT signed_only FROM tavra_use_intent_settings WHERE account_id = ?',
  ).get(accountId)
  return row?.signed_only === 1
}

/** Returns whether a use under the grant needs an intent that the agent has signed. */
export function needsSignedIntent(store: Pick<AgentGrants, 'db' | 'getAgentGrant'>, grant: AccessGrant): boolean {
  const { ownerUserId } = grant
  const isSignedLineage = grantLineage(store, ownerUserId, grant).some(({ signedUse }) => signedUse)
  return isSignedLineage || accountSignedOnly(store.db, ownerUserId)
}
