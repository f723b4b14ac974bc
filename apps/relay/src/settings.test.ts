/*
 * Checks how an environment object becomes the relay's settings, using real files with freshly
 * issued certificates. One complete set must be accepted, and the other cases spread a small
 * change over it, so that a failure comes from that change. Certificates and files are made while
 * the module loads, because the tables of `it.each` already need their paths.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { aCertificateAuthority } from '../../server/test/certificates.ts'
import { readSettings } from './settings.ts'

const folder = mkdtempSync(join(tmpdir(), 'relay-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Two identities of one authority: the stranger's key is well formed, but doesn't fit the relay's
 * certificate.
 */
const { issue } = await aCertificateAuthority()
const relay = await issue()
const stranger = await issue()
function fileOf(name: string, content: string) {
  const path = join(folder, name)
  writeFileSync(path, content)
  return path
}
/**
 * The client pair names the same two files as the TLS pair, so `tls` and `vault` come out with the
 * same texts.
 */
const settings = {
  TAVRA_RELAY_LISTEN: '[::]:443',
  TAVRA_RELAY_TLS_CERT_FILE: fileOf('relay.pem', relay.cert),
  TAVRA_RELAY_TLS_KEY_FILE: fileOf('relay.key', relay.key),
  TAVRA_RELAY_VAULT: 'https://vault.example:4176',
  TAVRA_RELAY_VAULT_CA_FILE: fileOf('ca.pem', relay.ca),
  TAVRA_RELAY_CLIENT_CERT_FILE: join(folder, 'relay.pem'),
  TAVRA_RELAY_CLIENT_KEY_FILE: join(folder, 'relay.key'),
}
/**
 * Empty and undefined both count as not set. Both names must go, since one alone is read as half a
 * pair and throws.
 */
const withoutTls = { TAVRA_RELAY_TLS_CERT_FILE: '', TAVRA_RELAY_TLS_KEY_FILE: undefined }

it('reads the settings', () => {
  const { cert, key, ca } = relay
  expect(readSettings(settings)).toEqual({
    listen: { host: '::', port: 443 },
    tls: { cert, key },
    vault: { url: 'https://vault.example:4176', ca, cert, key },
  })
})

it.each(['127.0.0.1:4190', 'localhost:4190', '[::1]:4190'])('speaks plainly to a proxy at %s', (listen) => {
  expect(readSettings({ ...settings, ...withoutTls, TAVRA_RELAY_LISTEN: listen }).tls).toBeUndefined()
})

// The last column is only a part of the message, which is enough for `toThrow`. The port 70000 has
// five digits, so it passes the pattern and fails at the limit of 65535.
it.each([
  ['no address to listen on', { TAVRA_RELAY_LISTEN: undefined }, 'TAVRA_RELAY_LISTEN is missing'],
  ['an address without a port', { TAVRA_RELAY_LISTEN: 'relay.example' }, 'TAVRA_RELAY_LISTEN must be'],
  ['a port that there is not', { TAVRA_RELAY_LISTEN: '127.0.0.1:70000' }, 'TAVRA_RELAY_LISTEN must be'],
  ['plain speech to the whole network', withoutTls, 'TAVRA_RELAY_TLS_CERT_FILE'],
  ['a certificate without its key', { TAVRA_RELAY_TLS_KEY_FILE: '' }, 'TAVRA_RELAY_TLS_KEY_FILE is missing'],
  ['a plain address of the vault', { TAVRA_RELAY_VAULT: 'http://vault.example' }, 'TAVRA_RELAY_VAULT must be'],
  ['a path in it', { TAVRA_RELAY_VAULT: 'https://vault.example/verify' }, 'TAVRA_RELAY_VAULT must be'],
  ['a file that is not there', { TAVRA_RELAY_VAULT_CA_FILE: join(folder, 'none') }, 'TAVRA_RELAY_VAULT_CA_FILE names'],
  ['no certificate in it', { TAVRA_RELAY_VAULT_CA_FILE: fileOf('text', 'hello') }, 'TAVRA_RELAY_VAULT_CA_FILE holds'],
  [
    'the key of another certificate',
    { TAVRA_RELAY_CLIENT_KEY_FILE: fileOf('other.key', stranger.key) },
    'TAVRA_RELAY_CLIENT_CERT_FILE and TAVRA_RELAY_CLIENT_KEY_FILE must hold',
  ],
])('names what is wrong: %s', (_case, change, message) => {
  expect(() => readSettings({ ...settings, ...change })).toThrow(message)
})
