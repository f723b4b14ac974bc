/*
 * Follows rules between the saved rows or an old draft and the lines of the editor, where a
 * collection has no rule of its own and its mode is worked out from its logins.
 */
import type { PassportMode, PassportRow } from '@orvane-tavra/passport-spec'
import { expect, it } from 'vitest'
import { anItem } from '../test/agent-records.ts'
import { modeOfLine, modesOfDraft, passportLines, pickedOnLine, savedModes } from './passport-lines.ts'

/**
 * The order matters: collections come before logins, so lines[0] is Travel in the tests below.
 * Mail has no collection and belongs to no such line.
 */
const lines = passportLines([
  anItem('mail', {}),
  anItem('rail', { collection: 'Travel' }),
  anItem('bus', { collection: ' travel ' }),
])
const savedAs = (modes: Record<string, PassportMode>) =>
  Object.entries(modes).map(
    ([targetId, mode]): PassportRow => ({ targetType: 'item', targetId, operation: 'USE', mode }),
  )

it('has a line for each collection, however its logins spell it, and one for each login', () => {
  expect(lines.map(({ key }) => key)).toEqual(['collection:Travel', 'item:mail', 'item:rail', 'item:bus'])
})

it('tells logins of one title apart by their user names', () => {
  const hub = (username: string) => anItem(username, { title: 'hub.example', username })
  const labels = passportLines([hub('maya'), hub('work')]).map(({ label }) => label)
  expect(labels).toEqual(['hub.example, maya', 'hub.example, work'])
})

// A login without a rule counts as null. With rail alone saved, the set holds "ask" and null, so
// the line is mixed; with only mail saved, both are null and so is the line.
it.each([
  ['say the same', { rail: 'ask', bus: 'ask' }, 'ask'],
  ['differ', { rail: 'ask', bus: 'allowed' }, 'mixed'],
  ['are missing for a login', { rail: 'ask' }, 'mixed'],
  ['are about other logins', { mail: 'never' }, null],
] as const)('a collection whose saved rules %s', (_about, saved, mode) => {
  const modes = savedModes(lines, savedAs(saved))
  expect(modeOfLine(lines[0]!, modes)).toBe(mode)
})

it('changes all logins of a collection together, and only those', () => {
  expect(pickedOnLine(lines[0]!, 'ask')).toEqual({ 'item:rail': 'ask', 'item:bus': 'ask' })
})

it('holds a login of a draft to the stricter of its own rule and that of its collection', () => {
  // Rail gets "ask" from its collection over its own "allowed", while bus keeps its stricter
  // "never". No line has the key item:gone, so that rule is dropped.
  const draft = { 'collection:Travel': 'ask', 'item:rail': 'allowed', 'item:bus': 'never', 'item:gone': 'ask' } as const
  expect(modesOfDraft(lines, draft)).toEqual({ 'item:rail': 'ask', 'item:bus': 'never' })
})
