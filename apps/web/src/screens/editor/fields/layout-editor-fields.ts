/** Which fields the editor shows for an item, in which groups, and what it adds to their definitions. */
import { type FieldDefinition, type FieldKey, ITEM_TYPES, type ItemType } from '@orvane-tavra/web-core'

export interface EditorFieldDefinition extends Omit<FieldDefinition, 'key' | 'inputMode'> {
  /** Only the editor has a field for a secure note's summary. */
  key: FieldKey | 'summary'
  inputMode?: 'numeric' | 'email' | 'tel'
  /** Shown in groups of digits while nobody works on it. */
  grouped?: true
  /** The browser may help with the spelling. */
  isProse?: true
  /** The value may get a warning, so the form keeps room for one. */
  mayWarn?: true
}

export interface FieldGroup {
  title?: string
  /** The fields of a row stand side by side. */
  rows: EditorFieldDefinition[][]
}

interface LayoutGroup {
  title?: string
  rows: EditorFieldDefinition['key'][][]
}

export const EDITOR_LAYOUT: Readonly<Record<ItemType, readonly LayoutGroup[]>> = {
  login: [{ rows: [['username'], ['password'], ['url']] }],
  card: [{ rows: [['number'], ['cardholder'], ['expiry', 'cvv', 'pin']] }],
  identity: [
    { title: 'Personal', rows: [['fullName', 'birthDate']] },
    { title: 'Contact', rows: [['email', 'phone'], ['address']] },
    { title: 'ID document', rows: [['documentType', 'documentExpiry'], ['documentNumber']] },
  ],
  api_secret: [
    { title: 'Connection', rows: [['service'], ['endpoint']] },
    { title: 'Credentials', rows: [['secret'], ['rotateUrl']] },
  ],
  secure_note: [{ rows: [['summary']] }],
}

type Hints = { [Key in EditorFieldDefinition['key']]?: Partial<EditorFieldDefinition> }

export const EDITOR_FIELD_HINTS: Readonly<Record<ItemType, Hints>> = {
  login: {},
  card: {
    cardholder: { placeholder: 'As printed on the card' },
    number: { placeholder: '0000 0000 0000 0000', grouped: true, mayWarn: true },
    expiry: { mayWarn: true },
    cvv: { placeholder: '3 or 4 digits' },
  },
  identity: {
    birthDate: { placeholder: 'DD/MM/YYYY' },
    documentExpiry: { placeholder: 'DD/MM/YYYY' },
    email: { inputMode: 'email' },
    phone: { inputMode: 'tel' },
  },
  api_secret: { service: { placeholder: 'e.g. Stripe' } },
  secure_note: { summary: { placeholder: 'One line you can find it by', isProse: true } },
}

const NOTE_FIELDS: readonly EditorFieldDefinition[] = [{ key: 'summary', label: 'Summary' }]

/** The fields of a type in their groups. A field without a place in the layout follows at the end, on its own row. */
export function layoutEditorFields(
  type: ItemType,
  fields: readonly EditorFieldDefinition[] = type === 'secure_note' ? NOTE_FIELDS : ITEM_TYPES[type].fields,
): FieldGroup[] {
  const left = new Map(fields.map((field) => [field.key, { ...field, ...EDITOR_FIELD_HINTS[type][field.key] }]))
  function take(key: EditorFieldDefinition['key']) {
    const field = left.get(key)
    left.delete(key)
    return field ? [field] : []
  }

  const groups: FieldGroup[] = EDITOR_LAYOUT[type].map(({ title, rows }) => ({
    title,
    rows: rows.map((keys) => keys.flatMap(take)).filter((row) => row.length > 0),
  }))
  // The one-time code has a section to itself.
  const others = [...left.values()].filter((field) => !field.totp)
  return others.length > 0 ? [...groups, { rows: others.map((field) => [field]) }] : groups
}
