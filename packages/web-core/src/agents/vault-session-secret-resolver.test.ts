/*
 * Checks what the resolver gives out, changes and shares for an agent, with real sessions of two
 * people, Ana and Ben, on a started server. Ana owns the vault that agents reach, and Ben receives
 * shares or stands for somebody else's vault. The resolver looks items up in `remote`, a snapshot
 * of the server's records that `save` and `refresh` replace. A test that saves nothing must
 * refresh first, or it would work on the records of the test before. Refusals are compared by
 * their text, because several rules could reject the same call and the test has to hit the
 * intended one.
 */
import type { ExecutionTarget, GrantTarget, TargetType } from '@orvane-tavra/agent-broker'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { reduceSyncChanges } from '../api/index.ts'
import type { LiveItemRecord } from '../records/index.ts'
import { findRecipientPins, withRecipientPin } from '../sharing/recipient-pins.ts'
import { readNewestRecords } from '../sharing-workflow/newest-records.ts'
import { aCircle, type Person } from '../sharing-workflow/test/a-person.ts'
import { VaultSessionSecretResolver } from './index.ts'

/**
 * The address has a path on purpose: what the resolver returns as `origin` is the stored address
 * as it is, with "/in" at its end.
 */
const LOGIN = { type: 'login', title: 'Bank', username: 'ada', password: 'hunter2', url: 'https://bank.example/in' }
const API_SECRET = { type: 'api_secret', service: 'Mail', endpoint: 'https://api.example/v1', secret: 'key-1' }

let server: TestServer
let ana: Person
let ben: Person
/**
 * Not reset between tests, although Ana and Ben are new each time. It holds old records until
 * `refresh` or `save` runs.
 */
let remote: Awaited<ReturnType<typeof readNewestRecords>>

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())
beforeEach(async () => {
  ;({ ana, ben } = await aCircle(server))
})

async function refresh() {
  // Assigns a new snapshot instead of changing the old one, so whoever keeps a reference to
  // `remote` itself goes on seeing old records.
  remote = await readNewestRecords(ana.api, ana.phone.session)
}

/** Puts an item into Ana's vault and returns its record. */
async function save(payload: object, vaultId = ana.vaultId) {
  // The session makes the record, the server stores it, and the snapshot is read again, in this
  // order. Without the last step the resolver wouldn't find the item.
  const record = await ana.phone.session.createItem(vaultId, crypto.randomUUID(), payload)
  await ana.api.putItem(record)
  await refresh()
  return record
}

/**
 * The defaults make a resolver that can do everything as Ana. `over` is spread last, so a test can
 * take away or replace a single part.
 */
function aResolver(over: Partial<ConstructorParameters<typeof VaultSessionSecretResolver>[0]> = {}) {
  const { session, ownerPrivateIdentity } = ana.phone
  return new VaultSessionSecretResolver({
    session,
    api: ana.api,
    // A function, because `remote` is reassigned: a resolver made before a change still sees the
    // newest snapshot.
    getRemote: () => remote,
    ownerPrivateIdentity,
    onRemoteChanged: refresh,
    ...over,
  })
}

/**
 * Without `vaultId` the caller leaves the vault open. With it the caller makes a claim, which has
 * to agree with the stored item.
 */
const itemTarget = ({ id }: { id: string }, vaultId?: string): ExecutionTarget => ({ type: 'item', id, vaultId })
const granted = (type: TargetType, id: string) => ({ grant: { target: { type, id } satisfies GrantTarget } })

