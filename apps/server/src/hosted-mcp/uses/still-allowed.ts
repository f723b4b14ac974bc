/*
 * Judges a reserved use anew from what the stores hold now. The credential and the grant must
 * still be found, the account must not be signed-only, the use decision must not be a denial, and
 * the delegation check must not throw. The first of these to fail answers false.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { lookupsFromStores } from '../../agents/access/decision/decision-lookups.ts'
import { decideUse } from '../../agents/access/decision/use-decision.ts'
import { accountSignedOnly } from '../../agents/access/intent-keys/signed-only.ts'
import type { UseRow } from '../../agents/uses/use-table.ts'
import type { HostedUseParts } from './hosted-uses.ts'

/**
 * Returns the function that tells whether the server would still allow a hosted use that it has reserved. The use has its
 * approval and is counted already, so neither speaks against it.
 */
export function createStillAllowed({ store, credentials, decisionSources, agentUses }: HostedUseParts) {
  return function isStillAllowed(use: UseRow): boolean {
    const { account_id: accountId, target_type: targetType, target_id: targetId, run_id: runId } = use
    const agent = credentials.find(use.credential_id)
    const grant = agent && store.getAgentGrant(accountId, use.grant_id)
    if (!grant || accountSignedOnly(store.db, accountId)) return false

    const lookups = lookupsFromStores(decisionSources, accountId)
    const context = { ...lookups, lineage: () => lookups.lineage(grant).map(withoutThisUse) }
    const actor = { kind: 'agent', agentUid: agent.agentUid, hosted: true } as const
    const asked = { accountId, grant: withoutThisUse(grant), actor, targetType, targetId, runId }
    // Only a denial counts, so a decision that merely asks for approval passes.
    if (decideUse({ ...decisionSources, context }, { ...asked, operation: 'USE' }).decision === 'deny') return false
    try {
      // Gets the grant with its stored count, and reports failure by throwing, which becomes false
      // here.
      agentUses.delegation.assertAuthority(accountId, grant)
      return true
    } catch {
      return false
    }
  }
}

/**
 * With `maxUses` 1 and `usedCount` 1, the decision sees 0, so a grant's last use isn't refused on
 * its own account. Works on a copy.
 */
function withoutThisUse(grant: AccessGrant): AccessGrant {
  return { ...grant, usedCount: grant.usedCount - 1 }
}
