/**
 * Which secrets must be replaced because agents had them.
 *
 * When all agents are stopped, every item whose secret one of them used, saw or changed is flagged, unless the secret
 * has been replaced since. The flag is stored in the item, and is removed when the secret changes.
 */
import type { OrvaneTavraApi } from '../api/index.ts'
import { type ItemPayload, listOf, type NeededRotation, textOf, titleOf } from '../item-types/index.ts'
import type { ItemRecord } from '../records/index.ts'
import { isRevisionConflict } from '../sync-conflicts/revision-conflict.ts'
import type { DecryptedItem, VaultSession } from '../vault/index.ts'
import { fieldsOf, ROTATABLE_FIELDS, secretChangedAt } from './secret-change.ts'

/** The operations that give a secret to an agent, in the order in which they are listed. */
export const TOUCH_OPERATIONS: readonly string[] = ['USE', 'REVEAL', 'EDIT']

/** A failed operation may have given the secret away as well. */
export const TOUCH_EVENT_TYPES: readonly string[] = ['execution.started', 'execution.succeeded', 'execution.failed']

const MAX_AGENTS = 10

/** The fields of an agent's audit event that are read here. */
export interface AgentEvent {
  targetType: string
  targetId: string
  eventType: string
  operation: string
  agentId?: string | null
  channel?: string | null
  createdAt: string
}

export interface TouchedItem {
  itemId: string
  title: string
  type: string
  agents: string[]
  operations: string[]
  lastTouchedAt: string
}

export interface RotationFlagging {
  api: Pick<OrvaneTavraApi, 'putItem'>
  session: Pick<VaultSession, 'updateItem'>
  items: readonly DecryptedItem[]
  touched: readonly TouchedItem[]
  now?: Date
}

export interface FlagResult {
  /** The ids of the items that are flagged now and weren't before. */
  flagged: string[]
  skipped: { itemId: string; reason: string }[]
}

/** The items whose present secret an agent had, the most recently touched first. */
export function touchedItems(
  events: readonly AgentEvent[] = [],
  items: readonly { record: ItemRecord; payload: ItemPayload | null }[] = [],
  { operations = TOUCH_OPERATIONS }: { operations?: readonly string[] } = {},
): TouchedItem[] {
  const candidates = new Map<string, ItemPayload>()
  for (const { record, payload } of items) {
    if (!payload || record.deleted || record.vaultId.startsWith('__') || neededRotationOf(payload)) continue
    if (fieldsOf(ROTATABLE_FIELDS, payload).length > 0) candidates.set(record.id, payload)
  }

  const touches = events.filter((event) => {
    if (event.targetType !== 'item' || !TOUCH_EVENT_TYPES.includes(event.eventType)) return false
    const payload = candidates.get(event.targetId)
    return payload && operations.includes(touchOf(event)) && event.createdAt > secretChangedAt(payload)
  })
  const touchesByItem = Map.groupBy(touches, (event) => event.targetId)
  return Array.from(touchesByItem, ([itemId, ofItem]) => ({
    itemId,
    title: titleOf(candidates.get(itemId)!),
    type: textOf(candidates.get(itemId)!.type),
    agents: distinct(ofItem.flatMap((event) => event.agentId || [])),
    operations: inOrder(ofItem.map(touchOf)),
    lastTouchedAt: ofItem.map((event) => event.createdAt).reduce(laterIso),
  })).sort((a, b) => Number(a.lastTouchedAt < b.lastTouchedAt) - Number(a.lastTouchedAt > b.lastTouchedAt))
}

/** The items that an earlier stop has flagged, and whose secret hasn't been replaced since. */
export function flaggedItems(items: readonly { record: ItemRecord; payload: ItemPayload }[]): TouchedItem[] {
  return items.flatMap(({ record, payload }) => {
    const flag = record.deleted ? null : neededRotationOf(payload)
    if (!flag) return []
    return {
      itemId: record.id,
      title: titleOf(payload),
      type: textOf(payload.type),
      agents: distinct([...listOf(flag.agents)]),
      operations: inOrder([...listOf(flag.operations)]),
      lastTouchedAt: flag.lastTouchedAt,
    }
  })
}

/** A machine, such as a build server, gets the secret itself with each use. An agent can use a secret without seeing it. */
const touchOf = ({ channel, operation }: AgentEvent) => (channel === 'machine' ? 'REVEAL' : operation)

/** Returns the payload with a flag. If it has one already, the agents and operations are added to it. */
export function markNeedsRotation(payload: ItemPayload, touch: TouchedItem, now: Date = new Date()): ItemPayload {
  const earlier = neededRotationOf(payload)
  const flaggedAt = now.toISOString()
  const rotation: NeededRotation = {
    status: 'needed',
    reason: 'agents_stopped',
    flaggedAt: earlier && earlier.flaggedAt < flaggedAt ? earlier.flaggedAt : flaggedAt,
    lastTouchedAt: laterIso(touch.lastTouchedAt, earlier?.lastTouchedAt),
    agents: distinct([...listOf(earlier?.agents), ...touch.agents]).slice(0, MAX_AGENTS),
    operations: inOrder([...listOf(earlier?.operations), ...touch.operations]),
  }
  return { ...payload, rotation }
}

/**
 * Flags the touched items, one after another. An item that can't be flagged, such as one that another device has
 * changed meanwhile, is left as it is and returned with the reason.
 */
export async function flagItemsForRotation({
  api,
  session,
  items,
  touched,
  now = new Date(),
}: RotationFlagging): Promise<FlagResult> {
  const itemsById = new Map(items.map((item) => [item.record.id, item]))
  const result: FlagResult = { flagged: [], skipped: [] }
  for (const touch of touched) {
    const { itemId } = touch
    const item = itemsById.get(itemId)
    if (!item) {
      result.skipped.push({ itemId, reason: 'item unavailable' })
      continue
    }
    if (neededRotationOf(item.payload)) continue
    try {
      const record = await session.updateItem(item.record, markNeedsRotation(item.payload, touch, now))
      await api.putItem(record, item.record.revision)
      result.flagged.push(itemId)
    } catch (error) {
      result.skipped.push({ itemId, reason: reasonOf(error) })
    }
  }
  return result
}

function neededRotationOf({ rotation }: ItemPayload): NeededRotation | null {
  return rotation?.status === 'needed' ? rotation : null
}

function reasonOf(error: unknown): string {
  if (isRevisionConflict(error)) return 'changed_elsewhere'
  return (error instanceof Error && error.message) || 'could not flag item'
}

function distinct(agents: string[]): string[] {
  return [...new Set(agents)].sort()
}

function inOrder(operations: string[]): string[] {
  return TOUCH_OPERATIONS.filter((operation) => operations.includes(operation))
}

/** The later of two times, of which the second may be absent. */
function laterIso(time: string, other: string | undefined): string {
  return other && other > time ? other : time
}
