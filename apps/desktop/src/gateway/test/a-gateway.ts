import { setTimeout as wait } from 'node:timers/promises'
import type { Transact } from '@orvane-tavra/durable-rows'
import { onTestFinished } from 'vitest'
import { createGatewayAuditLedger } from '../audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from '../budget/budget-ledger.ts'
import type { GatewayConnectionPolicy } from '../connections/connection-policy.ts'
import { createKeyGateway, type KeyGatewayOptions } from '../key-gateway.ts'
import { aLendingVault } from './a-lending-vault.ts'
import { aProvider, upstreamTo } from './a-provider.ts'
import { arrivalsAt } from './arrivals.ts'

export const CHAT = { model: 'gpt-5', messages: [{ role: 'user', content: 'Hello' }] }
export const CHAT_ROUTE = '/openai/chat/completions'
export const MESSAGES = '/anthropic/messages'
export const TO_CLAUDE = { ...CHAT, model: 'claude-opus-5', max_tokens: 1000 }
/** A connection with every provider. */
export const ALL = { providers: ['openai', 'anthropic', 'openrouter'] } as const
const A_WEEK_MS = 7 * 24 * 60 * 60 * 1000

/** A ledger's rows in memory. A disk would take some milliseconds for each change. */
export function rowsInMemory({ writeMs = 0 } = {}): Transact {
  let rows: unknown[] = []
  return async (transform) => {
    if (writeMs > 0) await wait(writeMs)
    rows = structuredClone([...transform(structuredClone(rows))])
    return { committed: true }
  }
}

/** A ledger's rows, on a disk that may be busy. */
export function aSlowDisk() {
  const store = rowsInMemory()
  let free = Promise.resolve()
  const transact: Transact = (transform) => free.then(() => store(transform))
  /** Writes nothing more until the returned function is called. */
  function holdUp() {
    const { promise, resolve } = Promise.withResolvers<void>()
    free = promise
    return resolve
  }
  return { transact, holdUp }
}

/** A gateway that listens, with an app connected to it, and stand-ins for the providers behind it. */
export async function aGateway(options: KeyGatewayOptions = {}) {
  const provider = await aProvider()
  const vault = aLendingVault()
  const gateway = createKeyGateway({
    vault,
    budgetLedger: createAsyncGatewayBudgetLedger({ transact: rowsInMemory() }),
    auditLedger: createGatewayAuditLedger({ transact: rowsInMemory() }),
    upstream: upstreamTo(provider),
    // On a busy machine, a call may keep its place for longer than a second.
    placeWaitMs: 20_000,
    ...options,
  })
  const origin = await gateway.listen()
  onTestFinished(async () => {
    await gateway.close()
    provider.stop()
  })

  async function connect(policy: Partial<GatewayConnectionPolicy> = {}) {
    const allowed = { app: 'codex', providers: ['openai', 'anthropic'], itemId: 'item-1' } as const
    const cap = policy.dailySpendCents ? {} : { dailyRequests: 100 }
    const { id, token } = await gateway.register({ ...allowed, ...cap, expiresAt: Date.now() + A_WEEK_MS, ...policy })
    /** Sends a request as the app does. */
    async function send(path: string, body: unknown, request: RequestInit = {}) {
      const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}`, ...request.headers }
      const text = typeof body === 'string' ? body : JSON.stringify(body)
      return fetch(`${origin}${path}`, { method: 'POST', body: text, ...request, headers })
    }
    return { id, token, send }
  }
  return { gateway, vault, provider, origin, arrived: arrivalsAt(origin), connect }
}
