/** The texts in which hashes, keys and signatures are written. The bytes are short: no list of arguments gets too long. */

/** Byte arrays whose memory isn't shared between threads. Web Crypto accepts no others. */
export type Bytes = Uint8Array<ArrayBuffer>

/** Standard base64 with padding. */
export function bytesToBase64(bytes: Uint8Array): string {
  return btoa(String.fromCharCode(...bytes))
}

/** Returns null unless the text is the one way to write these bytes. */
export function base64ToBytes(text: unknown): Bytes | null {
  if (typeof text !== 'string') return null
  try {
    const binary = atob(text)
    const bytes = new Uint8Array(binary.length)
    for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
    return bytesToBase64(bytes) === text ? bytes : null
  } catch {
    return null
  }
}

/** Takes base64 in the alphabet that is safe in URLs, without padding. Returns null for any other text. */
export function base64urlToBytes(text: unknown): Bytes | null {
  if (typeof text !== 'string' || /[+/=]/.test(text)) return null
  const padding = '='.repeat((4 - (text.length % 4)) % 4)
  return base64ToBytes(text.replaceAll('-', '+').replaceAll('_', '/') + padding)
}
