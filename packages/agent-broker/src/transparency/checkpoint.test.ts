/*
 * Checks keys, signature lines and checkpoints, first against published examples and then against
 * a log made for the tests. The published values come from elsewhere, so they catch a mistake that
 * signing and verifying would share. The checkpoint tests share one note of size 3, made while the
 * suite is collected, and derive their variants from its text. Parsing has to throw with a given
 * message where verifying has to return a reason, and both get the same malformed notes.
 */
import { describe, expect, it } from 'vitest'
import { cosignCheckpoint, parseCheckpoint, ValidationError, verifyCheckpoint } from '../index.ts'
import { publicKeyBytes, verifySignature } from './ed25519.ts'
import { base64ToBytes, base64urlToBytes, bytesToBase64 } from './encodings.ts'
import { isSignedBy, readSignatureLine, signatureLine, splitNote } from './signed-note.ts'
import { aLog, aSigner, renamed, witnessed } from './test/a-log.ts'

/** What stands before the key in SubjectPublicKeyInfo, in base64. */
const KEY_INFO = 'MCowBQYDK2VwAyEA'
/**
 * Joining the two texts works because the prefix is 12 bytes, exactly 16 base64 characters without
 * padding. With a 32-byte key that makes the 44 bytes that `publicKeyBytes` asks for.
 */
const pemOf = (key: string) => `-----BEGIN PUBLIC KEY-----\n${KEY_INFO}${key}\n-----END PUBLIC KEY-----`

it('verifies the signature of RFC 8037, appendix A.4', async () => {
  // The detour through bytes changes the alphabet and adds the padding, since the PEM pattern
  // takes neither `_` nor `-`.
  const key = pemOf(bytesToBase64(base64urlToBytes('11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo')!))
  const signed = new TextEncoder().encode('eyJhbGciOiJFZERTQSJ9.RXhhbXBsZSBvZiBFZDI1NTE5IHNpZ25pbmc')
  const signature = base64urlToBytes(
    'hgyY0il_MGCjP0JzlnLWG1PPOt7-09PGcvMg3AIbQR6dWbhijcNR4ki4iylGjg5BhVsPt9g7sVvpAr_MuM0KAg',
  )!
  expect(await verifySignature(key, signature, signed)).toBe(true)
  expect(await verifySignature(key, signature, signed.with(0, 0))).toBe(false)
})

describe('signed notes', () => {
  // The published example of the format, with its key.
  const body = `If you think cryptography is the answer to your problem,
then you don't know what your problem is.
`
  const line =
    '— PeterNeumann x08go/ZJkuBS9UG/SffcvIAQxVBtiFupLLr8pAcElZInNIuGUgYN1FFYC2pZSNXgKvqfqdngotpRZb6KE6RyyBwJnAM=\n'
  // This text decodes to 33 bytes. The first one isn't part of the key that `pemOf` takes, so it
  // is cut off.
  const publicKey = pemOf(bytesToBase64(base64ToBytes('ARpc2QcUPDhMQegwxbzhKqiBfsVkmqq/LDE4izWy10TW')!.slice(1)))
  const name = 'PeterNeumann'

  it('verifies the published example, and nothing else', async () => {
    const { body: text, signatureLines } = splitNote(`${body}\n${line}`)
    const note = { body: text, signatures: signatureLines.map(readSignatureLine) }
    expect(await isSignedBy(note, { name, publicKey })).toBe(true)
    expect(await isSignedBy({ ...note, body: `${body}!` }, { name, publicKey })).toBe(false)
    // The same signature, said to be of another key or under another name.
    const [{ blob } = { blob: new Uint8Array() }] = note.signatures
    // The 64 signature bytes stay intact in both cases. The first changes only the four bytes
    // before them, the second only the name, so a match on the signature alone isn't enough.
    for (const relabelled of [
      { name, blob: blob.with(0, 0) },
      { name: 'Neumann', blob },
    ]) {
      expect(await isSignedBy({ ...note, signatures: [relabelled] }, { name, publicKey })).toBe(false)
    }
    expect(await isSignedBy(note, { name: 'Neumann', publicKey })).toBe(false)
    expect(await isSignedBy(note, { name, publicKey: (await aSigner()).key })).toBe(false)
    // `publicKeyBytes` throws for this text, but `isSignedBy` has to answer false:
    // `verifyCheckpoint` calls it outside its `try`.
    expect(await isSignedBy(note, { name, publicKey: 'no key' })).toBe(false)
  })

  it('writes the signature line of the published example', () => {
    const signature = readSignatureLine(line.trimEnd()).blob.slice(4)
    // The signer hands back only the 64 published bytes. The four before them must come from
    // `signatureLine` itself, or the line would differ.
    const signer = { publicKeyInfo: { publicKey }, signBytes: () => signature }
    expect(signatureLine(body, { signer, name })).toBe(line)
  })
})

