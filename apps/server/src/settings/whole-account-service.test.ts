/*
 * Checks where the service gets its two-step key: without one of its own it takes the environment
 * variable and refuses a key of the wrong length, and an option from the host takes precedence
 * over that variable.
 */
import { expect, it, vi } from 'vitest'
import { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { WholeAccountService } from './whole-account-service.ts'

it('takes the two-step key of this process, unless the host has another', async () => {
  await WholeAccountService.ready()
  const serverSetup = WholeAccountService.createServerSetup()
  const open = (own: object) =>
    new WholeAccountService({ store: new CiphertextStore(), serverSetup, mailer: new DevOutbox(), ...own }).close()
  // Four base64 characters decode to three bytes, far from 32.
  vi.stubEnv('ORVANE_TAVRA_2FA_KEY', 'AAAA')
  expect(() => open({})).toThrow('ORVANE_TAVRA_2FA_KEY must be base64 for exactly 32 random bytes')
  expect(() => open({ twoFactorKey: '' })).not.toThrow()
  vi.unstubAllEnvs()
})
