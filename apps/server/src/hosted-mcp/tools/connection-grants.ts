/**
 * The list of a connection's grants, each with what the owner's rules make of it at this moment.
 *
 * An agent can have thousands of grants and ask for the list again and again. So the list is made in parts, with a turn
 * for other requests after each. What the account's other agents have isn't read.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { SafeGrant } from '@orvane-tavra/tavra-mcp/tools'
import { type AccessSources, createAccessContext } from '../../agents/access/overview/access-context.ts'
import { accessOf } from '../../agents/access/overview/access-rows.ts'
import { EFFECTIVE_MODES } from '../../agents/access/overview/grant-view.ts'
import type { InstallAccess } from '../../agents/access/overview/install-access.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { inTurns, keepTurn } from '../../http/turns.ts'
import { remember } from '../../lib/remember.ts'
import { finish } from '../../lib/steps.ts'
import type { HostedCall } from '../endpoint/mcp-endpoint.ts'
import { safeGrant } from './agent-view.ts'

/** They take a millisecond or two. */
const GRANTS_IN_A_PART = 100

interface AskedGrants extends Pick<HostedCall, 'request' | 'assertConnected'> {
  withRevoked: boolean
  /** Whether a grant of the agent's name is the connection's own. */
  isOwn: (grantId: string) => boolean
}

/** Returns the last changed first. Once the client has left or the connection has ended, the list isn't finished. */
export async function listConnectionGrants(
  sources: AccessSources,
  { userId, agentId, agentUid }: AgentPrincipal,
  { withRevoked, isOwn, request, assertConnected }: AskedGrants,
): Promise<SafeGrant[]> {
  const { store } = sources
  const grantBoundTo = remember((grantId: string) => sources.credentials?.grantBoundTo(userId, grantId) ?? null)
  // An earlier install may have had the same name, and its grants aren't this one's.
  const isOfInstall = (grantId: string) => (grantBoundTo(grantId) ?? agentUid) === agentUid
  const ids = store.listAgentGrantIds(userId, agentId, { withRevoked })
  const found = await inParts(ids, (id) => (isOfInstall(id) ? store.getAgentGrant(userId, id) : null))
  const grants = found.filter((grant) => grant !== null)

  const bound = grants.filter(({ id }) => grantBoundTo(id)).map(({ id }) => [id, agentUid] as const)
  const context = createAccessContext(sources, userId, { grants, bindings: new Map(bound) })
  const access = accessOf(sources, context, agentUid, true)
  // A vault can have thousands of exceptions to go through. They are kept for the views.
  await inParts(grants, ({ target }) => inTurns(request, access.itemExceptions(target)))
  const own = await inParts(grants, (grant) => (isOwn(grant.id) ? viewOf(access, grant) : null))
  return own.filter((grant) => grant !== null)

  async function inParts<From, To>(all: readonly From[], make: (one: From) => To | Promise<To>): Promise<To[]> {
    const made: To[] = []
    for (const one of all) {
      made.push(await make(one))
      if (made.length % GRANTS_IN_A_PART > 0) continue
      await keepTurn(request)
      request.signal.throwIfAborted()
      assertConnected()
    }
    return made
  }
}

function viewOf(access: InstallAccess, grant: AccessGrant): SafeGrant {
  // The owner's rules are about uses. They say nothing about a grant for anything else.
  if (!grant.operations.includes('USE')) return safeGrant(grant, { effectiveMode: 'unknown' })
  const effectiveMode = EFFECTIVE_MODES[access.decideGrant(grant, grant.target).decision]
  return safeGrant(grant, { effectiveMode, ...finish(access.itemExceptions(grant.target)) })
}
