/*
 * Makes publishers and signed releases for tests, with the same signing code that real releases
 * use. Each call of aPublisher creates a new key pair under one fixed key id, so two publishers
 * differ in their keys but not in their names.
 */
import { generateKeyPairSync } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { CONNECTOR_FILE, MANIFEST_FILE, SIGNATURE_FILE } from '../release/release-files.ts'
import { signConnectRelease } from '../release/sign-release.ts'

export const KEY_ID = 'publisher-1'

export function aPublisher(type = 'ed25519') {
  // The length matters for RSA keys. Ed25519 has a fixed size and doesn't use it.
  const { privateKey, publicKey } = generateKeyPairSync(type as 'ed25519', { modulusLength: 2048 } as object)
  return {
    privateKey: Buffer.from(privateKey.export({ type: 'pkcs8', format: 'pem' })),
    trusted: { [KEY_ID]: publicKey.export({ type: 'spki', format: 'pem' }).toString() },
  }
}

/** A connector beside its signed manifest. */
export async function aSignedRelease(connector: string | Buffer) {
  const folder = await aFolder()
  const { privateKey, trusted } = aPublisher()
  const { manifest, signature } = signConnectRelease(Buffer.from(connector), '1.2.3', KEY_ID, privateKey)
  const entryPath = join(folder, CONNECTOR_FILE)
  await writeFile(entryPath, connector)
  await writeFile(join(folder, MANIFEST_FILE), manifest)
  await writeFile(join(folder, SIGNATURE_FILE), signature)
  return { folder, entryPath, trusted }
}
