/*
 * Tests how presentation requests are made, checked when they come back, and digested. The refusal
 * tests start from a valid request made at NOW and change a few fields, so that a refusal can be
 * traced to that change. Code and message are compared as one text, which also pins which check
 * reports first when several could. The digest tests work out the expected value with Node's own
 * hash, independently of the WebCrypto call in the code under test.
 */
import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { bytesToBase64url, utf8 } from '../encoding.ts'
import { hashNonce } from './nonce.ts'
import {
  createPresentationRequest,
  digestPresentationRequest,
  type PresentationRequest,
  parsePresentationRequest,
  validatePresentationRequest,
} from './presentation-requests.ts'
import { createCredentialProfileRegistry } from './profiles.ts'
import { AUDIENCE, agentFields, humanFields, NOW, profiles } from './test/a-request.ts'
import { refusalOf } from './test/refusal.ts'

const options = { registry: profiles, expectedAudience: AUDIENCE, now: NOW }
/**
 * These fields go in before creation, so they may hold settings such as lifetime_seconds. The
 * tests of returned requests spread their changes over the finished request instead.
 */
const newRequest = (fields = {}) =>
  createPresentationRequest({ ...humanFields, audience: AUDIENCE, ...fields }, options)
const agentRequest = () => createPresentationRequest({ ...agentFields, audience: AUDIENCE }, options)
const digestOf = (text: string) => createHash('sha256').update(text).digest('base64url')

describe('a new request', () => {
  it.each([
    ['a person', newRequest, humanFields],
    ['an agent', agentRequest, agentFields],
  ])('asks %s with a nonce of its own, and cannot be changed', (_whom, create, fields) => {
    const request = create()
    const nonce = expect.stringMatching(/^[\w-]{43}$/)
    const times = { issued_at: NOW, expires_at: NOW + 300 }
    // Without a lifetime setting the request lives 300 seconds. The comparison also fails if the
    // request has a further field with a value.
    expect(request).toEqual({ ...fields, version: 2, audience: AUDIENCE, nonce, ...times })
    expect(request.nonce).not.toBe(create().nonce)
    // Object.isFrozen looks at one level only, so the list of claims needs its own check.
    expect(Object.isFrozen(request) && Object.isFrozen(request.requested_claims)).toBe(true)
  })

  it.each([
    ['no lifetime', null, 300],
    ['a second', 1, 1],
    ['five minutes', 300, 300],
  ])('lives as long as asked: %s', (_what, lifetime_seconds, seconds) => {
    expect(newRequest({ lifetime_seconds }).expires_at).toBe(NOW + seconds)
  })

  // A lifetime of 0 is refused, not replaced by the default as null is. The chosen nonce has the
  // right form, so what is refused is giving one at all.
  it.each([
    ['no lifetime at all', { lifetime_seconds: 0 }, 'LIFETIME: presentation request lifetime is invalid'],
    ['over five minutes', { lifetime_seconds: 301 }, 'LIFETIME: presentation request lifetime is invalid'],
    [
      'a nonce that the caller chose',
      { nonce: 'A'.repeat(43) },
      'INVALID_INPUT: presentation request schema is invalid',
    ],
    ['an agent for a person', { agent_id: 'agent-1' }, 'INVALID_INPUT: presentation request schema is invalid'],
    ['an unknown family', { credential_family: 'other' }, 'INVALID_INPUT: presentation request schema is invalid'],
    ['no purpose', { purpose: undefined }, 'BINDING: purpose is invalid'],
  ])('is refused with %s', (_what, fields, refusal) => {
    expect(refusalOf(() => newRequest(fields))).toBe(refusal)
  })
})

const FORMAT = 'INVALID_INPUT: presentation request format is invalid'
const SCHEMA = 'INVALID_INPUT: presentation request schema is invalid'
const CLAIMS = 'CLAIMS: requested claims are invalid'
const NONCE = 'NONCE: nonce is invalid'
const LIFETIME = 'LIFETIME: presentation request lifetime is invalid'
const SESSION = 'SESSION_BINDING: session binding is required'

