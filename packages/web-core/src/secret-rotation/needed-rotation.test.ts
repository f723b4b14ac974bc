/*
 * Follows a secret from audit events to the flag stored in its item. Events and decrypted items go
 * through touchedItems, its result goes into markNeedsRotation, and flaggedItems reads the stored
 * flag back in the same shape. The tests before the server's start are pure and work on literal
 * times. The last one runs flagItemsForRotation against a server started once for the file, so
 * that encryption and revision checks take part.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { anItem } from '../../test/a-vault.ts'
import { anAccount } from '../../test/an-account.ts'
import type { ItemPayload } from '../item-types/index.ts'
import type { ItemRecord } from '../records/index.ts'
import {
  type AgentEvent,
  flaggedItems,
  flagItemsForRotation,
  markNeedsRotation,
  touchedItems,
} from './needed-rotation.ts'
import { applySecretChange } from './secret-change.ts'

const CHANGED_AT = '2026-01-01T00:00:00.000Z'
/**
 * One millisecond after the change. Times are compared as text and a touch must be strictly later,
 * so this is the smallest step in this format that counts.
 */
const LATER = '2026-01-01T00:00:00.001Z'

/**
 * By default the item passes as a candidate: a login, not deleted, not flagged, in an ordinary
 * vault. The overrides are spread last, and the casts let a test pass incomplete or malformed
 * values.
 */
function anOpenItem(payload: object = {}, record: object = {}) {
  return {
    record: { id: 'bank', vaultId: 'personal', deleted: false, ...record } as ItemRecord,
    payload: { type: 'login', title: 'Bank', secretChangedAt: CHANGED_AT, ...payload } as ItemPayload,
  }
}

/**
 * By default the event passes every filter of touchedItems for the item above, so a case names
 * only what it changes.
 */
function anEvent(changes: Partial<AgentEvent> = {}): AgentEvent {
  const event = { targetType: 'item', targetId: 'bank', eventType: 'execution.started', operation: 'USE', agentId: 'a' }
  return { ...event, createdAt: LATER, ...changes }
}

it('lists each item only once, the most recently touched first', () => {
  // Ids are looked up in a Map, so '__proto__' is a key like any other; as a key of a plain object
  // it would reach the prototype instead. The empty title comes out as 'Untitled'.
  const items = [anOpenItem(), anOpenItem({ title: '', type: 'api_secret' }, { id: '__proto__' })]
  // The third event has no agent: it adds its operation but no name. The order of the events
  // doesn't matter, since each item's agents are sorted and its latest time is picked out.
  const events = [
    anEvent({ operation: 'EDIT', agentId: 'z', createdAt: '2026-01-03' }),
    anEvent({ operation: 'USE', agentId: 'constructor', createdAt: '2026-01-02' }),
    anEvent({ operation: 'USE', agentId: null }),
    anEvent({ targetId: '__proto__', operation: 'REVEAL', createdAt: '2026-01-04' }),
  ]
  const secret = {
    itemId: '__proto__',
    title: 'Untitled',
    type: 'api_secret',
    agents: ['a'],
    operations: ['REVEAL'],
    lastTouchedAt: '2026-01-04',
  }
  const bank = { itemId: 'bank', title: 'Bank', type: 'login', agents: ['constructor', 'z'] }
  // USE stands before EDIT although the edit is later, because operations follow the order of
  // TOUCH_OPERATIONS and not of time.
  expect(touchedItems(events, items)).toEqual([
    secret,
    { ...bank, operations: ['USE', 'EDIT'], lastTouchedAt: '2026-01-03' },
  ])
  // With EDIT alone, the item that was only revealed is gone, and so is the agent 'constructor',
  // whose event was a use.
  expect(touchedItems(events, items, { operations: ['EDIT'] })).toEqual([
    { ...bank, agents: ['z'], operations: ['EDIT'], lastTouchedAt: '2026-01-03' },
  ])
})

// The columns change the event, the payload and the record, and the last is the number of items
// found. An event at the moment of the change doesn't count, as the comparison is strict. With an
// empty secretChangedAt and no createdAt in the payload, the time falls back to 1970, so even a
// use in '2001' counts. The id 'toString' would be found on the prototype of a plain object, but
// not in a Map.
it.each([
  ['a use after the change', {}, {}, {}, 1],
  ['a use at the very moment of the change', { createdAt: CHANGED_AT }, {}, {}, 0],
  ['any use of an item without a time', { createdAt: '2001' }, { secretChangedAt: '' }, {}, 1],
  ['a share', { operation: 'SHARE' }, {}, {}, 0],
  ['a refusal', { eventType: 'grant.denied' }, {}, {}, 0],
  ['a use of a vault', { targetType: 'vault' }, {}, {}, 0],
  ['an unknown item', { targetId: 'toString' }, {}, {}, 0],
  ['a card', {}, { type: 'card' }, {}, 0],
  ['an item that is flagged already', {}, { rotation: { status: 'needed' } }, {}, 0],
  ['a deleted item', {}, {}, { deleted: true }, 0],
  ['an internal item of the product', {}, {}, { vaultId: '__system' }, 0],
])('tells whether an event gave a secret away: %s', (_name, event, payload, record, count) => {
  expect(touchedItems([anEvent(event)], [anOpenItem(payload, record)])).toHaveLength(count)
})

