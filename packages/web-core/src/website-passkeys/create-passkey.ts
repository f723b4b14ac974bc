/*
 * Answers a website's request for a new passkey, as an authenticator would. All checks of the
 * request come first, so a refused one never generates a key. Then a P-256 key pair and a random
 * credential id are made, and both go into the authenticator data. From these come two results
 * that must agree: the record with the private key, for the vault, and the response without it,
 * for the page.
 */
import { withBytes } from '../crypto.ts'
import type { Bytes } from '../encoding.ts'
import { attestationObject, authenticatorData } from './authenticator-data.ts'
import { fromB64url, toB64url } from './base64url.ts'
import { assertChallenge, clientDataJSON } from './client-data.ts'
import { PasskeyError } from './passkey-error.ts'
import { ES256, type WebsitePasskey } from './record.ts'
import { resolveRpId } from './rp-id.ts'

/** What a page asks for, with its bytes in base64url. */
export interface PasskeyCreationOptions {
  rp?: { id?: string | null }
  challenge: string
  pubKeyCredParams?: readonly { type: string; alg: number }[]
  user?: { id?: string; name?: string; displayName?: string }
  excludeCredentials?: readonly { id: string }[]
  extensions?: { credProps?: boolean }
}

export interface PasskeyCreation {
  origin: string
  options: PasskeyCreationOptions
  /** The passkeys that the vault has. */
  existing?: readonly WebsitePasskey[]
  /**
   * Sets the flag in the authenticator data that tells the website whether the person was
   * verified.
   */
  userVerified?: boolean
  crypto?: Pick<Crypto, 'subtle' | 'getRandomValues'>
  now?: Date | number
}

/** Makes a passkey for a website. The caller stores the record in a login and gives the response to the page. */
export async function createWebsitePasskey({
  origin,
  options,
  existing = [],
  userVerified = true,
  crypto = globalThis.crypto,
  now = Date.now(),
}: PasskeyCreation): Promise<{ record: WebsitePasskey; response: RegistrationResponseJSON }> {
  // Comes first because the check for existing passkeys and the authenticator data both build on
  // the resolved id.
  const rpId = resolveRpId(origin, options.rp?.id)
  assertChallenge(options.challenge)
  assertSupportedAlgorithm(options.pubKeyCredParams)
  const userHandle = readUserHandle(options.user?.id)
  const excluded = options.excludeCredentials?.map(({ id }) => id) ?? []
  // Ids are compared as base64url text, and only among passkeys of the same `rpId`. A listed id
  // that belongs to another site's passkey therefore doesn't block the creation.
  if (existing.some((passkey) => passkey?.rpId === rpId && excluded.includes(passkey.credentialId))) {
    throw new PasskeyError('InvalidStateError', 'a passkey for this account is already saved')
  }

  const { subtle } = crypto
  // The pair must be extractable, since the private key is exported into the record below.
  const keys = await subtle.generateKey({ name: 'ECDSA', namedCurve: 'P-256' }, true, ['sign', 'verify'])
  // The raw form is 65 bytes: 0x04, then 32 bytes each for x and y. `authenticatorData` cuts the
  // point at these offsets.
  const publicKey = new Uint8Array(await subtle.exportKey('raw', keys.publicKey))
  const credentialId = crypto.getRandomValues(new Uint8Array(32))
  // Passing the new credential adds its id and key and sets the flag for them. With a verified
  // person the flags are 0x01 + 0x04 + 0x08 + 0x10 + 0x40 = 0x5D.
  const authData = await authenticatorData({ rpId, userVerified, crypto }, { credentialId, publicKey })

  // Missing names become empty texts. An invalid `now` makes `toISOString` throw, so neither
  // record nor response is returned.
  const record: WebsitePasskey = {
    credentialId: toB64url(credentialId),
    rpId,
    userHandle: toB64url(userHandle),
    userName: String(options.user?.name ?? ''),
    userDisplayName: String(options.user?.displayName ?? ''),
    algorithm: ES256,
    privateKey: await withBytes(new Uint8Array(await subtle.exportKey('pkcs8', keys.privateKey)), toB64url),
    publicKey: toB64url(new Uint8Array(await subtle.exportKey('spki', keys.publicKey))),
    signCount: 0,
    createdAt: new Date(now).toISOString(),
  }
  // The authenticator data appears twice, by itself and inside the attestation object, and both
  // must be the same bytes. `credProps` is reported only if the page asked for it.
  const response: RegistrationResponseJSON = {
    id: record.credentialId,
    rawId: record.credentialId,
    type: 'public-key',
    authenticatorAttachment: 'platform',
    response: {
      clientDataJSON: toB64url(clientDataJSON('webauthn.create', options.challenge, origin)),
      attestationObject: toB64url(attestationObject(authData)),
      authenticatorData: toB64url(authData),
      publicKey: record.publicKey,
      publicKeyAlgorithm: ES256,
      transports: ['internal', 'hybrid'],
    },
    clientExtensionResults: options.extensions?.credProps ? { credProps: { rk: true } } : {},
  }
  return { record, response }
}

/** A page that names no algorithm accepts any. */
function assertSupportedAlgorithm(offered: PasskeyCreationOptions['pubKeyCredParams']): void {
  // One matching entry is enough, wherever it stands in the page's order of preference.
  if (!offered?.length || offered.some(({ type, alg }) => type === 'public-key' && alg === ES256)) return
  throw new PasskeyError('NotSupportedError', "this site needs a key type Orvane Tavra doesn't support yet")
}

/**
 * A missing id becomes an empty text, decodes to 0 bytes and is refused by the length check.
 * Malformed base64url fails earlier, with a `DataError`. The limit counts decoded bytes: 86
 * characters give 64 bytes and pass, 87 give 65 and don't.
 */
function readUserHandle(id = ''): Bytes {
  const userHandle = fromB64url(id)
  if (userHandle.length >= 1 && userHandle.length <= 64) return userHandle
  throw new PasskeyError('TypeError', 'user.id must be 1–64 bytes')
}
