/*
 * Runs the readers for the accounts site and for delegation on plain environment objects, with
 * real files in a temporary folder. The refusals start from a full, valid set of settings and
 * override one or two of them, so the expected message belongs to that change. The paths in the
 * shared settings are only joined while the module loads; the files appear before the first test
 * and go after the last. The final table parses listen addresses from text alone.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { accountsSiteFromEnv, delegationFromEnv, listenAddress } from './accounts-site-settings.ts'

/**
 * The random ending that mkdtempSync adds keeps parallel runs out of each other's files.
 */
const folder = mkdtempSync(join(tmpdir(), 'site-settings-'))
const file = (name: string) => join(folder, name)
const clients = {
  clients: { cli: { kind: 'native', redirectUris: ['loopback'], membership: 'none', scopes: [] } },
  resourceServers: {},
}
beforeAll(() => {
  // Each file holds its own name, so the expected `tls` object shows that every path ended up in
  // the right field.
  for (const name of ['cert', 'key', 'ca']) writeFileSync(file(name), name)
  // 32 bytes is the smallest length accepted. Bytes of 0xff aren't valid UTF-8, so a key that was
  // read as text would no longer equal the expected buffer.
  writeFileSync(file('csrf'), Buffer.alloc(32, 0xff))
  // One byte below the limit.
  writeFileSync(file('short'), Buffer.alloc(31))
  writeFileSync(file('clients'), JSON.stringify(clients))
})
afterAll(() => rmSync(folder, { recursive: true }))

const SITE = { ORVANE_TAVRA_ACCOUNTS_ORIGIN: 'https://accounts.example', ORVANE_TAVRA_V1_CSRF_KEY_FILE: file('csrf') }
const DELEGATION = {
  ORVANE_TAVRA_BACKCHANNEL_LISTEN: '127.0.0.1:4175',
  ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE: file('cert'),
  ORVANE_TAVRA_BACKCHANNEL_TLS_KEY_FILE: file('key'),
  ORVANE_TAVRA_BACKCHANNEL_CA_FILE: file('ca'),
  ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY: 'DNS:mirel.example',
  ORVANE_TAVRA_MIREL_REDIRECT_URI: 'https://mirel.example/auth/callback',
}

describe('the accounts site', () => {
  it('is off without its settings, and on with both', () => {
    // An empty origin counts as unset, and with no key file either the site is off instead of half
    // set.
    expect(accountsSiteFromEnv({ ORVANE_TAVRA_ACCOUNTS_ORIGIN: '' })).toBeNull()
    const csrfKey = Buffer.alloc(32, 0xff)
    expect(accountsSiteFromEnv(SITE)).toEqual({ origin: 'https://accounts.example', csrfKey })
    const local = { ...SITE, ORVANE_TAVRA_ACCOUNTS_ORIGIN: 'http://localhost:5000' }
    expect(accountsSiteFromEnv(local)).toEqual({ origin: 'http://localhost:5000', csrfKey })
    expect(() => accountsSiteFromEnv({ ...local, NODE_ENV: 'production' })).toThrow('(https in production)')
  })

  // An empty text in a row still replaces the valid value of SITE. The other setting stays, so the
  // reader takes the site as wanted and throws instead of returning null.
  it.each([
    ['an origin with a slash', { ORVANE_TAVRA_ACCOUNTS_ORIGIN: 'https://accounts.example/' }, 'exact origin'],
    ['no origin', { ORVANE_TAVRA_ACCOUNTS_ORIGIN: '' }, 'exact origin'],
    ['no key', { ORVANE_TAVRA_V1_CSRF_KEY_FILE: '' }, 'ORVANE_TAVRA_V1_CSRF_KEY_FILE is required for the v1 routes'],
    ['a short key', { ORVANE_TAVRA_V1_CSRF_KEY_FILE: file('short') }, 'must hold at least 32 bytes'],
    ['a key that is not there', { ORVANE_TAVRA_V1_CSRF_KEY_FILE: file('none') }, 'ENOENT'],
  ])('refuses %s', (_about, wrong, message) => {
    expect(() => accountsSiteFromEnv({ ...SITE, ...wrong })).toThrow(message)
  })
})

