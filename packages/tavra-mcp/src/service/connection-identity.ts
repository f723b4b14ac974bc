import { isPlainObject, type TrustedExecutionContext } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from '../errors.ts'
import { assertOpaqueId } from '../input-rules.ts'
import type { McpHost } from './mcp-host.ts'

/** Who an agent's connection belongs to, and what it may do now. Each use adds the ids of its run. */
export interface ConnectionIdentity extends Omit<TrustedExecutionContext, 'runId' | 'traceId'> {
  effectiveCapabilities: string[]
}

/** Asks the host who is being served, and returns a copy of what it says. */
export async function readConnectionIdentity(host: McpHost): Promise<ConnectionIdentity> {
  const given: unknown = await host.getTrustedContextSeed()
  if (!isPlainObject(given)) {
    throw new OrvaneTavraMcpError('AUTH_REQUIRED', 'Orvane Tavra trusted session is unavailable')
  }
  const { actorId, initiatingUserId, agentId, scope, effectiveCapabilities } = given
  assertOpaqueId(actorId, 'actorId')
  assertOpaqueId(initiatingUserId, 'initiatingUserId')
  assertOpaqueId(agentId, 'agentId')
  if (!isPlainObject(scope)) throw new OrvaneTavraMcpError('AUTH_REQUIRED', 'Orvane Tavra scope is unavailable')
  const { type, id } = scope
  assertOpaqueId(type, 'scope.type')
  assertOpaqueId(id, 'scope.id')
  return {
    actorId,
    initiatingUserId,
    agentId,
    scope: { type, id },
    effectiveCapabilities: textsOf(effectiveCapabilities),
  }
}

/** Returns the texts of a list. Anything else counts as an empty list. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []
}

/** Whether both name the same person, agent and scope. What the connection may do can differ. */
export function isSameConnection(one: TrustedIds, other: TrustedIds): boolean {
  return (
    one.actorId === other.actorId &&
    one.initiatingUserId === other.initiatingUserId &&
    one.agentId === other.agentId &&
    one.scope?.type === other.scope?.type &&
    one.scope?.id === other.scope?.id
  )
}

type TrustedIds = Pick<ConnectionIdentity, 'actorId' | 'initiatingUserId' | 'agentId'> &
  Partial<Pick<ConnectionIdentity, 'scope'>>

/** Whether a grant, receipt or log entry is about the agent that is being served. */
export function isOfConnection(
  record: { ownerUserId: string; agentId: string },
  { initiatingUserId, agentId }: ConnectionIdentity,
): boolean {
  return record.ownerUserId === initiatingUserId && record.agentId === agentId
}
