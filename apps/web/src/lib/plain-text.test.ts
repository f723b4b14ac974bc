/*
 * Checks that runs of control characters, direction marks and line breaks shrink to one space or
 * vanish at the ends, while joined emoji stay whole.
 */
import { expect, it } from 'vitest'
import { plainText } from './plain-text.ts'

it.each([
  ['a change of direction', 'pay \u202Emoc.live', 'pay moc.live'],
  ['lines', 'Read\n\ninvoices\u2028now', 'Read invoices now'],
  ['control characters at the ends', '\u0007 Read \u200f', 'Read'],
  ['nothing from words in any script', 'قراءة 👩‍💻 déjà', 'قراءة 👩‍💻 déjà'],
])('takes %s out of a text', (_what, text, plain) => {
  expect(plainText(text)).toBe(plain)
})
