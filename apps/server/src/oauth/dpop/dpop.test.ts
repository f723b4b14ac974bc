/*
 * Sends signed and malformed proofs through `createDpop` and compares the thumbprint or the
 * refusal that comes back. Each test gets its own verifier, whose clock is the variable `now`.
 * `verify` checks form, key and signature first, then the nonce, then what the payload says, so a
 * test of a later check first fetches a nonce with `freshNonce`, while a test of an earlier one
 * needs none. The last two tests drive `createUsedProofs` alone, with small made-up times.
 */
import { sign } from 'node:crypto'
import * as jose from 'jose'
import { beforeEach, describe, expect, it } from 'vitest'
import { createDpop, type ProvenRequest } from './dpop.ts'
import { DpopError } from './dpop-error.ts'
import { aProofKey, type ProofChanges } from './test/proofs.ts'
import { createUsedProofs } from './used-proofs.ts'

const MINUTE_MS = 60_000
const REQUEST = { caller: 'a client', method: 'POST', url: 'https://vault.example/mcp' }

let now: number
let dpop: ReturnType<typeof createDpop>
beforeEach(() => {
  now = Date.UTC(2026, 0, 5)
  // The function reads `now` at each call, so a test can move the clock after the verifier was
  // made.
  dpop = createDpop({ now: () => now })
})

/**
 * Returns the error, so that a test can look at its message, code and nonce. An accepted proof or
 * another kind of error throws, which fails the test.
 */
function refusal(proof: unknown, request: ProvenRequest = REQUEST): DpopError {
  try {
    dpop.verify(proof, request)
  } catch (error) {
    if (error instanceof DpopError) return error
    throw error
  }
  throw new Error('the proof was accepted')
}

/** Does what a client does first: it gets the nonce from a refusal. */
async function freshNonce(): Promise<string> {
  // The key is used for this one proof and then dropped. That works because a nonce is checked
  // against the time alone, not against a key.
  const { prove } = await aProofKey()
  return refusal(await prove({ ...REQUEST, nowMs: now })).nonce!
}

describe('the examples of RFC 9449', () => {
  const HEADER =
    'eyJ0eXAiOiJkcG9wK2p3dCIsImFsZyI6IkVTMjU2IiwiandrIjp7Imt0eSI6IkVDIiwieCI6Imw4dEZyaHgtMzR0VjNoUklDUkRZOXpDa0RscEJoRjQyVVFVZldWQVdCRnMiLCJ5IjoiOVZFNGpmX09rX282NHpiVFRsY3VOSmFqSG10NnY5VERWclUwQ2R2R1JEQSIsImNydiI6IlAtMjU2In19'
  // Both examples have the same header, hence the same key and this one thumbprint.
  const JKT = '0ZcOCORZNYy-DWpqq30jZyJGHTN0d2HglBV3uiguA4I'

  it.each([
    [
      'the token request of section 4.1',
      `${HEADER}.eyJqdGkiOiItQndDM0VTYzZhY2MybFRjIiwiaHRtIjoiUE9TVCIsImh0dSI6Imh0dHBzOi8vc2VydmVyLmV4YW1wbGUuY29tL3Rva2VuIiwiaWF0IjoxNTYyMjYyNjE2fQ.2-GxA6T8lP4vfrg8v-FdWP0A0zdrj8igiMLvqRMUvwnQg4PtFLbdLXiOSsX0x7NVY-FNyJK70nfbV37xRZT3Lg`,
      { method: 'POST', url: 'https://server.example.com/token' },
    ],
    [
      'the request with a token of section 7.1',
      `${HEADER}.eyJqdGkiOiJlMWozVl9iS2ljOC1MQUVCIiwiaHRtIjoiR0VUIiwiaHR1IjoiaHR0cHM6Ly9yZXNvdXJjZS5leGFtcGxlLm9yZy9wcm90ZWN0ZWRyZXNvdXJjZSIsImlhdCI6MTU2MjI2MjYxOCwiYXRoIjoiZlVIeU8ycjJaM0RaNTNFc05yV0JiMHhXWG9hTnk1OUlpS0NBcWtzbVFFbyJ9.2oW9RP35yRqzhrtNP86L-Ey71EOptxRimPPToA1plemAgR6pxHF8y6-yqyVnmcw6Fy1dqd-jfxSYoMxhAJpLjA`,
      {
        method: 'GET',
        url: 'https://resource.example.org/protectedresource',
        accessToken: 'Kz~8mXK1EalYznwH-LC-1fBAo.4Ljp~zsPE_NeO.gxU',
        expectedJkt: JKT,
      },
    ],
  ])('accepts %s', (_about, proof, request) => {
    // The examples were signed long ago and carry no nonce of this server, so the clock goes back
    // to their time and the nonce isn't required.
    now = 1_562_262_620_000
    dpop = createDpop({ now: () => now, requireNonce: false })
    expect(dpop.verify(proof, { ...REQUEST, ...request })).toBe(JKT)
  })
})

