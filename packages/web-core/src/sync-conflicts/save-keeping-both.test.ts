/*
 * Runs saving and deleting against a started test server, with a single account that the tests
 * share. Items pile up there from test to test, so the tests compare with a listing taken earlier
 * or look items up by id. A late write is made by passing the same decrypted item again after
 * another write: its record still names the old revision.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { anItem } from '../../test/a-vault.ts'
import { anAccount, type TestAccount } from '../../test/an-account.ts'
import { type OrvaneTavraApi, reduceSyncChanges } from '../api/index.ts'
import { type DecryptedItem, decryptItemRecords } from '../vault/index.ts'
import { deleteItemUnlessChanged, saveItemKeepingBoth } from './save-keeping-both.ts'

let server: TestServer
let owner: TestAccount
let api: OrvaneTavraApi
beforeAll(async () => {
  server = await startTestServer()
  owner = await anAccount(server)
  api = owner.api
})
afterAll(() => server.stop())

async function aStoredItem() {
  const item = await anItem(owner, { title: 'Bank', notes: 'as it was' })
  await api.putItem(item.record)
  return item
}

/**
 * The edit replaces an item, so the vault 'elsewhere' is never used: a conflict copy goes to the
 * vault of `existing`. The fixed clock makes the copy's title and time predictable.
 */
function save({ record, payload }: DecryptedItem, changes: object) {
  const edit = { ...payload, ...changes }
  const now = () => new Date('2026-03-04T05:06:07.890Z')
  return saveItemKeepingBoth({
    api,
    session: owner.session,
    vaultId: 'elsewhere',
    existing: record,
    payload: edit,
    now,
  })
}

async function storedItems() {
  const { items } = reduceSyncChanges({}, (await api.sync()).changes)
  return decryptItemRecords(owner.session, [...items.values()])
}

it('keeps both edits of an item that two devices change at the same moment', async () => {
  const item = await aStoredItem()
  const [first, second] = await Promise.all([save(item, { notes: 'mine' }), save(item, { notes: 'yours' })])
  // Either write may reach the server first, so the results are put in order by their `conflict`
  // flag. The winner moves the item from revision 1 to 2, and the loser becomes a new item at
  // revision 1.
  const [edit, copy] = first.conflict ? [second, first] : [first, second]
  expect(edit).toMatchObject({ conflict: false, record: { id: item.record.id, revision: 2 } })
  expect(copy).toMatchObject({ conflict: true, originalId: item.record.id, record: { revision: 1 } })

  const items = await storedItems()
  const notesOf = ({ record }: typeof edit) => items.find((stored) => stored.record.id === record.id)?.payload.notes
  expect([notesOf(edit), notesOf(copy)].sort()).toEqual(['mine', 'yours'])
})

it.each([
  ['changed', (item: DecryptedItem) => save(item, { notes: 'by another device' })],
  [
    'deleted',
    ({ record }: DecryptedItem) => deleteItemUnlessChanged({ api, session: owner.session, existing: record }),
  ],
])('leaves an item alone that another device has %s', async (_what, byAnotherDevice) => {
  const item = await aStoredItem()
  await byAnotherDevice(item)
  // Read after the other device's write, so that the last comparison also shows that this write
  // was left as it was.
  const others = await storedItems()

  // The id of the copy is random, so the record is taken out here and compared with what is stored
  // below.
  const { record, ...result } = await save(item, { notes: 'too late' })
  expect(result).toEqual({ conflict: true, originalId: item.record.id })
  const copy = {
    ...item.payload,
    title: 'Bank (conflict copy 2026-03-04 05:06 UTC)',
    notes: 'too late',
    conflictOf: item.record.id,
    conflictAt: '2026-03-04T05:06:07.890Z',
  }
  expect(await storedItems()).toEqual([...others, { record, payload: copy }])

  // The record still names the first revision, so the deletion is refused too. The one item more
  // is the copy from the save; a refused deletion adds none.
  const deletion = await deleteItemUnlessChanged({ api, session: owner.session, existing: item.record })
  expect(deletion).toEqual({ deleted: false, conflict: true })
  expect(await storedItems()).toHaveLength(others.length + 1)
})

it('passes every other failure on, and makes no copy of a new item', async () => {
  const { session, vault } = owner
  const { record, payload } = await aStoredItem()
  const before = await storedItems()

  const elsewhere = await session.createItem(vault.id, crypto.randomUUID(), payload)
  const inMissingVault = { ...elsewhere, vaultId: 'missing' }
  await expect(deleteItemUnlessChanged({ api, session, existing: inMissingVault })).rejects.toMatchObject({
    status: 404,
  })

  // The new item gets an id that is taken, and the server answers with a revision conflict. With
  // `existing` null there is nothing to copy from, so even this error reaches the caller.
  const taken = { api, session, vaultId: vault.id, existing: null, payload, newId: () => record.id }
  await expect(saveItemKeepingBoth(taken)).rejects.toMatchObject({ status: 409, code: 'revision_conflict' })
  expect(await storedItems()).toEqual(before)
})
