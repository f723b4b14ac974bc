/** Walks the tables of routes themselves, so that a new one is tried by strangers as soon as it stands there. */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/test-server.ts'
import { anAccountService } from '../accounts/test/an-account-service.ts'
import { siteRoutes } from '../accounts-site/authority-v1.ts'
import { csrfTokenOf } from '../accounts-site/common/same-site.ts'
import { SESSION_COOKIE } from '../accounts-site/common/session-cookie.ts'
import { query } from '../database/query.ts'
import { ANYBODY } from '../http/routes.ts'
import { sha256Hex } from '../lib/tokens.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope } from '../store/test/a-share.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'
import { apiRoutes } from './api-routes.ts'

/** Of the web vault and of the accounts site: one page may then call every route. */
const ORIGIN = 'http://vault.example'
const CSRF_KEY = Buffer.alloc(32, 3)

/** Everything of Ada's has this one id, herself included: whatever a path names by it is hers. */
const HERS = '11111111-1111-4111-8111-111111111111'
const SECRET = 'YWRhJ3Mgc2VjcmV0'
const sealed = { version: 1, algorithm: 1, nonce: 'AAAA', ciphertext: SECRET } as const
const place = { itemId: HERS, vaultId: HERS, ownerUserId: HERS }

const accounts = anAccountService()
const { store } = accounts
let server: TestServer
beforeAll(async () => {
  const v1 = { origin: ORIGIN, csrfKey: CSRF_KEY }
  const auth = { mode: 'accounts', accounts: accounts.service, devOutbox: accounts.outbox, v1 } as const
  server = await startTestServer({ store, auth, webOrigin: ORIGIN })
  store.putKeyBundle(HERS, aKeyBundle({ userId: HERS, wrappedUserKey: sealed }))
  store.putVault(HERS, HERS, aVault({ id: HERS, userId: HERS, wrappedVaultKey: sealed }))
  store.putItem(HERS, HERS, anItem({ id: HERS, vaultId: HERS, userId: HERS, encryptedPayload: sealed }))
  const { itemId: _, ...vault } = place
  store.commitVaultShare(
    HERS,
    HERS,
    aMembership('ben', vault),
    aVaultKeyEnvelope('ben', { ...vault, ciphertext: SECRET }),
  )
  store.putItemShare(HERS, HERS, 'ben', anItemShare('ben', place))
  // Of two owners either can go, so nothing but being a stranger stands in the way.
  store.db.exec(`
    INSERT INTO orgs (id, name, created_at) VALUES ('${HERS}', '${SECRET}', 0);
    INSERT INTO org_memberships (org_id, account_id, role, state, generation, joined_at, updated_at)
      VALUES ('${HERS}', '${HERS}', 'owner', 'active', 1, 0, 0), ('${HERS}', 'ben', 'owner', 'active', 1, 0, 0);
    INSERT INTO org_invites (id, org_id, email, role, token_hash, invited_by, created_at, expires_at)
      VALUES ('${HERS}', '${HERS}', 'ben@example.org', 'member', '', '${HERS}', 0, ${Number.MAX_SAFE_INTEGER});
  `)
})
afterAll(async () => {
  accounts.service.close()
  await server.stop()
})

const table = [...apiRoutes, ...siteRoutes].map(({ method, path, callers }) => {
  const address = addressOf(path)
  return { method, open: callers === ANYBODY, address, about: `${method} ${address.replaceAll(HERS, ':id')}` }
})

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
  const eve = await accounts.signUp(`${crypto.randomUUID()}@example.org`)
  store.putVault(eve.accountId, eve.accountId, aVault({ id: eve.accountId, userId: eve.accountId }))
  for (const body of method === 'GET' ? [undefined] : claimsOf(eve.accountId)) {
    const answer = await server.send(method, address, { as: null, headers: proofsOf(eve.sessionToken), body })
    if (address.includes(HERS)) expect(answer.status).toBeGreaterThanOrEqual(400)
    expect(answer.status).toBeLessThan(500)
    expect(JSON.stringify(answer.body)).not.toContain(SECRET)
  }
  expect(rowsOfHers()).toEqual(before)
})

/** What the pages of the web vault and of the accounts site send for somebody who is signed in. */
function proofsOf(sessionToken: string) {
  return {
    authorization: `Bearer ${sessionToken}`,
    cookie: `${SESSION_COOKIE}=${sessionToken}`,
    origin: ORIGIN,
    'x-csrf-token': csrfTokenOf(CSRF_KEY, sha256Hex(sessionToken)),
    'content-type': 'application/json',
  }
}

function addressOf(path: RegExp): string {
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
  const company = { version: 1, name: 'Eve', role: 'member', email: 'eve@example.org' }
  return [{ id: HERS, membership, envelope, plan }, company, ...records.map((record) => ({ record, ifRevision: 1 }))]
}

function rowsOfHers(): string[] {
  const tables = query<{ name: string }>(store.db, "SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  const rows = tables.flatMap(({ name }) => query<object>(store.db, `SELECT '${name}', * FROM "${name}"`).all())
  return rows.map((row) => JSON.stringify(row)).filter((row) => row.includes(HERS))
}
