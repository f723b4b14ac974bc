/*
 * Plays out sharing over HTTP between ada, who owns the data, and other callers who receive it or
 * have no right to it. All tests but the one about replacing public keys use one server, whose
 * store is first filled with ada's vault and item. What a test writes there stays for the later
 * ones, so they use ids of their own or read the current state first. The refusals are compared by
 * their wording too, because some must explain themselves and others must not.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../test/test-server.ts'
import { anAccountService } from '../accounts/test/an-account-service.ts'
import { aMembership, anItemShare, aSharingIdentity, aVaultKeyEnvelope, aVaultRotation } from '../store/test/a-share.ts'
import { anItem, aVault } from '../store/test/records.ts'

let server: TestServer
// Written straight to the store, so that the tests of sharing don't depend on the routes that
// write vaults and items.
beforeAll(async () => {
  server = await startTestServer()
  server.store.putVault('ada', 'ada-home', aVault())
  server.store.putItem('ada', 'login', anItem())
})
afterAll(() => server.stop())

/**
 * With toMatchObject a body may have more fields than are named here, but a list must have the
 * same length. A list of one record therefore also shows that there is no second one.
 */
const ok = (body: unknown) => ({ status: 200, body })
const forbidden = { status: 403, body: { error: 'forbidden' } }
const notFound = { status: 404, body: { error: 'not_found' } }

it('shows the public keys that somebody has published to everybody', async () => {
  const record = aSharingIdentity()
  expect(await server.send('GET', '/api/sharing/identity')).toMatchObject(notFound)
  expect(await server.send('GET', '/api/sharing/identity/ada', { as: 'ben' })).toMatchObject(notFound)
  expect(await server.send('PUT', '/api/sharing/identity', { body: { record } })).toMatchObject(ok({ record }))
  expect(await server.send('GET', '/api/sharing/identity')).toMatchObject(ok({ record }))
  expect(await server.send('GET', '/api/sharing/identity/ada', { as: 'ben' })).toMatchObject(ok({ record }))

  const conflict = { status: 409, body: { error: 'revision_conflict', currentRevision: 1 } }
  // The write has no ifRevision and so counts as a first one, which revision 1 already rules out.
  expect(await server.send('PUT', '/api/sharing/identity', { body: { record } })).toMatchObject(conflict)
  const next = { record: aSharingIdentity({ revision: 2 }), ifRevision: 1 }
  expect(await server.send('PUT', '/api/sharing/identity', { body: next })).toMatchObject(ok({ record: next.record }))
})

it('lets only somebody who has just signed in replace the public keys, unless the vault is set up again', async () => {
  const accounts = anAccountService()
  const { store } = accounts
  const auth = { mode: 'accounts', accounts: accounts.service, devOutbox: accounts.outbox } as const
  const server = await startTestServer({ store, auth })
  const { accountId, sessionToken } = await accounts.signUp('ada@example.org')
  // Each write names the revision before its own as the one it replaces, so put(1) expects 0,
  // which stands for no record. The Bearer header carries the session of a real account. With the
  // development token there is no session whose age could be checked.
  const put = (revision: number, fields = {}, token = sessionToken) => {
    const record = aSharingIdentity({ userId: accountId, revision, ...fields })
    const headers = { authorization: `Bearer ${token}` }
    const body = { record, ifRevision: revision - 1 }
    return server.send('PUT', '/api/sharing/identity', { as: null, headers, body })
  }
  const keyId = `sha256:${'1e'.repeat(32)}`
  // The session is now 600,001 ms old, one more than ten minutes, and too old to replace keys.
  accounts.clock.advance(10 * 60_000 + 1)

  // An old session is enough for these two writes. The first replaces nothing, and the second
  // differs from the stored record only in its revision, which the route leaves out of its
  // comparison.
  expect(await put(1)).toMatchObject({ status: 200 })
  expect(await put(2)).toMatchObject({ status: 200 })
  // A change of any one of the three fields must ask for a new sign-in. Revision 3 follows the
  // stored 2, so no conflict can hide that answer.
  for (const foreign of [{ keyId }, { hpkePublicKey: 'BBBB' }, { signingPublicKey: 'BBBB' }]) {
    expect(await put(3, foreign)).toMatchObject({ status: 401, body: { error: 'reauth_required' } })
  }
  // The route checks the session only after it has written, inside the same transaction. This
  // shows that the refusal undid the write.
  expect(store.getSharingIdentity(accountId)).toEqual(aSharingIdentity({ userId: accountId, revision: 2 }))
  // Another device that publishes its own keys at the same moment learns that it was too late.
  expect(await put(1, { keyId })).toMatchObject({ status: 409, body: { currentRevision: 2 } })

  // The same change of keys passes with a session that has just begun.
  const signedIn = accounts.signIn('ada@example.org')
  expect(await put(3, { keyId }, 'sessionToken' in signedIn ? signedIn.sessionToken : '')).toMatchObject({
    status: 200,
  })

  // Once the account's data is deleted, no identity is left to replace. Revision 1 is free again,
  // and the first, old session may publish different keys.
  store.deleteTavraData(accountId, { operationId: 'one', deletedAt: accounts.clock.now() })
  expect(await put(1, { hpkePublicKey: 'BBBB' })).toMatchObject({ status: 200 })
  accounts.service.close()
  await server.stop()
})

