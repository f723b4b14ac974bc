/**
 * The gateway through which AI apps use the owner's keys.
 *
 * An app gets an address on this computer and a token of its own instead of a key. The key is lent to one call at a time,
 * and the app never sees it. A lock ends every connection at once: apps have to be connected again after it.
 *
 * Without a vault, nobody can be connected.
 */

import { setTimeout as pause } from 'node:timers/promises'
import type { LendingVault, LiveContext } from '../lending/lending-vault.ts'
import { isVaultId } from '../lib/plain-records.ts'
import { PROVIDER_IDS } from './apps-and-providers.ts'
import type { GatewayAuditLedger } from './audit/audit-ledger.ts'
import { createDurableTrail, createMemoryTrail } from './audit/audit-trail.ts'
import type { GatewayBudgetLedger } from './budget/budget-ledger.ts'
import { createCallsUnderWay } from './connections/calls-under-way.ts'
import {
  type ConnectionPolicy,
  connectionPolicy,
  type GatewayConnectionPolicy,
  givenCap,
  policyCap,
} from './connections/connection-policy.ts'
import { createConnections, type GatewayConnection } from './connections/connections.ts'
import { refusal, refuse } from './gateway-error.ts'
import { createDearerCalls } from './prices/dearer-calls.ts'
import type { FlowPolicySettings } from './requests/flow-check.ts'
import { createGatewayListener, type GatewayListener } from './requests/gateway-listener.ts'
import type { CallParts } from './requests/gateway-parts.ts'
import { createRequestHandler } from './requests/handle-request.ts'
import { fetchFromProvider, type ProviderFetch } from './requests/provider-fetch.ts'
import { utcDay } from './utc-day.ts'

/** What the gateway lends to the admission of cloud tickets. */
export interface CloudParts extends CallParts {
  /** The unlocked vault, if there is one. */
  context: () => LiveContext | null
}

/** What the gateway has to know of the admission that it was given. */
export interface CloudCalls {
  endAll(reason: string): unknown
}

export interface KeyGatewayOptions<Cloud extends CloudCalls = CloudCalls> {
  vault?: Pick<LendingVault, 'isUnlocked' | 'context' | 'lock' | 'withApiSecret'>
  budgetLedger?: GatewayBudgetLedger
  /** Without it, the latest calls are kept in memory. */
  auditLedger?: GatewayAuditLedger
  upstream?: ProviderFetch
  clock?: () => number
  /** How long one call may take. Models write for minutes. */
  timeoutMs?: number
  /** How long a call waits while others have all places. */
  placeWaitMs?: number
  /** Keeps the port when this gateway closes, for the one that takes its place. Without it, the port goes with the gateway. */
  listener?: GatewayListener
  /** What the owner lets flow out through a connection. Without it, nothing is checked. */
  flowPolicy?: (connectionId: string) => FlowPolicySettings
  /** Makes the admission of cloud tickets. Without it there are none. */
  makeCloudAdmission?: (parts: CloudParts) => Cloud
}

/** How long the end waits for calls that it has broken off. */
const CLOSING_MS = 1000

/** A connection as its owner sees it. */
export type GatewayConnectionView = ReturnType<KeyGateway['apps']>[number]
export type KeyGateway<Cloud extends CloudCalls = CloudCalls> = ReturnType<typeof createKeyGateway<Cloud>>

