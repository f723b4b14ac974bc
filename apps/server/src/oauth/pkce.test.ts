import { expect, it } from 'vitest'
import { challengeOf, isChallenge, isVerifier, isVerifierOf } from './pkce.ts'

// RFC 7636, appendix B.
const VERIFIER = 'dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk'
const CHALLENGE = 'E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM'

it.each([
  ['the example of the RFC', VERIFIER, true],
  ['the longest one, with every sign that is allowed', `-._~${'a'.repeat(124)}`, true],
  ['one that is too short', 'a'.repeat(42), false],
  ['one that is too long', 'a'.repeat(129), false],
  ['one with another sign', `${VERIFIER}+`, false],
  ['one with a line break behind it', `${VERIFIER}\n`, false],
  ['a list', [VERIFIER], false],
])('a verifier can be %s: %s', (_about, value, isValid) => expect(isVerifier(value)).toBe(isValid))

it.each([
  ['the example of the RFC', CHALLENGE, true],
  ['one that is cut off', CHALLENGE.slice(1), false],
  ['one with its padding', `${CHALLENGE}=`, false],
  ['one in plain base64', CHALLENGE.replace('-', '+'), false],
  ['a list', [CHALLENGE], false],
])('a challenge can be %s: %s', (_about, value, isValid) => expect(isChallenge(value)).toBe(isValid))

it('only the verifier that belongs to a challenge proves it', () => {
  expect(isVerifierOf(VERIFIER, CHALLENGE)).toBe(true)
  expect(isVerifierOf(`${VERIFIER}k`, CHALLENGE)).toBe(false)
  expect(isVerifierOf(undefined, CHALLENGE)).toBe(false)
  const short = 'a'.repeat(42)
  expect(isVerifierOf(short, challengeOf(short))).toBe(false)
})
