/*
 * Pins the exact line that whatIsInside gives for one payload per row. The type 'constructor'
 * matters because each plain object inherits a property of that name, so a lookup table keyed by
 * type could find something for it instead of the empty text.
 */
import type { ItemPayload } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { whatIsInside } from './what-is-inside.ts'

it.each<[string, object, string]>([
  ['a login', { type: 'login', password: 's3cret' }, 'Password decrypted locally'],
  ['a login without a password', { type: 'login' }, 'No password'],
  ['a note', { type: 'secure_note', notes: 'Two\nlines' }, 'Two\nlines'],
  ['a note that is no text', { type: 'secure_note', notes: ['a', 1] }, '["a",1]'],
  ['an API secret', { type: 'api_secret', secret: 's3cret' }, 'API secret decrypted locally'],
  ['an API secret without one', { type: 'api_secret' }, 'No secret'],
  ['a card', { type: 'card', number: '4000' }, 'Details decrypted locally'],
  ['a type that nobody knows', { type: 'constructor', password: 's3cret' }, ''],
])('says of %s what is inside', (_about, payload, text) => {
  // Rows are typed as plain objects and cast here, so malformed payloads such as notes that are an
  // array can be passed.
  expect(whatIsInside(payload as ItemPayload)).toBe(text)
})