it('reads the example checkpoint of the standard', () => {
  const note = `example.com/behind-the-sofa
20852163
CsUYapGGPo4dkMgIAUqom/Xajj7h2fB2MPA3j2jxq2I=

— example.com/behind-the-sofa Az3grlgtzPICa5OS8npVmf1Myq/5IZniMp+ZJurmRDeOoRDe4URYN7u5/Zhcyv2q1gGzGku9nTo+zyWE+xeMcTOAYQ8=
`
  const { origin, size, rootHash, signatures } = parseCheckpoint(note)
  // The second line is compared as a number, the root after a round trip through bytes.
  expect([origin, size, bytesToBase64(rootHash)]).toEqual(
    note.split('\n', 3).map((line, i) => (i === 1 ? +line : line)),
  )
  expect(signatures.map(({ name, blob }) => [name, blob.length])).toEqual([['example.com/behind-the-sofa', 68]])
})

describe('a checkpoint', async () => {
  const signer = await aSigner()
  const log = await aLog(signer, 'ada')
  const note = await log.checkpoint(3)
  const { publicKey } = signer
  // The gap skips the empty line between the body and the signatures.
  const [origin, size, root, , signature] = note.split('\n')

  it('verifies with the log’s key, in either form', async () => {
    const verified = { ok: true, origin: log.origin, size: 3, witnessed: 0 }
    expect(await verifyCheckpoint(note, { publicKey })).toMatchObject(verified)
    expect(await verifyCheckpoint(note, { publicKey: signer.key })).toMatchObject(verified)
    // The longer body needs a signature of its own, because the signature covers every line of it,
    // also those that `parseCheckpoint` doesn't read.
    const withMore = await signer.note((noteSigner) => {
      const body = `${origin}\n${size}\n${root}\nwhat the log adds\n`
      return `${body}\n${signatureLine(body, { signer: noteSigner, name: log.origin })}`
    })
    expect(await verifyCheckpoint(withMore, { publicKey })).toMatchObject(verified)
  })

  it('isn’t believed under another key or name', async () => {
    const badSignature = { ok: false, reason: 'bad_signature' }
    expect(await verifyCheckpoint(note, { publicKey: (await aSigner()).publicKey })).toEqual(badSignature)
    expect(await verifyCheckpoint(note, { publicKey: 'no key' })).toEqual(badSignature)
    expect(await verifyCheckpoint(renamed(note), { publicKey })).toEqual(badSignature)
    // The log signs under its origin, also where the verifier knows it by another name.
    expect(await verifyCheckpoint(note, { publicKey, name: 'another/log' })).toEqual(badSignature)
    expect(await verifyCheckpoint(renamed(note), { publicKey, name: log.origin })).toEqual(badSignature)
  })

  it('counts the trusted witnesses that have signed it', async () => {
    const { note: once, witness } = await witnessed(note)
    // The note goes in without its last line break. The check on `twice` below holds only if that
    // break is put back before the new signature.
    const { note: twice, witness: second } = await witnessed(once.trimEnd(), 'second.example')
    // A known name with the key of the other witness: no line in the note fits both, so it must
    // not count.
    const stranger = { ...witness, publicKey: second.publicKey }
    expect(once.startsWith(`${note}\u2014 `) && twice.startsWith(`${once}\u2014 `)).toBe(true)

    const verify = (witnesses: (typeof witness)[], minWitnesses?: number) =>
      verifyCheckpoint(twice, { publicKey, witnesses, minWitnesses })
    expect(await verify([])).toMatchObject({ ok: true, witnessed: 0 })
    expect(await verify([witness, second, stranger], 2)).toMatchObject({ ok: true, witnessed: 2 })
    const tooFew = { ok: false, reason: 'not_enough_witnesses' }
    expect(await verify([witness, stranger], 2)).toEqual({ ...tooFew, witnessed: 1 })
    // The log's signature is valid here, but a witness with the log's own name is passed over, so
    // the count stays at 0.
    expect(await verify([{ name: log.origin, publicKey }], 1)).toEqual({ ...tooFew, witnessed: 0 })
  })

  // Each row breaks one rule. The root without padding has 43 characters instead of 44: `atob`
  // would still read it, and only the comparison with the re-encoded text refuses it. The root of
  // 31 bytes is proper base64 and fails on its length alone.
  it.each<[string, unknown, string]>([
    ['bytes', new Uint8Array(), 'a checkpoint note must be text'],
    ['no signatures', `${origin}\n${size}\n${root}\n`, 'a checkpoint note has no signature block'],
    ['no origin', note.replace(`${origin}\n`, '\n'), 'malformed checkpoint'],
    ['no root', `${origin}\n${size}\n\n${signature}\n`, 'malformed checkpoint'],
    ['a size with a leading zero', note.replace('\n3\n', '\n03\n'), 'malformed checkpoint'],
    ['a root without padding', note.replace(root!, root!.slice(0, -1)), 'malformed checkpoint root hash'],
    ['a root in base64url', note.replace(root!, `${'_'.repeat(43)}=`), 'malformed checkpoint root hash'],
    ['a root of 31 bytes', note.replace(root!, bytesToBase64(new Uint8Array(31))), 'malformed checkpoint root hash'],
    ['a hyphen for the dash', note.replace('—', '-'), 'malformed checkpoint signature line'],
    ['a signature without a name', `${note}— ${'A'.repeat(92)}\n`, 'malformed checkpoint signature line'],
  ])('is no note with %s', async (_what, malformed, message) => {
    expect(() => parseCheckpoint(malformed)).toThrow(new ValidationError(message))
    expect(await verifyCheckpoint(malformed, { publicKey })).toEqual({ ok: false, reason: 'malformed' })
  })

  // `undefined` needs the type check in `cosignCheckpoint`, since the pattern alone would test it
  // as the word "undefined" and accept it.
  it.each(['', 'two words', 'a+b', 'a\n', undefined as never])('is signed by no witness named %j', (name) => {
    const noSigner = { publicKeyInfo: { publicKey }, signBytes: () => new Uint8Array(64) }
    expect(() => cosignCheckpoint(note, { signer: noSigner, name })).toThrow(
      'a witness name has no spaces or plus signs',
    )
  })
})

it('takes no key but an Ed25519 key', () => {
  const noKey = new TypeError('the public key must be an Ed25519 key in PEM')
  const key = bytesToBase64(new Uint8Array(32))
  expect(publicKeyBytes(pemOf(key))).toHaveLength(32)
  // X25519 keys are as long, and only their number tells them apart.
  expect(() => publicKeyBytes(pemOf(key).replace('K2Vw', 'K2Vu'))).toThrow(noKey)
  // Four characters fewer are three bytes fewer: 41 instead of 44, though the prefix is still
  // right.
  expect(() => publicKeyBytes(pemOf(key.slice(4)))).toThrow(noKey)
  expect(() => publicKeyBytes('-----BEGIN PUBLIC KEY-----')).toThrow(noKey)
})