// Each row holds a payload, what `describe` tells and what `resolve` gives. Missing fields become
// empty text. A secure note belongs to no place, so it is described as null, yet its notes can be
// read.
it.each([
  [
    LOGIN,
    { kind: 'login', origin: LOGIN.url },
    { kind: 'login', username: 'ada', password: 'hunter2', origin: LOGIN.url },
  ],
  [{ type: 'login' }, { kind: 'login', origin: '' }, { kind: 'login', username: '', password: '', origin: '' }],
  [
    API_SECRET,
    { kind: 'api_secret', endpoint: API_SECRET.endpoint },
    { kind: 'api_secret', service: 'Mail', endpoint: API_SECRET.endpoint, secret: 'key-1' },
  ],
  [{ type: 'secure_note', notes: 'the gate is 4711' }, null, { kind: 'secure_note', notes: 'the gate is 4711' }],
])('names where the secret of %j belongs, and gives out no more than a use needs', async (payload, place, material) => {
  const record = await save(payload)
  const resolver = aResolver()
  // The two calls take both ways to an item: a grant for the whole vault with no vault named in
  // the target, then a grant for the item alone with its vault named.
  expect(await resolver.describe(itemTarget(record), granted('vault', ana.vaultId))).toEqual(place)
  expect(await resolver.resolve(itemTarget(record, ana.vaultId), granted('item', record.id))).toEqual(material)
})

it('goes on opening items after another device has given their vault a new key', async () => {
  const record = await save(LOGIN)
  const resolver = aResolver()
  await ana.phone.share(ben)
  // A second session of Ana's revokes Ben, which gives the vault a new key. The phone's session,
  // which the resolver holds, takes no part in that and must still open the item.
  const laptop = await ana.unlock()
  await laptop.revoke(ben)
  // The companion reads the newest records, and its session stays unlocked.
  remote = reduceSyncChanges({}, (await ana.api.sync()).changes)

  const permission = granted('item', record.id)
  expect(await resolver.describe(itemTarget(record), permission)).toMatchObject({ origin: LOGIN.url })
  expect(await resolver.resolve(itemTarget(record), permission)).toMatchObject({ password: 'hunter2' })
})

describe('reaches no further than the grant', () => {
  let bank: LiveItemRecord
  let mail: LiveItemRecord
  let keys: LiveItemRecord
  beforeEach(async () => {
    bank = await save(LOGIN)
    // Has the same content as `bank`, so the two differ in their records alone. A refusal for one
    // of them can't come from its type or fields.
    mail = await save(LOGIN)
    // An item of a vault that Ana's setup made for internal use, found by the prefix of its
    // vault's id.
    keys = [...remote.items.values()].find(({ vaultId }) => vaultId.startsWith('__system')) as LiveItemRecord
  })

  // Functions, here and in the table below, because the table is built before `beforeEach` has
  // run, when `bank` and `keys` are still undefined.
  const byBank = () => granted('item', bank.id)
  const byVault = () => granted('vault', ana.vaultId)
  // The vault that counts is the one of the stored item. With a grant for "other" and a target
  // that claims "other", the item is still outside the scope. When the grant covers the real
  // vault, the false claim itself is refused. The scope is judged first, as the message of the
  // former case shows.
  it.each<[string, () => ExecutionTarget, () => object | undefined, string]>([
    ['a vault', () => ({ type: 'vault', id: ana.vaultId }), byVault, 'item target required'],
    ['an item that there is not', () => itemTarget({ id: 'gone' }), byVault, 'vault item is unavailable'],
    [
      'an item of an internal vault',
      () => itemTarget(keys),
      () => granted('vault', keys.vaultId),
      'internal vault items are never agent-accessible',
    ],
    ['an item without a grant', () => itemTarget(bank), () => undefined, 'grant scope is required'],
    ['an item under an empty grant', () => itemTarget(bank), () => ({ grant: {} }), 'grant scope is required'],
    ['another item', () => itemTarget(mail, ana.vaultId), byBank, 'vault item is outside the grant scope'],
    [
      'an item that only its caller puts into the granted vault',
      () => itemTarget(bank, 'other'),
      () => granted('vault', 'other'),
      'vault item is outside the grant scope',
    ],
    [
      'an item that its caller looks for elsewhere',
      () => itemTarget(bank, 'other'),
      byVault,
      'target vault does not match the stored item',
    ],
  ])('to %s', async (_about, target, permission, refusal) => {
    const resolver = aResolver()
    // The cast lets through a missing grant and one without a target, which the types forbid but
    // which have to be refused at run time.
    const options = permission() as ReturnType<typeof granted>
    await expect(resolver.describe(target(), options)).rejects.toThrow(refusal)
    await expect(resolver.resolve(target(), options)).rejects.toThrow(refusal)
    // The title of a login may be edited, so this patch is valid and the refusal has to come from
    // the target or the grant.
    await expect(resolver.edit(target(), { title: 'Mine' }, options)).rejects.toThrow(refusal)
  })

  it('to a deleted item', async () => {
    // Stores the deletion over the item's last revision. The refresh that follows brings it into
    // the snapshot.
    await ana.api.putItem(ana.phone.session.deleteItem(bank), bank.revision)
    await refresh()
    await expect(aResolver().resolve(itemTarget(bank), byBank())).rejects.toThrow('vault item is unavailable')
  })
})

