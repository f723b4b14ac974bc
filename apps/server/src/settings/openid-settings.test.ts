/*
 * Reads the settings of the OpenID provider from plain environment objects, after writing
 * generated keys and JSON lists to a temporary folder. Most cases go through one helper, which
 * derives the switches from the same environment and passes no delegation, so the provider loads
 * the clients file itself. One case builds delegation first and hands it over, so that both work
 * from a single registry. The refusals lay a small change over a full, valid set of settings and
 * look for a part of the message.
 */
import { generateKeyPairSync } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Environment } from '../lib/environment.ts'
import { delegationFromEnv } from './accounts-site-settings.ts'
import { oidcFromEnv, openIdSwitchesFromEnv } from './openid-settings.ts'

const folder = mkdtempSync(join(tmpdir(), 'openid-settings-'))
const file = (name: string) => join(folder, name)
const pem = { type: 'pkcs8', format: 'pem' } as const
/**
 * 64 hex digits, the length of a SHA-256 digest written in hex.
 */
const SECRET = 'a'.repeat(64)
const party = {
  kind: 'oidc',
  redirectUris: ['https://party.example/cb'],
  scopes: ['openid'],
  clientSecretSha256: SECRET,
}
const notes = { kind: 'introspection', clientSecretSha256: SECRET }
/**
 * A client of this kind needs the back channel, so a file that holds it is only accepted together
 * with delegation.
 */
const page = { kind: 'public', redirectUris: ['https://page.example/cb'], membership: 'none', scopes: [] }
const server = { identity: 'DNS:page.example', redeems: [], introspects: [] }

beforeAll(() => {
  // 2048 bits is exactly the smallest size accepted.
  writeFileSync(file('key'), generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey.export(pem))
  writeFileSync(file('short-key'), generateKeyPairSync('rsa', { modulusLength: 1024 }).privateKey.export(pem))
  // An elliptic-curve key in the same PKCS#8 PEM form parses without error, so only the check of
  // the key itself can refuse it.
  writeFileSync(file('other-key'), generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey.export(pem))
  // Each name here becomes a file name. The lists differ in what they add to or leave out of
  // `clients`, so a case picks its situation by its path alone.
  const lists = {
    clients: { clients: { party }, resourceServers: {} },
    'with-notes': { clients: { notes }, resourceServers: {} },
    'with-page': { clients: { party, page }, resourceServers: {} },
    'with-server': { clients: { party }, resourceServers: { page: server } },
    resources: { 'https://notes.example/mcp': { scopes: ['read'], introspectors: ['notes'] } },
  }
  for (const [name, list] of Object.entries(lists)) writeFileSync(file(name), JSON.stringify(list))
})
afterAll(() => rmSync(folder, { recursive: true }))

const SITE = { origin: 'https://accounts.example', csrfKey: Buffer.alloc(32) }
const OIDC = {
  ORVANE_TAVRA_OIDC: '1',
  ORVANE_TAVRA_OIDC_KEY_FILE: file('key'),
  ORVANE_TAVRA_OIDC_KEY_ID: 'key-1',
  ORVANE_TAVRA_CLIENTS_FILE: file('clients'),
}
/**
 * Spread after OIDC, this swaps in a clients file that has an introspection client and no relying
 * party.
 */
const RESOURCES = {
  ORVANE_TAVRA_CLIENTS_FILE: file('with-notes'),
  ORVANE_TAVRA_OAUTH_RESOURCES_FILE: file('resources'),
}

/**
 * A fault in the switches is thrown in here as well, before `oidcFromEnv` is reached.
 */
const read = (env: Environment, site: typeof SITE | null = SITE) =>
  oidcFromEnv(env, openIdSwitchesFromEnv(env), site, null)

it('is off unless it is switched on', () => {
  // A clients file on its own is no fault to this reader; `delegationFromEnv` is the one that
  // refuses it.
  expect(read({ ORVANE_TAVRA_CLIENTS_FILE: file('clients') })).toBeNull()
  expect(read({ ORVANE_TAVRA_OIDC: '0' })).toBeNull()
})

it('signs with the key of the file for the relying parties of the clients file', () => {
  const { issuer, registry, signer, resources } = read(OIDC)!
  expect([...registry.oidcClients!.keys()]).toEqual(['party'])
  // `resources` is undefined rather than null, since the key is left out when no resources file is
  // named.
  expect([issuer, signer.keyId, resources]).toEqual([SITE.origin, 'key-1', undefined])
})