it.each([
  ['ben', 'cleo', 'bank'],
  // Every JavaScript object has properties of these names.
  ['constructor', '__proto__', 'toString'],
])('shares a vault with %s and an item with %s, and takes both back', async (ben, cleo, itemId) => {
  const { store, send } = server
  store.putItem('ada', itemId, anItem({ id: itemId }))
  const vaultPath = '/api/sharing/vaults/ada-home'
  const itemPath = `/api/sharing/items/${itemId}`

  // Both rows share the same vault, one after the other. In the first round it has no memberships,
  // so the generation is 1. The rotation below raises it, and the second round has to go on from
  // the generation that the last stored membership names.
  const { generation = 1 } = store.listVaultMemberships('ada', 'ada-home').at(-1) ?? {}
  const share = {
    membership: aMembership(ben, { generation }),
    envelope: aVaultKeyEnvelope(ben, { generation }),
  }
  expect(await send('PUT', `${vaultPath}/shares`, { body: share })).toMatchObject(ok(share))
  // Other memberships may be listed as well, such as one from the earlier round, so only this one
  // is looked for.
  expect((await send('GET', `${vaultPath}/members`)).body.records).toContainEqual(share.membership)
  expect(await send('GET', '/api/sharing/incoming/vaults', { as: ben })).toMatchObject(ok({ records: [share] }))
  const snapshot = await send('GET', `${vaultPath}/snapshot`, { as: ben })
  expect(snapshot).toMatchObject(ok({ ...share, vault: { id: 'ada-home' } }))
  expect(snapshot.body.items).toContainEqual(anItem({ id: itemId }))

  const record = anItemShare(cleo, { itemId })
  expect(await send('PUT', `${itemPath}/recipients/${cleo}`, { body: { record } })).toMatchObject(ok({ record }))
  expect(await send('GET', `${itemPath}/recipients`)).toMatchObject(ok({ records: [record] }))
  expect(await send('GET', '/api/sharing/incoming/items', { as: cleo })).toMatchObject(ok({ records: [record] }))
  expect(await send('GET', itemPath, { as: cleo })).toMatchObject(ok({ share: record, item: { id: itemId } }))

  // The plan is built from what the store holds now, so it has to come after the shares above.
  const plan = aVaultRotation(store, ben)
  const { vault, items, itemShares } = plan
  expect(await send('PUT', `${vaultPath}/rotate`, { body: { plan } })).toMatchObject(
    ok({ generation: generation + 1, vault, items, itemShares }),
  )
  // The rotation ends the access of a member who could read the same snapshot a moment ago.
  expect(await send('GET', `${vaultPath}/snapshot`, { as: ben })).toMatchObject(forbidden)

  // The item was stored at revision 1 and written again by the vault's rotation, so this is its
  // revision 3. The share moves along with it and is marked as revoked.
  const itemPlan = {
    item: anItem({ id: itemId, revision: 3 }),
    shares: [anItemShare(cleo, { itemId, revision: 3, generation: 3, status: 'revoked' })],
  }
  expect(await send('PUT', `${itemPath}/rotate`, { body: { plan: itemPlan } })).toMatchObject(
    ok({ generation: 3, ...itemPlan }),
  )
  expect(await send('GET', itemPath, { as: cleo })).toMatchObject(forbidden)
})

