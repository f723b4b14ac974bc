/**
 * What of an item leaves the main process, and what may come into it.
 *
 * Views, saves and the answers of the vault's commands all go by these tables. What isn't in them stays inside, above all
 * the value of an API key.
 */
import type { ItemType } from '@orvane-tavra/web-core/vault'
import { refuseUnless } from '../refuse-unless.ts'

export interface ItemField {
  /** Returns what is shown of a stored value. Another client may have stored anything. */
  show(stored: unknown): string | null
  /** Returns a value that was handed over, or refuses it. */
  read(given: unknown): string | null
}

export type Fields = Readonly<Record<string, ItemField>>

const COMMON = { title: text(200), collection: text(40) }
const ORDINARY = { ...COMMON, notes: text(65_536) }

export const ITEM_FIELDS: Readonly<Record<ItemType, Fields>> = {
  api_secret: { ...COMMON, service: text(200), endpoint: link(2048), rotateUrl: link(2048) },
  login: { ...ORDINARY, username: text(2048), password: text(65_536), url: text(2048), totpSecret: text(4096) },
  secure_note: { ...ORDINARY, summary: text(2048) },
  card: { ...ORDINARY, cardholder: text(400), number: text(128), expiry: text(40), cvv: text(32), pin: text(128) },
  identity: {
    ...ORDINARY,
    fullName: text(400),
    email: text(2048),
    phone: text(200),
    address: text(8192),
    birthDate: text(40),
    documentType: text(200),
    documentNumber: text(512),
    documentExpiry: text(40),
  },
}

/** Of a login's passkey. The key that signs is never shown. */
export const PASSKEY_FIELDS = {
  credentialId: text(2048),
  rpId: text(253),
  userName: text(2048),
  userDisplayName: text(2048),
  createdAt: date(),
}

/** Returns the given values as their fields read them. */
export function readFields(fields: Fields, given: Readonly<Record<string, unknown>>): Record<string, string | null> {
  return mapEntries(given, (value, key) => {
    const field = Object.hasOwn(fields, key) && fields[key]
    refuseUnless(field)
    return field.read(value)
  })
}

export function mapEntries<Value, Mapped>(
  record: Readonly<Record<string, Value>>,
  map: (value: Value, key: string) => Mapped,
): Record<string, Mapped> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]))
}

export function text(maxLength: number) {
  return {
    show: (stored: unknown) => (typeof stored === 'string' ? stored.slice(0, maxLength) : ''),
    read(given: unknown): string {
      refuseUnless(typeof given === 'string' && given.length <= maxLength && !given.includes('\0'))
      return given
    },
  }
}

/** An address without those parts that often hold a secret: name, password, query and fragment. */
function link(maxLength: number) {
  const address = text(maxLength)
  return {
    show(stored: unknown) {
      const url = webAddress(stored)
      return url ? address.show(url.origin + url.pathname) : ''
    },
    read(given: unknown) {
      const link = address.read(given)
      const url = webAddress(link)
      refuseUnless(link === '' || (url && !url.username && !url.password && !url.search && !url.hash))
      return link
    },
  }
}

function webAddress(value: unknown): URL | null {
  const url = typeof value === 'string' ? URL.parse(value) : null
  return url && ['http:', 'https:'].includes(url.protocol) ? url : null
}

export function date() {
  return {
    show: isoDate,
    read(given: unknown) {
      if (given === null || given === '') return given
      const date = isoDate(given)
      refuseUnless(date)
      return date
    },
  }
}

/** Returns a time in UTC with its milliseconds, or null for anything else, such as 30 February. */
export function isoDate(value: unknown): string | null {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{3})?Z$/.test(value)) return null
  const time = new Date(value)
  // The platform reads a day that its month lacks as one of the next month.
  return !Number.isNaN(time.getTime()) && time.toISOString().startsWith(value.slice(0, 19)) ? time.toISOString() : null
}
