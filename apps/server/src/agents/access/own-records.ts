import type { AccessGrant, VaultApproval } from '@orvane-tavra/agent-broker'
import type { Principal } from '../../http/callers.ts'

type AgentRecord = AccessGrant | VaultApproval

/**
 * Returns what the caller may see of an account's records. A person sees all of them.
 *
 * An agent sees those under its own name whose grant belongs to its install or to nobody yet: another install may have
 * had the same name. `grantBoundTo` returns the install to which a grant belongs. It is asked for each record by itself:
 * an account keeps that for every grant it ever had, and a list is short.
 */
export function ownRecords<OneRecord extends AgentRecord>(
  principal: Principal,
  records: readonly OneRecord[],
  grantBoundTo: (grantId: string) => string | null,
): readonly OneRecord[] {
  if (principal.kind === 'user') return records
  if (principal.kind === 'machine') return []
  const { agentId, agentUid } = principal
  const isOwnGrant = (grantId: string) => (grantBoundTo(grantId) ?? agentUid) === agentUid
  return records.filter((record) => record.agentId === agentId && isOwnGrant(grantIdOf(record)))
}

function grantIdOf(record: AgentRecord): string {
  return record.kind === 'vaultAccessGrant' ? record.id : record.grantId
}
