import { type Bytes, base64urlToBytes } from '../encoding.ts'
import { PasskeyError } from './passkey-error.ts'

export { bytesToBase64url as toB64url } from '../encoding.ts'

/** Decodes a text from a page or a record. Refuses padding and the characters of plain base64. */
export function fromB64url(text: string): Bytes {
  if (typeof text !== 'string' || !/^[\w-]*$/.test(text) || text.length % 4 === 1) {
    throw new PasskeyError('DataError', 'invalid base64url value')
  }
  return base64urlToBytes(text)
}
