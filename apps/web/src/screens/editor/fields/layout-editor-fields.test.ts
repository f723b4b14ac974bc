/*
 * Checks where `layoutEditorFields` puts fields, mostly through `outline`, which turns groups into
 * short strings.
 */
import { type FieldDefinition, ITEM_TYPES } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { type FieldGroup, layoutEditorFields } from './layout-editor-fields.ts'

/** "Group: label, label / label" */
const outline = (groups: FieldGroup[]) =>
  groups.map(({ title, rows }) => {
    // Commas part the fields of one row and slashes part the rows, so a field that moves to
    // another row changes the string.
    const fields = rows.map((row) => row.map(({ label }) => label).join(', ')).join(' / ')
    return title ? `${title}: ${fields}` : fields
  })

it.each([
  ['login', ['Username / Password / Website']],
  ['card', ['Card number / Name on card / Expiry, Security code, PIN']],
  [
    'identity',
    [
      'Personal: Full name, Date of birth',
      'Contact: Email, Phone / Address',
      'ID document: Document, Document expiry / Document number',
    ],
  ],
  ['api_secret', ['Connection: Service / Endpoint', 'Credentials: Secret / Key settings page']],
  ['secure_note', ['Summary']],
] as const)('lays out every field of the type %s', (type, groups) => {
  expect(outline(layoutEditorFields(type))).toEqual(groups)
})

it("prefers the editor's hints to a field's own definition, and leaves no gap for a missing field", () => {
  const pin: FieldDefinition = { key: 'pin', label: 'PIN' }
  const cvv: FieldDefinition = { key: 'cvv', label: 'Code', placeholder: '…' }
  // The layout decides the order, so `cvv` comes before `pin` although it was passed second. Its
  // label stays "Code" while the hint replaces its placeholder, and the rows for the number and
  // the cardholder vanish because nothing fills them.
  expect(layoutEditorFields('card', [pin, cvv])).toEqual([
    { title: undefined, rows: [[{ ...cvv, placeholder: '3 or 4 digits' }, pin]] },
  ])
})

it('puts a field without a place at the end', () => {
  // The login layout has no place for `fullName`, so it ends up last even though it is passed
  // first.
  const nickname = { key: 'fullName', label: 'Nickname' } as const
  expect(outline(layoutEditorFields('login', [nickname, ...ITEM_TYPES.login.fields]))).toEqual([
    'Username / Password / Website',
    'Nickname',
  ])
})
