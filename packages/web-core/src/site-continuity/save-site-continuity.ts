/**
 * Writes the site history. Each write folds all copies into the newest item and deletes the others.
 */
import type { OrvaneTavraApi } from '../api/index.ts'
import type { LiveItemRecord } from '../records/index.ts'
import { isRevisionConflict } from '../sync-conflicts/revision-conflict.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { ensureSystemVault } from '../vault/system-vault.ts'
import { findSiteContinuityToWrite, siteContinuityCopies } from './find-site-continuity.ts'
import {
  assertSiteContinuity,
  isSameObservation,
  isSiteEvent,
  isSiteObservation,
  MAX_SITES,
  type SiteContinuity,
  type SiteEntry,
  type SiteObservation,
} from './site-continuity-payload.ts'
import { trimmedToItem } from './trim.ts'

interface Account {
  api: Pick<OrvaneTavraApi, 'putItem' | 'putVault'>
  session: VaultSession
}

interface NewObservation {
  origin: string
  /** What later observations are compared with. Only stored if the history doesn't have the site yet. */
  baseline: SiteObservation
  current: SiteObservation
  now?: number
  newEventId?: () => string
}

/** Adds an observation to a site's history. Returns the item that was written. */
export async function saveSiteContinuity({
  api,
  session,
  items,
  newRecordId = () => crypto.randomUUID(),
  ...observed
}: Account &
  NewObservation & { items: readonly DecryptedItem[]; newRecordId?: () => string }): Promise<LiveItemRecord> {
  const { origin, baseline, current, now = Date.now() } = observed
  const found = findSiteContinuityToWrite(items, now)
  if (found.conflictOrigins.includes(origin)) {
    throw new Error('Conflicting website history. Resolve the encrypted vault sync conflict before checking again.')
  }
  if (!isSiteObservation(baseline, origin, now) || !isSiteObservation(current, origin, now)) {
    throw new Error('invalid site continuity evidence')
  }
  const known = found.payload.sites.find((site) => site.origin === origin)
  const entry = withObservation(known, { ...observed, now })
  const others = found.payload.sites.filter((site) => site !== known)
  if (others.length >= MAX_SITES) throw new Error('The protected-site limit has been reached.')

  const payload = payloadOf([...others, entry], now)
  try {
    if (found.record) return await foldCopies({ api, session }, found.record, found.extraRecords, payload)
  } catch (error) {
    if (!isRevisionConflict(error)) throw error
    // Another device saved first. This one stores its history in a new item, and every reading merges the two.
  }
  const vaultId = found.record?.vaultId ?? (await ensureSystemVault(api, session))
  const created = await session.createItem(vaultId, newRecordId(), payload)
  await api.putItem(created)
  return created
}

/** Removes a site from the history. Returns false if there is no history at all. */
export async function removeSiteContinuity({
  api,
  session,
  items,
  origin,
}: Account & { items: readonly DecryptedItem[]; origin: string }): Promise<boolean> {
  const now = Date.now()
  const found = findSiteContinuityToWrite(items, now)
  if (found.conflictOrigins.includes(origin)) {
    throw new Error('Resolve the encrypted vault sync conflict before disabling protection.')
  }
  if (!found.record) return false

  const withoutSite = ({ sites }: SiteContinuity) => sites.filter((site) => site.origin !== origin)
  const remaining = withoutSite(found.payload)
  if (remaining.length <= MAX_SITES) {
    await foldCopies({ api, session }, found.record, found.extraRecords, payloadOf(remaining, now))
    return true
  }
  // Items that devices wrote at the same time can together have more sites than fit into one. So they aren't folded:
  // the site is removed from each item.
  for (const { record, payload } of siteContinuityCopies(items, now)) {
    const sites = withoutSite(payload)
    if (sites.length === payload.sites.length) continue
    await api.putItem(await session.updateItem(record, payloadOf(sites, now)), record.revision)
  }
  return true
}

/** Checks the payload before it is saved, since one invalid item would make every later reading fail. */
function payloadOf(sites: readonly SiteEntry[], now: number): SiteContinuity {
  return assertSiteContinuity(trimmedToItem(sites), now)
}

function withObservation(
  known: SiteEntry | undefined,
  { origin, baseline, current, now, newEventId = () => crypto.randomUUID() }: NewObservation & { now: number },
): SiteEntry {
  const events = [...(known?.events ?? [])]
  function add(observation: SiteObservation): string {
    const event = { id: newEventId(), observation }
    if (!isSiteEvent(event, origin, now) || events.some(({ id }) => id === event.id)) {
      throw new Error('invalid site continuity event id')
    }
    events.push(event)
    return event.id
  }

  const baselineEventId = known?.baselineEventId ?? add(baseline)
  const isFirstOnly = !known && isSameObservation(baseline, current)
  return { origin, baselineEventId, currentEventId: isFirstOnly ? baselineEventId : add(current), events }
}

async function foldCopies(
  { api, session }: Account,
  newest: LiveItemRecord,
  others: readonly LiveItemRecord[],
  payload: SiteContinuity,
): Promise<LiveItemRecord> {
  const updated = await session.updateItem(newest, payload)
  await api.putItem(updated, newest.revision)
  for (const other of others) await api.putItem(session.deleteItem(other), other.revision)
  return updated
}
