/*
 * Exercises the recipient pins from building a pin to saving it. The tests build pins with
 * withRecipientPin, put them into items through a vault session, read them back with
 * findRecipientPins and compare a key with recipientPinStatus. A fresh vault and system vault are
 * made before each test, and ana and systemVaultId hold them. The last test makes its own session
 * instead, because it needs one without a system vault.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { aVault, type TestVault } from '../../test/a-vault.ts'
import type { ItemRecord } from '../records/index.ts'
import {
  assertRecipientPins,
  emptyRecipientPins,
  findRecipientPins,
  type RecipientPins,
  recipientPinStatus,
  saveRecipientPins,
  withRecipientPin,
} from './recipient-pins.ts'

/**
 * Repeats one hexadecimal digit 64 times, so keyId('b') is "sha256:" followed by 64 times "b". The
 * bare 'b' is a malformed key id.
 */
const keyId = (digit: string) => `sha256:${digit.repeat(64)}`
const ben = { userId: 'ben', keyId: keyId('b') }
const monday = '2026-01-12T12:00:00.000Z'
const tuesday = '2026-01-13T12:00:00.000Z'

let ana: TestVault
let systemVaultId: string
// The system vault has to be created explicitly, since aVault alone leaves the session without
// one.
beforeEach(async () => {
  ana = await aVault()
  systemVaultId = (await ana.session.createVault('__system')).id
})

/** An item of the system vault that holds these pins. */
async function stored(pins: RecipientPins, revision = 1) {
  // The revision decides which item counts as the newest, and the random id makes every call a
  // separate item.
  return {
    record: await ana.session.createItem(systemVaultId, crypto.randomUUID(), pins, revision),
    payload: { ...pins },
  }
}

// Every plain object inherits "constructor" and "__proto__", so a lookup without the own-key check
// would find something for a person who has no pin.
it.each(['ben', 'constructor', '__proto__'])('notices when the server names another key for %s', (userId) => {
  const identity = { userId, keyId: keyId('a') }
  expect(recipientPinStatus(null, identity)).toEqual({ status: 'new', pin: null })
  expect(recipientPinStatus(emptyRecipientPins(), identity)).toEqual({ status: 'new', pin: null })

  // The pins go through JSON as stored pins do. Both Object.fromEntries and JSON.parse make
  // "__proto__" an own key, so that pin survives the trip.
  const pins = assertRecipientPins(JSON.parse(JSON.stringify(withRecipientPin(null, identity, monday))))
  expect(recipientPinStatus(pins, identity).status).toBe('match')
  expect(recipientPinStatus(pins, { userId, keyId: keyId('c') }).status).toBe('changed')
  // Nobody has pinned "toString", but a plain lookup would return the inherited function and
  // report a changed key.
  expect(recipientPinStatus(pins, { userId: 'toString', keyId: keyId('a') }).status).toBe('new')
})

it('remembers since when a key is known', () => {
  const first = withRecipientPin(null, ben, monday)
  // The key still matches, so firstSeen stays on Monday and just verifiedAt moves to Tuesday.
  expect(withRecipientPin(first, ben, tuesday).pins.ben).toEqual({
    keyId: ben.keyId,
    firstSeen: monday,
    verifiedAt: tuesday,
  })
  // Another key starts a new history: the status is "changed", so firstSeen becomes Tuesday as
  // well.
  const changed = { ...ben, keyId: keyId('c') }
  expect(withRecipientPin(first, changed, tuesday).pins.ben).toMatchObject({ keyId: keyId('c'), firstSeen: tuesday })
  expect(() => withRecipientPin(first, { ...ben, keyId: 'b' })).toThrow('recipient identity is malformed')
})

