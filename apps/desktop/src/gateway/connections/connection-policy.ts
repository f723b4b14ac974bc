/** What the owner lets an app use, and what it may use a day. */
import { isVaultId } from '../../lib/plain-records.ts'
import { type GatewayApp, isGatewayApp, isKeyProvider, type KeyProvider } from '../apps-and-providers.ts'
import type { AppCap } from '../budget/app-budget.ts'
import { isCap } from '../budget/budget-rows.ts'
import { refuse } from '../gateway-error.ts'

/** For each provider the item that has its key. */
export type ProviderItems = Readonly<Partial<Record<KeyProvider, string>>>

export interface ConnectionPolicy {
  app: GatewayApp
  providers: readonly KeyProvider[]
  items: ProviderItems
  expiresAt: number
}

/** What a connection is asked for with. */
export interface GatewayConnectionPolicy extends Omit<ConnectionPolicy, 'items'> {
  items?: ProviderItems
  /** For every provider that `items` doesn't name. */
  itemId?: string
  dailyRequests?: number
  dailySpendCents?: number
}

/** Checks what a connection may use, and returns it built afresh. */
export function connectionPolicy(input: unknown): ConnectionPolicy {
  const { app, providers, items, itemId, expiresAt } = fieldsOf(input)
  const areProviders = Array.isArray(providers) && providers.length > 0 && providers.every(isKeyProvider)
  if (!isGatewayApp(app) || !areProviders || !Number.isFinite(expiresAt)) refuse(400, 'invalid_policy')

  const ids = new Set<KeyProvider>(providers)
  const itemsById = [...ids].map((provider) => [provider, fieldsOf(items)[provider] ?? itemId] as const)
  if (!itemsById.every(([, item]) => isVaultId(item))) refuse(400, 'invalid_policy')
  return { app, providers: [...ids], items: Object.fromEntries(itemsById), expiresAt: expiresAt as number }
}

/** Returns the one cap of a new connection. All connections of an app share it. */
export function policyCap(input: unknown): AppCap {
  const { dailyRequests, dailySpendCents, dailySpend } = fieldsOf(input)
  const isMoney = dailySpendCents !== undefined
  const amount = isMoney ? dailySpendCents : dailyRequests
  if (!isCap(amount) || (isMoney && dailyRequests !== undefined)) refuse(400, 'invalid_policy')
  // An older field, whose amount could mean anything.
  if (dailySpend !== undefined && dailySpend !== null) refuse(400, 'spend_cap_not_supported')
  return isMoney ? { kind: 'usd', cents: amount } : { kind: 'requests', limit: amount }
}

/** Returns a cap built afresh, or null: so many requests, or an object that says whether it counts requests or cents. */
export function givenCap(value: unknown): AppCap | null {
  if (isCap(value)) return { kind: 'requests', limit: value }
  const { kind, cents, limit } = fieldsOf(value)
  if (Object.keys(fieldsOf(value)).length !== 2) return null
  if (kind === 'usd' && isCap(cents)) return { kind, cents }
  return kind === 'requests' && isCap(limit) ? { kind, limit } : null
}

function fieldsOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}
