/*
 * Checks `verifyUseIntent` by itself, without a database, at one fixed time and with one key that
 * is generated when the module loads. The tests start from the same valid `payload` and `header`,
 * change something, and mostly sign the result again with the right key. So the code that
 * `answerTo` returns tells which check has refused, and the expected codes also fix the order of
 * the checks. Mistakes in the server's own settings are thrown as a `TypeError` instead and are
 * tested at the end.
 */
import { describe, expect, it } from 'vitest'
import { sha256Hex } from '../../../lib/tokens.ts'
import { aGrant } from '../../test/records.ts'
import { AUDIENCE, anIntentFor, anIntentKey } from './test/an-intent-key.ts'
import { verifyUseIntent } from './verify-use-intent.ts'

const NOW = Date.parse('2027-01-01T12:00:00.000Z')
const SECONDS = NOW / 1000
const { publicKeyJwk, kid, header, signTexts, signIntent } = anIntentKey()
const payload = anIntentFor(aGrant(), NOW, { jti: 'a'.repeat(22) })
const intent = signIntent(payload)

function verify(token: unknown, over: object = {}) {
  return verifyUseIntent(token, { enabled: true, audience: AUDIENCE, publicKeyJwk, now: NOW, ...over })
}

/** Returns the code of the refusal, or "accepted". */
function answerTo(token: unknown, over: object = {}): string {
  try {
    verify(token, over)
    return 'accepted'
  } catch (error) {
    // An error without a code comes back as its text, so a `TypeError` or a crash can't pass for a
    // refusal with a code.
    return (error as { code?: string }).code ?? String(error)
  }
}

it('an intent is named by the digest of what was signed', () => {
  const signed = intent.slice(0, intent.lastIndexOf('.'))
  expect(verify(intent)).toEqual({ intentHash: sha256Hex(signed), kid, payload })
})

describe('the form of an intent', () => {
  const [head = '', body = '', signature = ''] = intent.split('.')

  // The dot added to `intent` makes a fourth, empty part. A signature has 64 bytes, written in 86
  // characters, so 84 characters hold 63 bytes.
  it.each<[string, unknown]>([
    ['a list', [intent]],
    ['two parts', `${head}.${body}`],
    ['four parts', `${intent}.`],
    ['padding', `${head}.${body}.${signature}==`],
    ['a signature that is a byte short', `${head}.${body}.${signature.slice(0, 84)}`],
  ])('refuses %s', (_about, token) => {
    expect(answerTo(token)).toBe('malformed')
  })

  it('takes 4096 characters', () => {
    // With 2899 letters the payload has 2910 bytes, which base64url writes in 3880 characters; one
    // byte more takes 3882, so 4097 can't occur. The longest one passes the size check and the
    // signature, and is then refused because it has no `v`.
    const [longest, tooLong] = [2899, 2900].map((count) => signIntent({ more: 'x'.repeat(count) }))
    expect([longest?.length, tooLong?.length]).toEqual([4096, 4098])
    expect([answerTo(longest), answerTo(tooLong)]).toEqual(['unsupported', 'malformed'])
  })
})

