import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { GrantBindings } from '@orvane-tavra/web-core/records'

interface AttributedAudit {
  attributed: VaultAuditEvent[]
  /** Events that any install of this name may have caused. */
  unattributed: VaultAuditEvent[]
}

/**
 * Finds the events of one install among all events of the account. An event that doesn't name its install belongs to the
 * one that holds its grant. While the agent has only one install, every event that no other install can have caused
 * belongs to that.
 */
export function attributeAgentAudit(
  events: readonly VaultAuditEvent[],
  agentId: string,
  agentUid: string | null | undefined,
  bindings: GrantBindings,
  installCount: number,
): AttributedAudit {
  const own = events.filter((event) => event.agentId === agentId)
  if (!agentUid) return { attributed: own, unattributed: [] }

  const holderOf = ({ grantId }: VaultAuditEvent) => (Object.hasOwn(bindings, grantId) ? bindings[grantId] : undefined)
  if (installCount === 1) {
    const isOurs = (event: VaultAuditEvent) => (event.agentUid || holderOf(event) || agentUid) === agentUid
    return { attributed: own.filter(isOurs), unattributed: [] }
  }

  /** A refusal doesn't tell who tried: any install can name a grant that it doesn't hold. */
  const causeOf = (event: VaultAuditEvent) =>
    event.agentUid || (event.status === 'denied' ? undefined : holderOf(event))
  return {
    attributed: own.filter((event) => causeOf(event) === agentUid),
    unattributed: own.filter((event) => !causeOf(event)),
  }
}
