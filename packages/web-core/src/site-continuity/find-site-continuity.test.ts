/*
 * Checks how the site histories of several devices become one, and which histories are refused.
 * The helpers build up from an event to an entry, then to a copy, which is a decrypted item
 * holding entries. Most tests pass such copies to findSiteContinuity, which returns the merged
 * payload and its records, or to siteContinuityEntry, which returns the view of one origin. The
 * current time is an argument, so the results don't depend on the real clock.
 */
import { expect, it } from 'vitest'
import type { ItemPayload } from '../item-types/index.ts'
import type { LiveItemRecord } from '../records/index.ts'
import type { DecryptedItem } from '../vault/index.ts'
import { findSiteContinuity, type SiteEvent, siteContinuityEntry } from './index.ts'

const origin = 'https://bank.example'
const now = 100_000

/**
 * The registrar is what differs when two observations of a site are meant to disagree.
 */
function event(id: string, observedAt: number, registrar = 'first', site = origin): SiteEvent {
  return { id, observation: { origin: site, observedAt, registrar } }
}

/** The entry of a site whose first event is the baseline, and whose last one is current. */
function entry(...events: SiteEvent[]) {
  // The origin comes from the first event, so a case that needs a mismatch has to override it
  // afterwards.
  const { origin } = events[0]!.observation
  return { origin, baselineEventId: events[0]!.id, currentEventId: events.at(-1)!.id, events }
}

/**
 * The defaults put the item into the system vault at revision 1, where a history counts; a test
 * overrides just what it is about.
 */
function item(payload: object, record: Partial<LiveItemRecord> = {}): DecryptedItem {
  const whole = { id: 'a', vaultId: '__system', revision: 1, deleted: false, ...record } as LiveItemRecord
  return { record: whole, payload: payload as ItemPayload }
}

function copy(sites: object[], record?: Partial<LiveItemRecord>): DecryptedItem {
  return item({ type: '__site_continuity', version: 2, sites }, record)
}

/**
 * Puts each entry into a copy of its own, as if each came from another device.
 */
const view = (...entries: object[]) =>
  siteContinuityEntry(
    entries.map((site) => copy([site])),
    origin,
    now,
  )

it('merges what devices observed independently, and makes the newest observation current', () => {
  const other = 'https://shop.example'
  const older = copy([entry(event('a', 1), event('c', 3, 'second')), entry(event('s', 1, 'first', other))])
  // Revision 4 makes this the newest record although it comes second. It lacks event "c" and the
  // other site, so both must come from the older copy.
  const newer = copy([entry(event('a', 1), event('b', 5, 'third'))], { id: 'b', revision: 4 })

  // Different registrars alone are no conflict: the newest events lie at times 3 and 5, so the
  // later one simply becomes current.
  const found = findSiteContinuity([older, newer], now)
  expect(found).toMatchObject({ conflict: false, conflictOrigins: [], record: newer.record })
  expect(found.extraRecords).toEqual([older.record])
  expect(found.payload.sites.map((site) => site.origin)).toEqual([origin, other])

  // Event "a" is in both copies but appears once, and the events are ordered by time: 1, 3, 5. The
  // current event moves from "c" to "b", and the view reports that change.
  expect(siteContinuityEntry([older, newer], origin, now)).toEqual({
    conflict: false,
    entry: {
      origin,
      baseline: event('a', 1).observation,
      current: event('b', 5, 'third').observation,
      events: [event('a', 1), event('c', 3, 'second'), event('b', 5, 'third')],
      previousCurrent: event('c', 3, 'second').observation,
      currentChangedDuringMerge: true,
    },
  })
})

// Copies conflict when one id has two observations, when their baselines differ, or when two
// newest events of the same time differ. Different ids alone are no conflict: "a" and "b" with the
// same observation at time 1 agree.
it.each<[string, object, object, boolean]>([
  ['the same events', entry(event('a', 1), event('b', 2)), entry(event('a', 1), event('b', 2)), false],
  ['one event with two observations', entry(event('a', 1)), entry(event('a', 1, 'second')), true],
  ['two baselines', entry(event('a', 1), event('c', 3)), entry(event('b', 2), event('c', 3)), true],
  ['one baseline under two ids', entry(event('b', 1), event('c', 3)), entry(event('a', 1), event('c', 3)), false],
  ['two newest that agree', entry(event('a', 1), event('b', 3)), entry(event('a', 1), event('c', 3)), false],
  ['two newest that differ', entry(event('a', 1), event('b', 3)), entry(event('a', 1), event('c', 3, 'second')), true],
])('tells whether copies contradict each other: %s', (_what, left, right, conflict) => {
  // Devices may read the copies in any order, so the answer must be the same both ways round.
  expect(view(left, right).conflict).toBe(conflict)
  expect(view(right, left).conflict).toBe(conflict)
})

