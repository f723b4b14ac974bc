/*
 * Builds signed releases, spoils one thing in each and checks that the verifier gives the expected
 * error. The first two groups work in memory through verifyWith, which signs the manifest after a
 * case has changed it, so a refused manifest still carries a matching signature. Changes to the
 * signature file are laid over it after the signing. The last group writes a release into a
 * folder, alters a file or its name there and reads it back by path.
 */
import { createPrivateKey, sign } from 'node:crypto'
import { readFile, rename, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { aPublisher, aSignedRelease, KEY_ID } from '../test/a-release.ts'
import { MANIFEST_FILE, sha256Hex, signedMessage } from './release-files.ts'
import { readAndVerifySignedConnector, verifySignedConnector } from './verify-release.ts'

const connector = Buffer.from('console.log("connected")')
/**
 * One key pair serves the whole run. Tests that need a stranger's key make another publisher,
 * which has the same key id.
 */
const publisher = aPublisher()

/** Verifies the connector with a manifest and a signature file that the test has changed. */
function verifyWith({ manifest = {}, signature = {}, trusted = publisher.trusted as Record<string, string> }) {
  const manifestBytes = jsonBytes({
    format: 1,
    file: 'tavra-connect.mjs',
    release: '1.2.3',
    bytes: connector.length,
    sha256: sha256Hex(connector),
    ...manifest,
  })
  // Signs the changed bytes, not the standard ones. Otherwise a changed digest would fail on the
  // signature and its own check would not be reached.
  const signed = sign(null, signedMessage(manifestBytes), createPrivateKey(publisher.privateKey))
  const signatureBytes = jsonBytes({ keyId: KEY_ID, signature: signed.toString('base64url'), ...signature })
  return verifySignedConnector(connector, manifestBytes, signatureBytes, trusted)
}

const jsonBytes = (value: object) => Buffer.from(JSON.stringify(value))

describe('a signed manifest', () => {
  // A suffix of 40 characters is the longest accepted one. The table below refuses 41.
  it.each(['1.2.3', '0.0.0', '1.2.3-rc.1', `1.2.3-${'a'.repeat(40)}`])('may name the release %s', (release) => {
    expect(verifyWith({ manifest: { release } })).toEqual({ release, keyId: KEY_ID, bundle: connector })
  })

  // The connector is 24 bytes long, so the case with one byte too many claims 25.
  it.each([
    ['a sixth key', { extra: 1 }],
    ['its format as a text', { format: '1' }],
    ['another file', { file: 'other.mjs' }],
    ['one byte too many', { bytes: connector.length + 1 }],
    ['a digest in capitals', { sha256: sha256Hex(connector).toUpperCase() }],
    ['a number with a leading zero', { release: '1.02.3' }],
    ['two numbers', { release: '1.2' }],
    ['a suffix of 41 characters', { release: `1.2.3-${'a'.repeat(41)}` }],
  ])('is refused with %s', (_case, manifest) => {
    expect(() => verifyWith({ manifest })).toThrow('signed connector manifest is invalid')
  })

  it('of another connector is refused', () => {
    // This digest has the right form and is signed, so the refusal comes from the last step, the
    // comparison with the connector's own hash.
    const sha256 = sha256Hex(Buffer.from('another'))
    expect(() => verifyWith({ manifest: { sha256 } })).toThrow('content hash does not match')
  })
})

describe('a signature', () => {
  // The padded text has 88 characters where 86 are required. The name constructor is inherited by
  // ordinary objects, so a plain lookup in the table would find something that is no key.
  it.each([
    ['with padding', { signature: `${'A'.repeat(86)}==` }],
    ['of a key id that is too long', { keyId: 'k'.repeat(65) }],
    ['of a publisher who is not in the table', { keyId: 'publisher-2' }],
    ['of a name that every object has', { keyId: 'constructor' }],
    ['with a third key', { extra: 1 }],
  ])('%s is not trusted', (_case, signature) => {
    expect(() => verifyWith({ signature })).toThrow('signed connector publisher is not trusted')
  })

  it('by another key is refused', () => {
    // The other publisher is listed under the same key id, so the lookup succeeds and the
    // signature itself has to fail.
    expect(() => verifyWith({ trusted: aPublisher().trusted })).toThrow('publisher signature is invalid')
  })

  it.each([
    ['of another kind', aPublisher('rsa').trusted],
    ['that is none', { [KEY_ID]: 'a key' }],
  ])('needs a trusted key, not one %s', (_case, trusted) => {
    expect(() => verifyWith({ trusted })).toThrow('signed connector trusted key is invalid')
  })

  it('over the manifest alone, without the label, is refused', () => {
    const { privateKey, trusted } = publisher
    const manifest = jsonBytes({
      format: 1,
      file: 'tavra-connect.mjs',
      release: '1.2.3',
      bytes: connector.length,
      sha256: sha256Hex(connector),
    })
    // Signs the bare manifest bytes instead of what signedMessage makes of them. Everything else
    // is in order.
    const signature = sign(null, manifest, createPrivateKey(privateKey)).toString('base64url')
    expect(() => verifySignedConnector(connector, manifest, jsonBytes({ keyId: KEY_ID, signature }), trusted)).toThrow(
      'publisher signature is invalid',
    )
  })
})

describe('the files of a release', () => {
  it('are refused under the name that a browser gives to a second download', async () => {
    const { entryPath, folder, trusted } = await aSignedRelease(connector)
    const second = join(folder, 'tavra-connect (1).mjs')
    await rename(entryPath, second)
    await expect(readAndVerifySignedConnector(second, trusted)).rejects.toThrow('connector filename is invalid')
  })

  it('are refused when one is a link', async () => {
    const { entryPath, folder, trusted } = await aSignedRelease(connector)
    // The link leads to the genuine manifest, so being a link is the sole reason for the refusal.
    await rename(join(folder, MANIFEST_FILE), join(folder, 'elsewhere.json'))
    await symlink(join(folder, 'elsewhere.json'), join(folder, MANIFEST_FILE))
    await expect(readAndVerifySignedConnector(entryPath, trusted)).rejects.toThrow('not an accepted regular file')
  })

  it.each([
    ['empty', 0],
    ['too long', 4097],
  ])('are refused when one is %s', async (_case, bytes) => {
    const { entryPath, folder, trusted } = await aSignedRelease(connector)
    await writeFile(join(folder, MANIFEST_FILE), Buffer.alloc(bytes))
    await expect(readAndVerifySignedConnector(entryPath, trusted)).rejects.toThrow('not an accepted regular file')
  })

  it('are refused when one byte of the connector has changed', async () => {
    const { entryPath, trusted } = await aSignedRelease(connector)
    const changed = await readFile(entryPath)
    // Flips the lowest bit of the sixth byte: the l of console becomes an m. The length stays 24,
    // so the size check passes and the hash has to notice.
    changed[5]! ^= 1
    await writeFile(entryPath, changed)
    await expect(readAndVerifySignedConnector(entryPath, trusted)).rejects.toThrow('content hash does not match')
  })
})
