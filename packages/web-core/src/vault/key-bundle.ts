/**
 * The key bundle: a person's User Key, sealed once for each way to open the vault.
 *
 * Every change returns a new bundle with the next revision. The password and the Recovery Key have revisions of their
 * own, which their envelopes are bound to, so a change of one leaves the other and every passkey working.
 */
import {
  DEFAULT_KDF,
  deriveKek,
  derivePasskeyWrappingKey,
  EnvelopePurpose,
  isBelowFloor,
  isKdf,
  randomBytes,
  withBytes,
  wrapKey,
} from '../crypto.ts'
import { type Bytes, base64ToBytes, bytesToBase64 } from '../encoding.ts'
import type { KdfParameters, KeyBundle } from '../records/index.ts'
import { bundleContext, passkeyContext } from './contexts.ts'
import type { KeyAdapter } from './key-adapter.ts'
import { withKey } from './keyring.ts'
import { encodeRecoveryKey } from './recovery-code.ts'

/** The most passkeys that open one vault. The server holds to the same number. */
export const MAX_PASSKEYS = 10
const MAX_LABEL_LENGTH = 64

export type Password = string | Uint8Array

/** A new Recovery Key is shown to its owner once, and never stored or sent. */
export interface NewRecoveryKey {
  recoveryCode: string
  keyBundle: KeyBundle
}

export interface NewPasskey {
  credentialId: string
  /** What the passkey returned for `prfSalt`; the caller zero-fills it. */
  prfOutput: Bytes
  prfSalt: Bytes
  label?: string
  now?: Date
}

/** Opens the User Key with the password. */
export function openUserKey<Key>(adapter: KeyAdapter<Key>, password: Password, bundle: KeyBundle): Promise<Key> {
  return withBytes(base64ToBytes(bundle.salt), async (salt) =>
    withKey(adapter, await adapter.deriveKek(password, salt, bundle.kdf), (passwordKey) =>
      adapter.unwrap(
        'unwrapUserKey',
        passwordKey,
        bundle.wrappedUserKey,
        bundleContext(bundle.userId, bundle.passwordRevision),
      ),
    ),
  )
}

/** Takes three times as long unless the caller has awaited `prepareKdf` before. */
export function wrapUnderPassword(
  password: Password,
  userKey: Bytes,
  userId: string,
  passwordRevision: number,
  kdf: KdfParameters,
  { allowInsecureTestKdf = false } = {},
): Promise<Pick<KeyBundle, 'salt' | 'kdf' | 'passwordRevision' | 'wrappedUserKey'>> {
  return withBytes(randomBytes(16), (salt) =>
    withBytes(deriveKek(password, salt, kdf, { allowInsecureTestKdf }), async (passwordKey) => ({
      salt: bytesToBase64(salt),
      kdf: { ...kdf },
      passwordRevision,
      wrappedUserKey: await wrapKey(
        passwordKey,
        EnvelopePurpose.passwordWrappedUserKey,
        bundleContext(userId, passwordRevision),
        userKey,
      ),
    })),
  )
}

export function wrapUnderNewRecoveryKey(userKey: Bytes, userId: string, recoveryRevision: number) {
  return withBytes(randomBytes(32), async (recoveryKey) => ({
    recoveryCode: encodeRecoveryKey(recoveryKey),
    recoveryRevision,
    recoveryWrappedUserKey: await wrapKey(
      recoveryKey,
      EnvelopePurpose.recoveryWrappedUserKey,
      bundleContext(userId, recoveryRevision),
      userKey,
    ),
  }))
}

/** Returns the parameters for a new password: weak ones of an older bundle are raised, stronger ones stay. */
export function kdfForRewrap(stored: KdfParameters, requested?: KdfParameters): KdfParameters {
  return requested ?? (isKdf(stored) && isBelowFloor(stored) ? DEFAULT_KDF : stored)
}

export async function withNewPassword(
  bundle: KeyBundle,
  userKey: Bytes,
  userId: string,
  newPassword: Password,
  kdf?: KdfParameters,
  options?: { allowInsecureTestKdf?: boolean },
): Promise<KeyBundle> {
  const wrapped = await wrapUnderPassword(
    newPassword,
    userKey,
    userId,
    bundle.passwordRevision + 1,
    kdfForRewrap(bundle.kdf, kdf),
    options,
  )
  return { ...bundle, ...wrapped, revision: bundle.revision + 1 }
}

export async function withNewRecoveryKey(bundle: KeyBundle, userKey: Bytes, userId: string): Promise<NewRecoveryKey> {
  const { recoveryCode, ...wrapped } = await wrapUnderNewRecoveryKey(userKey, userId, bundle.recoveryRevision + 1)
  return { recoveryCode, keyBundle: { ...bundle, ...wrapped, revision: bundle.revision + 1 } }
}

export async function withPasskey(
  bundle: KeyBundle,
  userKey: Bytes,
  userId: string,
  { credentialId, prfOutput, prfSalt, label = 'Passkey', now = new Date() }: NewPasskey,
): Promise<KeyBundle> {
  const passkeys = bundle.passkeys ?? []
  if (passkeys.some((entry) => entry.credentialId === credentialId)) throw new Error('passkey is already enrolled')
  if (passkeys.length >= MAX_PASSKEYS) throw new Error(`at most ${MAX_PASSKEYS} passkeys can unlock a vault`)

  const wrappedUserKey = await withBytes(
    await derivePasskeyWrappingKey(prfOutput, prfSalt, credentialId),
    (wrappingKey) =>
      wrapKey(wrappingKey, EnvelopePurpose.passkeyWrappedUserKey, passkeyContext(userId, credentialId), userKey),
  )
  const entry = {
    credentialId,
    prfSalt: bytesToBase64(prfSalt),
    label: String(label).slice(0, MAX_LABEL_LENGTH),
    createdAt: now.toISOString(),
    wrappedUserKey,
  }
  return { ...bundle, passkeys: [...passkeys, entry], revision: bundle.revision + 1 }
}

export function withoutPasskey(bundle: KeyBundle, credentialId: string): KeyBundle {
  const enrolled = bundle.passkeys ?? []
  const passkeys = enrolled.filter((entry) => entry.credentialId !== credentialId)
  if (passkeys.length === enrolled.length) throw new Error('passkey is not enrolled')
  return { ...bundle, passkeys, revision: bundle.revision + 1 }
}