// The two baselines agree, and so do the two current events, so just their ids can break the tie.
// The lower id wins for the baseline, "a" over "b", and the higher one for the current event, "z"
// over "y".
it('names the same baseline and current event on every device', () => {
  const left = entry(event('b', 1), event('y', 3))
  const right = entry(event('a', 1), event('z', 3))
  for (const copies of [
    [left, right],
    [right, left],
  ]) {
    const { payload } = findSiteContinuity(
      copies.map((site) => copy([site])),
      now,
    )
    expect(payload.sites[0]).toMatchObject({ baselineEventId: 'a', currentEventId: 'z' })
  }
})

it('reads older copies, whose events have the same ids on every device', () => {
  const baseline = { origin, observedAt: 1000, registrar: 'Žito' }
  const current = { ...baseline, observedAt: 2000 }
  // Version 1 holds the two observations directly, without events or ids.
  const older = (site: object) => item({ type: '__site_continuity', version: 1, sites: [{ origin, ...site }] })

  const { payload } = findSiteContinuity([older({ baseline, current })], now)
  // The ids are part of what must stay stable: if devices derived different ids from the same old
  // copy, merging would list an observation twice.
  const events = [
    { id: 'legacy-baseline-1000-9fe08328', observation: baseline },
    { id: 'legacy-current-2000-b281af63', observation: current },
  ]
  expect(payload).toEqual({ type: '__site_continuity', version: 2, sites: [entry(...(events as SiteEvent[]))] })
  // When both observations are the same, one event is enough, and it keeps the id of the baseline.
  expect(siteContinuityEntry([older({ baseline, current: baseline })], origin, now).entry?.events).toEqual([events[0]])
})

// The payload is well formed, and just its vault is wrong. It is passed over without an error,
// unlike a malformed copy in the system vault.
it('ignores a history outside the system vault, and returns an empty one instead', () => {
  const planted = copy([entry(event('a', 1))], { vaultId: 'personal' })
  expect(siteContinuityEntry([planted], origin, now)).toEqual({ conflict: false, entry: null })
  expect(findSiteContinuity([planted], now)).toMatchObject({ record: null, extraRecords: [], payload: { sites: [] } })
})

const good = entry(event('a', 1))
const invalid = 'invalid encrypted site continuity record'

// The future observation lies one millisecond more than ten minutes ahead of the clock. The 65
// events have their own ids and times, and the 151 sites their own origins, so it is the number
// that is refused and not a duplicate.
it.each<[string, object[], string]>([
  ['an observation from the future', [entry(event('a', now + 10 * 60_000 + 1))], invalid],
  ['plain HTTP', [entry(event('a', 1, 'first', 'http://bank.example'))], invalid],
  ['a slash after the origin', [entry(event('a', 1, 'first', 'https://bank.example/'))], invalid],
  ['the observation of another site', [{ ...good, origin: 'https://shop.example' }], invalid],
  ['a malformed time', [entry(event('a', 1.5))], invalid],
  ['a malformed event id', [entry(event('a b', 1))], invalid],
  ['an event twice', [entry(event('a', 1), event('a', 1))], invalid],
  ['65 events', [entry(...Array.from({ length: 65 }, (_, i) => event(`e${i}`, i)))], invalid],
  ['no events', [{ ...good, events: [] }], invalid],
  ['a current event that is missing', [{ ...good, currentEventId: 'b' }], invalid],
  ['neither events nor observations', [{ origin }], invalid],
  ['null for a site', [null as never], invalid],
  ['151 sites', Array.from({ length: 151 }, (_, i) => entry(event('a', 1, 'first', `https://${i}.example`))), invalid],
  ['a site twice', [good, good], 'duplicate site continuity origin'],
])('reads nothing at all when a copy has %s', (_what, sites, refusal) => {
  // A valid copy comes first, so the throw shows that one bad copy stops the whole read.
  expect(() => findSiteContinuity([copy([good]), copy(sites)], now)).toThrow(refusal)
})

it('reads nothing while the clock is wrong', () => {
  // The copy is valid here; the negative time alone causes the refusal.
  expect(() => findSiteContinuity([copy([good])], -1)).toThrow('invalid local clock')
})
