/*
 * Pins what redaction and detection find, and also what they deliberately leave alone. Most cases
 * encode a known secret, pass the text to `redactForPersistence` and
 * `serializedContainsAnySecret`, and compare both answers, since the two search in different ways.
 * Further tests cover credentials found by their pattern, members judged by their name, and the
 * helpers that collect secrets and list their forms. The tests share only constants and can run in
 * any order.
 */
import { expect, it } from 'vitest'
import {
  MAX_ENCODING_DEPTH,
  redactForPersistence,
  secretValues,
  secretVariants,
  serializedContainsAnySecret,
} from './index.ts'

/**
 * Each odd character is changed by some encoding: "ü" is one byte in Latin-1 but two in UTF-8,
 * JSON escapes the quotes, a form writes the space as "+", and `encodeURIComponent` leaves "!" and
 * "~" as they are.
 */
const SECRET = 'Grün & "geheim"~!/x'
/**
 * A middle part of 26 characters and a last part of 43, both well above the eight that the pattern
 * asks for.
 */
const CREDENTIAL = `ota_${'a2'.repeat(13)}_${'Zz_-9'.repeat(8)}abc`

const base64 = (text: string, from: BufferEncoding = 'utf8') => Buffer.from(text, from).toString('base64')
/**
 * An empty name yields "=" and the encoded value, and the slice drops that "=".
 */
const inForm = (text: string) => new URLSearchParams([['', text]]).toString().slice(1)

it.each([
  ['as it is', SECRET],
  ['in an address', encodeURIComponent(SECRET)],
  ['in a form', inForm(SECRET)],
  ['under the strictest rule for addresses', encodeURIComponent(SECRET).replaceAll('!', '%21')],
  ['in a JSON text', JSON.stringify(SECRET).slice(1, -1)],
  ['in hexadecimal', Buffer.from(SECRET).toString('hex')],
  ['in upper-case hexadecimal of its Latin-1 bytes', Buffer.from(SECRET, 'latin1').toString('hex').toUpperCase()],
  ['in base64', base64(SECRET)],
  ['in base64 of its Latin-1 bytes', base64(SECRET, 'latin1')],
  ['in base64url', Buffer.from(SECRET).toString('base64url')],
  ['in a form and then in base64', base64(inForm(SECRET))],
  ['in base64 and then in an address', encodeURIComponent(base64(SECRET))],
  ['twice in base64', base64(base64(SECRET))],
])('finds a secret %s', (_how, encoded) => {
  // The angle brackets show that the whole form goes, with any base64 padding, and nothing beside
  // it.
  expect(redactForPersistence({ said: [`<${encoded}>`] }, [SECRET])).toEqual({ said: ['<[REDACTED]>'] })
  // Here the secret is the name of a member, which detection must search too.
  expect(serializedContainsAnySecret({ [encoded]: null }, [SECRET])).toBe(true)
})

// Base64 turns three bytes into four characters, so a secret reads differently depending on
// whether it starts at the first, second or third byte of a group. The rows cover all three.
it.each([
  ['', ''],
  ['a', 'yz'],
  ['ab', 'xyz'],
])('finds a secret of four bytes between "%s" and "%s" in a longer base64 text', (before, after) => {
  const encoded = base64(`${before}k9#Q${after}`)
  const redacted = redactForPersistence(encoded, ['k9#Q'])
  expect(redacted).toContain('[REDACTED]')
  // What is left shares its bits with the bytes beside the secret.
  expect(redacted.replace('[REDACTED]', '').length).toBeLessThanOrEqual(encoded.length - 4)
})

// These are the limits of the search. The last secret has 4 × 1025 = 4100 bytes, just above 4096.
// Widening the search makes these cases fail.
it.each([
  ['under a third encoding', SECRET, base64(base64(base64(SECRET)))],
  ['with lower-case escapes', SECRET, encodeURIComponent(SECRET).toLowerCase()],
  ['of three characters, encoded', 'k9#', encodeURIComponent('k9#')],
  ['of more than 4096 bytes, encoded twice', 'ab#d'.repeat(1025), base64(inForm('ab#d'.repeat(1025)))],
])('does not look for a secret %s', (_which, secret, encoded) => {
  expect(redactForPersistence(encoded, [secret])).toBe(encoded)
  expect(serializedContainsAnySecret(encoded, [secret])).toBe(false)
})

it('finds a secret in any script, and one that was written as JSON three times', () => {
  const secret = '\u79d8\u5bc6 "\u{1f511}"'
  // Two of the three rounds of JSON are written here. The third is added by
  // `serializedContainsAnySecret`, which serializes the value itself.
  for (const encoded of [base64(secret), JSON.stringify(JSON.stringify(secret))]) {
    expect(serializedContainsAnySecret({ said: `<${encoded}>` }, [secret])).toBe(true)
    expect(redactForPersistence(encoded, [secret])).toContain('[REDACTED]')
  }
})

