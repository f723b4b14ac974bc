/*
 * Checks when the settings for the relay's listener are read, and which of them stop the start.
 * Three small files in a temporary folder stand for the PEM texts, and `env` with `auth` is a
 * setup that works. The refusals spread one wrong value over that setup, so the message can only
 * come from the changed setting.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { DelegationSettings } from '../accounts-site/back-channel/back-channel-server.ts'
import { relayVerifyFromEnv } from './relay-settings.ts'

/**
 * Made while the module loads and not in `beforeAll`, because `env` and the table of refusals
 * already need its path when the tests are collected.
 */
const folder = mkdtempSync(join(tmpdir(), 'relay-settings-'))
beforeAll(() => {
  // Each file holds its own name, so a mix-up of certificate, key and CA would show in the result.
  for (const name of ['cert', 'key', 'ca']) writeFileSync(join(folder, name), name)
})
afterAll(() => rmSync(folder, { recursive: true }))

const env = {
  TAVRA_CLOUD_TICKETS: '1',
  ORVANE_TAVRA_RELAY_VERIFY_LISTEN: '[::1]:4176',
  ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE: join(folder, 'cert'),
  ORVANE_TAVRA_RELAY_VERIFY_TLS_KEY_FILE: join(folder, 'key'),
  ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: join(folder, 'ca'),
  ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: 'URI:https://relay.example/',
}
/**
 * 4175 is the back channel's port here. The relay's 4176 differs from it and from 4174, which the
 * server takes without `PORT`.
 */
const auth = { mode: 'accounts', delegation: { listen: { host: '::1', port: 4175 } } as DelegationSettings }

it('the listener for the relay is there with cloud tickets, and only then', () => {
  const tls = { cert: 'cert', key: 'key', ca: 'ca' }
  const settings = { host: '::1', port: 4176, identity: 'URI:https://relay.example/', tls }
  expect(relayVerifyFromEnv(env, auth)).toEqual(settings)
  // `undefined` stays in the spread as a key, and it reads the same as a switch that isn't set.
  for (const off of [undefined, '0']) expect(relayVerifyFromEnv({ ...env, TAVRA_CLOUD_TICKETS: off }, auth)).toBeNull()
})

const WRONG_ADDRESS = 'ORVANE_TAVRA_RELAY_VERIFY_LISTEN must be host:port on its own port'

// The row with two missing settings lists the certificate before the identity, although its object
// has them the other way round: the message follows the order of the list in the settings module.
it.each([
  ['a switch that is neither 0 nor 1', { TAVRA_CLOUD_TICKETS: 'yes' }, 'TAVRA_CLOUD_TICKETS must be 0 or 1'],
  [
    'no certificate and no name',
    { ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: undefined, ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE: '' },
    'TAVRA_CLOUD_TICKETS=1 needs the relay verify settings; missing: ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE, ORVANE_TAVRA_RELAY_VERIFY_IDENTITY',
  ],
  ['an address without a port', { ORVANE_TAVRA_RELAY_VERIFY_LISTEN: 'localhost' }, WRONG_ADDRESS],
  ["the server's own port", { PORT: '4176' }, WRONG_ADDRESS],
  [
    "the back channel's port",
    { ORVANE_TAVRA_RELAY_VERIFY_LISTEN: '127.0.0.1:4175' },
    "ORVANE_TAVRA_RELAY_VERIFY_LISTEN must not share the back channel's port",
  ],
  [
    'a name without its kind',
    { ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: 'relay.example' },
    'ORVANE_TAVRA_RELAY_VERIFY_IDENTITY must be the exact SAN entry, DNS:... or URI:...',
  ],
  ['a file that is not there', { ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: join(folder, 'none') }, 'ENOENT'],
])('the start is refused with %s', (_about, wrong, message) => {
  // The string only has to occur in the message, which is why `ENOENT` is enough for an error that
  // comes from the file system.
  expect(() => relayVerifyFromEnv({ ...env, ...wrong }, auth)).toThrow(message)
})

it('the development token knows no owners who could make tickets', () => {
  expect(() => relayVerifyFromEnv(env, { mode: 'dev-token' })).toThrow('TAVRA_CLOUD_TICKETS=1 needs accounts mode')
})
