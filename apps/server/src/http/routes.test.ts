/** Walks the table of routes itself, so that a new one is tried by strangers as soon as it stands there. */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/server.ts'
import { anAccountService } from '../accounts/test/account-service.ts'
import { query } from '../database/query.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope } from '../store/test/sharing.ts'
import { type Route, routes } from './routes.ts'

/** Everything of Ada's has this one id, herself included: whatever a path names by it is hers. */
const HERS = '11111111-1111-4111-8111-111111111111'
/**
 * Stands as ciphertext in Ada's sealed records, so finding it in any answer means that one of them
 * got out.
 */
const SECRET = 'YWRhJ3Mgc2VjcmV0'
const sealed = { version: 1, algorithm: 1, nonce: 'AAAA', ciphertext: SECRET } as const
const place = { itemId: HERS, vaultId: HERS, ownerUserId: HERS }

const accounts = anAccountService()
const { store } = accounts
let server: TestServer
beforeAll(async () => {
  const auth = { mode: 'accounts', accounts: accounts.service, devOutbox: accounts.outbox } as const
  server = await startTestServer({ store, auth })
  store.putKeyBundle(HERS, aKeyBundle({ userId: HERS, wrappedUserKey: sealed }))
  store.putVault(HERS, HERS, aVault({ id: HERS, userId: HERS, wrappedVaultKey: sealed }))
  store.putItem(HERS, HERS, anItem({ id: HERS, vaultId: HERS, userId: HERS, encryptedPayload: sealed }))
  // Takes `itemId` out, since the membership and the envelope are for the whole vault.
  const { itemId: _, ...vault } = place
  store.commitVaultShare(
    HERS,
    HERS,
    aMembership('ben', vault),
    aVaultKeyEnvelope('ben', { ...vault, ciphertext: SECRET }),
  )
  store.putItemShare(HERS, HERS, 'ben', anItemShare('ben', place))
})
afterAll(async () => {
  accounts.service.close()
  await server.stop()
})

/**
 * Built while the file loads, because `it.each` needs its rows before `beforeAll` runs. Addresses
 * are therefore made from the patterns alone, and the titles show `:id` in place of the long id.
 */
const table = routes.map((route) => {
  const address = addressOf(route)
  return { ...route, address, about: `${route.method} ${address.replaceAll(HERS, ':id')}` }
})

// Open routes are left out, as they answer without a proof. For the others an empty body must
// still give 401, not a complaint about the body.
it.each(table.filter((route) => !route.open))('$about needs a proof', async ({ method, address }) => {
  const before = rowsOfHers()
  const body = method === 'GET' ? undefined : {}
  expect(await server.send(method, address, { as: null, body })).toMatchObject({ status: 401 })
  expect(rowsOfHers()).toEqual(before)
})

it.each(table)('$about gives a stranger nothing of hers', async ({ method, address }) => {
  const before = rowsOfHers()
  // Sign-ups are counted by the hour.
  accounts.clock.advance(60 * 60_000)
  // A new account for each route, so that whatever one route does to it can't change the outcome
  // of the next.
  const eve = await accounts.signUp(`${crypto.randomUUID()}@example.org`)
  // Gives the stranger a real vault under her account's id, the one that `claimsOf` names as the
  // target when it moves the item.
  store.putVault(eve.accountId, eve.accountId, aVault({ id: eve.accountId, userId: eve.accountId }))
  for (const body of method === 'GET' ? [undefined] : claimsOf(eve.accountId)) {
    const headers = { authorization: `Bearer ${eve.sessionToken}` }
    const answer = await server.send(method, address, { as: null, headers, body })
    // Routes without an id in their path may succeed, since they can answer with the stranger's
    // own data. Those that name Ada's id must refuse, and a 5xx doesn't count as refusing.
    if (address.includes(HERS)) expect(answer.status).toBeGreaterThanOrEqual(400)
    expect(answer.status).toBeLessThan(500)
    expect(JSON.stringify(answer.body)).not.toContain(SECRET)
  }
  // Signing up adds rows too, but they don't contain Ada's id and so don't show up here.
  expect(rowsOfHers()).toEqual(before)
})

/**
 * Turns a route's pattern back into an address: `^\/api\/items\/([^/]+)$` loses its anchors and
 * backslashes, then each group becomes Ada's id. A group must hold no brackets of its own, because
 * the match ends at the first closing one.
 */
function addressOf({ path }: Route): string {
  return path.source
    .slice(1, -1)
    .replaceAll('\\', '')
    .replaceAll(/\(.+?\)/g, HERS)
}

/** What somebody sends who claims to be Ada, or to own what is hers, or moves it to a vault of their own. */
function claimsOf(stranger: string): object[] {
  const ownVault = aVault({ id: HERS, userId: stranger, revision: 2 })
  const ownItem = anItem({ id: HERS, vaultId: stranger, userId: stranger, revision: 2 })
  const shared = { vaultId: HERS, ownerUserId: stranger }
  const membership = aMembership(stranger, shared)
  const envelope = aVaultKeyEnvelope(stranger, shared)
  const share = anItemShare(HERS, { ...place, ownerUserId: stranger, envelope: null, status: 'revoked' })
  const plan = { vault: ownVault, item: ownItem, items: [ownItem], memberships: [], envelopes: [], shares: [] }
  const records = [aKeyBundle({ userId: HERS, revision: 2 }), ownVault, ownItem, share]
  // Gives five bodies: one with the fields of several kinds of request together, then each record
  // by itself. Revision 2 with `ifRevision: 1` poses as the next change to a record at revision 1.
  return [{ id: HERS, membership, envelope, plan }, ...records.map((record) => ({ record, ifRevision: 1 }))]
}

/**
 * Reads every table that the schema lists, so a new table is covered without a change here. Each
 * row carries its table's name, and comparing two results shows rows that were added, changed or
 * deleted.
 */
function rowsOfHers(): string[] {
  const tables = query<{ name: string }>(store.db, "SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  const rows = tables.flatMap(({ name }) => query<object>(store.db, `SELECT '${name}', * FROM "${name}"`).all())
  return rows.map((row) => JSON.stringify(row)).filter((row) => row.includes(HERS))
}
