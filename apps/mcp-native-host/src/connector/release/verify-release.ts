/**
 * Finds out whether a trusted publisher has signed exactly this connector.
 *
 * What follows works on the bytes that were verified: the file itself may be another one a moment later.
 */
import { createPublicKey, type KeyObject, verify } from 'node:crypto'
import { constants } from 'node:fs'
import { lstat, open } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { buffer } from 'node:stream/consumers'
import {
  CONNECTOR_FILE,
  type ConnectManifest,
  hasAcceptedSize,
  MANIFEST_FILE,
  MAX_CONNECTOR_BYTES,
  MAX_MANIFEST_BYTES,
  MAX_SIGNATURE_BYTES,
  PUBLISHER_KEY_ID,
  RELEASE_VERSION,
  SIGNATURE_FILE,
  sha256Hex,
  signedMessage,
} from './release-files.ts'
import type { TrustedPublishers } from './trusted-publishers.ts'

/**
 * An Ed25519 signature of 64 bytes has 512 bits. In base64url that takes 86 characters of 6 bits,
 * without padding.
 */
const SIGNATURE_TEXT = /^[A-Za-z0-9_-]{86}$/
const SIGNATURE_BYTES = 64

export interface VerifiedConnector {
  release: string
  bundle: Buffer
  keyId: string
}

/**
 * Takes the manifest and the signature from the connector's own folder, under their fixed names.
 * All three files are in memory before verification starts, and the returned bundle comes from
 * those bytes. Callers should run the bundle and not read the path again.
 */
export async function readAndVerifySignedConnector(
  connectorPath: string,
  trusted: TrustedPublishers,
): Promise<VerifiedConnector> {
  const path = resolve(connectorPath)
  if (basename(path) !== CONNECTOR_FILE) throw new Error('connector filename is invalid')
  const folder = dirname(path)
  const bundle = await readRegular(path, MAX_CONNECTOR_BYTES)
  const manifest = await readRegular(join(folder, MANIFEST_FILE), MAX_MANIFEST_BYTES)
  const signature = await readRegular(join(folder, SIGNATURE_FILE), MAX_SIGNATURE_BYTES)
  return verifySignedConnector(bundle, manifest, signature, trusted)
}

/** Reads a file that is no link and no longer than allowed, also when it changes in between. */
async function readRegular(path: string, maxBytes: number): Promise<Buffer> {
  // Applied twice: to the path before opening, and to the opened file. Empty files are refused as
  // well as long ones.
  const isAccepted = (file: { size: number; isFile(): boolean }) =>
    file.isFile() && file.size > 0 && file.size <= maxBytes

  // Unlike stat, lstat describes a link itself, so a link is not a regular file here. This also
  // turns away folders and pipes before they are opened.
  if (!isAccepted(await lstat(path))) throw new Error('signed connector input is not an accepted regular file')
  // Windows knows no such flag.
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    // Asks the open handle, because the path may name another file since the first look.
    const opened = await file.stat()
    if (!isAccepted(opened)) throw new Error('signed connector input size is invalid')
    // One byte more than there should be shows that the file has grown.
    const bytes = await buffer(file.createReadStream({ start: 0, end: opened.size, autoClose: false }))
    // The end of the range is inclusive. For a file of 100 bytes the stream asks for bytes 0 to
    // 100: 101 arrive if it has grown, fewer than 100 if it has shrunk.
    if (bytes.length !== opened.size) throw new Error('signed connector input size changed')
    return bytes
  } finally {
    // The stream leaves the handle open because of autoClose, so it is closed here, also after a
    // refusal.
    await file.close()
  }
}

/**
 * Checks in memory, with no access to files. The signature covers the manifest, and the manifest
 * names the connector's hash, so both links must hold before anything is returned. A failure at
 * any step throws.
 */
