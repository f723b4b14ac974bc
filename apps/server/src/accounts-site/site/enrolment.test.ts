/*
 * Checks enrolment through the HTTP route: repeated requests, generations after a deletion,
 * malformed input, an account that is being deleted, and a site without Kol. The tests share one
 * site and one person. Memberships are cleared before each test, but the idempotency keys stay, so
 * each test makes fresh random keys. States that need another process, such as `suspended`, are
 * written straight to the database.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { recordDeletion } from '../../../test/deletion-operation.ts'
import { createClientRegistry } from '../clients/client-registry.ts'
import { type AccountsSite, startAccountsSite } from '../test/accounts-site.ts'

let site: AccountsSite
let ada: Awaited<ReturnType<AccountsSite['person']>>
beforeAll(async () => {
  site = await startAccountsSite()
  ada = await site.person('ada@example.org')
})
afterAll(() => site.stop())
beforeEach(() => site.db.exec('DELETE FROM account_app_memberships'))

/**
 * Gives either the error code or the generation, so one `expect` covers both outcomes.
 */
async function enrol(app: string, expectedGeneration: unknown, idempotencyKey: unknown = randomUUID()) {
  const { body } = await ada.change('POST', `/v1/apps/${app}/enrol`, { version: 1, expectedGeneration, idempotencyKey })
  return body.error ?? body.generation
}
/**
 * Changes all rows, so a test may rely on it only for the memberships it has made itself.
 */
const setState = (state: string) => site.db.exec(`UPDATE account_app_memberships SET state = '${state}'`)

it('enrols once, and answers a repeated request with the same generation', async () => {
  const key = randomUUID()
  expect(await enrol('mirel', null, key)).toBe(1)
  // The repeated request is answered from the stored key, even though the membership has been
  // deleted since. The last line of the test checks that the repeat hasn't brought it back.
  setState('deleted')
  expect(await enrol('mirel', null, key)).toBe(1)
  // The same key with another generation or for another app is a different request, hence a
  // conflict.
  expect(await enrol('mirel', 1, key)).toBe('idempotency_conflict')
  expect(await enrol('kol', null, key)).toBe('idempotency_conflict')
  expect(site.store.appMembership(ada.accountId, 'mirel')).toMatchObject({ state: 'deleted' })
})

it('starts a new generation after a deletion, but only when the request names the deleted one', async () => {
  expect(await enrol('kol', 1)).toBe('generation_mismatch')
  expect(await enrol('kol', null)).toBe(1)
  // While the membership is active the expected generation doesn't matter, so even 7 gets the
  // current 1.
  expect(await enrol('kol', 7)).toBe(1)
  setState('suspended')
  expect(await enrol('kol', 1)).toBe('deletion_pending')
  setState('deleted')
  expect(await enrol('kol', null)).toBe('generation_mismatch')
  expect(await enrol('kol', 1)).toBe(2)
})

it.each([
  ['a generation of 0', 0, randomUUID()],
  ['a generation as text', '1', randomUUID()],
  ['a key in capitals', null, randomUUID().toUpperCase()],
  ['no key', null, null],
])('refuses %s', async (_about, generation, key) => {
  expect(await enrol('mirel', generation, key)).toBe('invalid_request')
})

// The first `exec` of the request records the deletion before it runs its own statement. A check
// made earlier in the request would miss this, so the test passes only if the check comes after
// that point.
it('refuses when another server begins to delete the account just before the transaction', async () => {
  const exec = site.db.exec.bind(site.db)
  vi.spyOn(site.db, 'exec').mockImplementationOnce((sql) => {
    recordDeletion(site.db, ada.accountId, { state: 'pending' })
    exec(sql)
  })
  expect(await enrol('kol', null)).toBe('account_deleting')
  // The site is shared, so the account must not stay in deletion for the tests that follow.
  site.db.exec('DELETE FROM deletion_operations')
})

it('knows Kol only where Kol is registered', async () => {
  const small = await startAccountsSite(createClientRegistry({}))
  const eve = await small.person('eve@example.org')
  const body = { version: 1, expectedGeneration: null, idempotencyKey: randomUUID() }
  expect(await eve.change('POST', '/v1/apps/kol/enrol', body)).toMatchObject({ status: 404 })
  expect((await eve.read('/v1/session')).body.memberships).toEqual({ mirel: null, tavra: null })
  await small.stop()
})
