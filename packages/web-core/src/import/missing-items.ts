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

const nameOf = ({ title, username }: ItemPayload) => JSON.stringify([textOf(title), textOf(username)])

/** An edit drops empty fields. */
const isSame = (a: unknown, b: unknown) => JSON.stringify(a ?? '') === JSON.stringify(b ?? '')