it('replaces the longest form first, and each in what the one before has left', () => {
  // With the shorter secret first, the double word would leave two markers side by side.
  expect(redactForPersistence('hunter2hunter2 hunter2', ['hunter2', 'hunter2hunter2'])).toBe('[REDACTED] [REDACTED]')
  // The marker itself is searched by later, shorter forms: "DACT" is found inside the "[REDACTED]"
  // that replaced "hunter2".
  expect(redactForPersistence('hunter2', ['DACT', 'hunter2'])).toBe('[RE[REDACTED]ED]')
})

// The pattern heeds case and needs no word boundary, so "my" stays while "_tail" is taken along up
// to the full stop. "abcdefgh" has the eight characters required, "abcdefg" only seven, and
// "oauth" five.
it.each([
  ['whole', CREDENTIAL, '[REDACTED]'],
  ['inside a longer word', `my${CREDENTIAL}_tail.`, 'my[REDACTED].'],
  ['cut short', 'ota_abcdefgh_12345678', '[REDACTED]'],
  ['cut too short', 'ota_abcdefg_12345678', 'ota_abcdefg_12345678'],
  ['in upper case', CREDENTIAL.toUpperCase(), CREDENTIAL.toUpperCase()],
  ['that isn’t one', 'ota_oauth_12345678901234567890', 'ota_oauth_12345678901234567890'],
])('replaces what looks like the credential of an agent: %s', (_how, text, redacted) => {
  expect(redactForPersistence(text)).toBe(redacted)
  expect(serializedContainsAnySecret({ [text]: 1 }, [])).toBe(redacted !== text)
})

it('replaces whatever stands under a name that speaks of a secret, and leaves the rest as it was', () => {
  // Parsed from text because `__proto__` in an object literal would set the prototype instead of
  // creating a member.
  const record = JSON.parse(`{
    "b": 1, "a": [null, true, "text", {}], "apiKey": "k", "private-key": "p", "__proto__": "x",
    "tokens": 0, "Authorization": null, "clientSecret": {"a": 1}, "my_PRIVATE_KEY": ["a", "b"]
  }`)
  const before = JSON.stringify(record)
  // Null, an empty text and a number among the secrets must change nothing. A telling name costs
  // the whole value, whatever its type, even 0 or null.
  expect(JSON.stringify(redactForPersistence(record, [null, '', 7]))).toBe(
    '{"b":1,"a":[null,true,"text",{}],"apiKey":"k","private-key":"p","__proto__":"x",' +
      '"tokens":"[REDACTED]","Authorization":"[REDACTED]","clientSecret":"[REDACTED]","my_PRIVATE_KEY":"[REDACTED]"}',
  )
  expect(JSON.stringify(record)).toBe(before)
})

it('leaves numbers and names of members, which detection reports', () => {
  const value = { 123456: 123456, at: '123456' }
  // Only texts are searched, so the number stays although its digits equal the secret.
  expect(redactForPersistence(value, ['123456'])).toEqual({ 123456: 123456, at: '[REDACTED]' })
  expect(serializedContainsAnySecret({ hunter2: 1 }, ['hunter2'])).toBe(true)
})

// A name counts, not a value: `kind: 'api_secret'` yields nothing. List elements go by the name of
// their list, but members of an object go by their own, so `id` under `credentials` isn't
// collected.
it.each([
  ['a login', { kind: 'login', username: 'ada', password: 'pw', origin: 'https://a.example' }, ['pw']],
  ['an API secret', { kind: 'api_secret', service: 's', endpoint: 'e', secret: 'sk' }, ['sk']],
  ['a secure note', { kind: 'secure_note', notes: 'n' }, []],
  [
    'lists, and members with names of their own',
    { passwords: ['a', ['b'], '', null], credentials: { id: 'c', pin: 1 }, secret: undefined },
    ['a', 'b'],
  ],
  ['a text alone', 'password', []],
])('collects the secrets of %s', (_what, material, secrets) => {
  expect(secretValues(material)).toEqual(secrets)
})

it('lists the forms of a secret, the longest first and each once', () => {
  const forms = secretVariants(SECRET)
  expect(forms).toContain(SECRET)
  expect(new Set(forms).size).toBe(forms.length)
  // Only lengths are compared, as forms of equal length may stand in any order.
  expect(forms.map(({ length }) => length)).toEqual(forms.map(({ length }) => length).sort((a, b) => b - a))
  expect(secretVariants(SECRET, MAX_ENCODING_DEPTH)).toEqual(forms)
  expect(secretVariants(SECRET, 0)).toEqual([SECRET])
  // An empty form would be found in every text.
  expect(secretVariants('')).toEqual([])
})
