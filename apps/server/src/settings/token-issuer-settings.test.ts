/*
 * Checks the settings of the issuer of anonymous tokens against real RSA and EC keys written to a
 * temporary folder. `env` is a setup that works, with a key made once as the module loads because
 * generating RSA keys is slow. Each refusal replaces one setting, or the key file, and expects the
 * message for exactly that one.
 */
import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { privacyPassIssuerFromEnv } from './token-issuer-settings.ts'

/**
 * Needed while the module loads, since the shared key below is written into it straight away.
 */
const folder = mkdtempSync(join(tmpdir(), 'issuer-settings-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Writes the private half as unencrypted PKCS#8 PEM and returns its path, ready to be used as the
 * setting.
 */
function keyFile(name: string, { privateKey }: ReturnType<typeof generateKeyPairSync>) {
  const path = join(folder, name)
  writeFileSync(path, privateKey.export({ type: 'pkcs8', format: 'pem' }))
  return path
}
const file = keyFile('rsa', generateKeyPairSync('rsa', { modulusLength: 2048 }))

const env = {
  TAVRA_PRIVACY_PASS_ISSUER: '1',
  TAVRA_PRIVACY_PASS_KEY_FILE: file,
  PUBLIC_ORIGIN: 'https://vault.example:8443',
}

it('is off unless it is switched on, and then no other setting is read', () => {
  // Both values would be refused if they were read, so `null` proves that the switch is looked at
  // first.
  const wrong = { PUBLIC_ORIGIN: 'vault', TAVRA_PRIVACY_PASS_DAILY_CAP: '0' }
  expect(privacyPassIssuerFromEnv(wrong)).toBeNull()
  expect(privacyPassIssuerFromEnv({ ...wrong, TAVRA_PRIVACY_PASS_ISSUER: '0' })).toBeNull()
})

// The limits themselves are allowed, 1 and 10000; the refusals below take their neighbours 0 and
// 10001.
it.each([
  ['the usual cap', undefined, 30],
  ['the lowest cap', '1', 1],
  ['the highest cap', '10000', 10_000],
])('takes %s', (_about, TAVRA_PRIVACY_PASS_DAILY_CAP, cap) => {
  const config = privacyPassIssuerFromEnv({ ...env, TAVRA_PRIVACY_PASS_DAILY_CAP })
  // The issuer's name is the origin without its scheme. It keeps the port, here 8443.
  expect(config).toMatchObject({ issuerName: 'vault.example:8443', cap, privateKey: { type: 'private' } })
})

const WRONG_CAP = 'TAVRA_PRIVACY_PASS_DAILY_CAP must be an integer from 1 to 10000'
const WRONG_ORIGIN = 'PUBLIC_ORIGIN must be the exact HTTPS origin when TAVRA_PRIVACY_PASS_ISSUER=1'
const WRONG_KEY = 'TAVRA_PRIVACY_PASS_KEY_FILE must contain a readable 2048-bit RSA private PEM key'

// A missing file ends in the same message as a wrong key, and not in the file system's error.
it.each([
  ['a switch that is neither 0 nor 1', { TAVRA_PRIVACY_PASS_ISSUER: 'on' }, 'TAVRA_PRIVACY_PASS_ISSUER must be 0 or 1'],
  [
    'no key file',
    { TAVRA_PRIVACY_PASS_KEY_FILE: '' },
    'TAVRA_PRIVACY_PASS_KEY_FILE is required when TAVRA_PRIVACY_PASS_ISSUER=1',
  ],
  ['an origin with a slash', { PUBLIC_ORIGIN: 'https://vault.example/' }, WRONG_ORIGIN],
  ['an origin without HTTPS', { PUBLIC_ORIGIN: 'http://vault.example' }, WRONG_ORIGIN],
  ['no tokens', { TAVRA_PRIVACY_PASS_DAILY_CAP: '0' }, WRONG_CAP],
  ['too many tokens', { TAVRA_PRIVACY_PASS_DAILY_CAP: '10001' }, WRONG_CAP],
  ['half a token', { TAVRA_PRIVACY_PASS_DAILY_CAP: '2.5' }, WRONG_CAP],
  ['a file that is not there', { TAVRA_PRIVACY_PASS_KEY_FILE: join(folder, 'none') }, WRONG_KEY],
])('refuses %s', (_about, wrong, message) => {
  expect(() => privacyPassIssuerFromEnv({ ...env, ...wrong })).toThrow(message)
})

// Functions and not keys, so that each slow key is made only when its own test runs. All four are
// readable private keys, so it is their kind, length or exponent that gets them refused.
it.each([
  ['of another length', () => generateKeyPairSync('rsa', { modulusLength: 1024 })],
  ['with another exponent', () => generateKeyPairSync('rsa', { modulusLength: 2048, publicExponent: 3 })],
  ['for one kind of signature only', () => generateKeyPairSync('rsa-pss', { modulusLength: 2048 })],
  ['of another kind', () => generateKeyPairSync('ec', { namedCurve: 'P-256' })],
])('refuses a key %s', (about, generate) => {
  // The row's label serves as the file name, which keeps the four keys apart.
  const TAVRA_PRIVACY_PASS_KEY_FILE = keyFile(about, generate())
  expect(() => privacyPassIssuerFromEnv({ ...env, TAVRA_PRIVACY_PASS_KEY_FILE })).toThrow(WRONG_KEY)
})
