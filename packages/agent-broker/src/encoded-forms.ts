/**
 * The forms that careless code gives a secret when it encodes it again: in an address, a JSON text, hexadecimal or
 * base64, and in two of these on top of each other.
 *
 * A byte string here is a text in which every character stands for one byte.
 */

/** How many encodings deep a secret is looked for. */
export const MAX_ENCODING_DEPTH = 2
/** Two encodings of a longer secret would take megabytes. */
const MAX_COMPOSED_SECRET_BYTES = 4096
/** The encoded forms of a shorter secret would be found everywhere by chance. */
const MIN_ENCODED_SECRET_CHARS = 4

/** What encoders for addresses escape. They differ in the characters that they leave as they are. */
const PERCENT_POLICIES = [
  /[^A-Za-z0-9\-_.!~*'()]/g, // encodeURIComponent
  /[^A-Za-z0-9\-_.~]/g, // RFC 3986
  /[^A-Za-z0-9*\-._]/g, // forms of web pages
]

const HEX_DIGITS = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'))

const ENCODERS: readonly ((text: string) => string[])[] = [
  (text) => {
    const bytes = utf8Bytes(text)
    return PERCENT_POLICIES.flatMap((escaped) => percentEncode(bytes, escaped))
  },
  (text) => [jsonEscape(text)],
  (text) =>
    byteViews(text)
      .map(hex)
      .flatMap((digits) => [digits, digits.toUpperCase()]),
  (text) => byteViews(text).flatMap((bytes) => [...base64Cores(bytes), ...base64Standalone(bytes)]),
]

/** Returns the secret and its encoded forms, the longest first and each once. */
export function secretVariants(secret: unknown, depth?: number): string[] {
  if (typeof secret !== 'string' || secret === '') return []
  const forms = new Set([secret])
  if (secret.length < MIN_ENCODED_SECRET_CHARS) return [secret]

  let newest = [secret]
  for (let level = 0; level < (depth ?? depthFor(secret)); level++) {
    const next: string[] = []
    for (const form of newest.flatMap((text) => ENCODERS.flatMap((encode) => encode(text)))) {
      if (forms.has(form)) continue
      forms.add(form)
      next.push(form)
    }
    newest = next
  }
  return longestFirst(forms)
}

/** Returns the forms of all secrets, the longest first and each once. */
export function allVariants(secrets: readonly unknown[]): string[] {
  return longestFirst(new Set(secrets.flatMap((secret) => secretVariants(secret))))
}

/** Returns a text as it stands between the quotation marks of a JSON string. */
export function jsonEscape(text: string): string {
  return JSON.stringify(text).slice(1, -1)
}

function longestFirst(forms: Iterable<string>): string[] {
  return [...forms].sort((one, other) => other.length - one.length)
}

function depthFor(secret: string): number {
  return utf8Bytes(secret).length > MAX_COMPOSED_SECRET_BYTES ? 1 : MAX_ENCODING_DEPTH
}

/** Returns the form in which a space is "%20", and the one in which it is "+". */
function percentEncode(bytes: string, escaped: RegExp): string[] {
  const encoded = bytes.replace(escaped, (byte) => `%${hex(byte).toUpperCase()}`)
  return [encoded, encoded.replaceAll('%20', '+')]
}

/** Returns the text's UTF-8 bytes and, where they differ and exist, its Latin-1 bytes: encoders work on either. */
function byteViews(text: string): string[] {
  const bytes = utf8Bytes(text)
  return bytes === text || /[^\0-\xff]/.test(text) ? [bytes] : [bytes, text]
}

function utf8Bytes(text: string): string {
  if (!/[^\0-\x7f]/.test(text)) return text
  return Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join('')
}

function hex(bytes: string): string {
  let digits = ''
  for (let index = 0; index < bytes.length; index++) digits += HEX_DIGITS[bytes.charCodeAt(index)]
  return digits
}

/**
 * Returns the base64 characters that come of the secret's bytes alone when it stands inside a longer text. They depend on
 * how many bytes stand before it in its group of three.
 */
function base64Cores(bytes: string): string[] {
  return [0, 1, 2].flatMap((before) => {
    const encoded = btoa(`${'\0'.repeat(before)}${bytes}\0\0\0`)
    const first = Math.ceil((8 * before) / 6)
    const last = Math.floor((8 * (before + bytes.length) - 6) / 6)
    const core = encoded.slice(first, last + 1)
    return [core, base64Url(core)]
  })
}

/** Returns the base64 of the secret alone: its last characters are in no core. */
function base64Standalone(bytes: string): string[] {
  const padded = btoa(bytes)
  const unpadded = padded.replace(/=+$/, '')
  return [padded, unpadded, base64Url(unpadded)]
}

function base64Url(encoded: string): string {
  return encoded.replaceAll('+', '-').replaceAll('/', '_')
}
