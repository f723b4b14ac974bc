/**
 * What a new connection has in common with the earlier ones of the same agent.
 *
 * While one of the agent's tokens works, a new connection joins it: it gets the same passport and the same grants, but for
 * those that answer another connection's request. Once all tokens have ended, it begins anew, without the old passport.
 * Grants that were given unasked, and that no connection has used yet, go to the next one.
 */

import type { AgentCalls } from '../../lib/agent-calls.ts'
import { grantState } from '../agents/grants/grant-state.ts'
import { credentialStatus } from '../agents/identities/agent-tokens.ts'

export type AccessCalls = Pick<
  AgentCalls,
  'listAgentCredentials' | 'listAgentGrantsWithBindings' | 'listAgentPassportVersions'
>

export interface EarlierAccess {
  /** The agent holds a token that works, or a grant. */
  hasAccess: boolean
  /** A new connection gets what the agent was given unasked. */
  isShared: boolean
  /** The agent's last passport had Never rules, and a new connection begins without them. */
  losesNeverRules: boolean
}

/** Returns the earlier access of each agent by its id. */
export async function readEarlierAccess(
  calls: AccessCalls,
  agentIds: readonly string[],
  now = Date.now(),
): Promise<ReadonlyMap<string, EarlierAccess>> {
  const [tokens, { records, bindings }] = await Promise.all([
    calls.listAgentCredentials(),
    calls.listAgentGrantsWithBindings(),
  ])

  async function accessOf(agentId: string): Promise<EarlierAccess> {
    const ownTokens = tokens.filter((token) => token.agentId === agentId)
    const grants = records.filter((grant) => grant.agentId === agentId && grantState(grant, now) === 'active')
    const isConnected = ownTokens.some((token) => credentialStatus(token, now) === 'active')
    // The server lists the newest token first.
    const lastInstall = isConnected ? undefined : ownTokens[0]?.agentUid
    return {
      hasAccess: isConnected || grants.length > 0,
      isShared: isConnected || grants.some(({ id }) => !Object.hasOwn(bindings, id)),
      losesNeverRules: lastInstall !== undefined && (await hasNeverRules(calls, lastInstall)),
    }
  }
  return new Map(await Promise.all(agentIds.map(async (id) => [id, await accessOf(id)] as const)))
}

async function hasNeverRules(calls: AccessCalls, agentUid: string): Promise<boolean> {
  const newest = (await calls.listAgentPassportVersions(agentUid)).at(-1)
  return newest?.rows.some(({ mode }) => mode === 'never') ?? false
}