describe('a request that came back', () => {
  // The times are picked so that the intended check fails. Issued at NOW - 300 and ending at NOW,
  // a request has an allowed lifetime of 300 but no second left, hence EXPIRED; issued and ending
  // at NOW, it has a lifetime of 0, hence LIFETIME. Plain objects inherit the name constructor, so
  // a bare lookup of the family would find something. The 43 characters of a nonce carry 258 bits,
  // two more than 32 bytes need, and a last B sets one of those two.
  it.each([
    ['version as text', { version: '2' }, FORMAT],
    ['unknown family', { credential_family: 'constructor' }, FORMAT],
    ['field of an agent', { target_id: 'item-1' }, SCHEMA],
    ['other audience', { audience: 'https://other.example' }, 'AUDIENCE: audience does not match'],
    ['nonce with spare bits set', { nonce: `${'A'.repeat(42)}B` }, NONCE],
    ['nonce of 42 characters', { nonce: 'A'.repeat(42) }, NONCE],
    ['nonce of 44 characters', { nonce: 'A'.repeat(44) }, NONCE],
    ['session of 257 units', { session_binding: 'a'.repeat(257) }, SESSION],
    ['session of 129 characters of two units', { session_binding: '😀'.repeat(129) }, SESSION],
    ['session with half a character', { session_binding: '\ud83d' }, SESSION],
    ['empty purpose', { purpose: '' }, 'BINDING: purpose is invalid'],
    ['malformed profile', { profile_id: 'a b' }, 'UNKNOWN_PROFILE: credential profile is not approved'],
    ['profile version 0', { profile_version: 0 }, 'PROFILE_VERSION: credential profile version is not approved'],
    ['time that is no number', { issued_at: `${NOW}` }, 'TIME: presentation request time is invalid'],
    ['time to come', { issued_at: NOW + 1 }, 'TIME: presentation request was issued in the future'],
    ['end before its start', { expires_at: NOW }, LIFETIME],
    ['life too long', { expires_at: NOW + 301 }, LIFETIME],
    ['time that is up', { issued_at: NOW - 300, expires_at: NOW }, 'EXPIRED: presentation request is expired'],
    ['unlisted claim', { requested_claims: ['tier', 'income'] }, CLAIMS],
    ['repeated claim', { requested_claims: ['tier', 'tier'] }, CLAIMS],
    ['list without claims', { requested_claims: [] }, CLAIMS],
    ['text for a list', { requested_claims: 'tier' }, CLAIMS],
    ['list of 17 claims', { requested_claims: Array.from({ length: 17 }, (_, i) => `claim_${i}`) }, CLAIMS],
  ])('is refused for its %s', (_what, change, refusal) => {
    expect(refusalOf(() => validatePresentationRequest({ ...newRequest(), ...change }, options))).toBe(refusal)
  })

  // These sit right on the limits: 128 emoji are 256 UTF-16 units, whereas the 129 refused above
  // are 258. The last second is a lifetime of 299 + 1 = 300 with one second left.
  it.each([
    ['session of 128 characters of two units', { session_binding: '😀'.repeat(128) }],
    ['list of 16 claims', { requested_claims: Array.from({ length: 16 }, (_, i) => `claim_${i}`) }],
    ['last second', { issued_at: NOW - 299, expires_at: NOW + 1 }],
  ])('is accepted with its %s', (_what, change) => {
    const request = { ...newRequest(), ...change }
    expect(validatePresentationRequest(request, options)).toEqual(request)
  })

  it.each([
    ['target missing', { target_id: undefined }, 'BINDING: target_id binding is invalid'],
    ['grant revision 0', { grant_revision: 0 }, 'BINDING: grant revision binding is invalid'],
    ['target of another kind', { target_type: 'account' }, 'BINDING: target type binding is invalid'],
  ])('is refused for its %s when it asks an agent', (_what, change, refusal) => {
    expect(refusalOf(() => validatePresentationRequest({ ...agentRequest(), ...change }, options))).toBe(refusal)
  })

  it('is refused without a field, without profiles and without a clock', () => {
    // Taking the key away is a schema fault. A key that is present but undefined, as in the table
    // above, gets as far as the check of its value.
    const { target_id: _, ...incomplete } = agentRequest() as PresentationRequest & { target_id: string }
    const refusalWith = (change: object, request: unknown = newRequest()) =>
      refusalOf(() => validatePresentationRequest(request, { ...options, ...change }))
    expect(refusalWith({}, incomplete)).toBe(SCHEMA)
    expect(refusalWith({}, null)).toBe(FORMAT)
    // Both settings are wrong here, and the missing registry is reported ahead of the clock.
    expect(refusalWith({ registry: null, now: -1 })).toBe('UNAVAILABLE: credential profiles are unavailable')
    expect(refusalWith({ now: 0.5 })).toBe('TIME: clock value is invalid')
    // An empty registry is asked only after everything else has been checked.
    const registry = createCredentialProfileRegistry([])
    expect(refusalWith({ registry })).toBe('UNAVAILABLE: credential profiles are unavailable')
    expect(refusalWith({ registry }, { ...newRequest(), purpose: '' })).toBe('BINDING: purpose is invalid')
  })
})

