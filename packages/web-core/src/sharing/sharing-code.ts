/**
 * Sharing codes: a user id and the first 128 bits of their sharing key id, as text to copy and paste.
 *
 * A person sends their own code to somebody who wants to share with them, over a channel that both trust. The other
 * person's client compares the code with what the server's key directory says, so nobody compares digits by eye. The 26
 * symbols of Crockford's Base32 carry the bits, highest first, and two zero bits.
 */
import type { SharingIdentity } from '../records/index.ts'
import { isSharingKeyId, isUserId, keyPrefixHex } from './ids.ts'

const VERSION = 'OT1'
const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const LOOKS_LIKE_CODE = /^\s*ot\d+-/i
const CODE = /^ot(\d+)-([^-]{5}-[^-]{5}-[^-]{5}-[^-]{5}-[^-]{6})-(.+)$/i
const LOOKALIKES: Record<string, string> = { O: '0', I: '1', L: '1' }

export interface ParsedSharingCode {
  version: typeof VERSION
  userId: string
  /** 32 lower-case hexadecimal digits. */
  keyPrefixHex: string
}

type Identity = Pick<SharingIdentity, 'userId' | 'keyId'>

export function sharingCode({ userId, keyId }: Identity): string {
  if (!isUserId(userId)) throw new Error('user id is malformed')
  if (!isSharingKeyId(keyId)) throw new Error('sharing key id is malformed')
  const bits = BigInt(`0x${keyPrefixHex(keyId)}`) << 2n
  const symbols = Array.from(bits.toString(32).padStart(26, '0'), (digit) => ALPHABET[Number.parseInt(digit, 32)])
  const groups = symbols.join('').match(/^(.{5})(.{5})(.{5})(.{5})(.{6})$/)!
  return [VERSION, ...groups.slice(1), userId].join('-')
}

/** Whether a pasted text is a sharing code, complete or not, and not a plain user id. */
export function looksLikeSharingCode(text: unknown): boolean {
  return LOOKS_LIKE_CODE.test(String(text ?? ''))
}

export function parseSharingCode(text: string): ParsedSharingCode {
  const code = CODE.exec(String(text ?? '').trim())
  if (!code) throw new Error(looksLikeSharingCode(text) ? 'sharing code is incomplete' : 'not a sharing code')
  const [, version, groups, userId] = code
  if (version !== '1') throw new Error("this sharing code version isn't supported")
  if (!isUserId(userId)) throw new Error('sharing code has an invalid user id')

  let bits = 0n
  for (const character of groups!.replaceAll('-', '')) bits = (bits << 5n) | BigInt(symbolValue(character))
  if (bits & 3n) throw new Error('sharing code is not valid')
  return { version: VERSION, userId, keyPrefixHex: (bits >> 2n).toString(16).padStart(32, '0') }
}

/** Whether an identity from the key directory is the one that the code names. */
export function sharingCodeMatches(
  code: ParsedSharingCode | null | undefined,
  identity: Identity | null | undefined,
): boolean {
  if (!code || !isSharingKeyId(identity?.keyId)) return false
  return code.userId === identity?.userId && code.keyPrefixHex === keyPrefixHex(identity.keyId)
}

function symbolValue(character: string): number {
  const upper = character.toUpperCase()
  const symbol = LOOKALIKES[upper] ?? upper
  // Some single characters become two letters in upper case: "\uFB06" becomes "ST", which the alphabet contains.
  const value = symbol.length === 1 ? ALPHABET.indexOf(symbol) : -1
  if (value < 0) throw new Error('sharing code has an invalid character')
  return value
}
