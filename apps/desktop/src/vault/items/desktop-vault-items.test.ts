/*
 * Runs the desktop's item operations against a test server and checks both what they answer and
 * which payloads are stored afterwards. The server serves the whole file, while each test gets a
 * new owner with a vault, a journal and mocks. The mocks are where a test steps in: `carryWrite`
 * can delay, lose or overtake a write, `authorizeItem` sees every request for permission, and
 * `nativePrompt` plays the key dialog. What an operation must not do is thrown, and what the
 * caller can act on, such as a conflict or an unknown outcome, is an answer.
 */
import { conflictCopyPayload, mergeConflictPayload, startingPicks } from '@orvane-tavra/web-core'
import { VaultSession } from '@orvane-tavra/web-core/vault'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { rawKeyAdapter } from '../../../../../packages/web-core/src/vault/raw-key-adapter.ts'
import { onAnotherDevice } from '../../../../../packages/web-core/test/a-vault.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import type { DesktopVaultItems, SaveAnswer } from './desktop-vault-items.ts'
import { anOwner } from './test/an-owner.ts'

let server: TestServer
let owner: Awaited<ReturnType<typeof anOwner>>
let items: DesktopVaultItems
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())
// `items` belongs to the current `owner`. A test that needs a restart calls `owner.startItems()`
// and gets other items over the same journal.
beforeEach(async () => {
  owner = await anOwner(server)
  items = owner.items
})

/**
 * One message for every cause, so a test that expects it can't tell why something was refused. The
 * cases therefore change one thing at a time.
 */
const refusal = 'Item operation unavailable.'
/**
 * The write may have been stored or not. This lasts until a list has looked at what the server
 * holds.
 */
const outcomeUnknown = { status: 'outcome_unknown', requiresRefresh: true }
/**
 * The revision that the caller named isn't the current one, and nothing was written.
 */
const outdated = { status: 'conflict', requiresRefresh: true }
const bank = { type: 'login', title: 'Bank', password: 'pw', pinned: true }

/** What a save of a new login takes. */
const aLogin = (metadata: object) => ({ type: 'login', vaultId: owner.vault.id, metadata })

/**
 * A conflict can carry an item too, namely the copy, so getting one here doesn't prove that the
 * status is `saved`.
 */
function itemOf(answer: SaveAnswer) {
  if (!('item' in answer)) throw new Error(`not saved: ${answer.status}`)
  return answer.item
}

it('saves what the other devices open, and shows what they save', async () => {
  const { id, revision } = await owner.save(bank)
  // Only the password is sent. The title stays as it was, and the replaced password moves into the
  // history.
  expect(await items.save({ id, revision, metadata: { password: 'new' } })).toMatchObject({
    status: 'saved',
    item: { id, revision: 2, title: 'Bank', password: 'new', secretHistory: [{ value: 'pw' }] },
  })
  // Runs of white space become one space and the ends are trimmed, so this is stored as `For Ada`.
  const shop = itemOf(await items.save(aLogin({ title: 'Shop', collection: '  For \n Ada ' })))
  expect(await owner.payloads()).toMatchObject([
    { ...bank, password: 'new', secretHistory: [{ field: 'password', value: 'pw' }] },
    { type: 'login', title: 'Shop', collection: 'For Ada' },
  ])
  expect(await items.list()).toMatchObject([{ id, revision: 2, password: 'new' }, shop])

  expect(await items.remove({ id, revision: 2 })).toEqual({ status: 'deleted' })
  expect(await items.list()).toEqual([shop])
  // The update makes revision 2, the new login is at 1, and the deletion counts as a revision of
  // its own, 3. The freshness watermark has to hear of all of them, or it would fall behind the
  // server.
  expect(owner.acknowledgeRecord.mock.calls.map(([, record]) => record.revision)).toEqual([2, 1, 3])
})

