/*
 * Pins down the package's own results: the site ids it grants, the record and response of a new
 * passkey, the candidates for a sign-in, and the exact bytes of its CBOR and DER. One passkey is
 * made before the tests, and cases that need a different one spread it into a copy. Refusals are
 * compared by name and message, because different refusals share a name.
 */
import { beforeAll, expect, it } from 'vitest'
import { utf8Decoder } from '../encoding.ts'
import {
  type CborValue,
  candidatePasskeys,
  cborEncode,
  createWebsitePasskey,
  fromB64url,
  type PasskeyCreation,
  publicPasskeyView,
  rawSignatureToDer,
  resolveRpId,
  signWithWebsitePasskey,
  toB64url,
  type WebsitePasskey,
} from './index.ts'

const origin = 'https://login.bank.example'
/**
 * 16 bytes is the shortest challenge that is accepted; a test below shows that 15 are refused.
 */
const challenge = toB64url(new Uint8Array(16).fill(7))
const user = { id: 'AAEC', name: 'ada@bank.example', displayName: 'Ada' }
/**
 * Names no `pubKeyCredParams`, so the tests also show that a page may leave the list of algorithms
 * out.
 */
const options = { rp: { id: 'bank.example' }, challenge, user }

let passkey: WebsitePasskey
beforeAll(async () => {
  passkey = (await createWebsitePasskey({ origin, options })).record
})

const notOfSite = 'rpId is not valid for this site'
const insecure = 'passkeys need a secure (https) site'
const isSuffix = "rpId can't be a public suffix"

// The third column is the id that the page requests. Undefined and null both fall back to the
// host, and capitals are lowered before the comparison.
it.each<[string, string, string | null | undefined, string]>([
  ['its own host', 'https://bank.example', undefined, 'bank.example'],
  ['a domain above it', origin, 'Bank.example', 'bank.example'],
  ['localhost over plain HTTP', 'http://localhost:3000', null, 'localhost'],
  ['a name that a hosting service handed out', 'https://ada.github.io', null, 'ada.github.io'],
])('lets a page have passkeys for %s', (_what, origin, requested, rpId) => {
  expect(resolveRpId(origin, requested)).toBe(rpId)
})

// "mybank.example" does end with "bank.example", but the check looks for ".bank.example", so the
// dot decides. An empty name is not null, so it gets no fallback to the host and fails the same
// check. "com." passes it for the host "bank.com." and is stopped only by the test for public
// suffixes.
it.each<[string, string, string | null, string]>([
  ['no address', 'bank.example', null, 'invalid origin'],
  ['plain HTTP', 'http://bank.example', 'bank.example', insecure],
  ['another scheme on localhost', 'ftp://localhost', null, insecure],
  ['an IPv4 address', 'https://192.0.2.1', null, "passkeys can't be used on an IP address"],
  ['an IPv6 address', 'https://[2001:db8::1]', null, "passkeys can't be used on an IP address"],
  ['another site from localhost', 'http://localhost', 'bank.example', notOfSite],
  ['a name beside its own', origin, 'mail.bank.example', notOfSite],
  ['a longer name', 'https://bank.example', 'login.bank.example', notOfSite],
  ['the end of a name', 'https://mybank.example', 'bank.example', notOfSite],
  ['an empty name', origin, '', notOfSite],
  ['a top-level domain', 'https://bank.com', 'com', isSuffix],
  ['a top-level domain with its dot', 'https://bank.com.', 'com.', isSuffix],
  ['the domain of a hosting service', 'https://ada.github.io', 'github.io', isSuffix],
  ['a host without any domain', 'https://intranet', null, isSuffix],
])('refuses a page with %s', (_what, origin, requested, message) => {
  expect(() => resolveRpId(origin, requested)).toThrow(expect.objectContaining({ name: 'SecurityError', message }))
})

