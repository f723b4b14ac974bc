/*
 * Runs the passport editor's rules on small hand-made rows and logins: which saved rows survive a
 * save, how choices expand into rows, how versions are compared and described, and how the save is
 * named. Cases for buildPassportSaveRows pass through both expandPassportRows and
 * retainUnseenPassportRows, while the expansion is also called by itself. The row helper builds
 * inputs and expectations alike, so whole lists can be compared, including their order.
 */
import type { PassportMode, PassportRow } from '@orvane-tavra/passport-spec'
import { passportRowKey } from '@orvane-tavra/passport-spec'
import cases from '@orvane-tavra/passport-spec/reference-cases.json' with { type: 'json' }
import { describe, expect, it } from 'vitest'
import type { ItemRecord } from '../records/index.ts'
import { ownedTombstoneIds } from './deleted-items.ts'
import {
  buildPassportSaveRows,
  describePassportChanges,
  expandPassportRows,
  type PassportSource,
  passportSaveAction,
  samePassportRows,
} from './passport-editing.ts'

/**
 * The operation is fixed to USE because expandPassportRows writes that into each row it makes.
 */
const row = (targetId: string, mode: PassportMode, targetType: PassportRow['targetType'] = 'item'): PassportRow => ({
  targetType,
  targetId,
  operation: 'USE',
  mode,
})

const login = (id: string, payload: object = {}) => ({ record: { id }, payload: { title: id, ...payload } })

describe('the rows of the next version', () => {
  it.each(cases.carryOver)('hold what becomes of a saved rule: $name', (reference) => {
    const [targetType, targetId, mode] = reference.row as [PassportRow['targetType'], string, PassportMode]
    const saved = row(targetId, mode, targetType)
    // A shown item is both a source with the choice "ask" and a listed login, so its saved row is
    // left out and the edited one takes its place. Otherwise the mode and the removed and deleted
    // ids decide.
    const rows = buildPassportSaveRows({
      previousRows: [saved],
      sources: reference.shown ? [{ key: 'shown', sourceType: 'item', itemId: targetId }] : [],
      logins: reference.shown ? [login(targetId)] : [],
      chosen: { shown: 'ask' },
      removedKeys: reference.removed ? [passportRowKey(saved)] : [],
      deletedItemIds: reference.deleted ? [targetId] : [],
    })
    const expected = { keep: [saved], 'show-and-keep': [saved], drop: [], replace: [row(targetId, 'ask')] }
    expect(rows).toEqual(expected[reference.result as keyof typeof expected])
  })

  it('keep refusals and questions that the owner can’t remove here', () => {
    const previousRows = [row('bank', 'ask'), row('mail', 'never'), row('home', 'never', 'vault')]
    // Each key is marked as removed, yet retainUnseenPassportRows heeds that for "allowed" rows
    // alone.
    const removedKeys = previousRows.map(passportRowKey)
    expect(buildPassportSaveRows({ previousRows, sources: [], logins: [], chosen: {}, removedKeys })).toEqual(
      previousRows,
    )
  })

  it('refuse what the owner has made no valid choice for', () => {
    // A plain object inherits a constructor property, so looking up that key yields a function
    // instead of undefined. The check against the known modes turns it into "never", as it does
    // with "sometimes".
    const sources = ['constructor', 'mail', 'bank'].map((id) => ({ key: id, sourceType: 'item', itemId: id }) as const)
    const chosen = { mail: 'sometimes' as PassportMode, bank: 'allowed' } as const
    expect(buildPassportSaveRows({ sources, logins: sources.map(({ itemId }) => login(itemId)), chosen })).toEqual([
      row('bank', 'allowed'),
      row('constructor', 'never'),
      row('mail', 'never'),
    ])
  })
})