describe.each(['ES256', 'EdDSA'] as const)('a client with a key for %s', (alg) => {
  it('is given a nonce with its first refusal, and then proves its key once per proof', async () => {
    const { prove, jkt } = await aProofKey(alg)
    const request = { ...REQUEST, accessToken: 'a token', expectedJkt: jkt }
    // This proof lacks only the nonce. It is refused before its `jti` is registered, so it doesn't
    // count as used.
    const first = refusal(await prove({ ...request, nowMs: now }), request)
    expect(first).toMatchObject({ code: 'use_dpop_nonce', message: 'A fresh DPoP nonce is required' })

    const proof = await prove({ ...request, nowMs: now, nonce: first.nonce! })
    expect(dpop.verify(proof, request)).toBe(jkt)
    // The nonce is still good here, so the refusal offers no new one: trying again with the same
    // `jti` can't help.
    expect(refusal(proof, request)).toMatchObject({
      code: 'invalid_dpop_proof',
      message: 'The DPoP proof was already used',
      nonce: null,
    })
  })
})

it.each<[string, ProofChanges, string | null]>([
  ['another type', { header: { typ: 'JWT' } }, 'The DPoP proof typ must be dpop+jwt'],
  ['no key', { header: { jwk: undefined } }, 'The DPoP proof needs a public jwk header'],
  ['a list as key', { header: { jwk: [] } }, 'The DPoP proof needs a public jwk header'],
  ['no jti', { payload: { jti: undefined } }, 'The DPoP proof needs a jti'],
  ['an empty jti', { payload: { jti: '' } }, 'The DPoP proof needs a jti'],
  ['an endless jti', { payload: { jti: 'j'.repeat(257) } }, 'The DPoP proof needs a jti'],
  ['another method', { payload: { htm: 'post' } }, 'The DPoP proof htm does not match the request method'],
  ['another path', { payload: { htu: `${REQUEST.url}/` } }, 'The DPoP proof htu does not match the request URL'],
  ['no address', { payload: { htu: '/mcp' } }, 'The DPoP proof htu does not match the request URL'],
  ['a query in its address', { payload: { htu: 'HTTPS://VAULT.example/mcp?a=b#c' } }, null],
  ['half a second', { payload: { iat: 1.5 } }, 'The DPoP proof needs an iat'],
  ['another access token', { payload: { ath: 'x' } }, 'The DPoP proof ath does not match the access token'],
])('judges a proof with %s', async (_about, changes, message) => {
  const { prove } = await aProofKey()
  const request = { ...REQUEST, accessToken: 'a token' }
  // Without a fresh nonce, the rows that change the payload would be refused for the nonce and
  // never reach their own check.
  const proof = await prove({ ...request, nowMs: now, nonce: await freshNonce() }, changes)
  if (message) expect(refusal(proof, request)).toMatchObject({ code: 'invalid_dpop_proof', message })
  else expect(dpop.verify(proof, request)).toBeTruthy()
})

