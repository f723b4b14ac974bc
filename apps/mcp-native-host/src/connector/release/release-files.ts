/** What a release of the connector consists of: four files, side by side in one folder. */
import { hash } from 'node:crypto'

export const CONNECTOR_FILE = 'tavra-connect.mjs'
export const CHECKSUM_FILE = `${CONNECTOR_FILE}.sha256`
export const MANIFEST_FILE = 'tavra-connect.manifest.json'
export const SIGNATURE_FILE = 'tavra-connect.manifest.sig.json'

export const MAX_CONNECTOR_BYTES = 20 * 1024 * 1024
export const MAX_MANIFEST_BYTES = 4096
export const MAX_SIGNATURE_BYTES = 2048

/** Says which bytes a publisher has signed, and for whom. */
export interface ConnectManifest {
  format: 1
  file: typeof CONNECTOR_FILE
  release: string
  bytes: number
  sha256: string
}

export const RELEASE_VERSION = /^(?:(?:0|[1-9]\d*)\.){2}(?:0|[1-9]\d*)(?:-[A-Za-z0-9.-]{1,40})?$/
export const PUBLISHER_KEY_ID = /^[A-Za-z0-9_-]{1,64}$/

/** Stands before every signed manifest, so that a signature made for anything else never passes for one of these. */
const CONNECT_SIGNING_CONTEXT = Buffer.from('orvane-tavra-connect-manifest-v1\n')

export function signedMessage(manifestBytes: Uint8Array): Buffer {
  return Buffer.concat([CONNECT_SIGNING_CONTEXT, manifestBytes])
}

export function sha256Hex(bytes: Uint8Array): string {
  return hash('sha256', bytes, 'hex')
}

/** Returns the line that the usual checksum tools write and check. */
export function checksumLine(connector: Uint8Array): string {
  return `${sha256Hex(connector)}  ${CONNECTOR_FILE}\n`
}

/** Tells whether a file is there and no longer than it may be. */
export function hasAcceptedSize(bytes: Uint8Array | undefined, maxBytes: number): bytes is Uint8Array {
  return bytes !== undefined && bytes.length > 0 && bytes.length <= maxBytes
}
