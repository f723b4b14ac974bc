/*
 * Checks how an edit that lost to another device's becomes a conflict copy, how the two items are
 * compared, and how they are merged or the copy is turned into an ordinary item. The tests follow
 * that path: conflictCopyPayload marks the copy, conflictFields gives the rows to compare,
 * startingPicks proposes sides, and mergeConflictPayload builds the result from them. They share a
 * fixed time and the pair `current` and `copy`, which no test may change. Many expectations
 * compare a whole payload, so a field that is lost or left over fails them too.
 */
import { expect, it } from 'vitest'
import type { ItemPayload } from '../item-types/index.ts'
import {
  conflictCopyPayload,
  conflictFields,
  detachConflictCopy,
  type MergePicks,
  mergeConflictPayload,
  startingPicks,
} from './conflict-copy.ts'

/**
 * Titles cut this to the minute, "2026-03-04 05:06", while conflictAt and the replacedAt of a
 * remembered secret keep it to the millisecond.
 */
const now = new Date('2026-03-04T05:06:07.890Z')
const marks = { conflictOf: 'bank', conflictAt: now.toISOString() }

/** A field that another client may write. Assigning to this key would set the object's prototype instead of a field. */
const withOddKey = (value: string) => JSON.parse(`{ "__proto__": "${value}" }`)

// Only brackets at the end that begin with "conflict copy" are replaced, so "Bank (joint)" keeps
// its own and gets a second pair. An empty title becomes "Untitled" before the suffix is added.
it.each([
  ['a titled item', 'Bank', 'Bank (conflict copy 2026-03-04 05:06 UTC)'],
  ['an item without a title', '', 'Untitled (conflict copy 2026-03-04 05:06 UTC)'],
  ['a copy of a copy', 'Bank (conflict copy 2020-01-01 00:00 UTC)', 'Bank (conflict copy 2026-03-04 05:06 UTC)'],
  ['other brackets', 'Bank (joint)', 'Bank (joint) (conflict copy 2026-03-04 05:06 UTC)'],
])('marks a conflict copy: %s', (_name, title, markedTitle) => {
  // createdAt has to survive: marking a copy drops earlier conflict marks but not the times,
  // unlike detachConflictCopy. As no previous payload is passed, the result has no conflictKept
  // either.
  const edit = { type: 'login', title, password: 'mine', passkeys: [1], createdAt: '2019' }
  expect(conflictCopyPayload(edit, 'bank', now)).toEqual({ ...edit, title: markedTitle, ...marks })
})

const current: ItemPayload = {
  type: 'login',
  title: 'Bank',
  password: 'first',
  url: 'bank.example',
  passkeys: [{ id: 1 }],
  secretHistory: [{ field: 'password', value: 'old', replacedAt: '2025' }],
  createdAt: '2019',
  updatedAt: '2026',
  ...withOddKey('current'),
}
/**
 * Differs from `current` in ways that a comparison can stumble over: it has no url, its notes are
 * null, and `constructor` is a name that plain objects inherit.
 */
const copy: ItemPayload = {
  ...marks,
  type: 'login',
  title: 'Bank (conflict copy 2026-03-04 05:06 UTC)',
  password: 'later',
  passkeys: [{ id: 1 }],
  constructor: 'a field of another client',
  notes: null as never,
  secretHistory: [{ field: 'password', value: 'other', replacedAt: '2026' }],
  rotation: undefined,
  createdAt: '2020',
  ...withOddKey('copy'),
}

it('compares what a person can choose between, the current item first', () => {
  // The current item's keys come first in their own order, then those that only the copy has. The
  // `constructor` row has an empty current value because the fields are looked up in a Map; a
  // plain object would return its inherited function. The titles are the same since the copy's
  // suffix is cut off first, and the two passkey lists are the same since they are compared as
  // JSON.
  expect(conflictFields(current, copy)).toEqual([
    { key: 'title', current: 'Bank', copy: 'Bank', same: true },
    { key: 'password', current: 'first', copy: 'later', same: false },
    { key: 'url', current: 'bank.example', copy: '', same: false },
    { key: 'passkeys', current: [{ id: 1 }], copy: [{ id: 1 }], same: true },
    { key: '__proto__', current: 'current', copy: 'copy', same: false },
    { key: 'constructor', current: '', copy: 'a field of another client', same: false },
    { key: 'notes', current: '', copy: '', same: true },
  ])
})

/** The value that a merge doesn't take, and those that were there before. */
const remembered = (value: string, ...earlier: ItemPayload[]) => ({
  secretHistory: [
    { field: 'password', value, replacedAt: now.toISOString() },
    ...earlier.flatMap(({ secretHistory = [] }) => secretHistory),
  ],
})

