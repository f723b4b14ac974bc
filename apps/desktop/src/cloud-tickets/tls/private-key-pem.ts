/**
 * Writes a private key as PEM, as RFC 7468 describes it, without ever making a text of it: a text can't be wiped.
 * Node's TLS takes keys in no other form.
 */
const BEGIN = Buffer.from('-----BEGIN PRIVATE KEY-----\n')
const END = Buffer.from('-----END PRIVATE KEY-----\n')
const ALPHABET = Buffer.from('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/')
const [PADDING, LINE_FEED] = Buffer.from('=\n')
const LINE_LENGTH = 64

/** Returns how long the PEM of so many bytes is. */
export function pemByteLength(derLength: number): number {
  const characters = 4 * Math.ceil(derLength / 3)
  return BEGIN.length + characters + Math.ceil(characters / LINE_LENGTH) + END.length
}

/** Writes the PEM of a PKCS#8 key into `output`, and returns its length. */
export function encodePrivateKeyPem(der: Uint8Array, output: Uint8Array): number {
  if (output.length < pemByteLength(der.length)) throw new RangeError('PEM buffer too small')
  output.set(BEGIN)
  let end = BEGIN.length
  let column = 0
  for (let start = 0; start < der.length; start += 3) {
    if (column === LINE_LENGTH) {
      output[end++] = LINE_FEED!
      column = 0
    }
    const bits = (der[start]! << 16) | ((der[start + 1] ?? 0) << 8) | (der[start + 2] ?? 0)
    const given = der.length - start
    output[end++] = ALPHABET[bits >> 18]!
    output[end++] = ALPHABET[(bits >> 12) & 63]!
    output[end++] = given > 1 ? ALPHABET[(bits >> 6) & 63]! : PADDING!
    output[end++] = given > 2 ? ALPHABET[bits & 63]! : PADDING!
    column += 4
  }
  output[end++] = LINE_FEED!
  output.set(END, end)
  return end + END.length
}