it('merges what devices have stored independently, and trusts neither key when they disagree', async () => {
  const cy = { userId: 'cy', keyId: keyId('c') }
  const older = await stored(withRecipientPin(withRecipientPin(null, ben, monday), cy, monday))
  const newer = await stored(
    withRecipientPin(withRecipientPin(null, { ...ben, keyId: keyId('a') }, tuesday), cy, tuesday),
    3,
  )
  // Revision 3 beats revision 1, so the second item in the list becomes the record and the first
  // one is left over.
  const found = findRecipientPins([older, newer])
  expect([found.record, found.extraRecords]).toEqual([newer.record, [older.record]])
  // Both items agree on this key. The merge follows the order of the list, not the revisions, so
  // the Monday times of the first item stay.
  expect(found.payload.pins.cy).toEqual({ keyId: cy.keyId, firstSeen: monday, verifiedAt: monday })
  // The merged pin keeps key "b" from the first item, but its conflict flag makes even that key
  // count as changed.
  for (const digit of ['a', 'b']) {
    expect(recipientPinStatus(found.payload, { ...ben, keyId: keyId(digit) }).status).toBe('changed')
  }
  // Confirming replaces the whole pin, which drops the conflict flag. The status was "changed", so
  // firstSeen starts again on Tuesday.
  const confirmed = withRecipientPin(found.payload, ben, tuesday)
  expect(confirmed.pins.ben).toEqual({ keyId: ben.keyId, firstSeen: tuesday, verifiedAt: tuesday })
})

it('takes pins only from the system vault, and the first of two equally new items as the newest', async () => {
  const pins = withRecipientPin(null, ben)
  // The payload is valid, and just the vault differs: this item lies in an ordinary one.
  const elsewhere = { record: await ana.session.createItem(ana.vault.id, 'pins', pins), payload: { ...pins } }
  expect(findRecipientPins([elsewhere])).toEqual({ record: null, extraRecords: [], payload: emptyRecipientPins() })
  const [first, second] = [await stored(pins), await stored(pins)]
  expect(findRecipientPins([first, second])).toMatchObject({ record: first.record, extraRecords: [second.record] })
})

it.each<[string, object, string]>([
  ['another version', { version: 2 }, 'unsupported recipient pin record'],
  ['a list of pins', { pins: [] }, 'malformed recipient pins'],
  ['a malformed user id', { pins: { 'b e n': withRecipientPin(null, ben).pins.ben } }, 'malformed recipient pins'],
  ['a pin without a key', { pins: { ben: { firstSeen: monday, verifiedAt: monday } } }, 'malformed recipient pins'],
  ['null in place of a pin', { pins: { ben: null } }, 'malformed recipient pins'],
])('reads no pins at all when one item has %s', async (_what, changes, refusal) => {
  // The changes replace fields of an otherwise valid payload, so the changed field alone causes
  // the refusal.
  const malformed = { ...emptyRecipientPins(), ...changes } as RecipientPins
  // The valid item comes first, to show that its pins aren't returned on their own. A partial
  // result could make a known recipient look new.
  const items = [await stored(withRecipientPin(null, ben)), await stored(malformed)]
  expect(() => findRecipientPins(items)).toThrow(refusal)
})

it('folds all items into the newest when it saves, and stores no mark of a conflict', async () => {
  const putItem = vi.fn(async (record: ItemRecord) => ({ record, syncSeq: 1 }))
  const save = { api: { putItem }, session: ana.session }
  const created = await saveRecipientPins({ ...save, record: null, payload: withRecipientPin(null, ben, monday) })
  // This item also has revision 1. The created item comes first in the list below, so it stays the
  // newest and its key "b" is the one that the merge keeps.
  const extra = await stored(withRecipientPin(null, { ...ben, keyId: keyId('a') }))
  const payload = await ana.session.decryptItem(created)
  const found = findRecipientPins([{ record: created, payload }, extra])

  const saved = await saveRecipientPins({ ...save, ...found })
  // The new item goes out without an expected revision, the update and the deletion with revision
  // 1. The update must come before the deletion: if it fails, the extra item still exists.
  expect(putItem.mock.calls).toEqual([[created], [saved, 1], [ana.session.deleteItem(extra.record), 1]])
  expect(saved).toMatchObject({ id: created.id, revision: 2 })
  // The merged pin carried a conflict flag, but saving copies just the key id and the two times.
  expect(await ana.session.decryptItem(saved)).toEqual(withRecipientPin(null, ben, monday))
})

it('saves nothing without a system vault', async () => {
  const { session } = await aVault()
  const putItem = vi.fn()
  const save = saveRecipientPins({ api: { putItem }, session, record: null, payload: emptyRecipientPins() })
  await expect(save).rejects.toThrow('the system vault is unavailable')
  // The missing vault is noticed before anything is sent.
  expect(putItem).not.toHaveBeenCalled()
})
