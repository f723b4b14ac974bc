/**
 * The site history as it is stored: for each protected origin what was observed, which observation was the first, and
 * which one counts now.
 *
 * Copies of version 1 hold only the first and the current observation. These are read as events whose ids are derived
 * from the observations, so that every device gives them the same ids.
 */
import { isObject } from '../is-object.ts'
import { httpsOriginUrl } from './https-origin.ts'

export const SITE_CONTINUITY_TYPE = '__site_continuity'
export const SITE_CONTINUITY_VERSION = 2
/** How far the clock of the observing device may be ahead. */
export const SITE_CONTINUITY_FUTURE_SKEW_MS = 10 * 60 * 1000

export const MAX_SITES = 150
export const MAX_EVENTS_PER_SITE = 64

const EVENT_ID = /^[A-Za-z0-9._:-]{1,128}$/

/** What was observed of a site at one time. Further fields of the caller are kept as they are. */
export interface SiteObservation {
  origin: string
  /** In milliseconds since 1970. */
  observedAt: number
  [detail: string]: unknown
}

export interface SiteEvent {
  id: string
  observation: SiteObservation
}

export interface SiteEntry {
  origin: string
  baselineEventId: string
  currentEventId: string
  events: SiteEvent[]
}

export interface SiteContinuity {
  type: typeof SITE_CONTINUITY_TYPE
  version: typeof SITE_CONTINUITY_VERSION
  sites: SiteEntry[]
}

export function siteContinuity(sites: SiteEntry[]): SiteContinuity {
  return { type: SITE_CONTINUITY_TYPE, version: SITE_CONTINUITY_VERSION, sites }
}

/** Returns the payload in the newest version, or fails if anything in it is wrong. */
export function assertSiteContinuity(payload: unknown, now: number = Date.now()): SiteContinuity {
  if (!Number.isSafeInteger(now) || now < 0) throw new Error('invalid local clock')
  const { type, version, sites } = Object(payload)
  const isKnown = type === SITE_CONTINUITY_TYPE && (version === 1 || version === SITE_CONTINUITY_VERSION)
  if (!isKnown || !Array.isArray(sites) || sites.length > MAX_SITES) throw invalidRecord()

  const entries = sites.map((site) => readEntry(site, now))
  if (new Set(entries.map(({ origin }) => origin)).size < entries.length) {
    throw new Error('duplicate site continuity origin')
  }
  return siteContinuity(entries)
}

export function isSiteObservation(value: unknown, origin: string, now: number): value is SiteObservation {
  return (
    isObject(value) &&
    value.origin === origin &&
    Number.isSafeInteger(value.observedAt) &&
    (value.observedAt as number) <= now + SITE_CONTINUITY_FUTURE_SKEW_MS &&
    httpsOriginUrl(origin) !== null
  )
}

export function isSiteEvent(value: unknown, origin: string, now: number): value is SiteEvent {
  return isObject(value) && isEventId(value.id) && isSiteObservation(value.observation, origin, now)
}

export function isSameObservation(a: SiteObservation, b: SiteObservation): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

/** Whether two observations differ in nothing but their time. */
export function isSameEvidence(a: SiteObservation, b: SiteObservation): boolean {
  return isSameObservation({ ...a, observedAt: 0 }, { ...b, observedAt: 0 })
}

export function baselineOf({ events, baselineEventId }: SiteEntry): SiteObservation {
  return events.find(({ id }) => id === baselineEventId)!.observation
}

export function currentOf({ events, currentEventId }: SiteEntry): SiteObservation {
  return events.find(({ id }) => id === currentEventId)!.observation
}

/** The order of events: by time, then by id. */
export function compareEvents(a: SiteEvent, b: SiteEvent): number {
  return a.observation.observedAt - b.observation.observedAt || compareTexts(a.id, b.id)
}

export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b)
}

function readEntry(site: unknown, now: number): SiteEntry {
  if (!isObject(site) || typeof site.origin !== 'string') throw invalidRecord()
  const { origin, events, baselineEventId, currentEventId, baseline, current } = site
  if (!Array.isArray(events)) {
    if (!isSiteObservation(baseline, origin, now) || !isSiteObservation(current, origin, now)) throw invalidRecord()
    return entryOfTwo(origin, baseline, current)
  }

  const ids = new Set(events.map((event) => Object(event).id))
  const isWhole =
    events.length >= 1 &&
    events.length <= MAX_EVENTS_PER_SITE &&
    events.every((event) => isSiteEvent(event, origin, now)) &&
    ids.size === events.length &&
    ids.has(baselineEventId) &&
    ids.has(currentEventId)
  if (!isWhole) throw invalidRecord()
  return {
    origin,
    baselineEventId: baselineEventId as string,
    currentEventId: currentEventId as string,
    events: events.map(({ id, observation }) => ({ id, observation })),
  }
}

function entryOfTwo(origin: string, baseline: SiteObservation, current: SiteObservation): SiteEntry {
  const first = { id: derivedEventId('baseline', baseline), observation: baseline }
  if (isSameObservation(baseline, current)) {
    return { origin, baselineEventId: first.id, currentEventId: first.id, events: [first] }
  }
  const last = { id: derivedEventId('current', current), observation: current }
  return { origin, baselineEventId: first.id, currentEventId: last.id, events: [first, last] }
}

function derivedEventId(kind: 'baseline' | 'current', observation: SiteObservation): string {
  return `legacy-${kind}-${observation.observedAt}-${fnv1a(JSON.stringify(observation))}`
}

/** FNV-1a in 32 bits, over the code units of a text. */
function fnv1a(text: string): string {
  let hash = 0x811c9dc5
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193)
  return (hash >>> 0).toString(16).padStart(8, '0')
}

function isEventId(value: unknown): value is string {
  return typeof value === 'string' && EVENT_ID.test(value)
}

function invalidRecord(): Error {
  return new Error('invalid encrypted site continuity record')
}
