/**
 * What an item is, once it is decrypted: a JSON object that only clients ever see.
 *
 * Newer clients and other writers add keys, and every key that isn't known here is carried along as it is.
 */
export type ItemType = 'login' | 'secure_note' | 'card' | 'identity' | 'api_secret'

/**
 * The payload as this client writes it. A payload that is read may come from another client with values of any type, so
 * what must be text goes through `textOf`. A name that somebody chose, such as "constructor", is never looked up in a
 * plain object.
 */
export interface ItemPayload extends Partial<Record<FieldKey, string>> {
  /** One of the item types, or for the product's internal items a name that begins with two underscores. */
  type?: string
  title?: string
  notes?: string
  collection?: string
  /** ISO 8601 in UTC with milliseconds, like every time in a payload. */
  createdAt?: string
  updatedAt?: string
  /** Website passkeys of a login, kept as they are. */
  passkeys?: unknown[]
  /** Present while the secret must be replaced. */
  rotation?: NeededRotation
  /** The secrets that were replaced, the newest first, until the person confirms that the present one works. */
  secretHistory?: ReplacedSecret[]
  secretChangedAt?: string
  /** When the person last confirmed that the secret works, and so dropped the ones before it. */
  secretConfirmedAt?: string
  /** Only in a conflict copy: the id of the item that another device had saved first. */
  conflictOf?: string
  conflictAt?: string
  /** The fields that the edit in a conflict copy has left as they were. */
  conflictKept?: string[]
  [key: string]: unknown
}

export interface NeededRotation {
  status: 'needed'
  reason: 'agents_stopped'
  flaggedAt: string
  /** When an agent last used the secret. */
  lastTouchedAt: string
  agents: string[]
  operations: string[]
}

export interface ReplacedSecret {
  field: string
  value: string
  replacedAt: string
}

export type FieldKey =
  | 'username'
  | 'password'
  | 'url'
  | 'totpSecret'
  | 'cardholder'
  | 'number'
  | 'expiry'
  | 'cvv'
  | 'pin'
  | 'fullName'
  | 'email'
  | 'phone'
  | 'address'
  | 'birthDate'
  | 'documentType'
  | 'documentNumber'
  | 'documentExpiry'
  | 'service'
  | 'endpoint'
  | 'secret'
  | 'rotateUrl'

export interface FieldDefinition {
  key: FieldKey
  label: string
  /** Masked on screen, and never matched by the search. */
  secret?: true
  /** The editor offers the password generator. */
  generate?: true
  link?: true
  /** The secret of one-time codes, shown as the current code. */
  totp?: true
  mono?: true
  multiline?: true
  inputMode?: 'numeric'
  placeholder?: string
}

export interface ItemTypeDefinition {
  label: string
  plural: string
  fields: readonly FieldDefinition[]
}

export const ITEM_TYPES: Readonly<Record<ItemType, ItemTypeDefinition>> = {
  login: {
    label: 'Login',
    plural: 'Logins',
    fields: [
      { key: 'username', label: 'Username' },
      { key: 'password', label: 'Password', secret: true, generate: true },
      { key: 'url', label: 'Website', link: true, placeholder: 'https://' },
      { key: 'totpSecret', label: 'TOTP secret', secret: true, totp: true },
    ],
  },
  // Its text is in `notes`, which every type has.
  secure_note: { label: 'Secure note', plural: 'Secure notes', fields: [] },
  card: {
    label: 'Card',
    plural: 'Cards',
    fields: [
      { key: 'cardholder', label: 'Name on card' },
      { key: 'number', label: 'Card number', secret: true, mono: true, inputMode: 'numeric' },
      { key: 'expiry', label: 'Expiry', mono: true, placeholder: 'MM/YY' },
      { key: 'cvv', label: 'Security code', secret: true, mono: true, inputMode: 'numeric' },
      { key: 'pin', label: 'PIN', secret: true, mono: true, inputMode: 'numeric' },
    ],
  },
  identity: {
    label: 'Identity',
    plural: 'Identities',
    fields: [
      { key: 'fullName', label: 'Full name' },
      { key: 'email', label: 'Email' },
      { key: 'phone', label: 'Phone' },
      { key: 'address', label: 'Address', multiline: true },
      { key: 'birthDate', label: 'Date of birth' },
      { key: 'documentType', label: 'Document', placeholder: 'e.g. Passport' },
      { key: 'documentNumber', label: 'Document number', secret: true, mono: true },
      { key: 'documentExpiry', label: 'Document expiry' },
    ],
  },
  api_secret: {
    label: 'API secret',
    plural: 'API secrets',
    fields: [
      { key: 'service', label: 'Service' },
      { key: 'endpoint', label: 'Endpoint', mono: true, placeholder: 'https://api.example.com/v1' },
      { key: 'secret', label: 'Secret', secret: true, mono: true },
      { key: 'rotateUrl', label: 'Key settings page', link: true, placeholder: 'https://' },
    ],
  },
}

/** The order in which types are offered and counted. */
export const ITEM_TYPE_ORDER: readonly ItemType[] = ['login', 'secure_note', 'card', 'identity', 'api_secret']

export function isItemType(type: unknown): type is ItemType {
  return ITEM_TYPE_ORDER.includes(type as ItemType)
}

/** The keys of a type's secret fields, in the order of `ITEM_TYPES`; none for an unknown type. */
export function secretFieldKeys(type: unknown): FieldKey[] {
  if (!isItemType(type)) return []
  return ITEM_TYPES[type].fields.filter((field) => field.secret).map((field) => field.key)
}
