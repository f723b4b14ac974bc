/*
 * Checks which fields are compared, and how names, values, masks and times are written.
 */
import { expect, it } from 'vitest'
import { compareFieldLabel, describeValue, fieldsToCompare, formatSavedAt, maskedValue } from './compare-fields.ts'

it('shows the fields that differ, and of the others only those by which a person recognises the item', () => {
  const current = { type: 'login', title: 'Rail', collection: 'Work', username: 'maya', password: 'a', notes: 'n' }
  const copy = { ...current, title: 'Rail (conflict copy 2026-02-03 11:00 UTC)', password: 'b', totpSecret: 'c' }
  // The title differs but isn't offered as a field, and the collection is left out because it is
  // equal and not among those always shown.
  const fields = fieldsToCompare(current, copy).map(({ key, same }) => [key, same])
  expect(fields).toEqual([
    ['username', true],
    ['password', false],
    ['notes', true],
    ['totpSecret', false],
  ])
})

it.each([
  ['url', 'Website'],
  ['totpSecret', 'One-time code'],
  ['passkeys', 'Passkeys'],
  ['summary', 'Summary'],
  ['constructor', 'Constructor'],
])('names the field %s', (key, label) => {
  expect(compareFieldLabel(key)).toBe(label)
})

// The last column is the number of bullets: 4 characters are raised to 8, 40 are cut to 16, and
// the 14 of the JSON text stay 14.
it.each([
  ['a text', 'maya', 'maya', 8],
  ['a long text', 'x'.repeat(40), 'x'.repeat(40), 16],
  ['one passkey', [{}], '1 passkey', 8],
  ['two passkeys', [{}, {}], '2 passkeys', 8],
  ['no passkeys', [], '', 8],
  ['what another client wrote', { rank: 12345 }, '{"rank":12345}', 14],
])('writes %s', (_what, value, text, bullets) => {
  expect(describeValue(value)).toBe(text)
  expect(maskedValue(value)).toBe('•'.repeat(bullets))
})

it("writes nothing for a time that can't be read", () => {
  // The format follows the locale and time zone of the machine, so only the year is checked.
  expect(formatSavedAt('2026-02-03T11:00:00.000Z')).toContain('2026')
  expect([undefined, 'soon', {}].map(formatSavedAt)).toEqual(['', '', ''])
})
