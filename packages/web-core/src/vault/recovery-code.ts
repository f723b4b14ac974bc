/**
 * The Recovery Key as a person sees it, writes it down and types it back.
 *
 * 52 symbols of Crockford's Base32 carry the 256 key bits, highest bit first, and four zero bits. The text is
 * for the person's own screen only: it opens the vault like the password does.
 */
import type { Bytes } from '../encoding.ts'

export const RECOVERY_KEY_SYMBOLS = 52

const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const KEY_BYTES = 32
const SPACING = /[\p{White_Space}\uFEFF-]/u
/** Letters that the alphabet lacks, since they look like one of its symbols. */
const LOOKALIKES: Record<string, string> = { O: '0', I: '1', L: '1' }

export function encodeRecoveryKey(key: Uint8Array): string {
  if (!(key instanceof Uint8Array) || key.length !== KEY_BYTES) throw new Error('recovery key must be 32 bytes')
  let text = ''
  for (let symbol = 0; symbol < RECOVERY_KEY_SYMBOLS; symbol++) {
    if (symbol > 0 && symbol % 4 === 0) text += '-'
    // A symbol's five bits lie within two neighbouring bytes; past the last byte they are zero.
    const bit = symbol * 5
    const byte = bit >> 3
    const pair = (key[byte]! << 8) | (key[byte + 1] ?? 0)
    text += ALPHABET[(pair >> (11 - (bit & 7))) & 31]
  }
  return text
}

/** Reads the text in any spacing, hyphenation and case. The caller zero-fills the key. */
export function decodeRecoveryKey(text: string): Bytes {
  const key = new Uint8Array(KEY_BYTES)
  if (typeof text !== 'string' || !readSymbols(text, key)) {
    key.fill(0)
    // The message names neither the wrong character nor its place: it must not help anyone to guess the key.
    throw new Error('invalid recovery key')
  }
  return key
}

function readSymbols(text: string, key: Bytes): boolean {
  let symbols = 0
  for (const character of text) {
    if (SPACING.test(character)) continue
    const upper = character.toUpperCase()
    const symbol = LOOKALIKES[upper] ?? upper
    // Some single characters become two letters in upper case: "\uFB06" becomes "ST", which the alphabet contains.
    const value = symbol.length === 1 ? ALPHABET.indexOf(symbol) : -1
    if (value < 0 || symbols === RECOVERY_KEY_SYMBOLS) return false

    const bit = symbols * 5
    const byte = bit >> 3
    const pair = value << (11 - (bit & 7))
    key[byte]! |= pair >> 8
    if (byte + 1 < KEY_BYTES) key[byte + 1]! |= pair & 0xff
    else if (pair & 0xff) return false
    symbols++
  }
  return symbols === RECOVERY_KEY_SYMBOLS
}