// Both ends of the window belong to it: 120 seconds back and 60 ahead pass, one second more
// doesn't.
it.each([
  ['two minutes old', -120, true],
  ['a second older', -121, false],
  ['a minute ahead', 60, true],
  ['a second further ahead', 61, false],
])('judges a proof that is %s', async (_about, seconds, accepted) => {
  const { prove } = await aProofKey()
  // Only the proof's time moves. The server's clock stays, so the nonce is current in each row.
  const proof = await prove({ ...REQUEST, nowMs: now + seconds * 1000, nonce: await freshNonce() })
  if (accepted) expect(dpop.verify(proof, REQUEST)).toBeTruthy()
  else expect(refusal(proof).message).toBe('The DPoP proof iat is outside the accepted window')
})

// Each of these fails before a type or key is looked at. The last has 8 + 4096 = 4104 characters,
// over the limit of 4096, so it isn't even split.
it.each([
  ['a number', 7],
  ['nothing', undefined],
  ['two parts', 'e30.e30'],
  ['four parts', 'e30.e30.e30.e30'],
  ['no signature', 'e30.e30.'],
  ['padding', 'e30=.e30.e30'],
  ['a header that is no object', 'bnVsbA.e30.e30'],
  ['a payload that is a list', 'e30.W10.e30'],
  ['no end', `e30.e30.${'a'.repeat(4096)}`],
])('calls %s malformed', (_about, proof) => {
  expect(refusal(proof).message).toBe('Malformed DPoP proof')
})

describe('the key and the signature', () => {
  it('refuses a private key, although it has signed the proof', async () => {
    const { prove, privateKey } = await aProofKey()
    // The signature fits the key, so only the private member in the header can be the reason for
    // the refusal.
    const proof = await prove({ ...REQUEST, nowMs: now }, { header: { jwk: await jose.exportJWK(privateKey) } })
    expect(refusal(proof).message).toBe('The DPoP proof jwk must be a public key')
  })

  it('refuses the key of another algorithm, and one that is no point of its curve', async () => {
    const [elliptic, edwards] = [await aProofKey('ES256'), await aProofKey('EdDSA')]
    // Lays one wrong member over the real key. The signature no longer matters, since the key is
    // read before it.
    const refusalOfKey = async ({ prove, jwk }: typeof elliptic, change: object) =>
      refusal(await prove({ ...REQUEST, nowMs: now }, { header: { jwk: { ...jwk, ...change } } })).message
    for (const [key, change] of [
      [elliptic, { kty: 'OKP' }],
      [elliptic, { crv: 'P-384' }],
      [edwards, { kty: 'EC' }],
      [edwards, { crv: 'X25519' }],
    ] as const) {
      expect(await refusalOfKey(key, change)).toBe('The DPoP proof key does not match its algorithm')
    }
    // Type and curve are right here, so the key passes the comparison with its algorithm and fails
    // only when `createPublicKey` reads the point.
    expect(await refusalOfKey(elliptic, { y: elliptic.jwk.x })).toBe('The DPoP proof key is not valid')
  })

  it('refuses an algorithm that needs no private key', async () => {
    const { jwk } = await aProofKey()
    // HS256 signs with a shared secret, which a public key in the header says nothing about. The
    // key itself suits ES256, so `alg` alone is wrong.
    const proof = await new jose.CompactSign(Buffer.from('{}'))
      .setProtectedHeader({ typ: 'dpop+jwt', alg: 'HS256', jwk })
      .sign(Buffer.alloc(32))
    expect(refusal(proof).message).toBe('The DPoP proof alg must be one of ES256, EdDSA')
  })

  it('gives no nonce to a proof with another signature, whatever its form', async () => {
    const [{ prove, privateKey }, other] = [await aProofKey(), await aProofKey()]
    const proof = await prove({ ...REQUEST, nowMs: now })
    const signedText = proof.slice(0, proof.lastIndexOf('.'))
    const pem = await jose.exportPKCS8(privateKey)
    // The right key signs the right text, but Node writes ECDSA signatures as DER by default, and
    // a proof needs the two plain numbers.
    const inDer = sign('sha256', Buffer.from(signedText), pem).toString('base64url')
    const ofAnother = (await other.prove({ ...REQUEST, nowMs: now })).split('.')[2]
    // `AA` is a single byte, and `A` is too short to make up even one.
    for (const signature of [inDer, ofAnother, 'AA', 'A']) {
      expect(refusal(`${signedText}.${signature}`)).toMatchObject({
        message: 'The DPoP proof signature is invalid',
        nonce: null,
      })
    }
  })

  it('refuses a key that the token isn’t bound to', async () => {
    const [{ prove }, { jkt }] = [await aProofKey(), await aProofKey()]
    // The binding is compared after the nonce, so the proof needs a fresh one to get that far.
    const proof = await prove({ ...REQUEST, nowMs: now, nonce: await freshNonce() })
    expect(refusal(proof, { ...REQUEST, expectedJkt: jkt }).message).toBe(
      'The DPoP proof key does not match the token binding',
    )
  })
})

