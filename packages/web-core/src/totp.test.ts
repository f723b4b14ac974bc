/*
 * Fixes which pasted texts `parseTotpInput` takes, what they become and the exact message for
 * those it refuses, then compares the codes of `generateTotp` with published ones. Times are
 * passed in, so that the codes don't depend on the clock, except in one check of the code's form.
 */
import { describe, expect, it } from 'vitest'
import { generateTotp, parseTotpInput } from './totp.ts'

/**
 * Exactly 16 symbols, the fewest that are accepted, so dropping one makes it too short. They
 * encode 10 bytes with no bits left over.
 */
const SECRET = 'JBSWY3DPEHPK3PXP'

// A 17th symbol adds 5 bits, too few for a byte, and falls away. The 26 symbols hold 130 bits, 2
// more than 16 bytes, and Z differs from Y just in those. In the link, `%2B6` reads as +6 and
// `%4a` as J. A label is never decoded, so its lone percent sign does no harm.
it.each([
  ['a secret in lower case and groups', ' jbsw y3dp-ehpk\t3pxp\n', SECRET],
  ['a secret with a symbol too many', `${SECRET}7`, SECRET],
  ['a secret whose last symbol has bits to spare', 'GEZDGNBVGY3TQOJQGEZDGNBVGZ', 'GEZDGNBVGY3TQOJQGEZDGNBVGY'],
  ['a link', `otpauth://totp/Bank:ada?secret=${SECRET}&issuer=Bank&algorithm=SHA1&digits=6&period=30`, SECRET],
  ['a link with nothing but a padded secret', `OTPAUTH://TOTP/a?SECRET=${SECRET.toLowerCase()}====`, SECRET],
  ['a link with other spellings', `otpauth://totp/a?algorithm=sha1&digits=%2B6&secret=%4a${SECRET.slice(1)}`, SECRET],
  ['a link whose label would not decode', `otpauth://totp/100%?_?secret=${SECRET}`, SECRET],
])('takes %s', (_what, pasted, secret) => {
  expect(parseTotpInput(pasted)).toBe(secret)
})

const settings = 'This authenticator link uses settings Orvane Tavra cannot store yet.'
const badLink = 'This otpauth link is invalid.'
const badSecret = 'That secret key is invalid. Check the Base32 characters and try again.'

// A link must be well formed before its settings are judged: 11 digits can be read but not stored,
// while 0 digits make the link invalid. For the same reason a counted link without its counter is
// called invalid, not unsupported. White space inside a secret is dropped when it stands alone,
// but not in a link.
it.each([
  ['nothing', undefined, 'Enter an otpauth link or secret key.'],
  ['white space', ' \n\t', 'Enter an otpauth link or secret key.'],
  ['15 symbols', SECRET.slice(1), badSecret],
  ['15 symbols in a link', `otpauth://totp/a?secret=${SECRET.slice(1)}`, badSecret],
  ['padding', `${SECRET}==`, badSecret],
  ['a digit that is no symbol', `${SECRET}1`, badSecret],
  ['another address', 'https://bank.example', 'Paste an otpauth:// link or a secret key.'],
  [
    'the export link of an authenticator',
    'otpauth-migration://offline?data=a',
    'Paste an otpauth:// link or a secret key.',
  ],
  ['a link for counted codes', `otpauth://hotp/a?secret=${SECRET}&counter=0`, 'Only TOTP otpauth links are supported.'],
  ['a link for counted codes without a counter', `otpauth://hotp/a?secret=${SECRET}`, badLink],
  ['8 digits', `otpauth://totp/a?secret=${SECRET}&digits=8`, settings],
  ['11 digits', `otpauth://totp/a?secret=${SECRET}&digits=11`, settings],
  ['a period of a minute', `otpauth://totp/a?secret=${SECRET}&period=60`, settings],
  ['another hash', `otpauth://totp/a?secret=${SECRET}&algorithm=SHA256`, settings],
  ['a hash in another spelling', `otpauth://totp/a?secret=${SECRET}&algorithm=SHA-1`, badLink],
  ['no digits', `otpauth://totp/a?secret=${SECRET}&digits=0`, badLink],
  ['a link without a secret', 'otpauth://totp/a?issuer=Bank', badLink],
  ['a link without a label', `otpauth://totp/?secret=${SECRET}`, badLink],
  ['a secret broken over two lines', `otpauth://totp/a?secret=${SECRET}\n${SECRET}`, badLink],
  ['a link that would not decode', `otpauth://totp/a?secret=${SECRET}&issuer=%`, badLink],
])('refuses %s', (_what, pasted, refusal) => {
  // Given an error object, `toThrow` compares the whole message; a string would match a part of
  // it.
  expect(() => parseTotpInput(pasted)).toThrow(new Error(refusal))
})

describe('a code', () => {
  // The secrets of RFC 6238 are the digits 1 to 9 and 0 over and over, as long as the hash.
  const sha1 = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ'
  const sha256 = 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQGEZA===='
  // 32 symbols are exactly 20 bytes, so the repeats join without a gap: 60 bytes, and the last
  // group adds 4 to make 64.
  const sha512 = `${sha1.repeat(3)}GEZDGNA=`

  it.each([
    [59, '94287082', '46119246', '90693936'],
    [1111111109, '07081804', '68084774', '25091201'],
    [1111111111, '14050471', '67062674', '99943326'],
    [1234567890, '89005924', '91819424', '93441116'],
    [2000000000, '69279037', '90698825', '38618901'],
    [20000000000, '65353130', '77737706', '47863826'],
  ])('is that of RFC 6238 at second %i', (seconds, ...tokens) => {
    const at = { timestamp: seconds * 1000, digits: 8 }
    expect([
      generateTotp(sha1, at).token,
      generateTotp(sha256, { ...at, algorithm: 'SHA256' }).token,
      generateTotp(sha512, { ...at, algorithm: 'SHA512' }).token,
    ]).toEqual(tokens)
  })

  it('has 6 digits, leading zeros included, and holds for 30 seconds', () => {
    // Zero digits and a zero period fall back to 6 and 30, but timestamp 0 is kept as a real time.
    expect(generateTotp(sha1, { timestamp: 0, digits: 0, period: 0, algorithm: '' })).toEqual({
      token: '755224',
      period: 30,
    })
    // The code changes between these two times: 59,999 ms lies in period 1, and 60,000 ms begins
    // period 2.
    expect(generateTotp(sha1, { timestamp: 59_999 }).token).toBe('287082')
    expect(generateTotp(sha1, { timestamp: 60_000 }).token).toBe('359152')
    // The same moment gives 07081804 with 8 digits above; 6 digits keep its end, with the zero in
    // front.
    expect(generateTotp(sha1, { timestamp: 1_111_111_109_000 }).token).toBe('081804')
    expect(generateTotp(sha1).token).toMatch(/^\d{6}$/)
  })

  it('needs a secret in Base32, and does not quote any other in its error', () => {
    expect(() => generateTotp('otpauth://totp/a')).toThrow(new Error('one-time code secret is not Base32'))
  })
})