describe('JSON that could be read in two ways', () => {
  const head = JSON.stringify(header)
  const body = JSON.stringify(payload)
  const withPurpose = (written: string) => body.replace(/"purpose":"[^"]*"/, `"purpose":"${written}"`)

  // These texts are edited by hand, since `JSON.stringify` wouldn't write most of them, and are
  // signed as they stand. Most fail because writing the parsed value again gives another text:
  // `2.5e1` becomes `25`, and 9007199254740993 is rounded to 9007199254740992. Half a character
  // would survive that comparison, as `JSON.stringify` writes it as the same escape, so
  // `assertWellFormed` has to refuse it.
  it.each<[string, string | Uint8Array, string | Uint8Array]>([
    ['a member that stands there twice', head, body.replace('{', '{"maxSpendCents":0,')],
    ['a member of the header that stands there twice', head.replace('{', '{"alg":"none",'), body],
    ['a member with an escaped name beside the plain one', head, body.replace('{', '{"\\u0076":1,')],
    ['a space after a colon', head, body.replace(':', ': ')],
    ['a space in the header', head.replace(',', ', '), body],
    ['a line feed at the end', head, `${body}\n`],
    ['an escaped slash', head, body.replace('https://', 'https:\\/\\/')],
    ['an escaped letter', head, withPurpose('\\u0061')],
    ['a number with an exponent', head, body.replace('"maxSpendCents":25', '"maxSpendCents":2.5e1')],
    [
      'a number beyond what is exact',
      head,
      body.replace('"expectedRevision":1', '"expectedRevision":9007199254740993'),
    ],
    ['half a character', head, withPurpose('\\ud83d')],
    ['a name with half a character', head, body.replace('{', '{"\\ud83d":1,')],
    ['a byte order mark', head, `\ufeff${body}`],
    ['bytes that are no UTF-8', head, Buffer.concat([Buffer.from(body), Buffer.of(0xff)])],
    ['a list', head, '[]'],
    ['null', 'null', body],
    ['lists as deep as they fit', head, `{"a":${'['.repeat(1200)}${']'.repeat(1200)}`],
  ])('is refused: %s', (_about, headerText, payloadText) => {
    expect(answerTo(signTexts(headerText, payloadText))).toBe('malformed')
  })

  it('isn’t what other languages and an escaped backslash are', () => {
    expect(answerTo(signIntent({ ...payload, purpose: 'Rechnung für 🔑 / \\ud83d "a"\n' }))).toBe('accepted')
  })
})

describe('the key and the algorithm', () => {
  const other = anIntentKey()
  const saying = (over: object) => signTexts(JSON.stringify({ ...header, ...over }), JSON.stringify(payload))
  const [, , signature] = intent.split('.')
  const changed = signIntent({ ...payload, maxSpendCents: 1_000_000 })

  // The header is judged first, then the key id, then the signature, and the version in the
  // payload after that. So `{"v":1}` under a wrong signature is `bad_signature`, while the same
  // version correctly signed is `unsupported`.
  it.each([
    ['no algorithm', saying({ alg: 'none' }), 'unsupported'],
    ['an algorithm for which the public key would be a password', saying({ alg: 'HS256' }), 'unsupported'],
    ['another way of writing the algorithm', saying({ alg: 'eddsa' }), 'unsupported'],
    ['another kind of token', saying({ typ: 'JWT' }), 'unsupported'],
    ['a key of its own', saying({ jwk: other.publicKeyJwk }), 'unsupported'],
    ['a number as the id of its key', saying({ kid: 1 }), 'unsupported'],
    ['a key that isn’t the agent’s', other.signIntent(payload), 'wrong_key'],
    ['the signature of another key', other.signTexts(JSON.stringify(header), JSON.stringify(payload)), 'bad_signature'],
    ['the signature of another intent', changed.replace(/[^.]*$/, signature!), 'bad_signature'],
    ['an older version', signIntent({ ...payload, v: 1 }), 'unsupported'],
    ['an older version and a wrong signature', other.signTexts(JSON.stringify(header), '{"v":1}'), 'bad_signature'],
  ])('refuse %s', (_about, token, code) => {
    expect(answerTo(token)).toBe(code)
  })
})

