import { utf8 } from '../encoding.ts'
import {
  compareEvents,
  MAX_EVENTS_PER_SITE,
  type SiteContinuity,
  type SiteEntry,
  type SiteEvent,
  siteContinuity,
} from './site-continuity-payload.ts'

/** The server takes a million bytes in one request, and sealed in base64 a payload grows by a third. */
const MAX_PAYLOAD_BYTES = 700_000

/**
 * The history with no more events than one item takes. When that isn't enough for the server, every site keeps fewer of
 * them: a history that has grown too large would stop all protection otherwise.
 */
export function trimmedToItem(sites: readonly SiteEntry[], maxEvents = MAX_EVENTS_PER_SITE): SiteContinuity {
  const payload = siteContinuity(sites.map((site) => trimEvents(site, maxEvents)))
  const fits = utf8(JSON.stringify(payload)).length <= MAX_PAYLOAD_BYTES
  return fits || maxEvents <= 2 ? payload : trimmedToItem(sites, maxEvents / 2)
}

/** Keeps the baseline, the current observation and the newest of the others. */
function trimEvents(site: SiteEntry, maxEvents: number): SiteEntry {
  if (site.events.length <= maxEvents) return site
  const { baselineEventId, currentEventId } = site
  const isNamed = ({ id }: SiteEvent) => id === baselineEventId || id === currentEventId
  const named = site.events.filter(isNamed)
  const others = site.events.filter((event) => !isNamed(event)).sort(compareEvents)
  const newest = others.slice(others.length - (maxEvents - named.length))
  return { ...site, events: [...named, ...newest].sort(compareEvents) }
}
