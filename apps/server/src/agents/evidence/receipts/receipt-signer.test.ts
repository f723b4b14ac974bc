/*
 * Checks what the signer puts into an attestation, and which attestations `verifyAttestation`
 * accepts or refuses. One key pair and one signer serve the whole suite. Because `attest` signs
 * whatever claims it gets, the cases can sign claims that break the contract, or change a sound
 * attestation after it was signed. Some signed texts and digests are built by hand with
 * `node:crypto`, so a changed format fails here even if signer and verifier still agree with each
 * other.
 */
import { createHash, generateKeyPairSync, verify } from 'node:crypto'
import {
  type Attestation,
  RECEIPT_CONTRACT_VERSION,
  RECEIPT_CONTRACT_VERSION_V1,
  receiptDigest,
  signedBytes,
} from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { createReceiptSigner, verifyAttestation } from './receipt-signer.ts'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const signer = createReceiptSigner({ privateKey, keyId: 'key-1' })
/**
 * Has only the form of a SHA-256 digest: 64 lower-case hex characters.
 */
const DIGEST = 'ab'.repeat(32)
/**
 * The umlaut makes the encoding matter, as it is two bytes in UTF-8. These claims have no place in
 * a chain, and those of `v2` have one.
 */
const v1 = { contractVersion: RECEIPT_CONTRACT_VERSION_V1, id: 'receipt-1', purpose: 'Zahl die Gebühr' }
const v2 = { ...v1, contractVersion: RECEIPT_CONTRACT_VERSION, sequence: 2, previousDigest: DIGEST }

it('signs the sorted claims, and digests them with their signature', () => {
  // The old `sig`, `digest` and `integrity` must be dropped, and the false `keyId` and `algorithm`
  // replaced. Otherwise a receipt could be signed with claims about its own proof.
  const { envelope, integrity } = signer.attest({ ...v1, sig: 1, digest: 2, integrity: 3, keyId: 'x', algorithm: 'y' })
  expect(envelope).toEqual({ ...v1, keyId: 'key-1', algorithm: 'Ed25519' })

  // Written out here, since other applications build the same text by themselves.
  const start = '{"algorithm":"Ed25519","contractVersion":"orvane.tavra.usage-receipt.v1","id":"receipt-1",'
  // Left without its closing brace, since two texts go on from here: the signed one just closes,
  // and the digested one adds `sig` first, which sorts after `purpose`.
  const claims = `${start}"keyId":"key-1","purpose":"Zahl die Gebühr"`
  expect(verify(null, Buffer.from(`${claims}}`), publicKey, Buffer.from(integrity.sig, 'base64url'))).toBe(true)
  const digest = createHash('sha256').update(`${claims},"sig":"${integrity.sig}"}`).digest('hex')
  expect(integrity).toEqual({ keyId: 'key-1', algorithm: 'Ed25519', sig: integrity.sig, digest })
})

it('accepts its own receipts from their public key, also after they were stored', () => {
  const { publicKey: pem } = signer.publicKeyInfo
  // One receipt outside a chain, a second link, and a first link, for which null is the valid
  // previous digest.
  for (const claims of [v1, v2, { ...v2, sequence: 1, previousDigest: null }]) {
    const stored = JSON.parse(JSON.stringify(signer.attest(claims)))
    expect(verifyAttestation(stored, pem)).toBe(true)
    expect(verifyAttestation(stored, publicKey)).toBe(true)
  }
  // The wrong key is an answer of false, not an error.
  const other = generateKeyPairSync('ed25519').publicKey
  expect(verifyAttestation(signer.attest(v1), other)).toBe(false)
  // A key that can't sign at all would otherwise throw.
  expect(verifyAttestation(signer.attest(v1), generateKeyPairSync('x25519').publicKey)).toBe(false)
  // The attestation has to be sound here. The claims are looked at before the key is parsed, so a
  // broken one would give false and never reach the PEM.
  expect(() => verifyAttestation(signer.attest(v1), 'no key')).toThrow()
})

