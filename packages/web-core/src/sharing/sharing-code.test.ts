/*
 * Checks that a sharing code survives writing and reading, that common typing variants are read
 * alike, and which error each malformed text gets. One identity and its written code serve as the
 * shared example: the refusal cases are mostly small edits of that code. The last test compares a
 * parsed code with identities as the key directory might return them.
 */
import { expect, it } from 'vitest'
import { looksLikeSharingCode, parseSharingCode, sharingCode, sharingCodeMatches } from './sharing-code.ts'

/**
 * The hyphens in the user id matter: the parser must take everything after the fifth group as the
 * user id.
 */
const ana = { userId: 'ana-1-home', keyId: `sha256:${'0123456789abcdef'.repeat(4)}` }
const code = 'OT1-04HMA-SW9NF-6YY09-38NKR-KAYDXW-ana-1-home'

// The ones show the two zero bits at the end: 128 ones fill 25 symbols "Z" and leave 111, which
// becomes 11100, or 28, written "W". The zeros need padding to reach 26 symbols.
it.each([
  ['any bits', ana, code],
  ['zeros', { userId: 'ana', keyId: `sha256:${'0'.repeat(64)}` }, 'OT1-00000-00000-00000-00000-000000-ana'],
  ['ones', { userId: 'ana', keyId: `sha256:${'f'.repeat(64)}` }, 'OT1-ZZZZZ-ZZZZZ-ZZZZZ-ZZZZZ-ZZZZZW-ana'],
])('writes and reads the code of a key id of %s', (_bits, identity, written) => {
  expect(sharingCode(identity)).toBe(written)
  const { userId, keyId } = identity
  // The slice skips the 7 characters of "sha256:" and takes 32 hexadecimal digits, which are 128
  // bits.
  expect(parseSharingCode(written)).toEqual({ version: 'OT1', userId, keyPrefixHex: keyId.slice(7, 39) })
})

it.each([
  ['in lower case', 'ot1-04hma-sw9nf-6yy09-38nkr-kaydxw-ana-1-home'],
  ['with white space around it', `\n ${code}\t`],
  ['with the letter O for zero', 'OT1-O4HMA-SW9NF-6YYo9-38NKR-KAYDXW-ana-1-home'],
])('reads a code %s', (_how, pasted) => {
  expect(looksLikeSharingCode(pasted)).toBe(true)
  expect(parseSharingCode(pasted)).toEqual(parseSharingCode(code))
})

// The last symbol is 0 because its two lowest bits must be zero; a 1 there would be refused.
it('reads the letters I and L for one', () => {
  const typed = parseSharingCode('OT1-IiLl1-11111-11111-11111-111110-ana')
  expect(typed).toEqual(parseSharingCode('OT1-11111-11111-11111-11111-111110-ana'))
})

const invalidCharacter = 'sharing code has an invalid character'

it.each<[string, string | undefined, string]>([
  ['nothing', undefined, 'not a sharing code'],
  ['a plain user id', 'ana-1-home', 'not a sharing code'],
  ['the beginning of a code', code.slice(0, 20), 'sharing code is incomplete'],
  ['a code without its user', 'OT1-04HMA-SW9NF-6YY09-38NKR-KAYDXW-', 'sharing code is incomplete'],
  ['a code of two lines', `${code}\nana`, 'sharing code is incomplete'],
  ['a code of version 2', code.replace('OT1', 'OT2'), "this sharing code version isn't supported"],
  ['a code of version 01', code.replace('OT1', 'OT01'), "this sharing code version isn't supported"],
  ['a user id with a space', `${code} 2`, 'sharing code has an invalid user id'],
  ['a letter that is no symbol', code.replace('W9', 'U9'), invalidCharacter],
  ['one character that upper-cases to two symbols', code.replace('W9', '\ufb069'), invalidCharacter],
  ['bits past the end of the key', code.replace('KAYDXW', 'KAYDXX'), 'sharing code is not valid'],
])('refuses %s', (_what, pasted, refusal) => {
  expect(() => parseSharingCode(pasted as string)).toThrow(refusal)
})

it.each([
  ['a user id with a space', { ...ana, userId: 'ana 1' }, 'user id is malformed'],
  ['a short key id', { ...ana, keyId: ana.keyId.slice(0, -1) }, 'sharing key id is malformed'],
])('writes no code for %s', (_what, identity, refusal) => {
  expect(() => sharingCode(identity)).toThrow(refusal)
})

// Both parts must match: the key with another user id fails, and so does the user id with another
// key. The replaced digit is the first one, so it lies within the 128 bits that a code carries.
it.each([
  ['the identity that it names', ana, true],
  ["somebody else with that person's key", { ...ana, userId: 'eve' }, false],
  ['another key', { ...ana, keyId: ana.keyId.replace('0', '1') }, false],
  ['an identity without a key id', { userId: ana.userId } as typeof ana, false],
  ['no identity', null, false],
])('compares a code with %s', (_what, identity, matches) => {
  expect(sharingCodeMatches(parseSharingCode(code), identity)).toBe(matches)
  expect(sharingCodeMatches(null, identity)).toBe(false)
})