it('takes and shows the value of an API key in the key dialog alone', async () => {
  const { nativePrompt } = owner
  const asked: unknown[] = []
  const keyOf = (number: number) => `-----BEGIN KEY-----\nsk-${number}\n-----END KEY-----\n`
  nativePrompt.mockImplementation(async (request) => {
    // Takes a copy, because the secret in the request is blanked once the dialog is done. The
    // length of `asked` then numbers the keys: the first dialog gives `sk-1` and the second
    // `sk-2`.
    asked.push({ ...request })
    return { status: 'confirmed', ...(request.operation === 'enter' && { secret: keyOf(asked.length) }) }
  })
  // Without a `type` the new item is an API key, and its value is asked for in the dialog. The tab
  // in the title has become a space by the time the dialog shows it.
  const created = await items.save({ vaultId: owner.vault.id, metadata: { title: 'Models\tmine' } })
  const { id } = itemOf(created)
  const replaced = await items.save({ id, revision: 1, replaceSecret: true, metadata: { service: 'Models' } })
  // Without `replaceSecret` no dialog opens, which is why `asked` has three entries for four
  // operations.
  const renamed = await items.save({ id, revision: 2, metadata: { title: 'Models' } })
  const revealed = await items.reveal({ id, revision: 3 })

  expect(asked).toEqual([
    { operation: 'enter', title: 'Models mine' },
    { operation: 'enter', title: 'Models mine' },
    { operation: 'reveal', title: 'Models', secret: keyOf(2) },
  ])
  expect(itemOf(renamed)).toMatchObject({ hasSecret: true, service: 'Models' })
  expect(revealed).toEqual({ status: 'revealed' })
  // All the values share the prefix `sk-`, so this one check covers the old and the new key in
  // every answer and in the list.
  expect(JSON.stringify([created, replaced, renamed, revealed, await items.list()])).not.toContain('sk-')
  expect(await owner.payloads()).toMatchObject([{ secret: keyOf(2), secretHistory: [{ value: keyOf(1) }] }])
  // Nothing of it stays in what the dialog was handed.
  expect(nativePrompt.mock.calls.at(-1)![0].secret).toBe('')

  nativePrompt.mockResolvedValue({ status: 'cancelled' })
  const cancelled = { status: 'cancelled' }
  expect(await items.save({ vaultId: owner.vault.id, metadata: {} })).toEqual(cancelled)
  // The metadata that came with the cancelled dialog is dropped too: the title stays `Models`, and
  // so does the revision.
  expect(await items.save({ id, revision: 3, replaceSecret: true, metadata: { title: 'Lost' } })).toEqual(cancelled)
  expect(await items.reveal({ id, revision: 3 })).toEqual(cancelled)
  expect(await owner.payloads()).toMatchObject([{ title: 'Models', secret: keyOf(2) }])
})

it('keeps a key that was typed into a conflict copy when the two versions are merged', async () => {
  const openAi = { type: 'api_secret', title: 'Models', secret: 'sk-old' }
  const original = await owner.save(openAi)
  const { id } = await owner.save(conflictCopyPayload({ ...openAi, notes: 'mine' }, original.id, new Date(), openAi))
  // Types a new value into the copy, while the original keeps `sk-old`.
  await items.save({ id, revision: 1, replaceSecret: true, metadata: {} })
  const [current, copy] = await owner.payloads()
  // Takes the suggested picks as they are. The typed key has to win without a choice by the user,
  // and the old one has to stay in the history.
  const merged = mergeConflictPayload(current!, copy!, startingPicks(current!, copy!))
  expect(merged).toMatchObject({ secret: 'sk-typed', secretHistory: [{ value: 'sk-old' }] })
})

