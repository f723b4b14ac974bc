const ALPHABET = 'abcdefghijklmnopqrstuvwxyz234567'

/** Writes bytes in lower-case base32 without padding. Where the last character has bits left over, they are zero. */
export function base32(bytes: Uint8Array): string {
  const bits = Array.from(bytes, (byte) => byte.toString(2).padStart(8, '0')).join('')
  return bits.replaceAll(/.{1,5}/g, (five) => ALPHABET.charAt(Number.parseInt(five.padEnd(5, '0'), 2)))
}