it('shares the clients file with the applications that delegate', () => {
  // The settings added below are none that the switches depend on, so reading them from OIDC gives
  // the same result as reading them from `env`.
  const switches = openIdSwitchesFromEnv(OIDC)
  // All three TLS settings can point at the signing key, because `delegationFromEnv` only reads
  // these files as text and doesn't parse them.
  const env = {
    ...OIDC,
    ORVANE_TAVRA_CLIENTS_FILE: file('with-page'),
    ORVANE_TAVRA_BACKCHANNEL_LISTEN: '127.0.0.1:4175',
    ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE: file('key'),
    ORVANE_TAVRA_BACKCHANNEL_TLS_KEY_FILE: file('key'),
    ORVANE_TAVRA_BACKCHANNEL_CA_FILE: file('key'),
    ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY: 'DNS:mirel.example',
    ORVANE_TAVRA_MIREL_REDIRECT_URI: 'https://mirel.example/auth/callback',
  }
  const delegation = delegationFromEnv(env, SITE, switches)!
  // One file feeds two maps: `page` joins Mirel among the delegating clients, and `party` goes to
  // the relying parties.
  expect([...delegation.registry!.clients.keys()]).toEqual(['mirel', 'page'])
  expect([...oidcFromEnv(env, switches, SITE, delegation)!.registry.oidcClients!.keys()]).toEqual(['party'])
})

it('needs no relying party while it issues tokens for resource servers', () => {
  const { registry, resources } = read({ ...OIDC, ...RESOURCES })!
  expect([registry.oidcClients!.size, resources!.scopes]).toEqual([0, ['read']])
})

describe('stops the start-up for', () => {
  const wrongKey = 'ORVANE_TAVRA_OIDC_KEY_FILE must hold an RSA PKCS#8 PEM private key of at least 2048 bits'
  const both = 'ORVANE_TAVRA_OIDC_KEY_FILE and ORVANE_TAVRA_OIDC_KEY_ID'
  const onlyOidc = 'without Mirel delegation, ORVANE_TAVRA_CLIENTS_FILE may hold only oidc clients'

  // Two rows tell similar messages apart. With both key settings empty there is no signer, and the
  // switch is named as the reason; with only one empty, the pair itself is reported as incomplete.
  // The three bad key files share one message, whether the content fails to parse or the key is
  // too short or of another kind.
  it.each([
    ['a switch that is neither 0 nor 1', { ORVANE_TAVRA_OIDC: 'yes' }, 'ORVANE_TAVRA_OIDC must be 0 or 1'],
    ['a key while it is off', { ORVANE_TAVRA_OIDC: '0' }, `${both} need ORVANE_TAVRA_OIDC=1`],
    ['no key', { ORVANE_TAVRA_OIDC_KEY_FILE: '', ORVANE_TAVRA_OIDC_KEY_ID: '' }, `=1 needs both ${both}`],
    ['half of a key', { ORVANE_TAVRA_OIDC_KEY_ID: '' }, `the OIDC provider needs both ${both}`],
    ['a key that is not there', { ORVANE_TAVRA_OIDC_KEY_FILE: file('none') }, "KEY_FILE can't be read"],
    ['a file that holds no key', { ORVANE_TAVRA_OIDC_KEY_FILE: file('clients') }, wrongKey],
    ['a short key', { ORVANE_TAVRA_OIDC_KEY_FILE: file('short-key') }, wrongKey],
    ['a key of another kind', { ORVANE_TAVRA_OIDC_KEY_FILE: file('other-key') }, wrongKey],
    ['a key id with a blank', { ORVANE_TAVRA_OIDC_KEY_ID: 'key 1' }, 'KEY_ID must be 1-128 characters of A-Z'],
    ['a client that needs the back channel', { ORVANE_TAVRA_CLIENTS_FILE: file('with-page') }, onlyOidc],
    ['a backend that needs the back channel', { ORVANE_TAVRA_CLIENTS_FILE: file('with-server') }, onlyOidc],
    ['no application to sign in to', { ORVANE_TAVRA_CLIENTS_FILE: '' }, 'needs at least one oidc client'],
    [
      'an empty name for the resources file',
      { ORVANE_TAVRA_OAUTH_RESOURCES_FILE: '' },
      'RESOURCES_FILE must not be empty',
    ],
  ])('%s', (_about, wrong, message) => {
    expect(() => read({ ...OIDC, ...wrong })).toThrow(message)
  })

  it('a missing accounts site, and resources while the provider is off', () => {
    // Null has to be passed here, since leaving the argument out would bring in the default SITE.
    expect(() => read(OIDC, null)).toThrow('ORVANE_TAVRA_OIDC=1 needs the v1 routes')
    // The switches refuse this before the resources file is opened.
    expect(() => read({ ORVANE_TAVRA_OAUTH_RESOURCES_FILE: file('resources') })).toThrow(
      'ORVANE_TAVRA_OAUTH_RESOURCES_FILE needs ORVANE_TAVRA_OIDC=1',
    )
  })
})
