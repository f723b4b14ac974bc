/*
 * Holds the core module against two outside measures, published AES-GCM vectors and the envelopes
 * of `crypto.ts`, and then tests the rules of its handles. Since a handle doesn't show its key,
 * the tests judge by what other code can open, by the class of a result, or by the random bytes
 * caught while a key is made.
 */
import { gcm } from '@noble/ciphers/aes.js'
import { expect, it, vi } from 'vitest'
import { EnvelopePurpose, unwrapKey, wrapKey } from '../src/crypto.ts'
import { base64ToBytes, bytesToBase64 } from '../src/encoding.ts'
import { decodeRecoveryKey } from '../src/vault/recovery-code.ts'
import * as core from './core-module.ts'
import { gcmVectors } from './gcm-vectors.ts'

const context = new core.Context('anything', undefined, 1n)

// The vector's ciphertext ends with the authentication tag, as the cipher's own output does.
it.each(gcmVectors)('its AES-GCM meets the published vector: $name', (vector) => {
  const cipher = gcm(bytes(vector.key), bytes(vector.nonce), bytes(vector.associatedData))
  expect(Buffer.from(cipher.encrypt(bytes(vector.plaintext))).toString('hex')).toBe(vector.ciphertext)
  expect(Buffer.from(cipher.decrypt(bytes(vector.ciphertext))).toString('hex')).toBe(vector.plaintext)
})

it('wraps the User Key under a Recovery Key in the same envelopes as crypto.ts', async () => {
  const recoveryKey = core.RecoveryKey.generate()
  const text = recoveryKey.toDisplayString()
  const { nonce, ciphertext } = core.wrapUserKeyForRecovery(recoveryKey, core.UserKey.generate(), context)

  // Must name the same object and revision as `context`, here with a number in place of a bigint.
  // Both go into the associated data, and any difference would keep the envelope from opening.
  const place = { objectId: 'anything', revision: 1 }
  const purpose = EnvelopePurpose.recoveryWrappedUserKey
  const envelope = {
    version: 1,
    algorithm: 1,
    nonce: bytesToBase64(nonce),
    ciphertext: bytesToBase64(ciphertext),
  } as const
  // The first direction: what the core module sealed, `crypto.ts` opens. The lines below go the
  // other way with the key gained here.
  const userKey = await unwrapKey(decodeRecoveryKey(text), purpose, place, envelope)

  const wrapped = await wrapKey(decodeRecoveryKey(text), purpose, place, userKey)
  const handle = core.Envelope.fromParts(1, 1, base64ToBytes(wrapped.nonce), base64ToBytes(wrapped.ciphertext))
  // An envelope that fails to open throws, so getting a handle at all is the proof.
  expect(core.unwrapUserKeyFromRecovery(core.RecoveryKey.parse(text), handle, context)).toBeInstanceOf(core.UserKey)
})

it('refuses a key of another kind and a released key', () => {
  const [userKey, vaultKey] = [core.UserKey.generate(), core.VaultKey.generate()]
  const envelope = core.wrapVaultKey(userKey, vaultKey, context)
  expect(() => core.unwrapVaultKey(vaultKey, envelope, context)).toThrow('a handle of another class was expected')
  expect(() => core.wrapVaultKey(userKey, userKey, context)).toThrow('a handle of another class was expected')
  // The casts get past the compiler, so that the check at run time is what refuses.
  expect(() => core.unwrapVaultKey(userKey, context as never, context)).toThrow('a handle of another class')
  expect(() => core.unwrapVaultKey(userKey, envelope, envelope as never)).toThrow('a handle of another class')

  vaultKey.free()
  expect(() => core.wrapVaultKey(userKey, vaultKey, context)).toThrow('the handle has been released')
})

it('shows no key and zero-fills it on release', () => {
  const random = vi.spyOn(crypto, 'getRandomValues')
  const key = core.ItemKey.generate()
  // `getRandomValues` returns the array it filled, and the handle keeps that same array. It can
  // therefore be watched from outside.
  const keyBytes = random.mock.results[0]!.value as Uint8Array
  random.mockRestore()
  expect(Reflect.ownKeys(key)).toEqual([])

  // Without this check, an array that was zero from the start would pass the test of the release.
  expect(keyBytes).not.toEqual(new Uint8Array(32))
  key.free()
  expect(keyBytes).toEqual(new Uint8Array(32))
})

function bytes(hex: string): Uint8Array {
  return new Uint8Array(Buffer.from(hex, 'hex'))
}
