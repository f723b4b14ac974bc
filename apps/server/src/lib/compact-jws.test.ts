/*
 * Checks `readCompactJws` and `isSignedBy` against one published Ed25519 example. The intact text
 * must parse and verify, a text with one changed letter must still parse but fail to verify, and a
 * text of another form must come back as null before any key is involved.
 */
import { createPublicKey } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { isSignedBy, readCompactJws } from './compact-jws.ts'

/** The examples of RFC 8037, appendix A. */
const RFC_8037 = {
  publicKey: { kty: 'OKP', crv: 'Ed25519', x: '11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo' },
  header: 'eyJhbGciOiJFZERTQSJ9',
  payload: 'RXhhbXBsZSBvZiBFZDI1NTE5IHNpZ25pbmc',
  signature: 'hgyY0il_MGCjP0JzlnLWG1PPOt7-09PGcvMg3AIbQR6dWbhijcNR4ki4iylGjg5BhVsPt9g7sVvpAr_MuM0KAg',
}
const { header, payload, signature } = RFC_8037
const key = createPublicKey({ key: RFC_8037.publicKey, format: 'jwk' })

describe('the example of RFC 8037', () => {
  it('says what it says, and is signed by its key', () => {
    const jws = readCompactJws(`${header}.${payload}.${signature}`)!
    expect([jws.header, jws.payload].map((part) => Buffer.from(part).toString())).toEqual([
      '{"alg":"EdDSA"}',
      'Example of Ed25519 signing',
    ])
    expect(isSignedBy(jws, key)).toBe(true)
  })

  it('isn’t signed once anything of it has changed', () => {
    // `replace` with a string changes just the first match, here the first character. Both texts
    // keep their length and alphabet, so they still parse and the `!` below holds.
    const otherPayload = payload.replace('R', 'S')
    const otherSignature = signature.replace('h', 'i')
    for (const text of [`${header}.${otherPayload}.${signature}`, `${header}.${payload}.${otherSignature}`]) {
      expect(isSignedBy(readCompactJws(text)!, key)).toBe(false)
    }
  })
})

// The 35 characters of the payload carry 210 bits, but its 26 bytes need 208. The final `c` leaves
// the two spare bits zero, and `d` sets one of them. A signature cut from 86 characters to 84
// decodes to 63 bytes instead of 64.
it.each([
  ['two parts', `${header}.${payload}`],
  ['four parts', `${header}.${payload}.${signature}.`],
  ['no header', `.${payload}.${signature}`],
  ['no payload', `${header}..${signature}`],
  ['padding', `${header}.${payload}=.${signature}`],
  ['a space', `${header}.${payload}.${signature} `],
  ['the alphabet of plain base64', `${header}.${payload}.${signature.replace('_', '/')}`],
  ['spare bits in its last character', `${header}.${payload.replace(/c$/, 'd')}.${signature}`],
  ['a signature that is a byte short', `${header}.${payload}.${signature.slice(0, 84)}`],
])('a text with %s has another form', (_about, text) => {
  expect(readCompactJws(text)).toBeNull()
})