it('keeps both texts when another device comes first, and deletes neither', async () => {
  const record = await owner.save(bank)
  const { id } = record
  // The other device saves just before this write is sent. The server is then at revision 2, while
  // the write still builds on 1.
  owner.carryWrite.mockImplementationOnce(async (send) => {
    await owner.save({ ...bank, password: 'of the other device' }, record)
    return send()
  })
  const answer = await items.save({ id, revision: 1, metadata: { password: 'mine' } })
  // The refused text isn't lost: it becomes an item of its own that points to the original through
  // `conflictOf`.
  expect(answer).toMatchObject({ status: 'conflict', originalId: id, item: { password: 'mine', conflictOf: id } })
  const both = [{ password: 'of the other device' }, { password: 'mine', conflictOf: id }]
  expect(await owner.payloads()).toMatchObject(both)

  expect(await items.remove({ id, revision: 1 })).toEqual(outdated)
  // Only the original has reached revision 2, since the copy is new and at 1.
  const [newest] = (await owner.elsewhere.sync()).changes.filter(({ revision }) => revision === 2)
  owner.carryWrite.mockImplementationOnce(async (send) => {
    await owner.save({ ...bank, password: 'newer still' }, newest!.record as typeof record)
    return send()
  })
  // Names the right revision this time, but the other device overtakes the removal on its way. The
  // newer text stays.
  expect(await items.remove({ id, revision: 2 })).toEqual(outdated)
  expect(await owner.payloads()).toMatchObject([{ password: 'newer still' }, both[1]])
  // A conflict is a certain outcome, so nothing is left waiting in the journal.
  expect(owner.journal.pending(owner.userId)).toBeNull()
})

// A write without an answer

const lost = () => Promise.reject(new TypeError('network error'))

// Both cases look the same from here, a network error. They differ only in whether the server has
// stored the write.
it.each([
  ['never arrived', async () => lost()],
  ['arrived', async (send: () => Promise<unknown>) => send().then(lost)],
])('saves on after a list, once an answer is lost: the write %s', async (how, carry) => {
  const { id } = await owner.save(bank)
  owner.carryWrite.mockImplementationOnce(carry)
  const save = { id, revision: 1, metadata: { password: 'new' } }
  expect(await items.save(save)).toEqual(outcomeUnknown)
  // The second attempt isn't sent, as the count of one call below shows. Sending it could write
  // the same change twice.
  expect(await items.save(save)).toEqual(outcomeUnknown)

  // The doubt is in the journal and outlives a restart. It holds up the whole account, including a
  // removal and a login that has nothing to do with the lost write.
  const restarted = owner.startItems()
  expect(await restarted.remove({ id, revision: 1 })).toEqual(outcomeUnknown)
  expect(await restarted.save(aLogin({}))).toEqual(outcomeUnknown)
  expect(owner.carryWrite).toHaveBeenCalledTimes(1)

  // Two windows may list at once.
  const lists = await Promise.all([restarted.list(), restarted.list()])
  const hasArrived = how === 'arrived'
  expect(lists).toMatchObject(Array(2).fill([{ id, password: hasArrived ? 'new' : 'pw' }]))
  // The list has settled the matter, and the revision to build on follows from it: 2 if the write
  // arrived, otherwise still 1.
  const again = await restarted.save({ id, revision: hasArrived ? 2 : 1, metadata: { password: 'newest' } })
  expect(again).toMatchObject({ status: 'saved', item: { password: 'newest' } })
  // A lost answer must not leave a conflict copy behind, so there is one item in either case.
  expect(await owner.payloads()).toHaveLength(1)
})

it('keeps both texts when a write arrives after everybody gave it up', async () => {
  const { id } = await owner.save(bank)
  // Keeps the sending of the first write, so that it can be let through later.
  let arrive: () => Promise<unknown> = async () => {}
  owner.carryWrite.mockImplementationOnce((send) => {
    arrive = send
    return lost()
  })
  await items.save({ id, revision: 1, metadata: { password: 'first' } })
  // Finds the item still at revision 1 and so gives up the first write.
  await items.list()
  // Lets the old write through right before the new one. It takes the step from 1 to 2, and the
  // second save, also built on 1, ends as a conflict copy.
  owner.carryWrite.mockImplementationOnce(async (send) => {
    await arrive()
    return send()
  })
  expect(await items.save({ id, revision: 1, metadata: { password: 'second' } })).toMatchObject({ status: 'conflict' })
  expect(await owner.payloads()).toMatchObject([{ password: 'first' }, { password: 'second' }])
})

