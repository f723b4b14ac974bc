/*
 * Runs a whole gateway and looks at it from two sides: the owner calls its methods, and a
 * connected app sends it requests over HTTP. Each test gets its own gateway from `aGateway`, along
 * with the vault and the provider behind it, and may pass in a clock or a ledger. The tests follow
 * a connection from its policy and caps to its end by expiry, lock, pause or stop. What happens
 * beside an answer, such as a row in the record, is polled for and not expected at once.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { expect, it, vi } from 'vitest'
import { createGatewayAuditLedger } from './audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from './budget/budget-ledger.ts'
import type { GatewayConnectionPolicy } from './connections/connection-policy.ts'
import { aGateway, CHAT, CHAT_ROUTE, rowsInMemory } from './test/a-gateway.ts'

const A_MINUTE = 60_000

it('shows its owner what each app may use and has used', async () => {
  const { gateway, connect } = await aGateway()
  // The provider is named twice here, but the owner sees it once.
  const app = await connect({ providers: ['openai', 'openai'], items: { openai: 'item-2' }, dailyRequests: 5 })
  await app.send(CHAT_ROUTE, CHAT)
  expect(gateway.apps()).toEqual([
    {
      id: app.id,
      app: 'codex',
      providers: ['openai'],
      items: { openai: 'item-2' },
      createdAt: expect.any(Number),
      revokedAt: null,
      dailyRequests: 5,
      expiresAt: expect.any(Number),
      revoked: false,
      requests: 1,
    },
  ])
  await expect.poll(() => gateway.activity()).toMatchObject([{ id: app.id, provider: 'openai', status: 200 }])
  expect(gateway.auditStatus()).toEqual({ mode: 'durable', state: 'ready', pending: 0 })
})

// "constructor" and "__proto__" can be found on every plain object, so a bare lookup in a table of
// names would take them for known ones.
it.each<[string, object, string]>([
  ['an app that nobody knows', { app: 'constructor' }, 'invalid_policy'],
  ['no provider', { providers: [] }, 'invalid_policy'],
  ['a provider that nobody knows', { providers: ['openai', '__proto__'] }, 'invalid_policy'],
  ['a provider without an item', { itemId: undefined, items: { openai: 'item-1' } }, 'invalid_policy'],
  ['two caps', { dailySpendCents: 5, dailyRequests: 5 }, 'invalid_policy'],
  ['a cap of nothing', { dailyRequests: 0 }, 'invalid_policy'],
  ['a cap above the highest', { dailySpendCents: 100_001 }, 'invalid_policy'],
  ['an older form of cap', { dailySpend: 5 }, 'spend_cap_not_supported'],
  ['an end in the past', { expiresAt: 1 }, 'expired_policy'],
])('refuses to connect an app with %s', async (_what, policy, code) => {
  const { gateway, connect } = await aGateway()
  await expect(connect(policy as Partial<GatewayConnectionPolicy>)).rejects.toMatchObject({ status: 400, code })
  // A refused policy must not leave half a connection in the list.
  expect(gateway.apps()).toEqual([])
})

it('changes what an app may use from its next call on, but revives nothing', async () => {
  // The clock runs like the real one until a test sets it to a fixed time.
  const clock = vi.fn(Date.now)
  const { gateway, connect } = await aGateway({ clock })
  const app = await connect({ providers: ['openai'] })
  expect((await app.send('/anthropic/messages', CHAT)).status).toBe(403)
  // An item for a provider has no effect unless the providers are given with it: `item-1` stays.
  expect(gateway.update(app.id, { items: { openai: 'other' } }).items).toEqual({ openai: 'item-1' })
  // The first is a valid provider, but comes without an item. It is accepted below, together with
  // `item-3`.
  for (const providers of [['anthropic'], null]) {
    expect(() => gateway.update(app.id, { providers } as never)).toThrow('invalid_policy')
  }
  // An end at the present moment counts as past.
  expect(() => gateway.update(app.id, { expiresAt: clock() })).toThrow('expired_policy')
  const expiresAt = clock() + A_MINUTE
  const changed = gateway.update(app.id, { providers: ['anthropic'], items: { anthropic: 'item-3' }, expiresAt })
  expect(changed).toMatchObject({ providers: ['anthropic'], items: { anthropic: 'item-3' }, expiresAt })
  expect((await app.send('/anthropic/messages', CHAT)).status).toBe(200)

  // The time is exactly the end, not a moment later, and the token is refused already. Moving the
  // end afterwards doesn't bring it back.
  clock.mockReturnValue(expiresAt)
  expect((await app.send('/anthropic/messages', CHAT)).status).toBe(401)
  expect(() => gateway.update(app.id, { expiresAt: expiresAt + A_MINUTE })).toThrow('app_unauthorized')
})

it('keeps the cap of an app when it is connected again, until the owner changes it', async () => {
  const { gateway, connect } = await aGateway()
  const first = await connect({ dailySpendCents: 50 })
  await connect({ dailyRequests: 7 })
  // The second connection asked for 7 requests a day, yet shows the 50 cents of the first.
  // Otherwise an app could get rid of its cap by connecting again.
  expect(gateway.apps()).toMatchObject([{ dailySpendCents: 50 }, { dailySpendCents: 50, spentTodayNanos: 0 }])
  gateway.revoke(first.id)
  // A bare number counts requests, an object with `usd` counts cents. Either replaces the other
  // kind of cap, and the connection stays revoked.
  expect(await gateway.setCap(first.id, 7)).toMatchObject({ dailyRequests: 7, requests: 0, revoked: true })
  expect(await gateway.setCap(first.id, { kind: 'usd', cents: 3 })).toMatchObject({ dailySpendCents: 3 })
  for (const cap of [0, 1.5, '7', null, { kind: 'usd', limit: 5 }, { kind: 'usd', cents: 5, limit: 5 }]) {
    await expect(gateway.setCap(first.id, cap)).rejects.toThrow('invalid_cap')
  }
})

it('makes room for a new connection by forgetting those that have ended', async () => {
  const { gateway, connect } = await aGateway()
  // 128 connections are the most. A revoked one keeps its place in the list until a new one needs
  // it, so there are 128 again at the end, without the sixth.
  const apps = await Promise.all(Array.from({ length: 128 }, () => connect()))
  await expect(connect()).rejects.toMatchObject({ status: 429, code: 'app_limit' })
  gateway.revoke(apps[5]!.id)
  await connect()
  expect(gateway.apps()).toHaveLength(128)
  expect(gateway.apps().some(({ id }) => id === apps[5]!.id)).toBe(false)
})

it('ends everything at a lock, even if the vault itself fails to lock', async () => {
  const { gateway, vault, provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = () => new Promise(() => {})
  const waiting = app.send(CHAT_ROUTE, CHAT)
  // The call has to be with the provider before the lock comes. A call that arrives after the lock
  // gets 401, as the later one does, and not 423.
  await expect.poll(() => provider.requests).toHaveLength(1)
  vault.lock = () => {
    throw new Error('stuck')
  }
  // The error of the vault must not come out here, nor keep the gateway from ending its calls and
  // connections.
  gateway.lock()
  expect((await waiting).status).toBe(423)
  expect([gateway.context(), gateway.apps()]).toEqual([null, []])
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(401)
  await expect(connect()).rejects.toThrow('vault_locked')
})

it('shows the next owner nothing of the last one, and ends what is left of it', async () => {
  const { gateway, vault, connect } = await aGateway()
  const app = await connect()
  await app.send(CHAT_ROUTE, CHAT)
  // The vault is locked directly, without the gateway's own `lock`, and then opened for somebody
  // else. The gateway has to notice the change of owner by itself.
  vault.lock()
  vault.unlock('grace')
  expect([gateway.apps(), gateway.activity()]).toEqual([[], []])
  expect(() => gateway.revoke(app.id)).toThrow('app_not_owned')
  await connect()
  // A connection of the new owner doesn't make the old token valid again.
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(401)
})

it('keeps apps out while access is off, and lets the same tokens in again', async () => {
  const { gateway, provider, connect } = await aGateway()
  const app = await connect()
  provider.answer = () => new Promise(() => {})
  const waiting = app.send(CHAT_ROUTE, CHAT)
  await expect.poll(() => provider.requests).toHaveLength(1)
  expect(gateway.setPaused(true)).toBe(true)
  // The open call is broken off as well. Only its failure is checked, not a certain status.
  expect((await waiting).ok).toBe(false)
  expect(await (await app.send(CHAT_ROUTE, CHAT)).json()).toEqual({ error: 'access_off' })
  gateway.setPaused(false)
  // The provider has to answer again, or the next call would wait forever.
  provider.answer = (_request, response) => response.writeHead(200, { 'content-type': 'application/json' }).end('{}')
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(200)
  expect(() => gateway.setPaused('yes' as never)).toThrow('invalid_pause')
})

it('serves nobody once a row of its record may be missing', async () => {
  const transact = vi.fn(rowsInMemory())
  const { gateway, connect } = await aGateway({ auditLedger: createGatewayAuditLedger({ transact }) })
  const app = await connect()
  // Just one write fails, and only after the app has connected. The call still gets its answer,
  // but the ledger stays faulted although later writes would succeed.
  transact.mockRejectedValueOnce(new Error('ENOSPC'))
  expect((await app.send(CHAT_ROUTE, CHAT)).status).toBe(200)
  // The next call has to wait for this state, or it could slip through before the failure is
  // known.
  await expect.poll(() => gateway.auditStatus()).toEqual({ mode: 'durable', state: 'faulted', pending: 0 })
  expect(await (await app.send(CHAT_ROUTE, CHAT)).json()).toEqual({ error: 'audit_storage_unavailable' })
  await expect(connect()).rejects.toMatchObject({ status: 503, code: 'audit_storage_unavailable' })
})

it('keeps the latest calls in memory when it has no ledger for them', async () => {
  const { gateway, connect } = await aGateway({ auditLedger: undefined })
  const app = await connect()
  await app.send(CHAT_ROUTE, CHAT)
  await expect.poll(() => gateway.activity()).toMatchObject([{ status: 200, model: 'gpt-5' }])
  expect(gateway.auditStatus()).toEqual({ mode: 'memory', state: 'volatile', pending: 0 })
})

it('serves nobody after a stop, keeps its address from others, and has none after its end', async () => {
  const { gateway, origin, connect } = await aGateway()
  const app = await connect()
  await gateway.stop()
  await expect(app.send(CHAT_ROUTE, CHAT)).rejects.toThrow()
  // Whoever listened there would read what connected apps still send.
  const stranger = createServer().listen(Number(new URL(origin).port), '127.0.0.1')
  // `once` rejects on an error while it waits for another event, but resolves with it when the
  // error is what it waits for.
  expect(await once(stranger, 'error')).toMatchObject([{ code: 'EADDRINUSE' }])
  const next = await gateway.listen()
  expect(next).toBe(origin)
  const authorization = `Bearer ${app.token}`
  // The gateway listens at its old address again, but a stop has ended the connections, so the
  // token is worth nothing.
  expect((await fetch(`${next}${CHAT_ROUTE}`, { method: 'POST', headers: { authorization } })).status).toBe(401)
  await gateway.stop()
  // Not awaited, so that `close` comes while the gateway is still starting. A start under way must
  // fail then, and so must each later one.
  const starting = gateway.listen()
  await gateway.close()
  await expect(starting).rejects.toThrow('gateway_closed')
  await expect(gateway.listen()).rejects.toMatchObject({ status: 503, code: 'gateway_closed' })
  await expect(connect()).rejects.toThrow('gateway_closed')
})

it('leaves no connection behind when a lock comes while it is made', async () => {
  const transact = rowsInMemory()
  const budgetLedger = createAsyncGatewayBudgetLedger({ transact })
  const { gateway, connect } = await aGateway({ budgetLedger })
  const connecting = connect()
  // This runs before anything that `connect` waits for can settle, so the lock falls between its
  // beginning and its end.
  gateway.lock()
  await expect(connecting).rejects.toMatchObject({ status: 423, code: 'vault_locked' })
})
