/*
 * Signs one order with a fixed clock and checks what the verifier makes of it. The claims of that
 * intent then serve as a template: most refusals change one thing and sign again with the right
 * key, so that the signature holds and the check in question has to do the refusing. Other cases
 * damage the signature or the text itself.
 */
import { generateKeyPairSync, randomUUID, sign as signBytes } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import type { DeletionOrder } from '../../accounts/deletion/deletion-order.ts'
import { createIntentSigner, verifyDeletionIntent } from './intents.ts'
import { ISSUER, intentKeys, KID, privateKey } from './test/deletions.ts'

/**
 * In seconds, as in the claims; the signer's clock gives milliseconds.
 */
const NOW = 1_800_000_000
const order: DeletionOrder = {
  aud: 'tavra',
  sub: `acct-${randomUUID()}`,
  action: 'account-delete',
  generations: { mirel: null, tavra: 2, kol: 1 },
  operationId: randomUUID(),
}
/**
 * The clock stands 999 ms into the second. Rounding up would set the time of issue to NOW + 1,
 * which a verifier at NOW refuses as being in the future.
 */
const sign = createIntentSigner({ privateKey, kid: KID, issuer: ISSUER, now: () => NOW * 1000 + 999 })
const verify = (intent: unknown, changes = {}) =>
  verifyDeletionIntent(intent, { keys: intentKeys, issuer: ISSUER, audience: 'tavra', nowSeconds: NOW, ...changes })

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
/** Signs the header and the claims correctly, whatever they say. */
function signed(header: string, claims: string, key = privateKey) {
  // Ed25519 takes no separate digest, hence the null. The signature covers the encoded text with
  // its dot, not the JSON inside.
  return `${header}.${claims}.${signBytes(null, Buffer.from(`${header}.${claims}`), key).toString('base64url')}`
}
const [HEADER = '', CLAIMS = ''] = sign(order).split('.')
const claims = JSON.parse(Buffer.from(CLAIMS, 'base64url').toString())
/** Writes the same bytes in another way: the last character holds bits that a decoder ignores. */
const respelled = (part: string) => part.slice(0, -1) + String.fromCharCode(part.charCodeAt(part.length - 1) + 1)
/**
 * Signs the changed claims anew, so a refusal can't be blamed on the signature.
 */
const saying = (changes: object) => signed(HEADER, encode({ ...claims, ...changes }))

it('says what is to be deleted and where, and is valid for a minute', () => {
  expect(Buffer.from(HEADER, 'base64url').toString()).toBe(`{"alg":"EdDSA","kid":"${KID}"}`)
  expect(Object.keys(claims).join()).toBe('version,iss,aud,sub,action,generations,operationId,jti,iat,exp')
  const intent = sign(order)
  expect(verify(intent)).toMatchObject({ ...order, iat: NOW, exp: NOW + 60 })
  // Second 59 is the last valid one. The id differs from that in the template because the same
  // order was signed a second time.
  expect(verify(intent, { nowSeconds: NOW + 59 }).jti).not.toBe(claims.jti)
  // The end is exclusive: at NOW + 60 the intent has already expired.
  expect(() => verify(intent, { nowSeconds: NOW + 60 })).toThrow('invalid_intent')
  expect(() => verify(intent, { nowSeconds: NOW - 1 })).toThrow('invalid_intent')
  expect(() => verify(intent, { issuer: 'https://elsewhere.example' })).toThrow('invalid_intent')
  // The audience has a code of its own, which appears only when everything else about the intent
  // is in order.
  expect(() => verify(intent, { audience: 'mirel' })).toThrow('wrong_audience')
})

describe('refuses', () => {
  // A correct signature for the template, so the cases below that alter the text around it fail
  // for that alteration alone.
  const [, , signature = ''] = signed(HEADER, CLAIMS).split('.')
  const other = generateKeyPairSync('ed25519').privateKey

  // A signature of 64 bytes takes 86 characters, and the last carries only 2 bits of it. It is
  // therefore A, Q, g or w, and the next character decodes to the same bytes. The oversized intent
  // is refused for its length only, because unknown claims are otherwise ignored.
  it.each([
    ['no text', null],
    ['a part too many', `${HEADER}.${CLAIMS}.${signature}.`],
    ['no signature', `${HEADER}.${CLAIMS}.`],
    ['padding', `${HEADER}.${CLAIMS}.${signature}==`],
    ['another way of writing the same bytes', `${HEADER}.${CLAIMS}.${respelled(signature)}`],
    ["somebody else's signature", signed(HEADER, CLAIMS, other)],
    ['changed claims', `${HEADER}.${encode({ ...claims, aud: 'mirel' })}.${signature}`],
    ['an unknown key', signed(encode({ alg: 'EdDSA', kid: 'key-2' }), CLAIMS)],
    ['another algorithm', signed(encode({ alg: 'none', kid: KID }), CLAIMS)],
    ['a header with more in it', signed(encode({ alg: 'EdDSA', kid: KID, typ: 'JWT' }), CLAIMS)],
    ['claims that are no JSON', signed(HEADER, Buffer.from('{').toString('base64url'))],
    ['claims that are no text', signed(HEADER, Buffer.from([0x22, 0xff, 0x22]).toString('base64url'))],
    ['more than 16 KiB', saying({ more: 'x'.repeat(16_384) })],
    ['a life of 61 seconds', saying({ exp: NOW + 61 })],
    ['a time of issue in the future', saying({ iat: NOW + 1 })],
    ['another version', saying({ version: 2 })],
    ['a subject that is no account', saying({ sub: 'ada' })],
    ['an operation id in capitals', saying({ operationId: claims.operationId.toUpperCase() })],
    ['no generation for an application', saying({ generations: { mirel: 1 } })],
    ['generation zero', saying({ generations: { mirel: 0, tavra: 1 } })],
    ['Kol, when only data is to go', saying({ action: 'mirel-data-delete' })],
  ])('%s', (_about, intent) => {
    // All of these share one code, so the answer doesn't tell which check failed.
    expect(() => verify(intent)).toThrow('invalid_intent')
  })
})

it('is signed only with an Ed25519 key that has a name', () => {
  const ecdsa = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey
  const refusal = 'signer needs an Ed25519 key and kid'
  // Both mistakes show when the signer is created, not at the first deletion.
  expect(() => createIntentSigner({ privateKey: ecdsa, kid: KID, issuer: ISSUER })).toThrow(refusal)
  expect(() => createIntentSigner({ privateKey, kid: '', issuer: ISSUER })).toThrow(refusal)
})