it.each([
  [{ type: 'card', number: '4111' }, 'unsupported vault item type', 'this item type cannot be agent-edited'],
  [{ type: 'constructor' }, 'unsupported vault item type', 'this item type cannot be agent-edited'],
  [{ type: '__recipient_pins' }, 'internal vault material is unavailable', 'internal vault material is unavailable'],
])('neither gives out nor changes %j', async (payload, unresolved, unedited) => {
  // These items lie in Ana's ordinary vault and the grant covers them, so their type alone
  // decides. "constructor" is among them because a plain object inherits a property of that name:
  // looking the type up directly would find something although no such type exists.
  const record = await save(payload)
  const permission = granted('vault', ana.vaultId)
  expect(await aResolver().describe(itemTarget(record), permission)).toBeNull()
  await expect(aResolver().resolve(itemTarget(record), permission)).rejects.toThrow(unresolved)
  // The patch is empty, so no field can be the reason for the refusal.
  await expect(aResolver().edit(itemTarget(record), {}, permission)).rejects.toThrow(unedited)
})

it('uses no item of somebody who shares a vault, also when the server passes it off as the granted login', async () => {
  const bank = await save(LOGIN)
  await ben.phone.share(ana)
  // Ana's session reads the shared vault first, so the refusal can't be put down to a vault that
  // she has never opened.
  await ana.phone.read(ben.vaultId)
  const lure = { ...LOGIN, url: 'https://bank.attacker.example' }
  const swapped = await ben.phone.session.createItem(ben.vaultId, bank.id, lure, 2)
  // Puts Ben's item in the place of the granted login, under the same id and with Ana as its user.
  // The snapshot is changed directly and not refreshed afterwards, since that would bring the real
  // record back.
  remote.items.set(bank.id, { ...swapped, userId: ana.userId })

  const permission = granted('item', bank.id)
  await expect(aResolver().describe(itemTarget(bank), permission)).rejects.toThrow('vault item is unavailable')
  await expect(aResolver().resolve(itemTarget(bank), permission)).rejects.toThrow('vault item is unavailable')

  // Nor is the vault itself shared any further.
  remote.vaults.set(ben.vaultId, { ...remote.vaults.get(ana.vaultId)!, id: ben.vaultId })
  // Ben's vault now stands in the snapshot as a copy of Ana's own vault record with its id
  // replaced. The grant names that vault and the recipient is valid, so the vault itself is what
  // must be refused.
  const withBen = { recipientUserId: ben.userId, expectedRecipientKeyId: ben.phone.ownerPrivateIdentity.keyId }
  const share = aResolver().share({ type: 'vault', id: ben.vaultId }, { ...withBen, ...granted('vault', ben.vaultId) })
  await expect(share).rejects.toThrow('vault is unavailable')
})