describe('delegation', () => {
  // Delegation only asks whether a site is there, so the content of this key plays no part.
  const site = { origin: 'https://accounts.example', csrfKey: Buffer.alloc(32) }
  const read = (changes = {}) => delegationFromEnv({ ...DELEGATION, ...changes }, site)
  const uri = 'https://mirel.example/auth/callback'

  it('is off without its settings, and on with all of them', () => {
    expect(delegationFromEnv({}, site)).toBeNull()
    // `registry` is missing on purpose: Mirel with one address and no clients file gets none.
    expect(read()).toEqual({
      listen: { host: '127.0.0.1', port: 4175 },
      tls: { cert: 'cert', key: 'key', ca: 'ca' },
      mirelIdentity: DELEGATION.ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY,
      redirectUri: uri,
    })
  })

  it('knows further applications from the clients file, and Mirel at up to five addresses', () => {
    const withFile = read({ ORVANE_TAVRA_CLIENTS_FILE: file('clients') })!
    // Mirel stands ahead of the clients that the file adds.
    expect([...withFile.registry!.clients.keys()]).toEqual(['mirel', 'cli'])
    // Blanks around the comma are trimmed. A second address is enough for a registry even without
    // a clients file, and the first one stays the `redirectUri`.
    const more = read({ ORVANE_TAVRA_MIREL_REDIRECT_URI: `${uri} , https://m.example/auth/callback` })!
    expect(more.registry!.clients.get('mirel')!.redirectUris).toEqual([uri, 'https://m.example/auth/callback'])
    expect(more.redirectUri).toBe(uri)
  })

  // The missing names are expected in the order of the settings list. The six addresses are all
  // the same, so that row also fixes the order of the checks: the count is refused before the
  // duplicates are.
  it.each([
    [
      'half of its settings',
      { ORVANE_TAVRA_BACKCHANNEL_LISTEN: '', ORVANE_TAVRA_BACKCHANNEL_CA_FILE: '' },
      'all of its settings; missing: ORVANE_TAVRA_BACKCHANNEL_LISTEN, ORVANE_TAVRA_BACKCHANNEL_CA_FILE',
    ],
    ['the port of the main listener', { PORT: '4175' }, 'must be host:port on its own port'],
    [
      'a certificate name without its type',
      { ORVANE_TAVRA_BACKCHANNEL_MIREL_IDENTITY: 'mirel.example' },
      'must be the exact SAN entry, DNS:… or URI:…',
    ],
    ['a comma at the end', { ORVANE_TAVRA_MIREL_REDIRECT_URI: `${uri},` }, 'must not contain empty entries'],
    ['six addresses', { ORVANE_TAVRA_MIREL_REDIRECT_URI: Array(6).fill(uri).join() }, 'accepts at most 5 URIs'],
    ['an address twice', { ORVANE_TAVRA_MIREL_REDIRECT_URI: `${uri}, ${uri}` }, 'must not contain duplicate URIs'],
    ['an address with a query', { ORVANE_TAVRA_MIREL_REDIRECT_URI: `${uri}?a` }, 'must contain exact HTTPS <origin>'],
    [
      'an address with another path',
      { ORVANE_TAVRA_MIREL_REDIRECT_URI: 'https://a.example/cb' },
      'must contain exact HTTPS',
    ],
    ['a certificate that is not there', { ORVANE_TAVRA_BACKCHANNEL_TLS_CERT_FILE: file('none') }, 'ENOENT'],
  ])('refuses %s', (_about, wrong, message) => {
    expect(() => read(wrong)).toThrow(message)
  })

  it('needs the accounts site, and a clients file needs delegation', () => {
    expect(() => delegationFromEnv(DELEGATION, null)).toThrow('Mirel delegation needs the v1 routes')
    // With no switches passed the OpenID provider counts as off, so nothing would use this file.
    const fileAlone = { ORVANE_TAVRA_CLIENTS_FILE: file('clients') }
    expect(() => delegationFromEnv(fileAlone, site)).toThrow(
      'ORVANE_TAVRA_CLIENTS_FILE needs Mirel delegation settings',
    )
  })
})

// An IPv6 address without brackets is refused, since its last colon can't be told from the one
// before the port. Ports 0 and 65536 lie just outside the range at either end.
it.each([
  ['backend.example:443', { host: 'backend.example', port: 443 }],
  ['[::1]:443', { host: '::1', port: 443 }],
  ['::1:443', null],
  ['backend.example', null],
  ['backend.example:0', null],
  ['backend.example:65536', null],
])('reads %s as an address to listen at, or refuses it', (text, address) => {
  expect(listenAddress(text)).toEqual(address)
})
