/** What requests need of the gateway. */
import type { LendingVault, LiveContext } from '../../lending/lending-vault.ts'
import type { AuditTrail } from '../audit/audit-trail.ts'
import type { GatewayBudgetLedger } from '../budget/budget-ledger.ts'
import type { CallsUnderWay } from '../connections/calls-under-way.ts'
import type { Connections, GatewayConnection } from '../connections/connections.ts'
import { refusal } from '../gateway-error.ts'
import type { DearerCalls } from '../prices/dearer-calls.ts'
import type { FlowPolicySettings } from './flow-check.ts'
import type { GatewayRequest } from './gateway-listener.ts'
import type { ProviderFetch } from './provider-fetch.ts'

/** What a call needs of the gateway, whoever makes it: an AI app on this computer, or an agent with a cloud ticket. */
export interface CallParts {
  vault: Pick<LendingVault, 'withApiSecret'>
  budgetLedger: GatewayBudgetLedger
  dearerCalls: DearerCalls
  audit: AuditTrail
  upstream: ProviderFetch
  clock: () => number
  timeoutMs: number
  placeWaitMs: number
  /** Whether that vault is still the one that is unlocked. */
  isCurrent: (vault: LiveContext) => boolean
  isPaused: () => boolean
}

export interface GatewayParts extends CallParts {
  connections: Connections
  calls: CallsUnderWay
  flowPolicy?: (connectionId: string) => FlowPolicySettings
}

/** A request whose sender is known. */
export interface AppRequest extends GatewayRequest {
  connection: GatewayConnection
}

/** Returns why a connection can't be used just now, or null. */
export function refusalOf(connection: GatewayConnection, { connections, isCurrent, isPaused }: GatewayParts) {
  if (!isCurrent(connection)) return refusal(423, 'vault_locked')
  if (connections.isDead(connection)) return refusal(401, 'app_unauthorized')
  return isPaused() ? refusal(423, 'access_off') : null
}

export function assertUsable(connection: GatewayConnection, gateway: GatewayParts) {
  const refusal = refusalOf(connection, gateway)
  if (refusal) throw refusal
}
