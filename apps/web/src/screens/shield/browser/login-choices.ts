/** The vault's logins by names that tell them apart. Nobody knows an item's id. */
import { type DecryptedItem, itemTypeOf } from '@orvane-tavra/web-core'
import { itemNames, loginTitle } from '@orvane-tavra/web-core/agent-console'

/** By their names, the ids of the items. */
export type LoginChoices = ReadonlyMap<string, string>

export function loginChoices(items: readonly DecryptedItem[]): LoginChoices {
  const logins = items.filter(({ payload }) => itemTypeOf(payload) === 'login')
  const choices = new Map<string, string>()
  for (const [id, storedName] of itemNames(logins, loginTitle)) {
    // The form drops the blanks around what was typed.
    const name = storedName.trim() || 'Untitled login'
    let ownName = name
    for (let count = 2; choices.has(ownName); count++) ownName = `${name} (${count})`
    choices.set(ownName, id)
  }
  return choices
}