it('writes one thing at a time, and goes on showing the rest', async () => {
  const { id } = await owner.save(bank)
  // `sent` tells the test that the write is on its way, and `held` keeps it there until the test
  // lets go.
  const sent = Promise.withResolvers<void>()
  const held = Promise.withResolvers<void>()
  owner.carryWrite.mockImplementationOnce(async (send) => {
    sent.resolve()
    await held.promise
    return send()
  })
  const first = items.save({ id, revision: 1, metadata: { password: 'new' } })
  await sent.promise
  // A second write isn't queued behind the first. It is turned away at once, although it concerns
  // another item.
  expect(await items.save(aLogin({}))).toEqual(outcomeUnknown)
  // Listing doesn't wait for the write and shows what is stored so far.
  expect(await items.list()).toMatchObject([{ password: 'pw' }])
  held.resolve()
  // The list has left alone what was under way.
  expect(await first).toMatchObject({ status: 'saved' })
})

it('says that nothing is certain once the journal has failed', async () => {
  // The write has to be in the journal before it is sent, so a failure there means that nothing
  // goes out. These items then stay uncertain even for a list, while newly started ones work.
  owner.journalStore.transact.mockRejectedValueOnce(new Error('disk full'))
  expect(await items.save(aLogin({}))).toEqual(outcomeUnknown)
  expect(await items.list()).toEqual(outcomeUnknown)
  expect(owner.carryWrite).not.toHaveBeenCalled()
  expect(await owner.startItems().save(aLogin({}))).toMatchObject({ status: 'saved' })
})

// Locks, permissions and keys

it.each<[string, (lock: () => void) => void, boolean]>([
  [
    'the owner types',
    (lock) =>
      owner.nativePrompt.mockImplementation(async () => {
        // Locks before the dialog answers, so the typed value comes back to a session that has
        // ended.
        lock()
        return { status: 'confirmed', secret: 'sk' }
      }),
    false,
  ],
  ['the write is about to be sent', (lock) => allowThen(4, lock), false],
  ['the write is on its way', (lock) => owner.carryWrite.mockImplementation((send) => send().finally(lock)), true],
])('ends with a lock while %s', async (_when, prepare, isStored) => {
  // The cases reach `owner` through functions, because it doesn't exist yet when the table is
  // built. A save asks for permission four times, and the fourth is the last before sending.
  prepare(owner.lock)
  // A lock rejects the save even when the server has already stored it.
  await expect(items.save({ vaultId: owner.vault.id, metadata: {} })).rejects.toThrow(refusal)
  expect(await owner.payloads()).toHaveLength(isStored ? 1 : 0)
  // The next session may have read the vault already, without this write.
  expect(owner.acknowledgeRecord).not.toHaveBeenCalled()
  // Only the write that was on its way stays in the journal, for a later list to settle.
  expect(owner.journal.pending(owner.userId) !== null).toBe(isStored)
})

/** Does something else when permission is asked for the given time. */
function allowThen(time: number, act: () => unknown) {
  // Permission is granted in any case, so what ends the save is the act itself, here a lock.
  owner.authorizeItem.mockImplementation(() => {
    if (owner.authorizeItem.mock.calls.length === time) act()
    return true
  })
}

it('asks for permission before it begins, and again before it writes or shows anything', async () => {
  const record = await owner.save({ type: 'api_secret', secret: 'sk-live' })
  const { id } = record
  // Gives the item id of each request in order, so the expectations below fix both how often
  // permission is asked and for what.
  const asked = async (operation: string, act: () => Promise<unknown>) => {
    owner.authorizeItem.mockClear()
    await act()
    const requests = owner.authorizeItem.mock.calls.map(([request]) => request)
    for (const request of requests) {
      expect(request).toMatchObject({ ownerId: owner.userId, operation, vaultId: owner.vault.id })
    }
    return requests.map(({ itemId }) => itemId)
  }
  expect(await asked('list', () => items.list())).toEqual([id])
  expect(await asked('reveal', () => items.reveal({ id, revision: 1 }))).toEqual([id, id])
  const created = await asked('save', () => items.save(aLogin({})))
  // A new item has no id at first, hence the two `null`. The last two requests must name the same
  // new id.
  expect(created).toEqual([null, null, expect.any(String), created[2]])
  expect(await asked('save', () => items.save({ id, revision: 1, metadata: {} }))).toEqual([id, id, id, id])
  // The save before it changed nothing in the metadata and still made revision 2.
  expect(await asked('remove', () => items.remove({ id, revision: 2 }))).toEqual([id, id, id])

  // Only `true` counts as permission, and another truthy value is a refusal.
  owner.authorizeItem.mockReturnValue('yes' as never)
  await expect(items.list()).rejects.toThrow(refusal)
  await expect(items.save(aLogin({}))).rejects.toThrow(refusal)
})

