/*
 * Checks how the two receipt settings become a signer, `null` or an error. One Ed25519 key pair is
 * made as the module loads, and `env` is the valid pair of settings that the refusals start from.
 * Its bare `key.pem` is never opened: each test that uses `env` puts in another path or hands over
 * its own reader.
 */
import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { verifyAttestation } from '../agents/evidence/receipts/receipt-signer.ts'
import { receiptSignerFromEnv } from './receipt-settings.ts'

const { privateKey } = generateKeyPairSync('ed25519')
const pem = privateKey.export({ type: 'pkcs8', format: 'pem' })
const env = { ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE: 'key.pem', ORVANE_TAVRA_RECEIPT_KEY_ID: 'key-1' }

it('signs with the key in the file, under the name of the other setting', () => {
  const folder = mkdtempSync(join(tmpdir(), 'receipt-settings-'))
  const file = join(folder, 'key.pem')
  writeFileSync(file, pem)
  const signer = receiptSignerFromEnv({ ...env, ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE: file })
  // The folder goes before anything is signed, which shows that the signer holds the key in memory
  // and doesn't return to the file.
  rmSync(folder, { recursive: true })

  const attestation = signer?.attest({ contractVersion: 'orvane.tavra.usage-receipt.v1' })
  expect(attestation?.integrity.keyId).toBe('key-1')
  expect(verifyAttestation(attestation, signer?.publicKeyInfo.publicKey ?? '')).toBe(true)
})

it('signs nothing while neither is set', () => {
  expect(receiptSignerFromEnv({})).toBeNull()
  // Empty strings count as unset, so two of them give `null` and not the error for half a pair.
  const empty = { ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE: '', ORVANE_TAVRA_RECEIPT_KEY_ID: '' }
  expect(receiptSignerFromEnv(empty)).toBeNull()
})

const NEEDS_BOTH =
  'receipt signing needs both ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE and ORVANE_TAVRA_RECEIPT_KEY_ID, or neither'
const WRONG_KEY = 'ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE must hold an Ed25519 PKCS#8 PEM private key'
const WRONG_ID = 'ORVANE_TAVRA_RECEIPT_KEY_ID must be 1-128 characters of A-Z, a-z, 0-9, . _ : -'
/**
 * This PEM can't be opened without its passphrase, and `createPrivateKey` is given none, so
 * parsing throws.
 */
const encrypted = privateKey.export({ type: 'pkcs8', format: 'pem', cipher: 'aes-256-cbc', passphrase: 'pass' })
/**
 * This one parses without trouble, so only the check for Ed25519 can refuse it.
 */
const ecKey = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export({ type: 'pkcs8', format: 'pem' })

// Each row changes one thing in a working setup. The name of 129 characters is one above the limit
// of 128.
it.each([
  ['a key without a name', { ORVANE_TAVRA_RECEIPT_KEY_ID: '' }, pem, NEEDS_BOTH],
  ['a name without a key', { ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE: undefined }, pem, NEEDS_BOTH],
  ['a key of another kind', {}, ecKey, WRONG_KEY],
  ['an encrypted key', {}, encrypted, WRONG_KEY],
  ['a file without a key', {}, 'key', WRONG_KEY],
  ['a name with a slash', { ORVANE_TAVRA_RECEIPT_KEY_ID: 'a/b' }, pem, WRONG_ID],
  ['a name that is too long', { ORVANE_TAVRA_RECEIPT_KEY_ID: 'a'.repeat(129) }, pem, WRONG_ID],
])('refuses %s', (_what, wrong, file, message) => {
  // An `Error` object makes `toThrow` compare the whole message, where a string would only have to
  // be part of it.
  expect(() => receiptSignerFromEnv({ ...env, ...wrong }, () => file)).toThrow(new Error(message))
})

it('refuses a file that can’t be read', () => {
  const message = "ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE can't be read"
  expect(() => receiptSignerFromEnv({ ...env, ORVANE_TAVRA_RECEIPT_SIGNING_KEY_FILE: '/none' })).toThrow(message)
})
