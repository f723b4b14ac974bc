/*
 * Answers a page's request to sign in with a passkey, in two steps with the person's choice
 * between them. `candidatePasskeys` narrows a login's records to those the page accepts, and
 * `signWithWebsitePasskey` builds the response for the chosen one. Both derive the site from the
 * page's origin and share `isAllowed`, so signing repeats the checks and doesn't depend on the
 * first step having run.
 */
import { withBytes } from '../crypto.ts'
import { type Bytes, concatBytes } from '../encoding.ts'
import { authenticatorData } from './authenticator-data.ts'
import { fromB64url, toB64url } from './base64url.ts'
import { assertChallenge, clientDataJSON } from './client-data.ts'
import { rawSignatureToDer } from './der-signature.ts'
import { PasskeyError } from './passkey-error.ts'
import { ES256, type WebsitePasskey } from './record.ts'
import { resolveRpId } from './rp-id.ts'

/** What a page asks for, with its bytes in base64url. */
export interface PasskeyRequestOptions {
  /**
   * Null or absent stands for the host of the page itself. An empty string doesn't, and is
   * refused.
   */
  rpId?: string | null
  challenge: string
  allowCredentials?: readonly { id: string }[]
}

/** Returns the passkeys that a page accepts. A page that names none accepts every passkey of its site. */
export function candidatePasskeys({
  origin,
  options,
  records = [],
}: {
  origin: string
  options: Omit<PasskeyRequestOptions, 'challenge'>
  records?: readonly WebsitePasskey[]
}): WebsitePasskey[] {
  // An id that doesn't fit the origin throws here; it doesn't lead to an empty list.
  const rpId = resolveRpId(origin, options.rpId)
  // Another client may have left anything in a login's list. A damaged entry must not block the other passkeys.
  return records.filter((record) => record?.rpId === rpId && isAllowed(options, record))
}

/** Signs a page's challenge with the passkey that the person picked. */
export async function signWithWebsitePasskey({
  origin,
  options,
  record,
  userVerified = true,
  crypto = globalThis.crypto,
}: {
  origin: string
  options: PasskeyRequestOptions
  record: WebsitePasskey
  /**
   * Only passed on to the authenticator data. Nothing here asks the person, so the caller answers
   * for the value.
   */
  userVerified?: boolean
  crypto?: Pick<Crypto, 'subtle'>
}): Promise<AuthenticationResponseJSON> {
  // All refusals come before the private key is decoded.
  const rpId = resolveRpId(origin, options.rpId)
  if (record.rpId !== rpId) throw new PasskeyError('NotAllowedError', 'this passkey belongs to a different site')
  if (record.algorithm !== ES256) throw new PasskeyError('NotSupportedError', 'unsupported passkey algorithm')
  assertChallenge(options.challenge)
  if (!isAllowed(options, record)) throw new PasskeyError('NotAllowedError', "the site didn't ask for this passkey")

  // The very bytes that are signed are also sent. Encoding them anew for the response could yield
  // other bytes, and the signature would no longer match.
  const clientData = clientDataJSON('webauthn.get', options.challenge, origin)
  const authData = await authenticatorData({ rpId, userVerified, crypto })
  return {
    id: record.credentialId,
    rawId: record.credentialId,
    type: 'public-key',
    authenticatorAttachment: 'platform',
    response: {
      clientDataJSON: toB64url(clientData),
      authenticatorData: toB64url(authData),
      signature: toB64url(await sign(crypto.subtle, record, authData, clientData)),
      userHandle: record.userHandle,
    },
    clientExtensionResults: {},
  }
}

function isAllowed(
  { allowCredentials }: Pick<PasskeyRequestOptions, 'allowCredentials'>,
  { credentialId }: WebsitePasskey,
) {
  // Empty ids are dropped first, so a list of nothing but empty ids counts as no list and allows
  // every passkey of the site.
  const allowed = allowCredentials?.map(({ id }) => id).filter(Boolean) ?? []
  return allowed.length === 0 || allowed.includes(credentialId)
}

async function sign(subtle: SubtleCrypto, { privateKey }: WebsitePasskey, authData: Bytes, clientData: Bytes) {
  // The imported key can't be exported again and serves for signing only.
  const key = await withBytes(fromB64url(privateKey), (bytes) =>
    subtle.importKey('pkcs8', bytes, { name: 'ECDSA', namedCurve: 'P-256' }, false, ['sign']),
  )
  // WebAuthn signs the authenticator data followed by the 32-byte hash of the client data.
  // `subtle.sign` then hashes this whole message once more as part of ECDSA.
  const signed = concatBytes(authData, new Uint8Array(await subtle.digest('SHA-256', clientData)))
  return rawSignatureToDer(new Uint8Array(await subtle.sign({ name: 'ECDSA', hash: 'SHA-256' }, key, signed)))
}