export function createKeyGateway<Cloud extends CloudCalls = CloudCalls>({
  vault,
  budgetLedger,
  auditLedger,
  upstream = fetchFromProvider,
  clock = Date.now,
  timeoutMs = 600_000,
  placeWaitMs = 1000,
  listener: lentListener,
  flowPolicy,
  makeCloudAdmission,
}: KeyGatewayOptions<Cloud> = {}) {
  const connections = createConnections({ clock })
  const calls = createCallsUnderWay(placeWaitMs)
  const audit = auditLedger ? createDurableTrail(auditLedger, stopForGood) : createMemoryTrail()
  const parts: CallParts = {
    vault: vault!,
    budgetLedger: budgetLedger!,
    dearerCalls: createDearerCalls(),
    audit,
    upstream,
    clock,
    timeoutMs,
    placeWaitMs,
    isCurrent: (other) => isSame(other, context()),
    isPaused: () => isPaused,
  }
  const handle = createRequestHandler({ ...parts, connections, calls, flowPolicy })
  const listener = lentListener ?? createGatewayListener()

  let isClosed = false
  let isPaused = false
  /** A gateway that can't trust its vault or its record serves nobody until a new one is made. */
  let isFaulted = false
  /** The vault that `lock` has shut out, even if the vault itself has failed to lock. */
  let blocked: LiveContext | null = null
  const cloud = makeCloudAdmission?.({ ...parts, context }) ?? null

  const today = () => utcDay(clock())

  function stopForGood() {
    isFaulted = true
    invalidateUses()
  }

  // The owner

  function context(): LiveContext | null {
    if (isFaulted || !vault) return null
    try {
      const live = vault.isUnlocked() ? vault.context() : null
      if (!live || !isVaultId(live.ownerId) || isSame(live, blocked)) return null
      return { ownerId: live.ownerId, generation: live.generation }
    } catch {
      isFaulted = true
      return null
    }
  }

  function lock() {
    try {
      blocked = vault?.context() ?? blocked
      vault?.lock()
    } catch {
      isFaulted = true
    } finally {
      invalidateUses()
    }
  }

  // Connections

  /** Hands out the token of the new connection, this once. */
  async function register(policy: GatewayConnectionPolicy) {
    if (isClosed) refuse(503, 'gateway_closed')
    await audit.ready()
    const owner = context()
    if (!owner) refuse(423, 'vault_locked')
    if (!budgetLedger) refuse(503, 'budget_storage_unavailable')
    const allowed = connectionPolicy(policy)
    const cap = policyCap(policy)
    if (allowed.expiresAt <= clock()) refuse(400, 'expired_policy')

    for (const connection of connections.all()) if (!isSame(connection, owner)) end(connection)
    assertRoom()
    // If the app has a cap already, that one stays.
    const configured = await budgetLedger.configure({ ownerId: owner.ownerId, app: allowed.app, day: today(), ...cap })
    if (!configured.ok) refuse(503, 'invalid_budget_storage')
    if (isClosed || !isSame(owner, context())) refuse(423, 'vault_locked')
    assertRoom()
    const { connection, token } = connections.add(allowed, owner)
    return { id: connection.id, token, baseUrl: listener.origin }
  }

  function assertRoom() {
    if (!connections.makeRoom(calls.has)) refuse(429, 'app_limit')
  }

  function end(connection: GatewayConnection) {
    connections.revoke(connection)
    calls.abort(connection.id)
  }

  /** Takes a connection back, whoever it belongs to. */
  function discardRegistration(id: string): boolean {
    const connection = connections.get(id)
    if (connection) end(connection)
    return connection !== undefined
  }

  function revoke(id: unknown): boolean {
    end(ownConnection(id))
    return true
  }

  function invalidateUses() {
    for (const connection of connections.all()) end(connection)
  }

  function ownConnection(id: unknown): GatewayConnection {
    const connection = connections.get(id)
    if (!connection || connection.ownerId !== context()?.ownerId) refuse(403, 'app_not_owned')
    return connection
  }

  /** Changes what a live connection may use from its next call on. */
  function update(id: string, change: Partial<Pick<ConnectionPolicy, 'providers' | 'items' | 'expiresAt'>>) {
    const connection = ownConnection(id)
    if (connections.isDead(connection)) refuse(401, 'app_unauthorized')
    const { providers, items = connection.items, expiresAt = connection.expiresAt } = change
    const next = providers === undefined ? connection : connectionPolicy({ ...connection, providers, items })
    if (!(Number.isFinite(expiresAt) && expiresAt > clock())) refuse(400, 'expired_policy')
    Object.assign(connection, { providers: next.providers, items: next.items, expiresAt })
    return view(connection)
  }

  /** Replaces the daily cap of a connection's app, which all of that app's connections share. */
  async function setCap(id: unknown, value: unknown) {
    const cap = givenCap(value)
    if (!cap) refuse(400, 'invalid_cap')
    const connection = ownConnection(id)
    const owner = context()
    const { ownerId, app } = connection
    const configured = await budgetLedger!.configure({ ownerId, app, day: today(), ...cap }, { replace: true })
    if (!configured.ok) {
      const isMoneySpent = configured.reason === 'budget_kind_change_today'
      throw isMoneySpent ? refusal(409, configured.reason) : refusal(503, 'invalid_budget_storage')
    }
    if (!isSame(owner, context())) refuse(423, 'vault_locked')
    return view(connection)
  }

  function view(connection: GatewayConnection) {
    const { id, app, ownerId, createdAt, revokedAt, expiresAt } = connection
    const cap = budgetLedger!.cap(ownerId, app)
    const used = budgetLedger!.used(ownerId, app, today())
    const isMoney = cap?.kind === 'usd'
    return {
      id,
      app,
      providers: [...connection.providers],
      items: { ...connection.items },
      createdAt,
      revokedAt,
      ...(isMoney ? { dailySpendCents: cap.cents } : { dailyRequests: cap?.limit }),
      expiresAt,
      revoked: revokedAt !== null,
      ...(isMoney ? { spentTodayNanos: used } : { requests: used }),
    }
  }

  function apps() {
    const ownerId = context()?.ownerId
    return connections.all().flatMap((connection) => (connection.ownerId === ownerId ? view(connection) : []))
  }

  function activity() {
    const owner = context()
    return owner ? audit.read(owner.ownerId) : []
  }

  /** Keeps every app out without ending its connection, or lets them in again. */
  function setPaused(value: boolean): boolean {
    if (typeof value !== 'boolean') refuse(400, 'invalid_pause')
    isPaused = value
    if (isPaused) calls.abort()
    return isPaused
  }

  // The listener

  async function listen(): Promise<string> {
    if (isClosed) refuse(503, 'gateway_closed')
    const origin = await listener.listen(handle, 2 * timeoutMs)
    if (!isClosed) return origin
    await leavePort()
    refuse(503, 'gateway_closed')
  }

  /** Serves nobody until the next `listen`. */
  async function stop() {
    invalidateUses()
    listener.rest(handle)
  }

  async function leavePort() {
    listener.rest(handle)
    if (!lentListener) await listener.stop()
  }

  async function close() {
    isClosed = true
    cloud?.endAll('gateway_closed')
    lock()
    // A call that was never sent would count until midnight if the app ended before it is handed back.
    await Promise.all([leavePort(), Promise.race([calls.done(), pause(CLOSING_MS, undefined, { ref: false })])])
  }

  return {
    register,
    invalidateUses,
    discardRegistration,
    revoke,
    lock,
    context,
    apps,
    providers: () => PROVIDER_IDS,
    setPaused,
    isPaused: () => isPaused,
    update,
    setCap,
    auditStatus: () => audit.status,
    activity,
    listen,
    stop,
    close,
    /** The admission of cloud tickets, or null. */
    cloud,
  }
}

function isSame(one: LiveContext | null, other: LiveContext | null): boolean {
  return !!one && !!other && one.ownerId === other.ownerId && one.generation === other.generation
}
