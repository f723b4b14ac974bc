/** Base64 in the alphabet that is safe in URLs, without padding (RFC 4648, section 5). */
import { type Bytes, base64ToBytes, bytesToBase64 } from './encoding.ts'

export function bytesToBase64url(bytes: Uint8Array): string {
  return bytesToBase64(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
}

export function base64urlToBytes(text: string): Bytes {
  return base64ToBytes(text.replaceAll('-', '+').replaceAll('_', '/'))
}
