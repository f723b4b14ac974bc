/**
 * Unlocking the vault with a passkey.
 *
 * A passkey with the PRF extension returns the same secret for the same salt. That secret never leaves the device, and
 * yields the key that wraps the User Key. Signing in to the account is a separate matter: here nobody checks what the
 * passkey signs, so the challenges are random bytes that nobody keeps.
 */

import { randomBytes, withBytes } from '../crypto.ts'
import { type Bytes, base64ToBytes, base64urlToBytes, bytesToBase64url, utf8 } from '../encoding.ts'
import type { KeyBundle } from '../records/index.ts'
import type { VaultSession } from './index.ts'

/** The part of `navigator.credentials` that unlocking needs. */
export type PasskeyContainer = Pick<CredentialsContainer, 'create' | 'get'>

export interface PasskeyEnrolment {
  session: Pick<VaultSession, 'addPasskeyUnlock'>
  keyBundle: KeyBundle
  label?: string
  rpName?: string
  credentials?: PasskeyContainer | null
}

/** What `unlockVaultWithPasskey` needs. The caller zero-fills the PRF output afterwards, even when the unlock fails. */
export interface PasskeyUnlock {
  credentialId: string
  prfOutput: Bytes
}

const USER_HANDLE_PREFIX = 'orvane-tavra:handle:'
const ES256 = -7
const RS256 = -257

/**
 * Makes a passkey and returns the key bundle with it, for the caller to upload. If a later step fails, the new passkey
 * stays with its provider, where the person can delete it.
 */
export async function enrolPasskey({
  session,
  keyBundle,
  label = 'Passkey',
  rpName = 'Orvane Tavra',
  credentials = platformCredentials(),
}: PasskeyEnrolment): Promise<KeyBundle> {
  assertSupported(credentials)
  const prfSalt = randomBytes(32)
  const prf = { eval: { first: prfSalt } }
  const passkey = (await credentials.create({
    publicKey: {
      rp: { name: rpName },
      user: {
        id: await userHandle(keyBundle.userId),
        name: `Orvane Tavra (${label})`,
        displayName: 'Orvane Tavra vault',
      },
      challenge: randomBytes(32),
      pubKeyCredParams: [
        { type: 'public-key', alg: ES256 },
        { type: 'public-key', alg: RS256 },
      ],
      authenticatorSelection: { residentKey: 'preferred', userVerification: 'required' },
      extensions: { prf },
    },
  })) as PublicKeyCredential | null
  if (!passkey) throw new Error('passkey creation was cancelled')

  const created = passkey.getClientExtensionResults().prf
  if (created?.enabled === false) {
    throw new Error('this passkey provider does not support the PRF extension needed for vault unlock')
  }
  let prfOutput = prfOutputOf(created)
  if (!prfOutput) {
    // Some authenticators return the secret only when a passkey is used, so the person is asked to use the new one.
    const used = await promptForPasskey(credentials, [passkey.rawId], prf)
    prfOutput = prfOutputOf(used?.getClientExtensionResults().prf)
  }
  if (!prfOutput) throw new Error('this passkey does not support the PRF extension needed for vault unlock')

  return withBytes(prfOutput, (prfOutput) =>
    session.addPasskeyUnlock(keyBundle, { credentialId: credentialIdOf(passkey), prfOutput, prfSalt, label }),
  )
}

/** Asks the person for any of the enrolled passkeys. */
export async function requestPasskeyUnlock({
  keyBundle,
  credentials = platformCredentials(),
}: {
  keyBundle: KeyBundle
  credentials?: PasskeyContainer | null
}): Promise<PasskeyUnlock> {
  const enrolled = keyBundle.passkeys ?? []
  if (enrolled.length === 0) throw new Error('no passkey is enrolled for this vault')
  assertSupported(credentials)

  const salts = enrolled.map(({ credentialId, prfSalt }) => [credentialId, { first: base64ToBytes(prfSalt) }])
  const passkey = await promptForPasskey(
    credentials,
    enrolled.map(({ credentialId }) => base64urlToBytes(credentialId)),
    { evalByCredential: Object.fromEntries(salts) },
  )
  if (!passkey) throw new Error('passkey unlock was cancelled')
  const prfOutput = prfOutputOf(passkey.getClientExtensionResults().prf)
  if (!prfOutput) throw new Error('this passkey did not return a PRF result')
  return { credentialId: credentialIdOf(passkey), prfOutput }
}

function promptForPasskey(credentials: PasskeyContainer, ids: BufferSource[], prf: AuthenticationExtensionsPRFInputs) {
  return credentials.get({
    publicKey: {
      challenge: randomBytes(32),
      allowCredentials: ids.map((id) => ({ type: 'public-key', id })),
      userVerification: 'required',
      extensions: { prf },
    },
  }) as Promise<PublicKeyCredential | null>
}

function platformCredentials(): PasskeyContainer | undefined {
  return globalThis.navigator?.credentials
}

function assertSupported(credentials: PasskeyContainer | null | undefined): asserts credentials is PasskeyContainer {
  if (!credentials) throw new Error('passkeys are not supported in this browser')
}

/** The same for every passkey of an account. A digest, since authenticators keep it and needn't know the user id. */
async function userHandle(userId: string): Promise<Bytes> {
  const digest = await crypto.subtle.digest('SHA-256', utf8(USER_HANDLE_PREFIX + userId))
  return new Uint8Array(digest, 0, 16)
}

function credentialIdOf(passkey: PublicKeyCredential): string {
  return bytesToBase64url(new Uint8Array(passkey.rawId))
}

/** Returns the secret's own memory and not a copy, so that the secret is gone once the caller has zero-filled it. */
function prfOutputOf(prf: AuthenticationExtensionsPRFOutputs | undefined): Bytes | undefined {
  const secret = prf?.results?.first
  if (!secret) return undefined
  return ArrayBuffer.isView(secret)
    ? new Uint8Array(secret.buffer as ArrayBuffer, secret.byteOffset, secret.byteLength)
    : new Uint8Array(secret)
}