it('keeps what a login needs of a passkey, and gives the page what it asked for', async () => {
  // A fixed time makes `createdAt` exact.
  const now = Date.parse('2026-01-12T12:00:00Z')
  const creation = { origin, options: { ...options, extensions: { credProps: true } }, userVerified: false, now }
  const { record, response } = await createWebsitePasskey(creation)
  // The id is compared by its form since it is random: 32 bytes take 43 characters in base64url
  // without padding.
  expect(record).toEqual({
    credentialId: expect.stringMatching(/^[\w-]{43}$/),
    rpId: 'bank.example',
    userHandle: 'AAEC',
    userName: 'ada@bank.example',
    userDisplayName: 'Ada',
    algorithm: -7,
    privateKey: expect.any(String),
    publicKey: response.response.publicKey,
    signCount: 0,
    createdAt: '2026-01-12T12:00:00.000Z',
  })
  // `credProps` is answered here because the page asked for it in its extensions.
  expect(response.clientExtensionResults).toEqual({ credProps: { rk: true } })
  // The text is compared whole, so the order of its keys is fixed as well.
  expect(utf8Decoder.decode(fromB64url(response.response.clientDataJSON))).toBe(
    `{"type":"webauthn.create","challenge":"${challenge}","origin":"${origin}","crossOrigin":false}`,
  )

  const authenticatorData = fromB64url(response.response.authenticatorData)
  // 164 bytes are 32 for the site's hash, 1 for the flags, 4 for the sign count, 16 for the
  // AAGUID, 2 for the length of the id, 32 for the id and 77 for the public key. The flags 0x59
  // are 0x01 (present), 0x08 (may be backed up), 0x10 (is backed up) and 0x40 (a credential
  // follows). 0x04 is missing because `userVerified` is false.
  expect([authenticatorData.length, authenticatorData[32]]).toEqual([164, 0x59])
  const attestation = fromB64url(response.response.attestationObject)
  // 30 bytes of CBOR precede the 164 bytes of authenticator data, which end the object.
  expect(attestation.length).toBe(194)
  expect(attestation.subarray(-164)).toEqual(authenticatorData)

  // Whatever the record gains later must show up in the view too, or this comparison fails; only
  // the private key may be missing.
  const { privateKey, ...shown } = record
  expect(publicPasskeyView(record)).toEqual(shown)
  expect(publicPasskeyView()).toEqual({})
})

const isTooShort = ['SecurityError', 'challenge is too short']
const isNoBase64url = ['DataError', 'invalid base64url value']
const isNoUserId = ['TypeError', 'user.id must be 1–64 bytes']

// The changes are functions because the table is built before `beforeAll` has run, when `passkey`
// is still undefined.
it.each<[string, () => Partial<PasskeyCreation>, string[]]>([
  ['a short challenge', () => asking({ challenge: toB64url(new Uint8Array(15)) }), isTooShort],
  ['a challenge with padding', () => asking({ challenge: `${challenge}==` }), isNoBase64url],
  ['no challenge', () => asking({ challenge: undefined }), isNoBase64url],
  [
    'another algorithm alone',
    () => asking({ pubKeyCredParams: [{ type: 'public-key', alg: -257 }] }),
    ['NotSupportedError', "this site needs a key type Orvane Tavra doesn't support yet"],
  ],
  ['no user id', () => asking({ user: { name: 'ada' } }), isNoUserId],
  ['a long user id', () => asking({ user: { id: toB64url(new Uint8Array(65)) } }), isNoUserId],
  [
    'an excluded passkey that the vault has',
    () => ({ ...asking({ excludeCredentials: [{ id: passkey.credentialId }] }), existing: [passkey] }),
    ['InvalidStateError', 'a passkey for this account is already saved'],
  ],
])('makes no passkey for a page with %s', async (_what, changes, [name, message]) => {
  const creation = createWebsitePasskey({ origin, options, ...changes() })
  await expect(creation).rejects.toMatchObject({ name, message })
})

/**
 * Replaces whole properties: a `user` with just a name loses the default id, which is what the
 * case without a user id relies on.
 */
function asking(changes: object) {
  return { options: { ...options, ...changes } }
}

/** What another client may have left in a login's list. */
const damaged = null as unknown as WebsitePasskey

it('makes a passkey although the vault has the excluded one for another site', async () => {
  // The excluded id is in the vault, but under another site, so it doesn't count as saved for this
  // one. The damaged entry must be skipped without an error.
  const existing = [damaged, { ...passkey, rpId: 'shop.example' }]
  const excluding = asking({ excludeCredentials: [{ id: passkey.credentialId }], pubKeyCredParams: [] })
  expect(await createWebsitePasskey({ origin, existing, ...excluding })).toHaveProperty('record')
})

