/*
 * Runs the real actions and the real item search through paletteResults, and compares the names in
 * the order of the palette. The vault's functions are mocks, so running an action only records
 * which call it makes.
 */
import { type DecryptedItem, searchDecryptedItems } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { PANELS } from '../../../lib/places.ts'
import { paletteActions } from './palette-actions.ts'
import { isAction, paletteResults } from './palette-results.ts'

/**
 * There is one item more than the palette shows. With nothing typed, the cut after eight leaves
 * out New Scientist, the ninth; a search for " NEW " is trimmed and lowercased to "new" and brings
 * it to the front.
 */
const items = Array.from({ length: 9 }, (_, index) => ({
  record: { id: `site-${index}` },
  payload: { type: 'login', title: index === 8 ? 'New Scientist' : `Site ${index}` },
})) as DecryptedItem[]

const vault = {
  isDark: true,
  isCalm: false,
  openPanel: vi.fn(),
  setListFilter: vi.fn(),
  toggleTheme: vi.fn(),
  toggleCalm: vi.fn(),
  syncNow: vi.fn(),
  lockVault: vi.fn(),
}
/**
 * Labels are settled when the actions are made: isDark gives "Light mode", and isCalm being false
 * gives "Calm mode".
 */
const actions = paletteActions(vault)

const namesFor = (text: string) =>
  paletteResults(text, { items, actions, search: searchDecryptedItems }).map((result) =>
    isAction(result) ? result.label : result.payload.title,
  )

const SITES = ['Site 0', 'Site 1', 'Site 2', 'Site 3', 'Site 4', 'Site 5', 'Site 6', 'Site 7']
// biome-ignore format: in the order of the palette
const ACTIONS = [
  'New login', 'New secure note', 'New card', 'New identity', 'New api secret', 'New one-time code',
  'API secrets', 'Agent access', 'Shared with me', 'Security', 'Import', 'Settings',
  'Light mode', 'Calm mode', 'Sync now', 'Lock vault',
]

it.each([
  ['every action and the first eight items before anything is typed', '', [...ACTIONS, ...SITES]],
  ['the same for blanks', '   ', [...ACTIONS, ...SITES]],
  ['items before actions, in any case', ' NEW ', ['New Scientist', ...ACTIONS.slice(0, 6)]],
  ['no more than eight items', 'login', [...SITES, 'New login']],
  ['nothing where nothing matches', 'zebra', []],
])('offers %s', (_what, text, names) => {
  expect(namesFor(text)).toEqual(names)
})

it('opens the editor for what an action names, and the list of API secrets', () => {
  // The label has to match exactly; otherwise find returns undefined and the test fails with a
  // TypeError.
  const run = (label: string) => actions.find((action) => action.label === label)!.run()
  run('New one-time code')
  expect(vault.openPanel).toHaveBeenLastCalledWith(PANELS.newItem, 'one_time_code')
  run('Security')
  expect(vault.openPanel).toHaveBeenLastCalledWith(PANELS.health)
  run('API secrets')
  expect(vault.setListFilter).toHaveBeenLastCalledWith({ type: 'api_secret', collection: null })
})

it('leads to every panel but the two that only dock and profile menu offer', () => {
  // A panel added to PANELS without an action in the palette turns up here and fails the test.
  const missing = Object.values(PANELS).filter((id) => actions.every(({ panel }) => panel !== id))
  expect(missing).toEqual([PANELS.account, PANELS.vaults])
})
