/**
 * From what an owner chooses in the passport editor to the rows of the passport's next version.
 *
 * The owner chooses by collections and titles, which exist only in decrypted items. Rows hold ids alone, so neither ever
 * reaches the server. The editor shows only some of the saved rules, and a save must not lose the others.
 */
import {
  changesBetween,
  type PassportMode,
  type PassportRow,
  passportRowKey,
  STRICTEST_FIRST,
  sortPassportRows,
} from '@orvane-tavra/passport-spec'
import { inCollection, normaliseCollection } from '../item-types/index.ts'
import { itemNames, loginTitle, type NamedItem } from './item-names.ts'

/** What one line of the editor stands for. */
export type PassportSource =
  | { sourceType: 'collection'; collection: string }
  | { sourceType: 'item'; itemId: string }
  | { sourceType: 'vault'; vaultId: string }

export interface PassportEdit {
  /** The rows of the newest saved version. */
  previousRows?: readonly PassportRow[]
  /**
   * The strictest source that covers a login decides, and a source without a choice counts as "never". So a collection
   * that the owner never touched would refuse its logins, whatever the owner has chosen for each of them.
   */
  sources: readonly (PassportSource & { key: string })[]
  /** The logins that the editor shows. */
  logins: readonly NamedItem[]
  /** The owner's choice for each source, by its key. */
  chosen: Readonly<Record<string, PassportMode | undefined>>
  /** The keys of saved rules that the owner has removed. */
  removedKeys?: readonly string[]
  deletedItemIds?: readonly string[]
}

export interface PassportChange {
  targetType: PassportRow['targetType']
  targetId: string
  title: string
  /** Null when there was no rule. */
  from: PassportMode | null
  /** Null when there is none any more. */
  to: PassportMode | null
}

/** Returns every row of the next version. */
export function buildPassportSaveRows({
  previousRows = [],
  sources,
  logins,
  chosen,
  removedKeys = [],
  deletedItemIds = [],
}: PassportEdit): PassportRow[] {
  const choices = sources.map((source) => {
    const mode = chosen[source.key]
    return { ...source, mode: isMode(mode) ? mode : ('never' as const) }
  })
  const shownIds = logins.map(({ record }) => record.id)
  return retainUnseenPassportRows(
    previousRows,
    expandPassportRows(choices, logins),
    shownIds,
    removedKeys,
    deletedItemIds,
  )
}

/** Returns the rows for the chosen sources. Where several of them cover an item, the strictest one holds. */
export function expandPassportRows(
  choices: readonly (PassportSource & { mode: PassportMode })[],
  items: readonly NamedItem[],
): PassportRow[] {
  if (!Array.isArray(choices) || !Array.isArray(items)) throw new TypeError('passport rows and items must be arrays')
  const rows = choices.flatMap((choice) => {
    if (!isMode(choice?.mode)) throw new TypeError('invalid passport row')
    return targetsOf(choice, items).map((target): PassportRow => ({ ...target, operation: 'USE', mode: choice.mode }))
  })
  // The strictest row of each target comes last, and replaces the others.
  const loosestFirst = rows.toSorted((a, b) => STRICTEST_FIRST.indexOf(b.mode) - STRICTEST_FIRST.indexOf(a.mode))
  return sortPassportRows([...byKey(loosestFirst).values()])
}

function targetsOf(
  source: PassportSource,
  items: readonly NamedItem[],
): Pick<PassportRow, 'targetType' | 'targetId'>[] {
  if (source.sourceType === 'collection') {
    // Items without a collection would match a blank name.
    if (!normaliseCollection(source.collection)) throw new TypeError('collection is required')
    return items
      .filter(({ record, payload }) => record.id && inCollection(payload, source.collection))
      .map(({ record }) => ({ targetType: 'item', targetId: record.id }))
  }
  if (source.sourceType === 'item' && source.itemId) return [{ targetType: 'item', targetId: source.itemId }]
  if (source.sourceType === 'vault' && source.vaultId) return [{ targetType: 'vault', targetId: source.vaultId }]
  throw new TypeError('invalid passport target')
}

/**
 * Returns the edited rows together with the saved ones that the editor didn't show. The owner can remove only what
 * allows something. Of the rules for deleted items, only refusals stay.
 */
export function retainUnseenPassportRows(
  previousRows: readonly PassportRow[],
  editedRows: readonly PassportRow[],
  shownItemIds: readonly string[],
  removedKeys: readonly string[] = [],
  deletedItemIds: readonly string[] = [],
): PassportRow[] {
  const shown = new Set(shownItemIds)
  const removed = new Set(removedKeys)
  const deleted = new Set(deletedItemIds)
  const unseen = previousRows.filter((row) => {
    const isItem = row.targetType === 'item'
    if (isItem && shown.has(row.targetId)) return false
    if (isItem && deleted.has(row.targetId) && row.mode !== 'never') return false
    return row.mode !== 'allowed' || !removed.has(passportRowKey(row))
  })
  return sortPassportRows([...byKey([...unseen, ...editedRows]).values()])
}

/** Returns what the save button says, or null when there is nothing to save. */
export function passportSaveAction({
  sourceCount,
  removedCount,
  hasLatest,
  changed,
}: {
  sourceCount: number
  removedCount: number
  /** There is a saved version. */
  hasLatest: boolean
  /** The rows to save differ from it. */
  changed: boolean
}): string | null {
  if (sourceCount > 0 || removedCount > 0) return 'Save new version'
  // Then only rules for deleted items can have changed.
  return hasLatest && changed ? 'Save to clear rules for deleted items' : null
}

/** Whether both say the same about the same targets, in whatever order. */
export function samePassportRows(rows: readonly PassportRow[] = [], others: readonly PassportRow[] = []): boolean {
  return rows.length === others.length && changesBetween(byKey(rows), others).length === 0
}

/** Says what differs between two versions. The titles are for the owner's eyes only. */
export function describePassportChanges(
  previousRows: readonly PassportRow[] = [],
  nextRows: readonly PassportRow[] = [],
  items: readonly NamedItem[] = [],
): PassportChange[] {
  const titles = itemNames(items, loginTitle)
  return changesBetween(byKey(previousRows), nextRows)
    .sort((a, b) => Number(a.key > b.key) - Number(a.key < b.key))
    .map(({ row: { targetType, targetId }, from, to }) => {
      const title = targetType === 'vault' ? 'Entire vault' : (titles.get(targetId) ?? 'Deleted login')
      return { targetType, targetId, title, from, to }
    })
}

/** Of several rows with the same key, the last one counts. */
function byKey(rows: readonly PassportRow[]): Map<string, PassportRow> {
  return new Map(rows.map((row) => [passportRowKey(row), row]))
}

function isMode(mode: unknown): mode is PassportMode {
  return STRICTEST_FIRST.includes(mode as PassportMode)
}
