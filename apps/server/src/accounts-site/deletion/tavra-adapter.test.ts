/*
 * Checks the adapter that deletes a vault on a signed instruction, first by calling it directly
 * and then over mutual TLS. Each test gets its own store, clock and member, with a vault and a
 * membership of generation 1, so tests may delete rows or break the database freely. Most of them
 * send an intent through a helper that returns either the receipt or the refusal's code, and then
 * look at whether the vault is still there.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DeletionOrder } from '../../accounts/deletion/deletion-order.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import { aVault } from '../../store/test/records.ts'
import type { AuthorityError } from '../common/authority-error.ts'
import { createTavraDeletionAdapter, DELETION_ADAPTER_PATH } from './tavra-adapter.ts'
import { COORDINATOR, type Deletions, deletions, ISSUER, intentKeys, privateKey } from './test/deletions.ts'
import { coordinator, mirel, send, startPeerServer } from './test/peers.ts'

let service: Deletions
let ada: string
let adapter: ReturnType<typeof createTavraDeletionAdapter>
beforeEach(async () => {
  service = deletions()
  ada = (await service.member('ada')).accountId
  const { store, clock } = service
  adapter = createTavraDeletionAdapter({
    store,
    intentKeys,
    coordinatorIdentity: COORDINATOR,
    issuer: ISSUER,
    now: clock.now,
  })
})
afterEach(() => service.close())

/**
 * Shared by the intents below unless a test overrides it, so sending a second one repeats the same
 * operation. A test that wants a new operation passes another id.
 */
const operationId = randomUUID()
/**
 * Signs a new intent at each call. The changes are spread last, so they win over these defaults,
 * which match the membership that the member starts with.
 */
const intent = (changes: Partial<DeletionOrder> = {}) =>
  service.intentOf(ada, { aud: 'tavra', operationId, generations: { mirel: null, tavra: 1 }, ...changes })

/** Returns the receipt, or the code of the refusal. */
function receive(instruction: string, authenticatedServiceIdentity = COORDINATOR) {
  try {
    return adapter.receive({ intent: instruction, authenticatedServiceIdentity })
  } catch (error) {
    return (error as AuthorityError).code
  }
}
/**
 * A null generation for tavra instructs the adapter on the understanding that the account has no
 * membership here.
 */
const withoutMembership = { generations: { mirel: null, tavra: null } }

it('deletes once, and gives the same receipt ever after', () => {
  const receipt = {
    version: 1,
    operationId,
    app: 'tavra',
    subjectHash: sha256Hex(ada),
    generation: 1,
    result: 'deleted',
    completedAt: new Date(service.clock.now()).toISOString(),
  }
  expect(receive(intent())).toEqual(receipt)
  expect(service.store.holdsVault(ada)).toBe(false)

  // With the clock moved on, a newly made receipt would have a later completedAt. Equality below
  // therefore shows that the time of the first deletion is kept.
  service.clock.advance(60_000)
  service.store.putVault(ada, 'new', aVault({ id: 'new', userId: ada }))
  service.store.enrolApp(ada, 'tavra', 1)
  // The repeat names another action but the same operation, so it gets the first receipt, and the
  // vault stored since then stays.
  expect(receive(intent({ action: 'tavra-data-delete' }))).toEqual(receipt)
  expect(service.store.holdsVault(ada)).toBe(true)
  // A new operation is checked against the current membership. Enrolling again has given that
  // another generation than 1, so the late instruction is refused.
  expect(receive(intent({ operationId: randomUUID() }))).toBe('generation_mismatch')
})

it('confirms that somebody is no member only when they have no membership and no vault', () => {
  expect(receive(intent(withoutMembership))).toBe('binding_conflict')
  service.db.exec('DELETE FROM account_app_memberships')
  // Now the intent expects generation 1 and finds no membership. The next one expects none, but is
  // refused because the vault is still there.
  expect(receive(intent())).toBe('generation_mismatch')
  expect(receive(intent(withoutMembership))).toBe('binding_conflict')
  service.db.exec('DELETE FROM key_bundles; DELETE FROM vaults')
  // The result is 'deleted' although the generation is null, because the store still reported
  // something removed. The next operation finds nothing left and gets 'absent'.
  expect(receive(intent(withoutMembership))).toMatchObject({ result: 'deleted', generation: null })
  expect(receive(intent({ ...withoutMembership, operationId: randomUUID() }))).toMatchObject({ result: 'absent' })
})