it("merges by the picks, and takes the copy's value where there is none", () => {
  const common = { type: 'login', title: 'Bank', passkeys: [{ id: 1 }] }
  // Without a pick even an empty value of the copy wins, so url is gone from the result. The
  // history begins with "first", replaced at `now`, followed by the copy's entry of 2026 and the
  // current item's of 2025.
  expect(mergeConflictPayload(current, copy, {}, now)).toEqual({
    ...common,
    ...remembered('first', copy, current),
    password: 'later',
    constructor: 'a field of another client',
    ...withOddKey('copy'),
  })
  // The odd key gets a pick of its own here. Its value "current" names the side, and happens to be
  // the text that the current item has in that field as well.
  const picks = { password: 'current', url: 'current', constructor: 'current', ...withOddKey('current') } as MergePicks
  expect(mergeConflictPayload(current, copy, picks, now)).toEqual({
    ...common,
    ...remembered('later', copy, current),
    password: 'first',
    url: 'bank.example',
    ...withOddKey('current'),
  })
  expect(() => mergeConflictPayload(current, { ...copy, type: 'card' })).toThrow(
    'cannot merge items of different types',
  )
})

// The columns are the case, the current item, the copy, the picks and what the merge must give.
// Two cases differ by dates: a secret confirmed in 2026-02 outweighs a copy that left the old one
// and has no date, so the copy's history is dropped; one confirmed in 2025 doesn't outweigh a copy
// changed in 2026-02, so "newest" is remembered. Where "first" was already replaced in 2026-01, it
// gets no new entry at `now`, which would put it before "second".
it.each<[string, ItemPayload, ItemPayload, MergePicks, object]>([
  [
    'the newer password, when the copy is an old version that somebody only pinned',
    { type: 'login', password: 'newest', secretHistory: current.secretHistory, secretChangedAt: '2026' },
    { type: 'login', password: 'old', pinned: true },
    {},
    { password: 'old', pinned: true, ...remembered('newest') },
  ],
  [
    'nothing from before the person has confirmed the new password, when the copy has only left the old one',
    { type: 'login', password: 'newest', secretChangedAt: '2026', secretConfirmedAt: '2026-02' },
    { type: 'login', password: 'old', secretHistory: current.secretHistory, conflictKept: ['password'] },
    { password: 'current' },
    { password: 'newest', secretChangedAt: '2026', secretConfirmedAt: '2026-02' },
  ],
  [
    'what only the copy has since a backup was restored, though its edit has left the password as it was',
    { type: 'login', password: 'from the backup', secretConfirmedAt: '2025' },
    {
      type: 'login',
      password: 'newest',
      secretHistory: copy.secretHistory,
      secretChangedAt: '2026-02',
      conflictKept: ['password'],
    },
    { password: 'current' },
    { password: 'from the backup', ...remembered('newest', copy), secretConfirmedAt: '2025' },
  ],
  [
    'the last one first, when the copy has left one that was replaced twice since',
    {
      type: 'login',
      password: 'third',
      secretHistory: [
        { field: 'password', value: 'second', replacedAt: '2026-02' },
        { field: 'password', value: 'first', replacedAt: '2026-01' },
      ],
    },
    { type: 'login', password: 'first', conflictKept: ['password'] },
    { password: 'current' },
    {
      password: 'third',
      secretHistory: [
        { field: 'password', value: 'second', replacedAt: '2026-02' },
        { field: 'password', value: 'first', replacedAt: '2026-01' },
      ],
    },
  ],
  [
    'the secret of the copy, and when the picked one has changed',
    { type: 'api_secret', secret: 'first', secretChangedAt: '2025' },
    { type: 'api_secret', secret: 'later', secretChangedAt: '2026' },
    { secret: 'current' },
    {
      secret: 'first',
      secretChangedAt: '2025',
      secretHistory: [{ ...remembered('later').secretHistory[0], field: 'secret' }],
    },
  ],
  [
    'what stood there, when only one version has a password',
    { type: 'login', password: 'only', secretHistory: current.secretHistory },
    { type: 'login' },
    { password: 'current' },
    { password: 'only', secretHistory: current.secretHistory },
  ],
  [
    'what each device had before, when both have the same password by now',
    { type: 'login', password: 'same', secretHistory: current.secretHistory, secretChangedAt: '2025' },
    { type: 'login', password: 'same', secretHistory: copy.secretHistory, secretChangedAt: '2026' },
    {},
    { password: 'same', secretHistory: [...copy.secretHistory!, ...current.secretHistory!], secretChangedAt: '2025' },
  ],
])('keeps as the previous value of a merge %s', (_what, first, later, picks, merged) => {
  const { type } = first
  // None of these items has a title. The copy's missing title reads as "Untitled" in the
  // comparison, and as title has no pick, the merge takes it.
  const common = { type, title: 'Untitled' }
  expect(mergeConflictPayload(first, later, picks, now)).toEqual({ ...common, ...merged })
})