describe('choices', () => {
  // The spellings differ in case and blanks, yet both belong to the collection WORK. The shop has
  // none.
  const items = [login('mail', { collection: ' work ' }), login('bank', { collection: 'Work' }), login('shop')]

  it('for a collection become one row for each of its items, of which the strictest holds', () => {
    const rows = expandPassportRows(
      [
        { sourceType: 'item', itemId: 'mail', mode: 'never' },
        { sourceType: 'collection', collection: 'WORK', mode: 'ask' },
        { sourceType: 'item', itemId: 'bank', mode: 'allowed' },
        { sourceType: 'vault', vaultId: 'home', mode: 'allowed' },
        { sourceType: 'collection', collection: 'Empty', mode: 'allowed' },
      ],
      items,
    )
    // Mail gets "never" and "ask", bank gets "ask" and "allowed". The stricter choice holds
    // although it came earlier both times: without the sort by strictness, the later one would
    // replace it. The vault stays one row, and Empty matches no item, so it adds nothing.
    expect(rows).toEqual([row('bank', 'ask'), row('mail', 'never'), row('home', 'allowed', 'vault')])
  })

  // The blank collection is tried with real items because the shop, having no collection, would
  // otherwise match it.
  it.each<[string, unknown, unknown]>([
    ['passport rows and items must be arrays', {}, []],
    ['passport rows and items must be arrays', [], null],
    ['invalid passport row', [null], []],
    ['invalid passport row', [{ sourceType: 'item', itemId: 'bank', mode: 'sometimes' }], []],
    ['collection is required', [{ sourceType: 'collection', collection: '  ', mode: 'ask' }], items],
    ['invalid passport target', [{ sourceType: 'item', mode: 'ask' }], []],
    ['invalid passport target', [{ sourceType: 'folder', itemId: 'bank', mode: 'ask' }], []],
  ])('fail with "%s"', (message, choices, listed) => {
    const expand = () => expandPassportRows(choices as (PassportSource & { mode: PassportMode })[], listed as [])
    expect(expand).toThrow(new TypeError(message))
  })
})

it('compares versions by what they say, not by their order', () => {
  const rows = [row('bank', 'ask'), row('home', 'ask', 'vault')]
  expect(samePassportRows(rows, rows.toReversed())).toBe(true)
  expect(samePassportRows(rows, [row('bank', 'never'), row('home', 'ask', 'vault')])).toBe(false)
  expect(samePassportRows(rows, rows.slice(1))).toBe(false)
  expect(samePassportRows()).toBe(true)
})

it('says what changed in the owner’s words', () => {
  const changes = describePassportChanges(
    [row('mail', 'ask'), row('gone', 'never'), row('same', 'ask')],
    [row('home', 'allowed', 'vault'), row('same', 'ask'), row('mail', 'allowed'), row('bank', 'never')],
    [login('bank', { title: 'My bank' }), login('mail', { title: '' }), login('same')],
  )
  // Changes come in the order of their keys, and the unchanged row is left out. An item that isn't
  // among the logins is titled as deleted, while an empty title gives "Untitled login".
  expect(changes).toEqual([
    { targetType: 'item', targetId: 'bank', title: 'My bank', from: null, to: 'never' },
    { targetType: 'item', targetId: 'gone', title: 'Deleted login', from: 'never', to: null },
    { targetType: 'item', targetId: 'mail', title: 'Untitled login', from: 'ask', to: 'allowed' },
    { targetType: 'vault', targetId: 'home', title: 'Entire vault', from: null, to: 'allowed' },
  ])
})

// Sources or removals win whatever the other flags say. Without them a difference counts only
// against a saved version, which is why the last case gives null.
it.each([
  ['Save new version', { sourceCount: 1, removedCount: 0, hasLatest: false, changed: false }],
  ['Save new version', { sourceCount: 0, removedCount: 1, hasLatest: true, changed: true }],
  ['Save to clear rules for deleted items', { sourceCount: 0, removedCount: 0, hasLatest: true, changed: true }],
  [null, { sourceCount: 0, removedCount: 0, hasLatest: true, changed: false }],
  [null, { sourceCount: 0, removedCount: 0, hasLatest: false, changed: true }],
])('names the save %j', (name, editor) => {
  expect(passportSaveAction(editor)).toBe(name)
})

it('counts an item as deleted only in a vault that the session can open', () => {
  // The first record alone meets both conditions: the second isn't deleted, and the third lies in
  // a vault that hasVault denies.
  const records = [
    { id: 'gone', vaultId: 'personal', deleted: true },
    { id: 'here', vaultId: 'personal', deleted: false },
    { id: 'theirs', vaultId: 'other', deleted: true },
  ] as ItemRecord[]
  expect(ownedTombstoneIds({ hasVault: (id) => id === 'personal' }, records)).toEqual(['gone'])
})
