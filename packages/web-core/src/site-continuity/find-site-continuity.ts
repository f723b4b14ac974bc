/**
 * Reads the site history from all its copies.
 *
 * Devices that write at the same time leave several items, which partly hold the same events. An event is known by its
 * id. Where copies contradict each other about an origin, it is in conflict, and saves for it are refused.
 */
import type { LiveItemRecord } from '../records/index.ts'
import type { DecryptedItem } from '../vault/index.ts'
import { isVaultOfKind, VaultKind } from '../vault/vault-ids.ts'
import {
  assertSiteContinuity,
  baselineOf,
  compareEvents,
  compareTexts,
  currentOf,
  isSameEvidence,
  isSameObservation,
  SITE_CONTINUITY_TYPE,
  type SiteContinuity,
  type SiteEntry,
  type SiteEvent,
  type SiteObservation,
  siteContinuity,
} from './site-continuity-payload.ts'

export interface FoundSiteContinuity {
  conflict: boolean
  conflictOrigins: string[]
  /** By origin, the current observation of a copy that the merge replaced with a newer one. */
  mergedCurrentChanges: Map<string, SiteObservation>
  /** The newest of the items; null when there is none yet. */
  record: LiveItemRecord | null
  extraRecords: LiveItemRecord[]
  /** May hold more sites, and more events of a site, than one item may. */
  payload: SiteContinuity
}

export interface SiteContinuityView {
  conflict: boolean
  entry: {
    origin: string
    baseline: SiteObservation
    current: SiteObservation
    events: SiteEvent[]
    previousCurrent: SiteObservation | null
    currentChangedDuringMerge: boolean
  } | null
}

export interface SiteContinuityCopy {
  record: LiveItemRecord
  payload: SiteContinuity
}

type Comparison = (a: SiteObservation, b: SiteObservation) => boolean

/** Returns the items that hold the history. Fails if any of them is invalid. */
export function siteContinuityCopies(items: readonly DecryptedItem[], now: number): SiteContinuityCopy[] {
  return items
    .filter(
      ({ record, payload }) =>
        isVaultOfKind(record.vaultId, VaultKind.system) && !record.deleted && payload.type === SITE_CONTINUITY_TYPE,
    )
    .map(({ record, payload }) => ({ record, payload: assertSiteContinuity(payload, now) }))
}

export function findSiteContinuity(
  items: readonly DecryptedItem[] = [],
  now: number = Date.now(),
): FoundSiteContinuity {
  return mergeCopies(siteContinuityCopies(items, now), isSameObservation)
}

/**
 * The history as a write needs it. Two devices that first saw a site at the same time each stored their own baseline.
 * If these differ in nothing but the time, the earlier one becomes the baseline and there is no conflict.
 */
export function findSiteContinuityToWrite(items: readonly DecryptedItem[], now: number): FoundSiteContinuity {
  return mergeCopies(siteContinuityCopies(items, now), isSameEvidence)
}

function mergeCopies(copies: readonly SiteContinuityCopy[], isSameBaseline: Comparison): FoundSiteContinuity {
  const entries = copies.flatMap(({ payload }) => payload.sites)
  const sites = new Map<string, SiteEntry>()
  const conflictOrigins = new Set<string>()
  for (const entry of entries) {
    const earlier = sites.get(entry.origin)
    const merged = earlier && mergeEntries(earlier, entry, isSameBaseline)
    if (merged?.conflict) conflictOrigins.add(entry.origin)
    sites.set(entry.origin, merged?.entry ?? entry)
  }

  const mergedCurrentChanges = new Map<string, SiteObservation>()
  for (const entry of entries) {
    const declared = currentOf(entry)
    const isReplaced = !isSameObservation(declared, currentOf(sites.get(entry.origin)!))
    if (isReplaced && !mergedCurrentChanges.has(entry.origin)) mergedCurrentChanges.set(entry.origin, declared)
  }

  const records = copies.map(({ record }) => record)
  const [newest = null] = records.toSorted((a, b) => b.revision - a.revision || compareTexts(a.id, b.id))
  return {
    conflict: conflictOrigins.size > 0,
    conflictOrigins: [...conflictOrigins],
    mergedCurrentChanges,
    record: newest,
    extraRecords: records.filter((record) => record !== newest),
    payload: siteContinuity([...sites.values()].sort((a, b) => compareTexts(a.origin, b.origin))),
  }
}

/** What is known about one origin. */
export function siteContinuityEntry(
  items: readonly DecryptedItem[],
  origin: string,
  now: number = Date.now(),
): SiteContinuityView {
  const { conflictOrigins, mergedCurrentChanges, payload } = findSiteContinuity(items, now)
  const conflict = conflictOrigins.includes(origin)
  const entry = payload.sites.find((site) => site.origin === origin)
  if (!entry) return { conflict, entry: null }

  const previousCurrent = mergedCurrentChanges.get(origin) ?? null
  return {
    conflict,
    entry: {
      origin,
      baseline: baselineOf(entry),
      current: currentOf(entry),
      events: entry.events,
      previousCurrent,
      currentChangedDuringMerge: previousCurrent !== null,
    },
  }
}

/** Merges what two copies know about one origin. The newest observation becomes the current one. */
function mergeEntries(
  left: SiteEntry,
  right: SiteEntry,
  isSameBaseline: Comparison,
): { entry: SiteEntry; conflict: boolean } {
  // If both sides have an event with the same id, the left one is kept.
  const known = new Map([...right.events, ...left.events].map((event) => [event.id, event]))
  const events = [...known.values()].sort(compareEvents)
  const last = events.at(-1)!
  const newest = events.filter(({ observation }) => observation.observedAt === last.observation.observedAt)

  const hasOneBaseline = isSameBaseline(baselineOf(left), baselineOf(right))
  const earliest = events.find(({ id }) => id === left.baselineEventId || id === right.baselineEventId)!
  const baselineEventId = hasOneBaseline ? earliest.id : left.baselineEventId
  const conflict =
    !hasOneBaseline ||
    right.events.some(({ id, observation }) => !isSameObservation(known.get(id)!.observation, observation)) ||
    newest.some(({ observation }) => !isSameObservation(observation, last.observation))
  return { entry: { origin: left.origin, baselineEventId, currentEventId: last.id, events }, conflict }
}