const NOT_SERIALISED = 'AUDIENCE: audience must be a serialised origin'
const BAD_SCHEME = 'AUDIENCE: audience scheme is not allowed'

// An audience must equal the origin of its parsed URL. Parsing lowers the case of the host and
// drops the default port 443, and the origin of a mailto URL is the text "null", so those rows
// differ. A wss URL does equal its origin and fails only at the scheme. The long row has 8 + 2048
// + 7 = 2063 characters, over the limit of 2048, so it isn't even parsed.
it.each([
  ['https://verifier.example:8443', false, ''],
  ['https://[::1]', false, ''],
  ['https://verifier.example/', false, NOT_SERIALISED],
  ['https://Verifier.example', false, NOT_SERIALISED],
  ['https://verifier.example:443', false, NOT_SERIALISED],
  ['https://ada@verifier.example', false, NOT_SERIALISED],
  ['https://verifier.example?', false, NOT_SERIALISED],
  ['mailto:ada@verifier.example', false, NOT_SERIALISED],
  ['verifier.example', false, 'AUDIENCE: audience is invalid'],
  [`https://${'a.'.repeat(1024)}example`, false, 'AUDIENCE: audience is invalid'],
  ['wss://verifier.example', true, BAD_SCHEME],
  ['http://localhost:3000', false, BAD_SCHEME],
  ['http://localhost:3000', true, ''],
  ['http://127.0.0.1', true, ''],
  ['http://127.0.0.2', true, BAD_SCHEME],
  ['http://[::1]', true, BAD_SCHEME],
])('judges the audience %s (localhost allowed: %s)', (audience, allowLocalhost, refusal) => {
  // Pinning the verifier to the very audience under test gets past the comparison of the two, so
  // that its form and scheme decide.
  const pinned = { ...options, expectedAudience: audience, allowLocalhost }
  expect(refusalOf(() => validatePresentationRequest({ ...newRequest(), audience }, pinned))).toBe(refusal)
})

describe('the digest of a request', () => {
  // Stored digests match only as long as every byte of this text stays the same.
  it('covers its fields in their fixed order, written as compact JSON', async () => {
    const nonce = 'A'.repeat(43)
    // The random nonce is replaced by a known one to make the whole text predictable. The purpose
    // mixes characters that JSON must escape (quote, backslash, control characters) with ones it
    // leaves as they are (slash, é, emoji).
    const request = { ...newRequest(), nonce, purpose: 'a "b" \\ / \u0001 \n é 😀' }
    const text =
      `{"version":2,"credential_family":"human-membership","audience":"${AUDIENCE}","nonce":"${nonce}",` +
      '"session_binding":"session-1","requested_claims":["tier","member_since"],"profile_id":"membership",' +
      String.raw`"profile_version":1,"purpose":"a \"b\" \\ / \u0001 \n é 😀",` +
      `"issued_at":${NOW},"expires_at":${NOW + 300}}`
    // The label and a zero character are hashed ahead of the JSON, so a hash of the JSON alone
    // wouldn't match.
    expect(await digestPresentationRequest(request)).toBe(digestOf(`orvane-tavra/presentation-request/v2\0${text}`))
  })

  it('stays the same however the JSON was written, and changes with the order of the claims', async () => {
    const request = agentRequest()
    const digest = await digestPresentationRequest(request)
    const reversed = JSON.stringify(Object.fromEntries(Object.entries(request).reverse()))
    // JSON reads 2.0e0 as the number 2, so the parsed version is the same.
    const rewritten = reversed.replace('"version":2', '"version":2.0e0')
    const received = parsePresentationRequest(utf8(rewritten), options)
    expect(await digestPresentationRequest(received)).toBe(digest)

    // The list is frozen, so it has to be reversed in a copy; reversing it in place would throw.
    const requested_claims = request.requested_claims.toReversed()
    expect(await digestPresentationRequest({ ...request, requested_claims })).not.toBe(digest)
  })
})

it('stores a nonce as the hash of its bytes', async () => {
  const bytes = new Uint8Array(32).fill(7)
  const hash = createHash('sha256').update(bytes).digest('base64url')
  expect(await hashNonce(bytesToBase64url(bytes))).toBe(hash)
  // Since hashNonce is async, a malformed nonce shows up as a rejection, not as a direct throw.
  await expect(hashNonce(undefined)).rejects.toThrow('nonce is invalid')
})
