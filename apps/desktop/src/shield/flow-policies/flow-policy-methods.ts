/*
 * Lets the owner read and change the flow rule of a connected app. Reading goes straight to the
 * stored settings and needs a vault that is already unlocked. A change is checked first, then
 * waits for an unlock, and then goes to the policies, which store it and put it in force. Both
 * look again at the owner and the connection after waiting for storage, because a lock can come
 * meanwhile.
 */
import type { FlowPolicy } from '@orvane-tavra/desktop-bridge'
import { isKeyProvider } from '../../gateway/apps-and-providers.ts'
import { NOTHING_CHECKED } from '../../gateway/requests/flow-check.ts'
import { liveConnections } from '../owner-connections.ts'
import { refuse } from '../sentences/shield-error.ts'
import type { ShieldParts, UnlockedOwner } from '../shield-parts.ts'
import type { createFlowPolicies } from './flow-policies.ts'

export function createFlowPolicyMethods(parts: ShieldParts, policies: ReturnType<typeof createFlowPolicies>) {
  const { settings, clock } = parts

  // The id may be of any type: strict comparison finds nothing for a wrong one, and the callers
  // refuse.
  function connectionOf({ runtime }: UnlockedOwner, connectionId: unknown) {
    return liveConnections(runtime, clock()).find(({ id }) => id === connectionId)
  }

  /** Never asks the owner to unlock: the screens show it beside an app. */
  async function flowPolicy(connectionId: unknown): Promise<FlowPolicy> {
    const owner = parts.unlockedOwner()
    if (!owner) refuse('Unlock Tavra first.')
    const { tickets, flowPolicies } = await settings.readOwner(owner.ownerId)
    const ticket = tickets.find(({ id }) => id === connectionId)
    if (!ticket || ticket.revokedAt !== null || !owner.isCurrent() || !connectionOf(owner, ticket.id)) {
      refuse("That app isn't connected.")
    }
    // A copy, so that a caller can't change the shared default.
    return flowPolicies[ticket.id] ?? { ...NOTHING_CHECKED }
  }

  async function setFlowPolicy(connectionId: unknown, input: unknown): Promise<FlowPolicy> {
    // Comes before the unlock, so that malformed input never opens the unlock window.
    const rule = ruleIn(input)
    const owner = await parts.requireUnlocked()
    const connection = connectionOf(owner, connectionId)
    // An empty list passes, which makes a strict rule that allows no provider possible.
    if (!connection || !rule.allowedProviders.every((provider) => connection.providers.includes(provider))) {
      refuse('Choose only providers this connection can use.')
    }
    const stored = await policies.change(owner, connection.id, rule)
    // The rule may already be stored when this refuses.
    if (!owner.isCurrent() || !connectionOf(owner, connection.id)) refuse('Unlock Tavra first.')
    // The stored object may also be the one in force, so the caller gets its own list.
    return { ...stored, allowedProviders: [...stored.allowedProviders] }
  }

  return { flowPolicy, setFlowPolicy }
}

function ruleIn(input: unknown) {
  const { strict, allowedProviders } = Object(input) as Record<string, unknown>
  const areProviders = Array.isArray(allowedProviders) && allowedProviders.every(isKeyProvider)
  // A set drops repeats: `['openai', 'openai']` has size 1 but length 2, and is refused.
  if (typeof strict !== 'boolean' || !areProviders || new Set(allowedProviders).size < allowedProviders.length) {
    refuse("Those flow settings aren't valid.")
  }
  return { strict, allowedProviders: [...allowedProviders] }
}