it('accepts a nonce until the end of the next five minutes, and replaces it then', async () => {
  const { prove } = await aProofKey()
  const nonce = await freshNonce()
  // The clock starts at midnight, where a stretch of five minutes begins. The nonce lasts for that
  // stretch and the next, so this is its last millisecond.
  now += 10 * MINUTE_MS - 1
  expect(dpop.verify(await prove({ ...REQUEST, nowMs: now, nonce }), REQUEST)).toBeTruthy()
  now += 1
  const late = refusal(await prove({ ...REQUEST, nowMs: now, nonce }))
  expect(late.code).toBe('use_dpop_nonce')
  expect(dpop.verify(await prove({ ...REQUEST, nowMs: now, nonce: late.nonce! }), REQUEST)).toBeTruthy()
})

it('takes the same jti from two keys', async () => {
  const nonce = await freshNonce()
  for (const { prove } of [await aProofKey(), await aProofKey()]) {
    // A used proof is remembered by thumbprint and `jti` together, so the second key doesn't
    // collide with the first.
    expect(dpop.verify(await prove({ ...REQUEST, nowMs: now, nonce }, { payload: { jti: '1' } }), REQUEST)).toBeTruthy()
  }
})

it('a client that sends too many proofs keeps only itself waiting, until the time of one is over', () => {
  // Each caller may have two proofs that haven't expired. Hers last until 10 and 15, so at 9 there
  // is no room for a third.
  const used = createUsedProofs(2)
  const use = (caller: string, key: string, now: number) => used.register({ key, caller, expiresAtMs: now + 10 }, now)
  expect([use('ada', 'a', 0), use('ada', 'b', 5)]).toEqual([true, true])
  expect(() => use('ada', 'c', 9)).toThrow('Too many recent DPoP proofs; try again shortly')
  // Nobody else can use her proof either.
  expect([use('bob', 'a', 9), use('bob', 'c', 9)]).toEqual([false, true])
  // A proof that expires at 10 is over at 10, which frees `a` and a place for her. Bob's refused
  // `a` took none of his places: `c` and `d` both fit.
  expect([use('ada', 'a', 10), use('bob', 'd', 10)]).toEqual([true, true])
  // At 14 she again has two, `b` until 15 and the new `a` until 20.
  expect(() => use('ada', 'e', 14)).toThrow(DpopError)
})

it('a client that sent many proofs while the clock was ahead doesn’t wait until the clock is there again', () => {
  const used = createUsedProofs(2)
  const use = (key: string, now: number) => used.register({ key, caller: 'ada', expiresAtMs: now + 10 }, now)
  expect([use('a', 1000), use('b', 1000)]).toEqual([true, true])
  // So far back, the proofs could still be accepted.
  expect(() => use('a', 990)).toThrow(DpopError)
  // The proofs from 1000 run until 1010, yet at 0 they no longer take up her places. Otherwise she
  // would wait for the whole time that the clock went back.
  expect([use('c', 0), use('d', 0)]).toEqual([true, true])
})
