/*
 * Checks when itemNames adds a user name to a title.
 */
import { expect, it } from 'vitest'
import type { ItemPayload } from '../item-types/index.ts'
import { itemNames } from './item-names.ts'

const namesOf = (...payloads: ItemPayload[]) => [
  ...itemNames(payloads.map((payload, index) => ({ record: { id: `${index}` }, payload }))).values(),
]

it('has the user name beside the title of logins that share theirs, and only there', () => {
  const hub = { type: 'login', title: 'hub.example' }
  // The third hub shares its title but has no user name to add, and nothing else is titled Bank,
  // so both keep their bare titles.
  const names = namesOf({ ...hub, username: 'maya' }, { ...hub, username: 'work' }, hub, {
    type: 'login',
    title: 'Bank',
    username: 'maya',
  })
  expect(names).toEqual(['hub.example, maya', 'hub.example, work', 'hub.example', 'Bank'])
})
