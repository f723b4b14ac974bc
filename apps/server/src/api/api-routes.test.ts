/** Calls every row of the route tables as a stranger, so that a new route is tested as soon as it is in its table. */
import { isDeepStrictEqual } from 'node:util'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/test-server.ts'
import { anAccountService } from '../accounts/test/an-account-service.ts'
import { siteRoutes } from '../accounts-site/authority-v1.ts'
import { csrfTokenOf } from '../accounts-site/common/same-site.ts'
import { SESSION_COOKIE } from '../accounts-site/common/session-cookie.ts'
import { aGrant, anApproval } from '../agents/test/records.ts'
import { query } from '../database/query.ts'
import { ANYBODY } from '../http/routes.ts'
import { sha256Hex } from '../lib/tokens.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope } from '../store/test/a-share.ts'
import { aKeyBundle, anItem, aVault } from '../store/test/records.ts'
import { apiRoutes } from './api-routes.ts'

/** The origin of both the web vault and the accounts site, so that one page may call every route. */
const ORIGIN = 'http://vault.example'
const CSRF_KEY = Buffer.alloc(32, 3)

/** The one id of Ada's account and of everything that she has. So every path with this id names something of hers. */
const ADA = '11111111-1111-4111-8111-111111111111'
const SECRET = 'YWRhJ3Mgc2VjcmV0'
const sealed = { version: 1, algorithm: 1, nonce: 'AAAA', ciphertext: SECRET } as const
const place = { itemId: ADA, vaultId: ADA, ownerUserId: ADA }

const accounts = anAccountService()
const { store } = accounts
let server: TestServer
beforeAll(async () => {
  const v1 = { origin: ORIGIN, csrfKey: CSRF_KEY }
  const hosted = { remoteMcp: true, publicOrigin: 'https://vault.example' }
  const auth = { mode: 'accounts', accounts: accounts.service, devOutbox: accounts.outbox, v1, ...hosted } as const
  server = await startTestServer({ store, auth, webOrigin: ORIGIN, cloudTickets: true })
  store.putKeyBundle(ADA, aKeyBundle({ userId: ADA, wrappedUserKey: sealed }))
  store.putVault(ADA, ADA, aVault({ id: ADA, userId: ADA, wrappedVaultKey: sealed }))
  store.putItem(ADA, ADA, anItem({ id: ADA, vaultId: ADA, userId: ADA, encryptedPayload: sealed }))
  const { itemId: _, ...vault } = place
  store.commitVaultShare(
    ADA,
    ADA,
    aMembership('ben', vault),
    aVaultKeyEnvelope('ben', { ...vault, ciphertext: SECRET }),
  )
  store.putItemShare(ADA, ADA, 'ben', anItemShare('ben', place))
  store.putAgentGrant(ADA, aGrant({ id: ADA, ownerUserId: ADA, target: { type: 'item', id: ADA }, purpose: SECRET }))
  store.requestAgentApproval(
    ADA,
    anApproval({ id: ADA, ownerUserId: ADA, grantId: ADA, targetId: ADA, purpose: SECRET }),
  )
  // The company has two owners. With one, a request could fail only because the last owner has to stay.
  store.db.exec(`
    INSERT INTO orgs (id, name, created_at) VALUES ('${ADA}', '${SECRET}', 0);
    INSERT INTO org_memberships (org_id, account_id, role, state, generation, joined_at, updated_at)
      VALUES ('${ADA}', '${ADA}', 'owner', 'active', 1, 0, 0), ('${ADA}', 'ben', 'owner', 'active', 1, 0, 0);
    INSERT INTO org_invites (id, org_id, email, role, token_hash, invited_by, created_at, expires_at)
      VALUES ('${ADA}', '${ADA}', 'ben@example.org', 'member', '', '${ADA}', 0, ${Number.MAX_SAFE_INTEGER});
  `)
})
afterAll(async () => {
  accounts.service.close()
  await server.stop()
})

const table = [...apiRoutes, ...siteRoutes].map(({ method, path, callers }) => {
  const address = addressOf(path)
  return { method, open: callers === ANYBODY, address, about: `${method} ${address.replaceAll(ADA, ':id')}` }
})

it.each(table.filter((route) => !route.open))('$about needs a proof', async ({ method, address }) => {
  const before = rowsOfAda()
  const body = method === 'GET' ? undefined : {}
  expect(await server.send(method, address, { as: null, body })).toMatchObject({ status: 401 })
  expect(rowsOfAda()).toEqual(before)
})

it.each(table)("$about gives a stranger nothing of Ada's", async ({ method, address }) => {
  const before = rowsOfAda()
  // The limit on sign-ups holds for an hour, and every test signs somebody up.
  accounts.clock.advance(60 * 60_000)
  const eve = await accounts.signUp(`${crypto.randomUUID()}@example.org`)
  store.putVault(eve.accountId, eve.accountId, aVault({ id: eve.accountId, userId: eve.accountId }))
  for (const body of method === 'GET' ? [undefined] : claimsOf(eve.accountId)) {
    const answer = await server.send(method, address, { as: null, headers: proofsOf(eve.sessionToken), body })
    const isEmptyList = isDeepStrictEqual(answer.body, { version: 1, records: [] })
    if (address.includes(ADA) && !isEmptyList) expect(answer.status).toBeGreaterThanOrEqual(400)
    expect(answer.status).toBeLessThan(500)
    expect(JSON.stringify(answer.body)).not.toContain(SECRET)
  }
  expect(rowsOfAda()).toEqual(before)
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
    .replaceAll(/\(.+?\)/g, ADA)
}

/** The bodies of a stranger who claims to be Ada, claims what is hers, or moves it to a vault of their own. */
function claimsOf(stranger: string): object[] {
  const ownVault = aVault({ id: ADA, userId: stranger, revision: 2 })
  const ownItem = anItem({ id: ADA, vaultId: stranger, userId: stranger, revision: 2 })
  const shared = { vaultId: ADA, ownerUserId: stranger }
  const membership = aMembership(stranger, shared)
  const envelope = aVaultKeyEnvelope(stranger, shared)
  const share = anItemShare(ADA, { ...place, ownerUserId: stranger, envelope: null, status: 'revoked' })
  const plan = { vault: ownVault, item: ownItem, items: [ownItem], memberships: [], envelopes: [], shares: [] }
  const target = { type: 'vault', id: stranger } as const
  const grant = aGrant({ id: ADA, ownerUserId: stranger, target })
  const approval = anApproval({ id: ADA, ownerUserId: stranger, grantId: ADA, targetType: 'vault', targetId: stranger })
  const records = [aKeyBundle({ userId: ADA, revision: 2 }), ownVault, ownItem, share, grant, approval]
  const company = { version: 1, name: 'Eve', role: 'member', email: 'eve@example.org' }
  return [{ id: ADA, membership, envelope, plan }, company, ...records.map((record) => ({ record, ifRevision: 1 }))]
}

function rowsOfAda(): string[] {
  const tables = query<{ name: string }>(store.db, "SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  const rows = tables.flatMap(({ name }) => query<object>(store.db, `SELECT '${name}', * FROM "${name}"`).all())
  return rows.map((row) => JSON.stringify(row)).filter((row) => row.includes(ADA))
}