it.each([
  ['a first receipt in a chain without the digest of none', { ...v2, sequence: 1, previousDigest: undefined }],
  ['a first receipt that follows another', { ...v2, sequence: 1 }],
  ['a later one that follows none', { ...v2, previousDigest: null }],
  ['an upper-case digest', { ...v2, previousDigest: DIGEST.toUpperCase() }],
  ['half a place', { ...v2, sequence: 1.5 }],
  ['a place outside a chain', { ...v1, sequence: 1 }],
  ['a null where a member may not be', { ...v1, previousDigest: null }],
  ['a place before the first', { ...v2, sequence: 0 }],
  ['a digest in a list', { ...v2, previousDigest: [DIGEST] }],
  ['an unknown contract', { ...v2, contractVersion: 'orvane.tavra.usage-receipt.v3' }],
])('refuses signed claims with %s', (_what, claims) => {
  // The signature is made with the right key over these very claims, so it is the claims that are
  // refused and not the key.
  expect(verifyAttestation(signer.attest(claims), publicKey)).toBe(false)
})

/**
 * Changes a finished attestation without signing it again. What isn't named stays as it was
 * signed.
 */
const changed =
  (envelope: object, integrity: object = {}) =>
  (sound: Attestation) => ({
    envelope: { ...sound.envelope, ...envelope },
    integrity: { ...sound.integrity, ...integrity },
  })

it.each([
  ['is missing', () => undefined],
  ['has no proof', ({ envelope }: Attestation) => ({ envelope })],
  ['has no claims', ({ integrity }: Attestation) => ({ integrity })],
  ['says something else', changed({ purpose: 'Zahl die Gebuhr' })],
  ['says more', changed({ more: null })],
  ['names another key', changed({}, { keyId: 'key-2' })],
  ['names another algorithm', changed({}, { algorithm: 'RSA' })],
  ['has the digest of another', changed({}, { digest: DIGEST })],
  ['has no signature', changed({}, { sig: undefined })],
  ['has an empty signature', changed({}, { sig: '' })],
  ['has the signature of another', changed({}, { sig: signer.attest(v1).integrity.sig })],
])('refuses a receipt that %s', (_what, change) => {
  // Starts from a sound `v2` each time, so the one change is the only reason for the refusal.
  expect(verifyAttestation(change(signer.attest(v2)), publicKey)).toBe(false)
})

it.each([{ algorithm: 'RSA' }, { keyId: 'key-2' }])('refuses signed claims that say %j beside another', (said) => {
  const envelope = { ...v1, keyId: 'key-1', algorithm: 'Ed25519', ...said }
  // `attest` would overwrite the false `keyId` or `algorithm`, so the envelope is signed directly.
  // Signature and digest both fit, and only the contradiction between envelope and integrity is
  // left to be found.
  const sig = Buffer.from(signer.signBytes(signedBytes(envelope))).toString('base64url')
  const integrity = { keyId: 'key-1', algorithm: 'Ed25519', sig, digest: receiptDigest(envelope, sig) }
  expect(verifyAttestation({ envelope, integrity }, publicKey)).toBe(false)
})

it('refuses a signature that is written in another way, even under a digest that fits it', () => {
  const { envelope, integrity } = signer.attest(v1)
  // Node ignores the padding when it decodes base64url, so this text gives the same 64 bytes and
  // the signature itself would still verify.
  const sig = `${integrity.sig}=`
  // The digest covers the text of the signature, so it is made anew for the padded one. If this
  // passed, one signed receipt could have two valid digests, and a chain links by digest.
  const text = JSON.stringify(Object.fromEntries(Object.entries({ ...envelope, sig }).sort()))
  const digest = createHash('sha256').update(text).digest('hex')
  expect(verifyAttestation({ envelope, integrity: { ...integrity, sig, digest } }, publicKey)).toBe(false)
})

it('signs alike with a key that is written as PEM', () => {
  const pem = privateKey.export({ type: 'pkcs8', format: 'pem' })
  // Whole attestations can be compared because Ed25519 is deterministic: the same key and text
  // give the same signature.
  expect(createReceiptSigner({ privateKey: pem, keyId: 'key-1' }).attest(v1)).toEqual(signer.attest(v1))
})

it('takes only an Ed25519 key and a key id that can stand in other texts', () => {
  const ec = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey
  expect(() => createReceiptSigner({ privateKey: ec, keyId: 'k' })).toThrow('the receipt signing key must be Ed25519')
  // 129 characters are one too many. Undefined needs the check of the type, since a regular
  // expression would test it as the text "undefined", which fits the pattern.
  for (const keyId of ['', 'a/b', 'a b', 'a'.repeat(129), undefined as never]) {
    expect(() => createReceiptSigner({ privateKey, keyId })).toThrow('the receipt key id must be 1-128 characters')
  }
})
