/** Byte arrays whose memory isn't shared between threads. Web Crypto accepts no others. */
export type Bytes = Uint8Array<ArrayBuffer>

const encoder = new TextEncoder()
/** Refuses malformed text, so that a damaged plaintext fails instead of turning into other text. */
export const utf8Decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

export function utf8(text: string): Bytes {
  return encoder.encode(text)
}

/** Writes the length of a text, then its UTF-8, and returns the offset after them. */
export function writeText(view: DataView<ArrayBuffer>, offset: number, text: string): number {
  const { written } = encoder.encodeInto(text, new Uint8Array(view.buffer, offset + 4))
  view.setUint32(offset, written)
  return offset + 4 + written
}

/** Standard base64 with padding. */
export function bytesToBase64(bytes: Uint8Array): string {
  // Newer platforms have this built in, many times as fast.
  const platform = bytes as { toBase64?(): string }
  if (platform.toBase64) return platform.toBase64()

  let binary = ''
  // In slices, since a call takes a limited number of arguments.
  for (let start = 0; start < bytes.length; start += 0x8000) {
    binary += String.fromCharCode.apply(null, bytes.subarray(start, start + 0x8000) as unknown as number[])
  }
  return btoa(binary)
}

export function base64ToBytes(text: string): Bytes {
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i)
  return bytes
}

/** Base64 in the alphabet that is safe in URLs, without padding (RFC 4648, section 5). */
export function bytesToBase64url(bytes: Uint8Array): string {
  return bytesToBase64(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')
}

export function base64urlToBytes(text: string): Bytes {
  return base64ToBytes(text.replaceAll('-', '+').replaceAll('_', '/'))
}

export function concatBytes(...parts: Uint8Array[]): Bytes {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let offset = 0
  for (const part of parts) {
    whole.set(part, offset)
    offset += part.length
  }
  return whole
}

/** An unsigned 32-bit integer, big-endian. */
export function encodeU32(value: number): Bytes {
  const bytes = new Uint8Array(4)
  new DataView(bytes.buffer).setUint32(0, value)
  return bytes
}