it('takes a request as large as new keys for ten thousand items, and no other request of that size', async () => {
  const { store, send } = server
  const vaultId = 'large'
  store.putVault('ada', vaultId, aVault({ id: vaultId }))
  // These items go into the store directly. Only the rotation has to pass through a request, as
  // its size is what counts here.
  const items = Array.from({ length: 10_000 }, (_, number) => anItem({ id: `large-${number}`, vaultId }))
  for (const item of items) store.putItem('ada', item.id, item)

  const plan = {
    vault: aVault({ id: vaultId, revision: 2 }),
    items: items.map((item) => ({ ...item, revision: 2 })),
    memberships: [],
    envelopes: [],
  }
  // The route for vaults reads up to 64 MiB, or 67,108,864 bytes. Nobody shares this vault, and
  // the answer names generation 1.
  const answer = await send('PUT', `/api/sharing/vaults/${vaultId}/rotate`, { body: { plan } })
  expect([answer.status, answer.body.generation, answer.body.items.length]).toEqual([200, 1, 10_000])

  const tooLarge = { status: 400, body: { message: 'request body too large' } }
  // One byte more than the 10,000,000 that an item's rotation may have. Spaces alone are no JSON
  // either, so the message also shows that the size is refused before the text is parsed.
  const body = ' '.repeat(10_000_001)
  expect(await send('PUT', '/api/sharing/items/login/rotate', { body })).toMatchObject(tooLarge)
})

it('says in a sentence that something is shared as often as it can be', async () => {
  const { store, send } = server
  store.putItem('ada', 'popular', anItem({ id: 'popular' }))
  // A single rotation brings in all 2000 shares, which spares 2000 requests and fills the item
  // exactly to its limit.
  const shares = Array.from({ length: 2000 }, (_, n) => anItemShare(`p${n}`, { itemId: 'popular' }))
  const plan = { item: anItem({ id: 'popular', revision: 2 }), shares }
  expect(await send('PUT', '/api/sharing/items/popular/rotate', { body: { plan } })).toMatchObject({ status: 200 })

  const record = anItemShare('ben', { itemId: 'popular' })
  // This would be share 2001. Unlike the bare "forbidden" of other refusals, the answer has its
  // own code and a sentence for the owner.
  const answer = await send('PUT', '/api/sharing/items/popular/recipients/ben', { body: { record } })
  const message = "This item was shared with 2000 people, and can't be shared with more."
  expect(answer).toMatchObject({ status: 403, body: { error: 'share_limit', message } })
  expect((await send('GET', '/api/sharing/items/popular/recipients')).body.records).toHaveLength(2000)
})