describe('an edit', () => {
  it('changes the named fields and keeps the password that was there, and everything else stays', async () => {
    const record = await save({ ...LOGIN, favicon: 'kept' })
    const permission = granted('item', record.id)
    const result = await aResolver().edit(itemTarget(record), { password: 'new', notes: '' }, permission)
    // The item was created at revision 1, so the edit makes it 2. The output names the item and
    // its revision, and none of the changed values.
    const output = { edited: true, itemId: record.id, revision: 2 }
    expect(result).toEqual({ adapterId: 'orvane-tavra-vault-edit', output })
    // Read from the snapshot, which is current only because the resolver calls `onRemoteChanged`
    // after a successful edit.
    const stored = remote.items.get(record.id)!
    expect(await ana.phone.session.decryptItem(stored)).toEqual({
      ...LOGIN,
      favicon: 'kept',
      password: 'new',
      notes: '',
      secretHistory: [{ field: 'password', value: LOGIN.password, replacedAt: expect.any(String) }],
    })
  })

  it('of a conflict copy is no longer taken for what its device has left as it was', async () => {
    const rotation = { status: 'needed', agents: ['a'] }
    const copy = { ...LOGIN, conflictOf: 'bank', conflictKept: ['password'], rotation, secretChangedAt: '2026' }
    const record = await save(copy)
    await aResolver().edit(itemTarget(record), { password: 'new' }, granted('item', record.id))
    // Takes `conflictKept` out of the expected payload, because a password that an agent has
    // changed is no longer one that was kept. The other marks of the copy, such as `conflictOf`
    // and `rotation`, must remain.
    const { conflictKept, ...kept } = { ...copy, password: 'new', secretHistory: expect.any(Array) }
    expect(await ana.phone.session.decryptItem(remote.items.get(record.id)!)).toEqual(kept)
  })

  it.each([
    ['edit patch is required', undefined],
    ['edit patch is required', [{ title: 'Mine' }]],
    ['edit patch contains unsupported fields: type, favicon', { password: 'x', type: 'card', favicon: 'x' }],
    ['edit patch contains unsupported fields: __proto__', JSON.parse('{"__proto__":{"title":"Mine"}}')],
  ])('fails with "%s"', async (refusal, patch) => {
    // The refused patch may also hold allowed fields: `password` isn't named in the message, but
    // nothing of such a patch is applied. `JSON.parse` is needed for the last row, since it makes
    // `__proto__` a real key, while an object literal would set the prototype and leave no key to
    // find.
    const record = await save(LOGIN)
    const edit = aResolver().edit(itemTarget(record), patch, granted('item', record.id))
    // An error object makes the whole message count. A plain string would also match a part of a
    // longer one.
    await expect(edit).rejects.toThrow(new Error(refusal))
  })

  it("doesn't replace what another device has saved meanwhile", async () => {
    const record = await save(LOGIN)
    // Saved without a refresh, so the snapshot still holds revision 1 while the server has a newer
    // one. The edit is based on 1, and the server turns it down.
    await ana.api.putItem(await ana.phone.session.updateItem(record, { ...LOGIN, title: 'Newer' }), 1)
    const onRemoteChanged = vi.fn()
    const edit = aResolver({ onRemoteChanged }).edit(itemTarget(record), { title: 'Mine' }, granted('item', record.id))
    await expect(edit).rejects.toMatchObject({ code: 'revision_conflict' })
    // Nothing was stored, so nobody may be told of a change.
    expect(onRemoteChanged).not.toHaveBeenCalled()
  })
})

