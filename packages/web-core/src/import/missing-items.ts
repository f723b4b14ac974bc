import { type ItemPayload, textOf } from '../item-types/index.ts'
import { asSaved } from './import-items.ts'

/** These say nothing about whether two items are the same: each save has its own date, and people sort their items. */
const IGNORED = ['createdAt', 'updatedAt', 'collection']

/**
 * Returns the items of an export that a vault lacks. The vault has an item if one of its own holds all that the export
 * says about it. So a password that was changed on either side counts as missing.
 */
export function missingItems(exported: readonly ItemPayload[], held: readonly ItemPayload[]): ItemPayload[] {
  const heldByName = Map.groupBy(held, nameOf)
  return exported.filter((item) => {
    const saved = asSaved(item)
    const keys = Object.keys(saved).filter((key) => !IGNORED.includes(key))
    const isHeld = (other: ItemPayload) => keys.every((key) => isSame(saved[key], other[key]))
    return !heldByName.get(nameOf(saved))?.some(isHeld)
  })
}

/** Their beginnings are enough to find the few items that are worth comparing. */
const nameOf = ({ title, username }: ItemPayload) =>
  JSON.stringify([title, username].map((text) => textOf(text).slice(0, 200)))

/** An edit drops empty fields. */
function isSame(saved: unknown, held: unknown): boolean {
  const [a, b] = [saved ?? '', held ?? '']
  if (typeof a === 'string' || typeof b === 'string') return a === b
  return JSON.stringify(a) === JSON.stringify(b)
}
