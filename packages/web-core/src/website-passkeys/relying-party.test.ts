import {
  generateAuthenticationOptions,
  generateRegistrationOptions,
  verifyAuthenticationResponse,
  verifyRegistrationResponse,
} from '@simplewebauthn/server'
import { beforeAll, expect, it } from 'vitest'
import { candidatePasskeys, createWebsitePasskey, fromB64url, signWithWebsitePasskey, toB64url } from './index.ts'

/**
 * The page's host lies below the site's id, so each round trip also covers a passkey for a domain
 * above the host.
 */
const origin = 'https://login.bank.example'
const rpID = 'bank.example'

/** A website that checks the browser's responses with a library that real websites use. */
const website = { expectedOrigin: origin, expectedRPID: rpID }
type Registration = Parameters<typeof verifyRegistrationResponse>[0]
type SignIn = Parameters<typeof verifyAuthenticationResponse>[0]

/**
 * The expected challenge comes from the same options that the passkey was made with; options
 * generated a second time would carry another challenge and fail.
 */
async function register(userVerified = true) {
  const options = await generateRegistrationOptions({ rpID, rpName: 'Bank', userName: 'ada' })
  const { record, response } = await createWebsitePasskey({ origin, options, userVerified })
  const registration = { ...website, expectedChallenge: options.challenge, response } as Registration
  return { record, registration }
}

async function signInWith({ record, registration }: Passkey, userVerified = true) {
  // `registrationInfo` is there only after a successful verification, so a refused registration
  // fails here and not later in the sign-in.
  const { registrationInfo } = await verifyRegistrationResponse(registration)
  const { credential } = registrationInfo!
  const options = await generateAuthenticationOptions({ rpID, allowCredentials: [credential] })
  // The record takes the same way as in a real sign-in. If `candidatePasskeys` dropped it,
  // `candidate` would be undefined and signing would throw.
  const [candidate] = candidatePasskeys({ origin, options, records: [record] })
  const response = await signWithWebsitePasskey({ origin, options, record: candidate!, userVerified })
  return { ...website, expectedChallenge: options.challenge, response, credential } as SignIn
}

type Passkey = Awaited<ReturnType<typeof register>>
let passkey: Passkey
let signIn: SignIn
beforeAll(async () => {
  passkey = await register()
  signIn = await signInWith(passkey)
})

it('makes a passkey that a website accepts', async () => {
  expect(await verifyRegistrationResponse(passkey.registration)).toMatchObject({
    verified: true,
    registrationInfo: {
      fmt: 'none',
      aaguid: '00000000-0000-0000-0000-000000000000',
      credential: { id: passkey.record.credentialId, counter: 0, transports: ['internal', 'hybrid'] },
      userVerified: true,
      credentialDeviceType: 'multiDevice',
      credentialBackedUp: true,
    },
  })
})

// Each number of a signature has its top bit set about half of the time and then takes an extra
// byte in DER. The lengths therefore vary, mostly between 70, 71 and 72 bytes, and a single round
// would meet just one of these forms.
it('signs in with a passkey, whatever form the numbers of the signature have', async () => {
  for (let round = 0; round < 30; round++) {
    expect(await verifyAuthenticationResponse(await signInWith(passkey))).toMatchObject({
      verified: true,
      authenticationInfo: { newCounter: 0, userVerified: true, credentialBackedUp: true },
    })
  }
})

/** Whether the website accepts the response. The library returns false for some faults and throws for others. */
const isAccepted = (check: Promise<{ verified: boolean }>) =>
  check.then(
    ({ verified }) => verified,
    () => false,
  )

/** The same bytes with one bit flipped. */
function withFlippedBit(text: string, index: number) {
  // The index counts decoded bytes, not characters of the text.
  const bytes = fromB64url(text)
  bytes[index]! ^= 1
  return toB64url(bytes)
}

// The authenticator data begins at byte 30 of the attestation object. Byte 30 is thus the first of
// the site's hash, and byte 62 (30 + 32) holds the flags, where the flipped bit is the one for the
// person's presence. The format is "none", so no signature covers these bytes and the website has
// to notice the change in the values themselves.
it.each<[string, (registration: Registration) => Partial<Registration>]>([
  ['for another page', () => ({ expectedOrigin: 'https://bank.example' })],
  ['for another site', () => ({ expectedRPID: 'shop.example' })],
  ['for another challenge', () => ({ expectedChallenge: toB64url(new Uint8Array(32)) })],
  ['whose site was changed', (registration) => withAttestation(registration, 30)],
  ['whose flags were changed', (registration) => withAttestation(registration, 62)],
])('a website refuses a passkey %s', async (_what, tamper) => {
  const { registration } = passkey
  expect(await isAccepted(verifyRegistrationResponse({ ...registration, ...tamper(registration) }))).toBe(false)
})

/**
 * Copies each level it changes, since the other tests still use the shared registration.
 */
function withAttestation({ response }: Registration, index: number) {
  const attestationObject = withFlippedBit(response.response.attestationObject, index)
  return { response: { ...response, response: { ...response.response, attestationObject } } }
}

// Byte 36 is the last of the four bytes of the sign count (33 to 36), so the count turns from 0 to
// 1. A higher count is plausible in itself, and it is the signature that gives the change away.
// Byte 20 of the signature lies within its first number, so the DER stays well formed and only the
// value is wrong.
it.each<[string, (signIn: SignIn) => Partial<SignIn> | Promise<Partial<SignIn>>]>([
  ['for another page', () => ({ expectedOrigin: 'https://bank.example' })],
  ['for another site', () => ({ expectedRPID: 'shop.example' })],
  ['for another challenge', () => ({ expectedChallenge: toB64url(new Uint8Array(32)) })],
  ['with another passkey', async () => ({ credential: (await signInWith(await register())).credential })],
  ['without verification of the person', () => signInWith(passkey, false)],
  ['whose sign count was changed', (signIn) => withPart(signIn, 'authenticatorData', 36)],
  ['whose client data was changed', (signIn) => withPart(signIn, 'clientDataJSON', 2)],
  ['whose signature was changed', (signIn) => withPart(signIn, 'signature', 20)],
])('a website refuses a sign-in %s', async (_what, tamper) => {
  // Some cases sign anew and return a promise, hence the `await` before spreading.
  expect(await isAccepted(verifyAuthenticationResponse({ ...signIn, ...(await tamper(signIn)) }))).toBe(false)
})

function withPart({ response }: SignIn, part: 'authenticatorData' | 'clientDataJSON' | 'signature', index: number) {
  const changed = withFlippedBit(response.response[part], index)
  return { response: { ...response, response: { ...response.response, [part]: changed } } }
}