it('seals a typed key under the key that the vault got meanwhile', async () => {
  const { session, vault, elsewhere } = owner
  // Holds the vault's present key, like a member who has been removed but has kept it.
  const formerMember = new VaultSession('somebody', new Uint8Array(32).fill(1))
  await session.withVaultKey(vault.id, (key) => formerMember.addVaultKey(vault.id, key, { shared: true }))
  // The vault's key is changed while the dialog is open. A save that still used the key from
  // before the dialog could be read by the former member.
  owner.nativePrompt.mockImplementationOnce(async () => {
    const other = await onAnotherDevice(owner, rawKeyAdapter)
    await elsewhere.putVault((await other.session.rotateVaultKey(vault, [])).vault, 1)
    return { status: 'confirmed', secret: 'sk-typed' }
  })
  await items.save({ vaultId: vault.id, metadata: {} })
  const [change] = (await elsewhere.sync()).changes.filter(({ entityType }) => entityType === 'item')
  const record = change!.record as Parameters<typeof session.decryptItem>[0]
  expect(await session.decryptItem(record)).toMatchObject({ secret: 'sk-typed' })
  // The owner can open the record and the old key can't, so it was sealed under the new one.
  await expect(formerMember.decryptItem(record)).rejects.toThrow('authentication failed')
})

it("writes nothing in a vault whose newest key doesn't open", async () => {
  // Raises only the revision of the vault's record and leaves the sealed key as it was. The save
  // must stop there and not fall back on a key that it has already opened.
  await owner.elsewhere.putVault({ ...owner.vault, revision: 2 }, 1)
  await expect(items.save(aLogin({}))).rejects.toThrow(refusal)
  expect(owner.carryWrite).not.toHaveBeenCalled()
})

// What a save may change

it('leaves a text as it is that comes back as it was shown', async () => {
  // These texts can't all be shown as they are stored: the title contains the key itself, and the
  // note has 70,000 characters.
  const key = {
    type: 'api_secret',
    secret: 'sk-live',
    title: 'About sk-live',
    endpoint: 'https://a.example/v1?region=eu',
  }
  const note = { type: 'secure_note', title: 'Long', notes: 'n'.repeat(70_000) }
  for (const payload of [key, note]) {
    const { id } = await owner.save(payload)
    // A save without metadata changes no field and gives back the item as it is shown.
    const shown = itemOf(await items.save({ id, revision: 1, type: payload.type, metadata: {} }))
    const { title, endpoint, notes } = shown
    // Sends the shown texts back beside one real change. Only the collection may differ
    // afterwards, so a text that comes back as shown must not replace the stored one.
    const metadata = { title, ...(endpoint ? { endpoint } : { notes }), collection: 'Work' }
    await items.save({ id, revision: 2, type: payload.type, metadata })
  }
  expect(await owner.payloads()).toMatchObject([
    { ...key, collection: 'Work' },
    { ...note, collection: 'Work' },
  ])
})

