/**
 * Connects apps, and renews their access.
 *
 * An app has one connection: a new one takes the place of all that came before. A lock ends every connection, also the one
 * that is being made. Whatever has failed because of that, the owner reads that it was the lock.
 */
import type { ConnectedApp, FlowPolicy, ShieldCap } from '@orvane-tavra/desktop-bridge'
import type { GatewayConfigLauncher } from '../../app-settings/launcher/gateway-config-launcher.ts'
import type { GatewayApp } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'
import { revokeWhere } from '../owner-connections.ts'
import { assertConnectionId, connectableApp, fieldsOf } from '../page-input.ts'
import { recheckItems } from '../provider-keys/provider-items.ts'
import { refuse } from '../sentences/shield-error.ts'
import { type AnyTicket, isOfApp, type OwnerSettings, type StoredTicket } from '../settings/shield-settings.ts'
import type { ShieldParts, UnlockedOwner } from '../shield-parts.ts'
import { chosenKeys, keysFor, keysOf, providersIn } from './app-keys.ts'
import { DEFAULT_CAPS, gatewayCap, shownCap } from './daily-cap.ts'
import { isoTime, rulesFor, warningsAbout } from './ticket-view.ts'

/** What an app is to get. */
interface Access {
  app: GatewayApp
  items: ProviderItems
  dailyCap: ShieldCap
  backup?: boolean
  /** The ticket that is renewed, and what the app's calls may reach under it. */
  renewedId?: string
  flowPolicy?: FlowPolicy
}

const WEEK_MS = 7 * 24 * 60 * 60 * 1000

export function createAppConnector(parts: ShieldParts) {
  const { settings, launcher, clock } = parts

  async function connect(request: unknown): Promise<ConnectedApp> {
    const { app: name, providers, backup } = fieldsOf(request)
    const app = connectableApp(name, launcher)
    return connectInTurn(await parts.requireUnlocked(), ({ providerKeys }) => {
      const keys = providers === undefined ? providerKeys : chosenKeys(providers, providerKeys)
      return { app, items: keysFor(app, keys), dailyCap: DEFAULT_CAPS[app], backup: backup === true }
    })
  }

  async function renew(id: unknown): Promise<ConnectedApp> {
    assertConnectionId(id)
    return connectInTurn(await parts.requireUnlocked(), ({ providerKeys, tickets, flowPolicies }) => {
      const renewed = renewableTicket(tickets, id)
      const app = connectableApp(renewed.app, launcher)
      // A key that the owner has replaced or taken away doesn't come back with an old ticket.
      const items = keysOf(renewed.providers, providerKeys)
      if (providersIn(items).length === 0) refuse("Choose a provider key in Shield's Keys first.")
      return { app, items, dailyCap: renewed.dailyCap, renewedId: id, flowPolicy: flowPolicies[id] }
    })
  }

  /** What the app gets is decided in its turn, by the settings of that moment. */
  function connectInTurn(owner: UnlockedOwner, decide: (settings: OwnerSettings) => Access): Promise<ConnectedApp> {
    return parts.inTurn(async () => {
      try {
        assertUnlocked(owner)
        const stored = await settings.readOwner(owner.ownerId)
        const access = decide(stored)
        settings.assertRoom(otherTickets(stored, access.app))
        return await giveAccess(owner, access)
      } catch (error) {
        assertUnlocked(owner)
        throw error
      }
    })
  }

  async function giveAccess(owner: UnlockedOwner, access: Access): Promise<ConnectedApp> {
    const { app, items, dailyCap, backup = false, renewedId, flowPolicy } = access
    const providers = providersIn(items)
    const cap = gatewayCap(dailyCap)
    await recheckItems(owner, items)

    const limit = cap.kind === 'usd' ? { dailySpendCents: cap.cents } : { dailyRequests: cap.limit }
    const policy = { app, providers, items, expiresAt: clock() + WEEK_MS, ...limit }
    const { id } = await parts.connectApp(owner, policy, { backup, flowPolicy })
    try {
      // Their tokens have just been replaced in the app's settings.
      revokeWhere(owner.runtime, (other) => other.app === app && other.id !== id)
      assertUnlocked(owner)
      // An app that had a cap already keeps that one.
      const capInForce = owner.runtime.capOf(owner.ownerId, app) ?? cap
      const ticket = {
        id,
        app,
        providers,
        items,
        dailyCap: shownCap(capInForce),
        expiresAt: policy.expiresAt,
        createdAt: clock(),
        endedAt: null,
        revokedAt: null,
      }
      await storeTicket(owner.ownerId, ticket, renewedId)
      assertUnlocked(owner)
      return connectedApp(ticket, launcher)
    } catch (error) {
      // Without a stored ticket, its owner would have no way to see or revoke it.
      revokeWhere(owner.runtime, (connection) => connection.id === id)
      throw error
    }
  }

  /** Puts a ticket in the place of all that the app had. */
  async function storeTicket(ownerId: string, ticket: StoredTicket, renewedId?: string) {
    const flowPolicy = await settings.changeOwner(ownerId, (stored) => {
      // The owner may have revoked it in the meantime.
      if (renewedId) renewableTicket(stored.tickets, renewedId)
      stored.tickets = [...otherTickets(stored, ticket.app), ticket]
      const kept = renewedId && stored.flowPolicies[renewedId]
      if (kept) stored.flowPolicies[ticket.id] = kept
      return kept
    })
    // It may have been changed in the meantime, too.
    if (flowPolicy) parts.publishFlowPolicy(ticket.id, flowPolicy)
  }

  return { connect, renew }
}

function assertUnlocked(owner: UnlockedOwner) {
  if (!owner.isCurrent()) refuse('Tavra locked while connecting. Unlock and connect again.')
}

/** Returns the tickets that stay when an app gets a new one. */
function otherTickets({ tickets }: OwnerSettings, app: GatewayApp): AnyTicket[] {
  return tickets.filter((ticket) => !isOfApp(ticket) || ticket.app !== app)
}

function renewableTicket(tickets: readonly AnyTicket[], id: string): StoredTicket {
  const ticket = tickets.filter(isOfApp).find((other) => other.id === id)
  if (!ticket || ticket.revokedAt !== null) refuse("That app can't be renewed. Connect it again.")
  return ticket
}

function connectedApp({ id, app, providers, dailyCap, expiresAt }: StoredTicket, launcher: GatewayConfigLauncher) {
  const ticket = { rules: rulesFor(providers), dailyCap, expiresAt: isoTime(expiresAt) }
  return { id, ticket, ...warningsAbout(app, launcher) }
}
