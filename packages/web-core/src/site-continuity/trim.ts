import { utf8 } from '../encoding.ts'
import {
  compareEvents,
  MAX_EVENTS_PER_SITE,
  type SiteContinuity,
  type SiteEntry,
  type SiteEvent,
  siteContinuity,
} from './site-continuity-payload.ts'

/** The server takes at most a million bytes in a request, and sealing a payload in base64 adds a third to it. */
const MAX_PAYLOAD_BYTES = 700_000

/**
 * Returns the history with at most `maxEvents` for each site. If that is still too large for the server, every site
 * keeps half as many: otherwise nothing could be saved any more.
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