describe('a signed field', () => {
  // `JSON.stringify` leaves out a member that is undefined, which makes `runId` missing. The id in
  // a list would read as the same text in a pattern test, so its type counts too. The times of `2
  // ** 40` are one second apart, so it is their size that is refused, and as a field, not as
  // `not_yet_valid`.
  it.each<[string, object, string]>([
    ['that nobody knows', { note: 1 }, 'invalid_field'],
    ['that only an unsigned use has', { traceId: 'trace-1' }, 'invalid_field'],
    ['that would be an approval', { approvalId: 'approval-1' }, 'invalid_field'],
    ['that is missing', { runId: undefined }, 'invalid_field'],
    ['that names nobody', { aud: '' }, 'invalid_field'],
    ['that names a list of servers', { aud: [AUDIENCE] }, 'invalid_field'],
    ['with an id of 21 characters', { jti: 'a'.repeat(21) }, 'invalid_field'],
    ['with an id of 64 characters', { jti: 'a'.repeat(64) }, 'accepted'],
    ['with an id in a list', { jti: ['a'.repeat(22)] }, 'invalid_field'],
    ['with an id of 65 characters', { jti: 'a'.repeat(65) }, 'invalid_field'],
    ['that ends when it begins', { exp: SECONDS }, 'invalid_field'],
    ['with a life of 300 seconds', { exp: SECONDS + 300 }, 'accepted'],
    ['with a life of 301 seconds', { exp: SECONDS + 301 }, 'invalid_field'],
    ['with half a second', { iat: SECONDS - 0.5 }, 'invalid_field'],
    ['with a time as text', { exp: String(SECONDS + 60) }, 'invalid_field'],
    ['beyond all times', { iat: 2 ** 40, exp: 2 ** 40 + 1 }, 'invalid_field'],
    ['with revision 0', { expectedRevision: 0 }, 'invalid_field'],
    ['that would show the secret', { operation: 'REVEAL' }, 'invalid_field'],
    ['with a purpose of 201 characters', { purpose: 'x'.repeat(201) }, 'invalid_field'],
    ['with a purpose of 200 characters', { purpose: 'x'.repeat(200) }, 'accepted'],
    ['with a negative amount', { maxSpendCents: -1 }, 'invalid_field'],
    ['with an amount of ten million dollars', { maxSpendCents: 1_000_000_000 }, 'accepted'],
    ['with a cent more', { maxSpendCents: 1_000_000_001 }, 'invalid_field'],
    ['with a vault', { targetVaultId: 'home' }, 'accepted'],
    ['with null for the vault', { targetVaultId: null }, 'invalid_field'],
    ['with a host', { destination: { type: 'host', value: 'api.example.com' } }, 'accepted'],
    ['with an address as its host', { destination: { type: 'host', value: 'https://a.example' } }, 'invalid_field'],
  ])('%s', (_about, over, code) => {
    expect(answerTo(signIntent({ ...payload, ...over }))).toBe(code)
  })
})

describe('the audience', () => {
  // The audience is compared letter by letter. `:443` and capitals in the host mean the same
  // origin to a browser, but are refused all the same.
  it.each([`${AUDIENCE}/`, `${AUDIENCE}:443`, 'https://VAULT.example', 'https://vault.example.org'])(
    'isn’t %s',
    (aud) => {
      expect(answerTo(signIntent({ ...payload, aud }))).toBe('wrong_audience')
    },
  )
})

describe('the clock', () => {
  // The agent's clock may run up to 60 seconds ahead, and that limit is included. The end has no
  // such margin: at `exp` itself the intent has expired.
  it.each([
    ['a millisecond before the end', payload.exp * 1000 - 1, 'accepted'],
    ['at the end', payload.exp * 1000, 'expired'],
    ['60 seconds behind the agent’s', payload.iat * 1000 - 60_000, 'accepted'],
    ['60.001 seconds behind the agent’s', payload.iat * 1000 - 60_001, 'not_yet_valid'],
  ])('%s', (_about, now, code) => {
    expect(answerTo(intent, { now })).toBe(code)
  })
})

it('nothing is accepted while signed uses are off', () => {
  expect(answerTo(intent, { enabled: false })).toBe('intent_v2_disabled')
})

/**
 * The 32 bytes of the key take 43 characters, and the last one carries two unused bits that are
 * zero. The next character, such as `B` for `A`, sets one of them and still decodes to the same
 * bytes.
 */
const respelled = publicKeyJwk.x.replace(/.$/, (last) => String.fromCharCode(last.charCodeAt(0) + 1))

it.each<[string, object, string]>([
  ['an audience with a path', { audience: `${AUDIENCE}/app` }, 'audience must be an exact web origin'],
  ['no audience', { audience: null }, 'audience must be an exact web origin'],
  ['a clock in fractions', { now: NOW + 0.5 }, 'now must be integer milliseconds'],
  ['a key that is written in another way', { publicKeyJwk: { ...publicKeyJwk, x: respelled } }, 'public Ed25519 JWK'],
  ['a key with its private half', { publicKeyJwk: { ...publicKeyJwk, d: publicKeyJwk.x } }, 'public Ed25519 JWK'],
])('the server itself is wrong with %s', (_about, over, message) => {
  expect(() => verify(intent, over)).toThrow(TypeError)
  expect(() => verify(intent, over)).toThrow(message)
})
