/** A connected app as its owner sees it. */
import type { ProviderRule, ShieldTicket, ShieldWarning } from '@orvane-tavra/desktop-bridge'
import type { GatewayConfigLauncher } from '../../app-settings/launcher/gateway-config-launcher.ts'
import { type GatewayApp, type KeyProvider, PROVIDER_IDS } from '../../gateway/apps-and-providers.ts'
import type { AppCap } from '../../gateway/budget/app-budget.ts'
import type { GatewayConnectionView } from '../../gateway/key-gateway.ts'
import type { StoredTicket } from '../settings/shield-settings.ts'
import { NANOS_PER_DOLLAR, shownCap } from './daily-cap.ts'

interface TicketState {
  /** The app's connection, if it's alive. */
  connection: GatewayConnectionView | undefined
  isLocked: boolean
  /** The cap under which the app's next call will count. */
  cap: AppCap | undefined
  /** In calls or nano-dollars, as the cap is. */
  usedToday: number
  /** No connection from before this time is alive. */
  bootTime: number
}

export function ticketView(ticket: StoredTicket, state: TicketState): ShieldTicket {
  const { connection, cap, usedToday } = state
  const { providers, items } = connection ?? ticket
  const dailyCap = cap ? shownCap(cap) : ticket.dailyCap
  return {
    id: ticket.id,
    app: ticket.app,
    items: { ...items },
    rules: rulesFor(providers),
    dailyCap,
    spentToday: dailyCap.kind === 'usd' ? usedToday / NANOS_PER_DOLLAR : usedToday,
    expiresAt: isoTime(endOf(ticket, state)),
    revokedAt: ticket.revokedAt === null ? null : isoTime(ticket.revokedAt),
  }
}

/** Returns when an app's access ends or has ended. */
function endOf({ expiresAt, revokedAt, endedAt, createdAt }: StoredTicket, state: TicketState): number {
  if (revokedAt !== null) return expiresAt
  if (state.connection) return state.connection.expiresAt
  // The screens say then that every app has to be renewed.
  if (state.isLocked) return expiresAt
  return Math.min(expiresAt, endedAt ?? Math.max(state.bootTime, createdAt))
}

export function rulesFor(providers: readonly KeyProvider[]): Record<KeyProvider, ProviderRule> {
  const rules = PROVIDER_IDS.map((provider) => [provider, providers.includes(provider) ? 'allowed' : 'never'])
  return Object.fromEntries(rules)
}

export function isoTime(timeMs: number): string {
  return new Date(timeMs).toISOString()
}

/** Tells of credentials with which the app could call a provider past Shield. Revoking its access doesn't end those. */
export function warningsAbout(app: GatewayApp, { competing }: GatewayConfigLauncher): { warnings?: ShieldWarning[] } {
  const warnings = competing(app)
  return warnings.length > 0 ? { warnings } : {}
}