export function verifySignedConnector(
  bundle: Uint8Array,
  manifestBytes: Uint8Array,
  signatureBytes: Uint8Array,
  trusted: TrustedPublishers,
): VerifiedConnector {
  if (
    !hasAcceptedSize(bundle, MAX_CONNECTOR_BYTES) ||
    !hasAcceptedSize(manifestBytes, MAX_MANIFEST_BYTES) ||
    !hasAcceptedSize(signatureBytes, MAX_SIGNATURE_BYTES)
  ) {
    throw new Error('signed connector inputs are missing or exceed limits')
  }
  // Until the signature is verified below, these are mere claims. Nothing from them may leave this
  // method earlier.
  const manifest = parseMetadata(manifestBytes)
  const signatureFile = parseMetadata(signatureBytes)
  if (!isManifestOf(manifest, bundle)) throw new Error('signed connector manifest is invalid')

  const { publicKey, signature, keyId } = publisherOf(signatureFile, trusted)
  // The message is made from the manifest bytes as they were read, not from the parsed object.
  // Another order of keys or an added space therefore breaks the signature.
  const isSigned =
    signature.length === SIGNATURE_BYTES && verify(null, signedMessage(manifestBytes), publicKey, signature)
  if (!isSigned) throw new Error('signed connector publisher signature is invalid')
  if (sha256Hex(bundle) !== manifest.sha256) {
    throw new Error('signed connector content hash does not match publisher-signed manifest')
  }
  // Copies the bytes, so a caller who later changes its own array doesn't change the verified
  // bundle.
  return { release: manifest.release, bundle: Buffer.from(bundle), keyId }
}

function parseMetadata(bytes: Uint8Array): unknown {
  try {
    // With fatal, bytes that are no valid UTF-8 throw instead of turning into replacement
    // characters.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch {
    throw new Error('signed connector metadata is invalid')
  }
}

/**
 * Compares the length with the connector, but checks the digest for its form alone. The hash is
 * compared after the signature.
 */
function isManifestOf(value: unknown, bundle: Uint8Array): value is ConnectManifest {
  return (
    hasExactly(value, ['format', 'file', 'release', 'bytes', 'sha256']) &&
    value.format === 1 &&
    value.file === CONNECTOR_FILE &&
    matches(value.release, RELEASE_VERSION) &&
    value.bytes === bundle.length &&
    matches(value.sha256, /^[0-9a-f]{64}$/)
  )
}

/**
 * The key id picks the key from the trusted table, so a release can't bring its own. The id must
 * be an own key of the table, which rules out inherited names.
 */
function publisherOf(value: unknown, trusted: TrustedPublishers) {
  if (
    !hasExactly(value, ['keyId', 'signature']) ||
    !matches(value.keyId, PUBLISHER_KEY_ID) ||
    !matches(value.signature, SIGNATURE_TEXT) ||
    !Object.hasOwn(trusted, value.keyId) ||
    typeof trusted[value.keyId] !== 'string'
  ) {
    throw new Error('signed connector publisher is not trusted')
  }
  const { keyId, signature } = value
  return { keyId, signature: Buffer.from(signature, 'base64url'), publicKey: ed25519Key(trusted[keyId]!) }
}

function ed25519Key(text: string): KeyObject {
  let key: KeyObject | undefined
  try {
    key = createPublicKey(text)
  } catch {
    // Answered below, like a key of another kind.
  }
  // A text that can't be parsed leaves the key undefined and ends here too.
  if (key?.asymmetricKeyType !== 'ed25519') throw new Error('signed connector trusted key is invalid')
  return key
}

/**
 * Patterns given here must not have the g flag, since test would then remember its position
 * between calls.
 */
function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value)
}

/** Tells whether a value is an object with these keys and no others. */
function hasExactly<Key extends string>(value: unknown, keys: readonly Key[]): value is Record<Key, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  // A sixth key fails the count. A renamed one keeps the count but fails the search by name.
  return Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key))
}