it('keeps, orders and drops the passkeys of a login, and changes none', async () => {
  const passkeys = ['a', 'b', 'c'].map((credentialId) => ({ credentialId, rpId: 'bank.example', privateKey: 'k' }))
  const { id } = await owner.save({ ...bank, passkeys })
  const [a, , c] = passkeys
  const save = (revision: number, asked: object[]) => items.save({ id, revision, metadata: { passkeys: asked } })
  // A save may only name passkeys that the login has: none that is new, none twice, and none with
  // another site or a private key. The refusals use up no revision, so the save after them still
  // builds on 1.
  for (const wrong of [
    [{ credentialId: 'new' }],
    [{ credentialId: 'a' }, { credentialId: 'a' }],
    [{ credentialId: 'a', rpId: 'evil.example' }],
    [{ credentialId: 'a', privateKey: 'mine' }],
  ]) {
    await expect(save(1, wrong)).rejects.toThrow(refusal)
  }
  // Leaving `passkeys` out keeps all three, unlike the empty list further down, which drops them.
  const [, shownB, shownC] = itemOf(await items.save({ id, revision: 1, metadata: {} })).passkeys!
  // A passkey can be named by its shown form or by its id alone. The stored one is kept whole, in
  // the order asked for, and `b` is dropped because it isn't named.
  await save(2, [shownC!, { credentialId: 'a' }])
  expect(await owner.payloads()).toMatchObject([{ passkeys: [c, a] }])
  // Once dropped, a passkey can't be brought back from what was shown earlier.
  await expect(save(3, [shownB!])).rejects.toThrow(refusal)
  await save(3, [])
  expect(await owner.payloads()).toMatchObject([{ passkeys: [] }])
})

it('refuses what it was not made for, and writes nothing', async () => {
  const { id } = await owner.save(bank)
  const vaultId = owner.vault.id
  const version = { id, revision: 1 }
  // Each attempt is a function, so none starts before they all run together below.
  const wrong: [string, () => Promise<unknown>][] = [
    ['another type', () => items.save({ ...version, type: 'card', metadata: {} })],
    ['another vault', () => items.save({ ...version, vaultId: 'other', metadata: {} })],
    ['a new value of a password', () => items.save({ ...version, replaceSecret: true, metadata: {} })],
    ['a field of another type', () => items.save({ ...version, metadata: { service: 's' } })],
    ['the value of an API key', () => items.save({ vaultId, metadata: { secret: 'sk' } })],
    ['an address with a password', () => items.save({ vaultId, metadata: { endpoint: 'https://a:b@c.example' } })],
    ['an address that is none', () => items.save({ vaultId, metadata: { rotateUrl: 'javascript:alert(1)' } })],
    ['a text that is too long', () => items.save(aLogin({ title: 't'.repeat(201) }))],
    ['a vault that is not there', () => items.save({ ...aLogin({}), vaultId: 'other' })],
    ['an item without its revision', () => items.save({ id, metadata: {} })],
    ['an item that is not there', () => items.remove({ id: 'other', revision: 1 })],
    ['to reveal a login', () => items.reveal(version)],
    ['a further key', () => items.reveal({ ...version, to: 'me' })],
  ]
  // Puts the message in place of the rejection. An attempt that went through by mistake would show
  // its answer next to its name.
  const answers = await Promise.all(
    wrong.map(async ([what, act]) => [what, await act().catch(({ message }) => message)]),
  )
  expect(answers).toEqual(wrong.map(([what]) => [what, refusal]))
  // Revision 7 has never existed, and it is answered like any other that isn't the current 1. A
  // missing revision, in contrast, is thrown as a refusal.
  for (const revision of [2, 7]) {
    expect(await items.save({ id, revision, metadata: {} })).toEqual(outdated)
    expect(await items.reveal({ id, revision })).toEqual(outdated)
    expect(await items.remove({ id, revision })).toEqual(outdated)
  }
  // Everything is checked before the dialog opens, so nobody types a key for a save that can't
  // succeed.
  expect(owner.carryWrite).not.toHaveBeenCalled()
  expect(owner.nativePrompt).not.toHaveBeenCalled()
})

it('stores no API key that stands in the id of its vault: no list could be shown after that', async () => {
  // The value is known only after the dialog, so this refusal can't come any earlier than that.
  owner.nativePrompt.mockResolvedValue({ status: 'confirmed', secret: 'personal' })
  await expect(items.save({ vaultId: owner.vault.id, metadata: {} })).rejects.toThrow(refusal)
  expect(await owner.payloads()).toEqual([])
  expect(await items.list()).toEqual([])
})