it('keeps a vault that somebody begins while the instruction waits for the database', () => {
  const { store, db } = service
  db.exec('DELETE FROM account_app_memberships; DELETE FROM key_bundles; DELETE FROM vaults')
  // Bound before the spy is installed, so the replacement can run the real statement without
  // calling itself.
  const exec = db.exec.bind(db)
  // Stores a vault just before the first statement that the adapter executes. The refusal shows
  // that the check for a vault comes after that point and not ahead of it.
  const waiting = vi.spyOn(db, 'exec').mockImplementationOnce((sql) => {
    store.putVault(ada, 'new', aVault({ id: 'new', userId: ada }))
    exec(sql)
  })
  expect(receive(intent(withoutMembership))).toBe('binding_conflict')
  expect(waiting).toHaveBeenCalled()
  expect(store.holdsVault(ada)).toBe(true)
})

// Each case is a function because the table is built before beforeEach has set the account and the
// service. In the last case the intent expects generation 2 while the membership has 1.
it.each([
  ['from somebody else', 'unauthorised', () => receive(intent(), 'mirel.example')],
  ['for Mirel', 'wrong_audience', () => receive(intent({ aud: 'mirel' }))],
  ["to delete Mirel's data", 'wrong_action', () => receive(intent({ action: 'mirel-data-delete' }))],
  ['of an earlier membership', 'generation_mismatch', () => receive(intent({ generations: { mirel: 1, tavra: 2 } }))],
])('refuses an instruction %s', (_about, code, work) => {
  expect(work()).toBe(code)
  expect(service.store.holdsVault(ada)).toBe(true)
})

it('answers that the instruction can be repeated when the database fails', () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  // SQLite now refuses writes, which stands for a failing database. Once writing is possible
  // again, the same operation succeeds, so the failed attempt has left nothing behind that blocks
  // it.
  service.db.exec('PRAGMA query_only = true')
  expect(receive(intent())).toBe('storage_unavailable')
  expect(logged).toHaveBeenCalledOnce()
  service.db.exec('PRAGMA query_only = false')
  expect(receive(intent())).toMatchObject({ result: 'deleted' })
  logged.mockRestore()
})

it('takes instructions over mutual TLS from the one service that may give them', async () => {
  // Connections without an accepted certificate are let through the handshake, so that the handler
  // itself answers them with 401.
  const url = await startPeerServer(adapter.handle, coordinator, { rejectUnauthorized: false })
  // A function, so that each request carries a freshly signed intent.
  const body = () => ({ version: 1, intent: intent() })
  const refused = (status: number, error: string) => ({ status, body: { version: 1, error } })
  const at = url + DELETION_ADAPTER_PATH

  expect(await send(coordinator, `${url}/v1/deletions`, body())).toMatchObject(refused(404, 'not_found'))
  expect(await send(coordinator, at, '', { method: 'GET' })).toMatchObject(refused(405, 'method_not_allowed'))
  expect(await send({}, at, body())).toMatchObject(refused(401, 'unauthorised'))
  expect(await send(mirel, at, body())).toMatchObject(refused(401, 'unauthorised'))
  const asText = { headers: { 'content-type': 'text/plain' } }
  expect(await send(coordinator, at, body(), asText)).toMatchObject(refused(400, 'invalid_request'))
  expect(await send(coordinator, at, { ...body(), more: 1 })).toMatchObject(refused(400, 'invalid_request'))
  // One byte more than 16 × 1024, sent as blanks: the size is refused before the content matters.
  expect(await send(coordinator, at, ' '.repeat(16_385))).toMatchObject(refused(413, 'payload_too_large'))
  expect(await send(coordinator, at, { version: 1, intent: 'x' })).toEqual({
    headers: expect.objectContaining({
      'content-type': 'application/json; charset=utf-8',
      'cache-control': 'no-store',
    }),
    ...refused(401, 'invalid_intent'),
  })
  // An empty query string doesn't change the route. This is the first request here that deletes
  // anything, as the earlier ones were all refused.
  expect(await send(coordinator, `${at}?`, body())).toMatchObject({ status: 200, body: { result: 'deleted' } })
})

it('is not set up without a key or without somebody to take instructions from', () => {
  const options = { store: service.store, intentKeys, coordinatorIdentity: COORDINATOR, issuer: ISSUER }
  const needs = 'adapter needs pinned keys and the coordinator identity'
  expect(() => createTavraDeletionAdapter({ ...options, intentKeys: new Map() })).toThrow(needs)
  expect(() => createTavraDeletionAdapter({ ...options, coordinatorIdentity: '' })).toThrow(needs)
  // A private key in PEM form is accepted as well, since Node derives the public key from it.
  const pem = privateKey.export({ type: 'pkcs8', format: 'pem' })
  expect(() => createTavraDeletionAdapter({ ...options, intentKeys: new Map([['k', pem]]) })).not.toThrow()
  // A key of another type is refused when the adapter is created, not when the first instruction
  // arrives.
  expect(() => createTavraDeletionAdapter({ ...options, intentKeys: new Map([['k', mirel.key]]) })).toThrow(
    'intent keys must be Ed25519',
  )
})