// The rows are built while the tests are being collected, before beforeAll has run, so they can't
// use the server.
describe('a bad request', () => {
  const share = '/api/sharing/vaults/ada-home/shares'
  const vaultRotation = '/api/sharing/vaults/ada-home/rotate'
  const itemRotation = '/api/sharing/items/login/rotate'
  const recipient = '/api/sharing/items/login/recipients/dan'
  const membership = aMembership('dan')
  // Each row spoils a copy of this plan. It has no itemShares, which may be missing, though a
  // value that is no list is refused.
  const plan = { vault: aVault(), items: [], memberships: [], envelopes: [] }
  const itemPlan = { item: anItem(), shares: [] }
  // A value that is no object counts as one without fields. The body null thus has no plan, the
  // missing plan has no vault, and the check of the vault gives this message.
  const noObject = 'record must be an object'

  // Some rows spoil two lists at once to fix the order of the checks: null among both members and
  // envelopes must give the message for members. The route takes the expected member from the
  // membership itself, so a missing one would equal itself, and yet it has to be refused.
  it.each([
    ['no body', share, '', 'invalid JSON'],
    ['null as an identity', '/api/sharing/identity', 'null', noObject],
    ['null as a share', share, 'null', noObject],
    ['a list as a share', share, [], noObject],
    ['null as a membership', share, { membership: null }, noObject],
    ['a membership without a member', share, { membership: aMembership(undefined!) }, 'membership identity mismatch'],
    [
      "somebody else's membership",
      share,
      { membership: aMembership('dan', { ownerUserId: 'ben' }) },
      'membership identity mismatch',
    ],
    ['no envelope', share, { membership }, 'share envelope must be an object'],
    [
      'an envelope for somebody else',
      share,
      { membership, envelope: aVaultKeyEnvelope('ben') },
      'vault envelope identity mismatch',
    ],
    ['null as an item share', recipient, 'null', noObject],
    ['an item share for somebody else', recipient, { record: anItemShare('ben') }, 'item share identity mismatch'],

    ['null in place of a plan', vaultRotation, 'null', noObject],
    ['null as a plan', vaultRotation, { plan: null }, noObject],
    ['a list as a plan', vaultRotation, { plan: [plan] }, noObject],
    [
      'a plan for another vault',
      vaultRotation,
      { plan: { ...plan, vault: aVault({ id: 'b' }) } },
      'vault identity mismatch',
    ],
    ['a plan without items', vaultRotation, { plan: { ...plan, items: undefined } }, 'invalid rotation plan'],
    ['a plan with one membership', vaultRotation, { plan: { ...plan, memberships: {} } }, 'invalid rotation plan'],
    ['a plan with a text of envelopes', vaultRotation, { plan: { ...plan, envelopes: '' } }, 'invalid rotation plan'],
    ['a plan with one item share', vaultRotation, { plan: { ...plan, itemShares: {} } }, 'invalid rotation plan'],
    ['null among the items', vaultRotation, { plan: { ...plan, items: [null], memberships: [null] } }, noObject],
    ['null among the members', vaultRotation, { plan: { ...plan, memberships: [null], envelopes: [null] } }, noObject],
    [
      'null among the envelopes',
      vaultRotation,
      { plan: { ...plan, envelopes: [null], itemShares: [null] } },
      'share envelope must be an object',
    ],
    ['null among the item shares', vaultRotation, { plan: { ...plan, itemShares: [null] } }, noObject],

    ['null as a plan for an item', itemRotation, { plan: null }, noObject],
    ['a plan for another item', itemRotation, { plan: { item: anItem({ id: 'b' }) } }, 'item identity mismatch'],
    ['a plan without shares', itemRotation, { plan: { item: anItem() } }, 'invalid item rotation plan'],
    ['null among the shares', itemRotation, { plan: { ...itemPlan, shares: [null] } }, noObject],
    [
      'a share of another item',
      itemRotation,
      { plan: { ...itemPlan, shares: [anItemShare('ben', { itemId: 'b' })] } },
      'item share identity mismatch',
    ],
  ])('is %s', async (_about, path, body, message) => {
    const answer = await server.send('PUT', path, { body })
    expect(answer).toMatchObject({ status: 400, body: { error: 'invalid_request', message } })
  })
})

// An internal vault, things that don't exist and a vault of somebody else must all look the same
// to eve. In the last row the records name her as the owner, so they pass the route's own checks
// and the store has to refuse them.
it.each([
  ['the members of an internal vault', 'GET', '/api/sharing/vaults/__system/members', undefined],
  ['the members of a vault of nobody', 'GET', '/api/sharing/vaults/nobodys/members', undefined],
  ['the recipients of an item of nobody', 'GET', '/api/sharing/items/nothing/recipients', undefined],
  [
    "a share of somebody else's vault",
    'PUT',
    '/api/sharing/vaults/ada-home/shares',
    {
      membership: aMembership('dan', { ownerUserId: 'eve' }),
      envelope: aVaultKeyEnvelope('dan', { ownerUserId: 'eve' }),
    },
  ],
])('does not say why it refuses %s', async (_about, method, path, body) => {
  const answer = await server.send(method, path, { as: 'eve', body })
  expect(answer.status).toBe(403)
  // Compared with toEqual, because any further field, such as a message, would give the reason
  // away.
  expect(answer.body).toEqual({ error: 'forbidden' })
})
