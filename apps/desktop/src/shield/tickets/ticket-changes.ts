/** What the owner changes about a connected app: what it may use, and when that ends. */
import { type KeyProvider, PROVIDER_IDS } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'
import type { GatewayConnectionView } from '../../gateway/key-gateway.ts'
import { liveConnections, revokeWhere } from '../owner-connections.ts'
import { assertConnectionId, fieldsOf } from '../page-input.ts'
import { recheckItems } from '../provider-keys/provider-items.ts'
import { refusal, refuse } from '../sentences/shield-error.ts'
import type { ShieldParts, UnlockedOwner } from '../shield-parts.ts'
import { assertCanCall, keysOf, providersIn } from './app-keys.ts'
import { gatewayCap, shownCap } from './daily-cap.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const SPANS_MS = new Map<unknown, number>([
  ['1d', DAY_MS],
  ['7d', 7 * DAY_MS],
  ['30d', 30 * DAY_MS],
])

export function createTicketChanges({ settings, clock, ...parts }: ShieldParts) {
  async function updateTicket(id: unknown, change: unknown): Promise<true> {
    assertConnectionId(id)
    const fields = fieldsOf(change)
    const owner = await parts.requireUnlocked()
    await parts.inTurn(async () => {
      try {
        await update(id, fields, owner)
      } catch (error) {
        // A lock ends the connection, and its own sentence would lead the owner nowhere.
        throw owner.isCurrent() ? error : refusal('Unlock Tavra first.')
      }
    })
    return true
  }

  /** Checks all of the change before any of it takes effect. */
  async function update(id: string, { rules, expiresIn, dailyCap }: Record<string, unknown>, owner: UnlockedOwner) {
    const { keys } = owner.runtime
    const connection = liveConnection(id, owner)
    const { providerKeys } = await settings.readOwner(owner.ownerId)
    const items = rules === undefined ? null : itemsUnder(rules, connection, providerKeys)
    if (items) await recheckItems(owner, items)
    const changed = {
      ...(items && { providers: providersIn(items), items }),
      ...(expiresIn !== undefined && { expiresAt: clock() + spanMs(expiresIn) }),
    }
    const cap = dailyCap === undefined ? null : gatewayCap(dailyCap)
    // Without them there, the app would know nothing of a provider that it may use.
    if (items) await parts.addProviders(connection.app, providersIn(items))

    // The owner may have revoked it in the meantime.
    liveConnection(id, owner)
    // The one part that can still be refused comes first.
    if (cap) {
      await keys.setCap(id, cap)
      liveConnection(id, owner)
    }
    await settings.changeOwner(owner.ownerId, ({ tickets }) => {
      const ticket = tickets.find((other) => other.id === id)
      if (ticket) Object.assign(ticket, changed, cap && { dailyCap: shownCap(cap) })
    })
    // Whatever has ended the access since, the app gets the change when it's renewed.
    if (findLive(id, owner)) keys.update(id, changed)
  }

  function findLive(id: string, { runtime }: UnlockedOwner): GatewayConnectionView | undefined {
    return liveConnections(runtime, clock()).find((other) => other.id === id)
  }

  function liveConnection(id: string, owner: UnlockedOwner): GatewayConnectionView {
    const connection = findLive(id, owner)
    if (!connection) refuse("That app's access has ended. Renew it first.")
    return connection
  }

  /** Also works while the vault is locked. The lock has ended the connection then, and the ticket can't be renewed any more. */
  async function revoke(id: unknown): Promise<true> {
    assertConnectionId(id)
    await settings.changeOwner(endUse(id), ({ tickets }) => {
      const ticket = tickets.find((other) => other.id === id)
      if (ticket) ticket.revokedAt ??= clock()
    })
    return true
  }

  /** The app's settings keep the token, which opens nothing any more. */
  async function disconnect(id: unknown): Promise<true> {
    assertConnectionId(id)
    await settings.changeOwner(endUse(id), (stored) => {
      stored.tickets = stored.tickets.filter((ticket) => ticket.id !== id)
    })
    return true
  }

  /** Stops the app or the agent at once, whatever becomes of the stored ticket, and returns whose ticket it is. */
  function endUse(id: string): string {
    const ownerId = parts.lastOwner()
    if (!ownerId) refuse('Unlock Tavra first.')
    const owner = parts.unlockedOwner()
    if (owner) revokeWhere(owner.runtime, (connection) => connection.id === id)
    const runtime = parts.runtime()
    // A lock has only paused an agent elsewhere.
    if (runtime?.keys.cloudAdmission?.get(id)) runtime.cloud?.revoke(id)
    return ownerId
  }

  return { updateTicket, revoke, disconnect }
}

/** Returns the keys that a connected app has under these rules. */
function itemsUnder(input: unknown, { app, items }: GatewayConnectionView, keys: ProviderItems): ProviderItems {
  const rules = fieldsOf(input, "Those rules aren't valid.")
  const chosen = Object.values(rules)
  if (chosen.includes('ask')) refuse("Asking each time isn't available yet. Choose Allowed or Never.")
  if (!chosen.every((rule) => rule === 'allowed' || rule === 'never')) refuse("Those rules aren't valid.")

  const allowed = PROVIDER_IDS.filter((provider) => rules[provider] === 'allowed')
  if (allowed.length === 0) refuse('Use Revoke to stop an app completely.')
  assertCanCall(app, allowed)
  const available = { ...keys, ...items }
  const missing = allowed.find((provider: KeyProvider) => !available[provider])
  if (missing) refuse(`Choose a ${missing} key in Shield's Keys first.`)
  return keysOf(allowed, available)
}

function spanMs(expiresIn: unknown): number {
  const span = SPANS_MS.get(expiresIn)
  if (!span) refuse("Access can't be set to never end yet. Pick up to 30 days.")
  return span
}