it.each([
  ['a machine that fetched it', 'machine', 'REVEAL'],
  ['an agent that used it', 'mcp', 'USE'],
])('tells what became of a secret by %s', (_who, channel, operation) => {
  // Both events have the operation USE. The channel 'machine' alone turns it into REVEAL, since a
  // machine receives the secret itself.
  const [item] = touchedItems([anEvent({ channel })], [anOpenItem({ type: 'api_secret' })])
  expect(item?.operations).toEqual([operation])
})

/**
 * The agents are out of order here and come back sorted from markNeedsRotation.
 */
const touch = {
  itemId: 'bank',
  title: 'Bank',
  type: 'login',
  agents: ['b', 'a'],
  operations: ['REVEAL'],
  lastTouchedAt: '2026-01-02',
}

it('adds to an existing flag, and names ten agents at most', () => {
  const first = markNeedsRotation({ type: 'login', other: 1 }, touch, new Date('2026-01-03T00:00:00.000Z'))
  expect(first).toEqual({
    type: 'login',
    other: 1,
    rotation: {
      status: 'needed',
      reason: 'agents_stopped',
      flaggedAt: '2026-01-03T00:00:00.000Z',
      lastTouchedAt: '2026-01-02',
      agents: ['a', 'b'],
      operations: ['REVEAL'],
    },
  })

  // Ten new names join 'a' and 'b', which makes twelve. They are sorted before the cut at ten, so
  // 'k' and 'z' are dropped. The flag keeps its first flaggedAt, and its lastTouchedAt of
  // 2026-01-02, because this touch is earlier.
  const more = { ...touch, agents: [...'zcdefghijk'], operations: ['USE'], lastTouchedAt: '2026-01-01' }
  expect(markNeedsRotation(first, more, new Date('2026-01-04T00:00:00.000Z')).rotation).toEqual({
    ...first.rotation,
    agents: [...'abcdefghij'],
    operations: ['USE', 'REVEAL'],
  })
})

it('lists what an earlier stop has flagged, until the secret is replaced', () => {
  const bank = anOpenItem()
  const [touched] = touchedItems([anEvent()], [bank])
  const flagged = { ...bank, payload: markNeedsRotation(bank.payload, touched!) }
  // The flagged payload has no password, so 'new' counts as a change and applySecretChange leaves
  // the flag out.
  const replaced = { ...bank, payload: applySecretChange(flagged.payload, { ...flagged.payload, password: 'new' }) }
  const deleted = anOpenItem(flagged.payload, { deleted: true })
  // What is read from the stored flag equals what touchedItems found, so callers can treat both
  // lists alike.
  expect(flaggedItems([flagged, replaced, deleted, bank])).toEqual([touched])
})

it('repairs a flag that another client wrote wrongly', () => {
  // The status alone makes this a flag. Its agents aren't a list and count as none, and its
  // missing flaggedAt gives way to the present time.
  const payload = { rotation: { status: 'needed', agents: 7 } } as unknown as ItemPayload
  expect(markNeedsRotation(payload, touch).rotation).toMatchObject({ agents: ['a', 'b'], operations: ['REVEAL'] })
})

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

it('flags the touched items, and skips with a reason what it can not flag', async () => {
  const owner = await anAccount(server)
  const { api, session } = owner
  const [changed, flagged, unsaved, bank] = [
    await anItem(owner),
    await anItem(owner, { rotation: { status: 'needed' } }),
    await anItem(owner),
    await anItem(owner, { updatedAt: '2025' }),
  ]
  for (const { record } of [changed, flagged, bank]) await api.putItem(record)
  // The server now holds a newer revision than the one in `items`, so the write that flags this
  // item meets a revision conflict.
  await api.putItem(await session.updateItem(changed.record, changed.payload), 1)
  // Only the revision number is altered, and that is enough for the item to fail authentication.
  const damaged = { ...unsaved, record: { ...unsaved.record, revision: 7 } }

  const items = [changed, flagged, damaged, bank]
  const ids = ['missing', ...items.map(({ record }) => record.id)]
  const touched = ids.map((itemId) => ({ ...touch, itemId }))
  // The item that was flagged before is in neither list: it is passed over without a reason. A
  // failure doesn't stop the loop, so the last item is still flagged.
  expect(await flagItemsForRotation({ api, session, items, touched })).toEqual({
    flagged: [bank.record.id],
    skipped: [
      { itemId: 'missing', reason: 'item unavailable' },
      { itemId: changed.record.id, reason: 'changed_elsewhere' },
      { itemId: damaged.record.id, reason: 'ciphertext authentication failed' },
    ],
  })

  // The flagged item was written last, so it is the last change. Its payload must equal the old
  // one in all but the flag.
  const { changes } = await api.sync()
  const latest = changes.at(-1)!.record as ItemRecord
  const payload = await session.decryptItem(latest)
  expect(latest).toMatchObject({ id: bank.record.id, revision: 2 })
  expect(payload).toEqual({ ...bank.payload, rotation: expect.objectContaining({ status: 'needed' }) })
})