describe('a share', () => {
  // A function, because Ben and his key are new for each test. The key's id is what the request
  // expects the recipient to have, and a share to any other key must fail.
  const withBen = () => ({ recipientUserId: ben.userId, expectedRecipientKeyId: ben.phone.ownerPrivateIdentity.keyId })

  it('lets the recipient read the item or the vault', async () => {
    const record = await save(LOGIN)
    const { recipientUserId } = withBen()
    const shared = await aResolver().share(itemTarget(record), { ...withBen(), ...granted('item', record.id) })
    const output = { shared: true, targetType: 'item', targetId: record.id, recipientUserId }
    expect(shared).toEqual({ adapterId: 'orvane-tavra-share', output })
    expect(await ben.phone.readItem(record.id)).toBe('Bank')

    const vault = { type: 'vault', id: ana.vaultId } as const
    expect(await aResolver().share(vault, { ...withBen(), ...granted('vault', ana.vaultId) })).toMatchObject({
      output: { targetType: 'vault', targetId: ana.vaultId },
    })
    // This test saved one login, so the other two titles were in the vault from the setup. Ben
    // couldn't read them through the share of the item, and can now.
    expect(await ben.phone.read(ana.vaultId)).toEqual(['Bank', 'Bank', 'Mail'])
  })

  const vault = (id = ana.vaultId): ExecutionTarget => ({ type: 'vault', id })
  // `asked` overrides fields of a valid request and `parts` overrides parts of the resolver, so
  // each row breaks one thing. Where the target is "gone" or "__system", the grant names it too,
  // so that the scope isn't the reason. A grant for an item that carries the vault's id doesn't
  // cover the vault: the type has to match as well.
  it.each<[string, () => ExecutionTarget, () => object, () => object]>([
    ['sharing identity is unavailable', vault, () => ({}), () => ({ ownerPrivateIdentity: null })],
    ['recipient identity and fingerprint are required', vault, () => ({ expectedRecipientKeyId: '' }), () => ({})],
    ['recipient sharing identity is unavailable', vault, () => ({ recipientUserId: 'nobody' }), () => ({})],
    ['recipient fingerprint changed', vault, () => ({ expectedRecipientKeyId: 'sha256:0' }), () => ({})],
    ['internal vaults cannot be shared', () => vault('__system'), () => granted('vault', '__system'), () => ({})],
    ['vault is outside the grant scope', vault, () => granted('item', ana.vaultId), () => ({})],
    ['vault is unavailable', () => vault('gone'), () => granted('vault', 'gone'), () => ({})],
    ['vault item is unavailable', () => itemTarget({ id: 'gone' }), () => ({}), () => ({})],
    ['unsupported share target', () => ({ ...vault(), type: 'account' }) as never, () => ({}), () => ({})],
  ])('fails with "%s"', async (refusal, target, asked, parts) => {
    // No item is saved here, so the snapshot has to be brought up to date by hand.
    await refresh()
    const request = { ...withBen(), ...granted('vault', ana.vaultId), ...asked() }
    await expect(aResolver(parts()).share(target(), request)).rejects.toThrow(new Error(refusal))
  })

  it('reaches nobody whose key has changed since the owner confirmed it, or whom the server swaps', async () => {
    await refresh()
    const request = { ...withBen(), ...granted('vault', ana.vaultId) }
    const { userId } = ben
    // The pin names another key for Ben than the one he has now. The request expects his present
    // key and would pass by itself, so the owner's earlier confirmation has to be compared
    // separately.
    const pins = withRecipientPin(findRecipientPins([]).payload, { userId, keyId: `sha256:${'0'.repeat(64)}` })
    await expect(aResolver({ getRecipientPins: () => pins }).share(vault(), request)).rejects.toThrow(
      'recipient sharing key changed since it was verified; the owner must re-verify it',
    )
    const identity = server.store.getSharingIdentity(userId)!
    // The identity stored for Ben now says that it is somebody else's, while its key stays the
    // same. Comparing the key alone wouldn't notice, so the user's id must be checked too. This
    // comes last because it changes the server's record.
    server.store.putSharingIdentity(userId, { ...identity, userId: 'eve', revision: 2 }, 1)
    await expect(aResolver().share(vault(), request)).rejects.toThrow('recipient sharing identity is unavailable')
  })

  it("never includes the product's own items", async () => {
    // The item lies in an ordinary vault that the grant covers, so the rule for internal vaults
    // doesn't apply. Its type has to be read to refuse it.
    const record = await save({ type: '__sharing_identity' })
    const request = { ...withBen(), ...granted('vault', ana.vaultId) }
    await expect(aResolver().share(itemTarget(record), request)).rejects.toThrow(
      'internal vault material is unavailable',
    )
  })
})
