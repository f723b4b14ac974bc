/** Signs a built connector with the publisher's key. This runs where releases are signed, and never where agents work. */
import { createPrivateKey, type KeyObject, sign } from 'node:crypto'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import {
  CONNECTOR_FILE,
  type ConnectManifest,
  hasAcceptedSize,
  MANIFEST_FILE,
  MAX_CONNECTOR_BYTES,
  PUBLISHER_KEY_ID,
  RELEASE_VERSION,
  SIGNATURE_FILE,
  sha256Hex,
  signedMessage,
} from './release-files.ts'

const PEM_BEGIN = '-----BEGIN '

/** Runs the command with its arguments and returns its exit status. It never says why it refuses. */
export async function runSignRelease(args: readonly string[], env: NodeJS.ProcessEnv): Promise<number> {
  try {
    await signReleaseFiles(args, env)
    process.stdout.write('Signed connector manifest created for release review.\n')
    return 0
  } catch {
    process.stderr.write('Connector signing refused; check the protected release inputs.\n')
    return 1
  }
}

async function signReleaseFiles(args: readonly string[], env: NodeJS.ProcessEnv) {
  const [connectorPath] = args
  if (args.length !== 1 || !connectorPath || basename(connectorPath) !== CONNECTOR_FILE) {
    throw new Error('one connector file is required')
  }
  const { TAVRA_RELEASE_SIGNING_KEY_FILE: keyFile, TAVRA_RELEASE_VERSION: release, TAVRA_RELEASE_KEY_ID: keyId } = env
  if (!keyFile || !release || !keyId) throw new Error('key file, version and key id are required')
  if (!(await stat(keyFile)).isFile()) throw new Error('the key file is not a regular file')

  const connector = await readFile(connectorPath)
  const privateKey = await readFile(keyFile)
  try {
    const { manifest, signature } = signConnectRelease(connector, release, keyId, privateKey)
    // Never over an earlier release: a signature in use can't be replaced by mistake.
    const folder = dirname(connectorPath)
    await writeFile(join(folder, MANIFEST_FILE), manifest, { flag: 'wx' })
    await writeFile(join(folder, SIGNATURE_FILE), signature, { flag: 'wx' })
  } finally {
    privateKey.fill(0)
  }
}

/** Returns the bytes of the manifest and of its signature file. The private key is the text of a PEM file. */
export function signConnectRelease(connector: Uint8Array, release: string, keyId: string, privateKey: Buffer) {
  if (
    !hasAcceptedSize(connector, MAX_CONNECTOR_BYTES) ||
    !RELEASE_VERSION.test(release) ||
    !PUBLISHER_KEY_ID.test(keyId) ||
    !privateKey.subarray(0, PEM_BEGIN.length).equals(Buffer.from(PEM_BEGIN))
  ) {
    throw new Error('publisher signing inputs are invalid')
  }
  const key = ed25519Key(privateKey)
  if (!key) throw new Error('publisher signing key must use Ed25519')

  const manifest = jsonBytes({
    format: 1,
    file: CONNECTOR_FILE,
    release,
    bytes: connector.length,
    sha256: sha256Hex(connector),
  } satisfies ConnectManifest)
  const signature = sign(null, signedMessage(manifest), key).toString('base64url')
  return { manifest, signature: jsonBytes({ keyId, signature }) }
}

function ed25519Key(pem: Buffer): KeyObject | null {
  try {
    const key = createPrivateKey(pem)
    return key.asymmetricKeyType === 'ed25519' ? key : null
  } catch {
    return null
  }
}

function jsonBytes(value: object): Buffer {
  return Buffer.from(JSON.stringify(value))
}