it('offers the passkeys of the site that the page allows', () => {
  const second = { ...passkey, credentialId: 'second' }
  const records = [damaged, passkey, { ...passkey, rpId: 'shop.example' }, second]
  const candidates = (allowCredentials?: { id: string }[]) =>
    candidatePasskeys({ origin, options: { rpId: 'bank.example', allowCredentials }, records })
  expect(candidates()).toEqual([passkey, second])
  // An empty id is as good as none, so the page still gets both passkeys.
  expect(candidates([{ id: '' }])).toEqual([passkey, second])
  expect(candidates([{ id: 'second' }, { id: 'third' }])).toEqual([second])
  // A list whose ids are all unknown must give nothing. Falling back to every passkey would ignore
  // what the page asked for.
  expect(candidates([{ id: 'third' }])).toEqual([])
})

// The second column changes the record, the third the request. Each case meets the checks that run
// before the one it is about, so the message shows which check refused.
it.each<[string, object, object, string[]]>([
  ['of another site', { rpId: 'shop.example' }, {}, ['NotAllowedError', 'this passkey belongs to a different site']],
  ['of another kind', { algorithm: -257 }, {}, ['NotSupportedError', 'unsupported passkey algorithm']],
  ['for a short challenge', {}, { challenge: 'AAAA' }, isTooShort],
  [
    'that the page left out',
    {},
    { allowCredentials: [{ id: 'other' }] },
    ['NotAllowedError', "the site didn't ask for this passkey"],
  ],
])('signs nothing with a passkey %s', async (_what, changes, request, [name, message]) => {
  const record = { ...passkey, ...changes }
  const asked = { rpId: 'bank.example', challenge, ...request }
  await expect(signWithWebsitePasskey({ origin, options: asked, record })).rejects.toMatchObject({ name, message })
})

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex')

// From appendix A of RFC 8949, but for the map, whose entries keep their order.
it.each<[CborValue, string]>([
  [0, '00'],
  [23, '17'],
  [24, '1818'],
  [1000, '1903e8'],
  [1000000, '1a000f4240'],
  [-1, '20'],
  [-1000, '3903e7'],
  [Uint8Array.of(1, 2, 3, 4), '4401020304'],
  ['ü', '62c3bc'],
  [[1, [2, 3]], '8201820203'],
  [
    new Map<CborValue, CborValue>([
      [3, 4],
      [1, [2]],
    ]),
    'a20304018102',
  ],
])('writes %o in CBOR', (value, bytes) => {
  // The head takes the shortest form: 23 fits into the first byte, 24 needs one more. A negative
  // number n is stored as -1 - n, so -1000 becomes 999, which is 03e7.
  expect(hex(cborEncode(value))).toBe(bytes)
})

// 2 ** 32 is the first whole number that no longer fits into four bytes.
it.each([1.5, 2 ** 32, null, true, {}])('writes no CBOR for %o', (value) => {
  expect(() => cborEncode(value as CborValue)).toThrow('unsupported CBOR value')
})

// The third column is the first number as DER writes it. With 0x80 in front, 32 digits and a zero
// byte make 33, or 0x21. Two leading zeros fall away and leave 30, or 0x1e. For nothing but zeros
// one zero byte stays, as a number can't be empty.
it.each([
  ['a number whose top bit is set', [0x80, ...Array(31).fill(1)], `0221${'0080'}${'01'.repeat(31)}`],
  ['a number that begins with zeros', [0, 0, 0x7f, ...Array(29).fill(1)], `021e7f${'01'.repeat(29)}`],
  ['nothing but zeros', Array(32).fill(0), '020100'],
])('writes a signature in DER with %s', (_what, number, written) => {
  // Two hex characters make a byte, and the six added ones are the second number, "020105". The
  // first case has 70 characters, so (70 + 6) / 2 = 38 bytes.
  const length = (written.length + 6) / 2
  const signature = Uint8Array.from([...number, ...Array(31).fill(0), 5])
  expect(hex(rawSignatureToDer(signature))).toBe(`30${length.toString(16).padStart(2, '0')}${written}020105`)
})

it('takes no signature of another length', () => {
  expect(() => rawSignatureToDer(new Uint8Array(63))).toThrow('unexpected signature length')
})
