/*
 * Takes a passkey through enrolment, locking and unlocking in a real browser, whose virtual
 * authenticator is set up over the DevTools protocol. The item made before the lock must open in
 * the new session, which shows that the passkey yields the same secret again.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { anItem, aVault } from '../../test/a-vault.ts'
import { unlockVaultWithPasskey } from './index.ts'
import { enrolPasskey, requestPasskeyUnlock } from './passkey-webauthn.ts'
import { passkeysSupported } from './passkeys-supported.ts'

afterEach(async () => {
  vi.restoreAllMocks()
  await cdp().send('WebAuthn.disable')
})

// The real WebAuthn of the browser, with an authenticator that says yes to every prompt.
it.each([
  ['returns the secret at once', { transport: 'internal', hasPrf: true }, 0],
  ['returns the secret only when the passkey is used', { transport: 'usb', hasHmacSecret: true }, 1],
] as const)('enrols a passkey that %s, and unlocks with it', async (_which, authenticator, furtherPrompts) => {
  await cdp().send('WebAuthn.enable')
  await cdp().send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      ctap2Version: 'ctap2_1',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      ...authenticator,
    },
  })
  // Still calls the real `get`, and has to be in place before enrolment, whose second prompt it
  // counts.
  const use = vi.spyOn(navigator.credentials, 'get')
  const owner = await aVault()
  const { record } = await anItem(owner)

  expect(passkeysSupported()).toBe(true)
  const keyBundle = await enrolPasskey(owner)
  // Checked before unlocking, which calls `get` once itself.
  expect(use).toHaveBeenCalledTimes(furtherPrompts)
  owner.session.lock()

  const { credentialId, prfOutput } = await requestPasskeyUnlock({ keyBundle })
  const session = await unlockVaultWithPasskey(credentialId, prfOutput, keyBundle, [owner.vault])
  expect(await session.decryptItem(record)).toMatchObject({ title: 'Bank' })
})
