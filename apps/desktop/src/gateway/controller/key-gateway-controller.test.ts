/*
 * Tests the controller that connects apps to a gateway and hands each its settings. A mock stands
 * in for the writer of those settings, so a test can read the token from it, let it fail, or lock
 * the vault in the middle of it. When writing fails, the new connection must end up revoked and
 * the error must give away little. The later tests start and stop the listener, and use a
 * controller that has no vault.
 */
import { expect, it, vi } from 'vitest'
import { createGatewayAuditLedger } from '../audit/audit-ledger.ts'
import { createAsyncGatewayBudgetLedger } from '../budget/budget-ledger.ts'
import { rowsInMemory } from '../test/a-gateway.ts'
import { aLendingVault } from '../test/a-lending-vault.ts'
import { createKeyGatewayController } from './key-gateway-controller.ts'

const NOT_SAVED = 'App configuration was not saved. The new connection has been revoked.'

function aController(configWriter = vi.fn()) {
  const vault = aLendingVault()
  const keys = createKeyGatewayController({
    vault,
    budgetLedger: createAsyncGatewayBudgetLedger({ transact: rowsInMemory() }),
    auditLedger: createGatewayAuditLedger({ transact: rowsInMemory() }),
    configWriter,
  })
  const policy = { app: 'codex', providers: ['openai'], itemId: 'item-1', dailyRequests: 5 } as const
  const connect = () => keys.connect({ ...policy, expiresAt: Date.now() + 60_000 })
  return { keys, vault, configWriter, connect }
}

it('puts the token into the app’s settings, and nowhere else', async () => {
  const { keys, configWriter, connect } = aController()
  // What is left after `id` is compared exactly, so a token in the result would fail the test.
  const { id, ...connected } = await connect()
  expect(connected).toEqual({ app: 'codex', status: 'connected' })
  const [config] = configWriter.mock.lastCall!
  expect(config).toMatchObject({ app: 'codex', providers: ['openai'], baseUrl: await keys.listen() })
  const authorization = `Bearer ${config.token}`
  // An answer of 200 shows that the token given to the writer is the one that the gateway knows.
  const usage = await fetch(`${config.baseUrl}/tavra/usage`, { method: 'POST', headers: { authorization } })
  expect(usage.status).toBe(200)
  expect(JSON.stringify([id, keys.apps(), keys.activity()])).not.toContain(config.token)
  await keys.close()
})

it('connects nobody while the vault is locked', async () => {
  const { keys, vault, connect } = aController()
  vault.lock()
  await expect(connect()).rejects.toThrow('Unlock Tavra first.')
  // A refused connection mustn't leave a listener open behind it.
  expect(keys.listening).toBe(false)
})

it('takes a connection back when a lock comes before its settings are written', async () => {
  const { keys, vault, configWriter, connect } = aController()
  // The lock comes while the writer runs, so `validateSession` has to look at the vault at each
  // call. An answer kept from the start would still be true.
  configWriter.mockImplementation(({ validateSession }) => {
    expect(validateSession()).toBe(true)
    vault.lock()
    expect(validateSession()).toBe(false)
  })
  await expect(connect()).rejects.toThrow(NOT_SAVED)
  vault.unlock('ada')
  // A revoked connection stays in its owner's list, so it is looked up there after the vault is
  // open again.
  expect(keys.apps()).toMatchObject([{ revoked: true }])
  await keys.close()
})

// Each row has what the writer's error carries and what may be passed on. Lines pass only with a
// known code and in order: [3, 9] is kept, [9, 3] is dropped. An unknown code such as EACCES takes
// its path and lines with it.
it.each<[string, object, object]>([
  ['a code', { code: 'config_changed' }, { code: 'config_changed' }],
  ['lines in the way', { code: 'codex_legacy_config', lines: [3, 9] }, { code: 'codex_legacy_config', lines: [3, 9] }],
  ['lines that are none', { code: 'codex_legacy_config', lines: [9, 3] }, { code: 'codex_legacy_config' }],
  ['something else', { code: 'EACCES', path: '/home/ada', lines: [3, 9] }, {}],
])('tells of settings that could not be written no more than %s', async (_what, failure, told) => {
  const { keys, configWriter, connect } = aController()
  configWriter.mockRejectedValue(Object.assign(new Error('sk-secret'), failure))
  const error = await connect().catch((caught) => caught)
  expect(error.message).toBe(NOT_SAVED)
  // An error's message isn't among its enumerable fields, so JSON shows just what was added to it.
  expect(JSON.parse(JSON.stringify(error))).toEqual(told)
  expect(keys.apps()).toMatchObject([{ revoked: true }])
  await keys.close()
})

it('shares one listener among all who ask, and serves again after a stop', async () => {
  const { keys } = aController()
  // Neither call waits for the other, so the second asks while the first is still starting.
  const [first, same] = await Promise.all([keys.listen(), keys.listen()])
  expect(same).toBe(first)
  // Not awaited yet, so that the next `listen` comes while the stop is under way.
  const stopping = keys.stopListener()
  const next = await keys.listen()
  await stopping
  expect(next).toBe(first)
  // A request without a token gets 401, which still proves that something listens at the address.
  expect((await fetch(`${next}/tavra/usage`, { method: 'POST' })).status).toBe(401)
  await keys.close()
  await expect(keys.listen()).resolves.toBe(next)
})

it('tries again after a failed start', async () => {
  // Fails once and then works. Were the failed start kept for later callers, the second `listen`
  // would fail too.
  const listen = vi.fn().mockRejectedValueOnce(new Error('EMFILE')).mockResolvedValue('http://127.0.0.1:1')
  const keys = createKeyGatewayController({ gatewayFactory: () => ({ listen }) as never })
  await expect(keys.listen()).rejects.toThrow('EMFILE')
  expect(keys.listening).toBe(false)
  expect(await keys.listen()).toBe('http://127.0.0.1:1')
})

it('connects nobody without a vault', async () => {
  const keys = createKeyGatewayController()
  expect([keys.providers(), keys.apps(), keys.activity()]).toEqual([['openai', 'openrouter', 'anthropic'], [], []])
  expect(keys.auditStatus()).toEqual({ mode: 'memory', state: 'volatile', pending: 0 })
  await expect(keys.connect({} as never)).rejects.toThrow('Main-process vault integration is not available yet.')
  // `revoke` throws at once and so needs a function around it, while `connect` and `setCap` return
  // promises that reject.
  expect(() => keys.revoke('id')).toThrow('app_not_owned')
  await expect(keys.setCap('id', 7)).rejects.toThrow('app_not_owned')
  // The cap is checked before the connection: 7 is a valid cap and gets as far as `app_not_owned`,
  // 0 does not.
  await expect(keys.setCap('id', 0)).rejects.toThrow('invalid_cap')
})
