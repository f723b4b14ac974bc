/*
 * Checks what a payload remembers of its secret through edits and confirmations. A table covers
 * single calls of applySecretChange, from the stored payload and the editor's payload to the saved
 * one. A second table runs whole rows of changes, feeding each result into the next call, and
 * reads the outcome with previousSecrets. The last tests cover a new item and the time that a
 * confirmation leaves behind.
 */
import { describe, expect, it } from 'vitest'
import type { ItemPayload } from '../item-types/index.ts'
import { applySecretChange, confirmSecretChange, previousSecrets } from './secret-change.ts'

const now = new Date('2026-03-04T05:06:07.890Z')
const replacedAt = now.toISOString()
/**
 * An incomplete flag is enough, because applySecretChange only copies it or leaves it out.
 */
const rotation = { status: 'needed', agents: ['a'] } as unknown as ItemPayload['rotation']
const secretHistory = [{ field: 'password', value: 'one', replacedAt: '2025' }]

describe('an edit', () => {
  // Each row holds the stored payload, the editor's payload and the result. A changed type counts
  // as a changed secret even if the value stays, so 'one' goes into the history. A note's text
  // clears the flag and sets the time, but isn't among the fields with a history. An empty old
  // value is skipped, and the number 7 is kept as the text '7'.
  it.each([
    [
      'leaves everything remembered when the secret stays, though the editor dropped it',
      { type: 'login', password: 'two', rotation, secretHistory, secretChangedAt: '2025' },
      { type: 'login', password: 'two', title: 'New' },
      { type: 'login', password: 'two', title: 'New', rotation, secretHistory, secretChangedAt: '2025' },
    ],
    [
      'keeps the replaced password and clears the flag',
      { type: 'login', password: 'one', rotation },
      { type: 'login', password: 'two', rotation },
      {
        type: 'login',
        password: 'two',
        secretHistory: [{ field: 'password', value: 'one', replacedAt }],
        secretChangedAt: replacedAt,
      },
    ],
    [
      'keeps the replaced password before those that nobody has confirmed',
      { type: 'login', password: 'two', secretHistory, secretChangedAt: '2025' },
      { type: 'login', password: 'three' },
      {
        type: 'login',
        password: 'three',
        secretHistory: [{ field: 'password', value: 'two', replacedAt }, ...secretHistory],
        secretChangedAt: replacedAt,
      },
    ],
    [
      'brings back nothing that the person has confirmed since the editor was opened',
      { type: 'login', password: 'two', secretChangedAt: '2025' },
      { type: 'login', password: 'two', title: 'New', secretHistory },
      { type: 'login', password: 'two', title: 'New', secretChangedAt: '2025' },
    ],
    [
      'has nothing to keep of a secret that was empty',
      { type: 'api_secret' },
      { type: 'api_secret', secret: 'one' },
      { type: 'api_secret', secret: 'one', secretChangedAt: replacedAt },
    ],
    [
      'counts the text of a note as its secret, without keeping it',
      { type: 'secure_note', notes: 'one', rotation },
      { type: 'secure_note', notes: 'two' },
      { type: 'secure_note', notes: 'two', secretChangedAt: replacedAt },
    ],
    [
      'that changes the type changes the secret',
      { type: 'api_secret', secret: 'one', rotation },
      { type: 'secure_note', secret: 'one' },
      {
        type: 'secure_note',
        secret: 'one',
        secretHistory: [{ field: 'secret', value: 'one', replacedAt }],
        secretChangedAt: replacedAt,
      },
    ],
    [
      'of a conflict copy counts as a change of every field',
      { type: 'login', password: 'two', conflictOf: 'bank', conflictKept: ['password'] },
      { type: 'login', password: 'two', conflictOf: 'bank', conflictKept: ['password'], title: 'New' },
      { type: 'login', password: 'two', conflictOf: 'bank', title: 'New' },
    ],
    [
      'of a card has no secret that counts',
      { type: 'card', pin: '1' },
      { type: 'card', pin: '2' },
      { type: 'card', pin: '2' },
    ],
    [
      'survives what another client wrote',
      { type: 'login', password: 7, secretHistory: 'none' },
      { type: 'login', password: '8', secretHistory: null },
      {
        type: 'login',
        password: '8',
        secretHistory: [{ field: 'password', value: '7', replacedAt }],
        secretChangedAt: replacedAt,
      },
    ],
  ])('%s', (_name, previous, next, saved) => {
    // The strict comparison also fails on a key that is present but undefined, so whatever isn't
    // remembered must be left out entirely.
    expect(applySecretChange(previous as ItemPayload, next as ItemPayload, now)).toStrictEqual(saved)
  })
})

/**
 * Stands in a row of changes for the person's confirmation. An empty text can't serve, as it means
 * that the password was taken out.
 */
const CONFIRM = null

// biome-ignore format: a table reads by its columns
it.each<[string, (string | null)[], string[]]>([
  ['only the one before',              ['A', 'B'],                          ['A']],
  ['each one that may have worked',    ['A', 'B', 'C', 'D'],                ['C', 'B', 'A']],
  ['each value once',                  ['A', 'B', 'A', 'B', 'C', 'B', 'D'], ['B', 'C', 'A']],
  ['not the present one',              ['A', 'B', 'A'],                     ['B']],
  ['a password that was taken out',    ['A', '', 'B', ''],                  ['B', 'A']],
  ['nothing from before the answer',   ['A', 'B', CONFIRM, 'C', 'D'],       ['C', 'B']],
  ['all of a hundred',                 [...Array(101).keys()].map(String),  [...Array(100).keys()].map(String).reverse()],
])('an item with a row of changes has as previous values %s', (_what, changes, previous) => {
  // Every step works on the payload that the last one returned. In the row with an answer, 'B'
  // first remembers 'A' and the confirmation drops it. Changing to 'C' then remembers 'B', and
  // changing to 'D' puts 'C' before it.
  const change = (payload: ItemPayload, password: string | null) =>
    password === CONFIRM ? confirmSecretChange(payload) : applySecretChange(payload, { ...payload, password })
  // The first value is the starting password and not a change, so 101 values leave 100 previous
  // ones.
  const payload = changes.slice(1).reduce(change, { type: 'login', password: changes[0]! })
  // The present value isn't listed, and a value that returns moves to the place of its latest
  // replacement: in the third row 'B' is replaced last and comes before 'C'.
  expect(previousSecrets(payload).map(({ value }) => value)).toEqual(previous)
})

it('starts a new item with nothing remembered', () => {
  // A copied payload brings along what the original remembered. With no previous item, all of it
  // is dropped.
  const copied = { type: 'login', password: 'two', rotation, secretHistory, secretChangedAt: '2025' }
  expect(applySecretChange(null, copied, now)).toStrictEqual({ type: 'login', password: 'two' })
})

it('forgets the replaced secret once the new one is confirmed', () => {
  const payload = { type: 'login', password: 'two', secretHistory, secretChangedAt: '2025' }
  // The time of the change stays and the time of the answer is added; only the history goes.
  const confirmed = { type: 'login', password: 'two', secretChangedAt: '2025', secretConfirmedAt: now.toISOString() }
  expect(confirmSecretChange(payload, now)).toStrictEqual(confirmed)
  // The answer's time outlives the next change, because withoutConfirmedSecrets compares it
  // between versions to tell which one has the newer answer.
  expect(applySecretChange(confirmed, { ...confirmed, password: 'three' })).toMatchObject({
    secretConfirmedAt: now.toISOString(),
  })
})