it('begins a merge with the changes of both devices, and with the later one where both have changed a field', () => {
  const began = { type: 'login', title: 'Bank', username: 'maya', totpSecret: 'ABCD', url: 'bank.example', notes: 'a' }
  const onPhone = { ...began, username: 'maya@work', totpSecret: 'WXYZ', notes: 'from the phone' }
  const onLaptop = { ...began, url: 'new.example', notes: 'from the laptop' }
  // Passing `began` lets the copy record that the laptop left title, username and totpSecret as
  // they were. startingPicks needs this to prefer the phone's username and code; url and notes
  // aren't in the list, so the laptop's count.
  const copy = conflictCopyPayload(onLaptop, 'bank', now, began)
  const merged = mergeConflictPayload(onPhone, copy, startingPicks(onPhone, copy))
  // ABCD is kept although the laptop never changed it, because a merge writes down the code it
  // doesn't take without asking which device set it.
  const notes = 'from the laptop\n\nSecret key of the other one-time code: ABCD'
  expect(merged).toEqual({ ...onPhone, url: 'new.example', notes })
})

it('begins a merge with what the copy has, when a restored backup has brought back an older item', () => {
  const restored = { type: 'login', title: 'Bank', username: 'maya', password: 'one', notes: 'a', updatedAt: '2026-01' }
  const began = {
    ...restored,
    username: 'maya@work',
    password: 'two',
    notes: 'b',
    updatedAt: '2026-02',
    secretChangedAt: '2026-02',
  }
  const copy = conflictCopyPayload({ ...began, url: 'bank.example', updatedAt: '2026-03' }, 'bank', now, began)
  // The restored item is from 2026-01 and the edit began with one from 2026-02, so what the copy
  // left unchanged is no reason to prefer the current item.
  expect(startingPicks(restored, copy)).toEqual({})
  // Another device has changed the restored item since, but not its password.
  const changed = { ...restored, username: 'maya@home', updatedAt: '2026-03' }
  // With 2026-03 the current item is no longer older than 2026-02, so the fields that the copy
  // left count again. That includes notes, since updatedAt dates the item as a whole. The password
  // is decided by its own dates: only the copy's has one, so it gets no pick.
  expect(startingPicks(changed, copy)).toEqual({ username: 'current', notes: 'current' })
})

it.each<MergePicks>([{}, { passkeys: 'current' }, { passkeys: 'copy' }])(
  'keeps every website passkey of both versions, whatever is picked: %o',
  (picks) => {
    const passkey = (credentialId: string) => ({ credentialId, privateKey: `key of ${credentialId}` })
    const [old, phone, laptop] = ['old', 'phone', 'laptop'].map(passkey)
    const merge = (first?: unknown[], later?: unknown[]) =>
      mergeConflictPayload({ type: 'login', passkeys: first }, { type: 'login', passkeys: later }, picks).passkeys
    // The current item's passkeys come first, then those of the copy with an id not seen yet, so
    // "old" appears once.
    expect(merge([old, phone], [laptop, old])).toEqual([old, phone, laptop])
    expect(merge(undefined, [laptop])).toEqual([laptop])
    expect(merge([phone], undefined)).toEqual([phone])
    // Another client may name the parts of a passkey otherwise.
    expect(merge([{ id: 1 }], [{ id: 1 }, { id: 2 }])).toEqual([{ id: 1 }, { id: 2 }])
  },
)

it.each<[string, object, object, MergePicks, string | undefined]>([
  [
    'both devices have set up a new one',
    { notes: 'ours' },
    { notes: 'ours' },
    {},
    'ours\n\nSecret key of the other one-time code: AAAA',
  ],
  ['the first one is picked', {}, {}, { totpSecret: 'current' }, 'Secret key of the other one-time code: BBBB'],
  [
    'the copy has left its own as it was, since only the copy may have it after a restored backup',
    {},
    { conflictKept: ['totpSecret'] },
    { totpSecret: 'current' },
    'Secret key of the other one-time code: BBBB',
  ],
  [
    'an earlier merge has kept it',
    {},
    { notes: 'Secret key of the other one-time code: AAAA' },
    {},
    'Secret key of the other one-time code: AAAA',
  ],
  ['none is picked', { totpSecret: '' }, {}, { totpSecret: 'current' }, 'Secret key of the other one-time code: BBBB'],
  ['only one version has one', { totpSecret: '' }, {}, {}, undefined],
])(
  'keeps in the notes the secret of one-time codes that a merge doesn’t take: %s',
  (_case, first, later, picks, notes) => {
    // `first` and `later` are spread over these two below, so a case can empty a code or add
    // notes. Without a pick BBBB is taken and AAAA goes to the notes; with "current" it is the
    // other way round.
    const [phone, laptop] = ['AAAA', 'BBBB'].map((totpSecret) => ({ type: 'login', title: 'Bank', totpSecret }))
    expect(mergeConflictPayload({ ...phone, ...first }, { ...laptop, ...later }, picks).notes).toBe(notes)
  },
)

it('turns a conflict copy into an ordinary item', () => {
  const { title, type, password } = detachConflictCopy(copy, 'other device')
  expect({ title, type, password }).toEqual({ title: 'Bank (other device)', type: 'login', password: 'later' })
  // The times go together with the marks, so only the title is left, with the default label
  // "copy".
  const detached = detachConflictCopy({ ...marks, title: 'Bank', createdAt: '2020', updatedAt: '2021' })
  expect(detached).toEqual({ title: 'Bank (copy)' })
})
