/*
 * Checks which client registries may be built, and how redirect URIs are judged against them. The
 * constants at the top are valid entries, and a refusal case copies one and spoils a part of it,
 * so that the expected message points at one rule. Cases about a whole file go through `load`,
 * which writes a real one; others hand their entries straight to `createClientRegistry`. The last
 * group turns to the functions that use a finished registry, to match an address or to list
 * origins.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it } from 'vitest'
import { createClientRegistry, loadClientRegistry } from './client-registry.ts'
import { redirectMatches, redirectOrigins } from './registry-redirects.ts'

const CALLBACK = 'https://kol.example/auth/callback'
/**
 * Has the required form of 64 lowercase hex digits, which is all that these tests need of it.
 */
const DIGEST = 'a'.repeat(64)
const page = { kind: 'public', redirectUris: [CALLBACK], membership: 'none', scopes: ['kol:read'] }
const cli = { kind: 'native', redirectUris: ['loopback'], membership: 'none', scopes: ['kol:run'] }
/**
 * Together with `kolServer` this meets the special rules for Kol: the kind `web`, the membership
 * `kol`, and a resource server of its own whose lists name Kol and nobody else. Changing any of
 * these makes the load fail, as the table of refusals shows.
 */
const kol = { kind: 'web', redirectUris: [CALLBACK], membership: 'kol', scopes: [] }
const kolServer = { identity: 'DNS:kol.example', redeems: ['kol'], introspects: ['kol'] }
const oidcClient = { kind: 'oidc', redirectUris: [CALLBACK], scopes: ['openid'], clientSecretSha256: DIGEST }
/**
 * Mirel comes from these options and not from the file. A load without them yields a registry
 * without Mirel.
 */
const mirel = { mirelRedirectUris: ['https://mirel.example/auth/callback'], mirelIdentity: 'DNS:mirel.example' }

const folder = mkdtempSync(join(tmpdir(), 'clients-'))
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * A string is written as it stands, so the file can hold broken JSON. Every call overwrites the
 * same file, which does no harm because writing and loading are synchronous. `own` adds options
 * such as Mirel's or `oidc`.
 */
function load(content: unknown, own = {}) {
  const file = join(folder, 'clients.json')
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  return loadClientRegistry({ file, ...own })
}
/**
 * Both parts have to be present in a file, so the servers default to an empty object and not to
 * nothing.
 */
const clients = (entries: object, resourceServers: object = {}) => ({ clients: entries, resourceServers })

it('without a file it holds Mirel alone, or nobody', () => {
  expect(loadClientRegistry({ file: null })).toEqual({ clients: new Map(), resourceServers: new Map() })
  // The lifetime Mirel gets, 2,592,000 seconds, is 30 days. It is also the upper limit for entries
  // of a file: 2,592,001 is refused further down.
  const { clients, resourceServers } = loadClientRegistry({ file: null, ...mirel })
  expect([...clients.values()]).toEqual([
    {
      id: 'mirel',
      kind: 'web',
      redirectUris: mirel.mirelRedirectUris,
      membership: 'mirel',
      scopes: [],
      maxHandleSeconds: 2_592_000,
      orgClaim: false,
    },
  ])
  expect([...resourceServers.values()]).toEqual([
    { id: 'mirel', identity: 'DNS:mirel.example', redeems: ['mirel'], introspects: ['mirel'] },
  ])
})

it("adds the file's entries, and keeps those of other protocols apart", () => {
  const asker = { kind: 'introspection', clientSecretSha256: DIGEST }
  // Four kinds of entry stand side by side under `clients` in the file. Loading sorts them: `kol`
  // and `cli` join Mirel, `shop` goes to the OpenID Connect clients and `asker` to the
  // introspection clients.
  const file = clients({ kol, cli: { ...cli, maxHandleSeconds: 43_200 }, shop: oidcClient, asker }, { kol: kolServer })
  // Both options are needed for this file, as they admit the entries of the other two protocols.
  // With `oidc` off, an entry like `shop` stops the start.
  const registry = load(file, { ...mirel, oidc: true, oauthResources: true })
  // The order counts here: Mirel comes first and the file's entries follow in their own order.
  expect([...registry.clients.keys()]).toEqual(['mirel', 'kol', 'cli'])
  expect(registry.clients.get('cli')).toMatchObject({ maxHandleSeconds: 43_200 })
  expect([...registry.resourceServers.keys()]).toEqual(['mirel', 'kol'])
  expect([...registry.oidcClients!.values()]).toEqual([{ id: 'shop', ...oidcClient }])
  expect([...registry.introspectionClients!.values()]).toEqual([{ id: 'asker', ...asker }])
})

describe('stops the start for', () => {
  // A text in the last column has to occur somewhere in the message, while the regular expression
  // also fixes its end. An OpenID Connect client fails at its secret's digest here, a member that
  // is not supported while that protocol is off.
  it.each([
    ['a file that is no JSON', '{', /cannot read .*clients.json: invalid JSON$/],
    ['a list in place of the whole', [], 'root must be an object'],
    ['an unknown part', { ...clients({}), version: 1 }, 'root.version is not supported'],
    ['a missing part', { clients: {} }, 'resourceServers must be an object'],
    ['an id with a blank', clients({ 'a b': page }), 'invalid client id a b'],
    ['an entry that is a text', clients({ page: 'public' }), 'clients.page must be an object'],
    [
      'an OpenID Connect client while that is off',
      clients({ shop: oidcClient }),
      'shop.clientSecretSha256 is not supp',
    ],
    ['an unknown kind', clients({ page: { ...page, kind: 'mobile' } }), 'page.kind is invalid'],
    ['no address', clients({ page: { ...page, redirectUris: [] } }), 'page.redirectUris must not be empty'],
    [
      'an address of its own for a native client',
      clients({ cli: { ...cli, redirectUris: [CALLBACK] } }),
      'cli.redirectUris must be ["loopback"] for a native client',
    ],
    [
      'half an address',
      clients({ page: { ...page, redirectUris: ['/cb'] } }),
      'redirectUris[0] is not an absolute URL',
    ],
    [
      'an address in a list of its own',
      clients({ page: { ...page, redirectUris: [[CALLBACK]] } }),
      'redirectUris[0] is not an absolute URL',
    ],
    ['an address twice', clients({ page: { ...page, redirectUris: [CALLBACK, CALLBACK] } }), 'contains a duplicate'],
    [
      'an unknown membership',
      clients({ page: { ...page, membership: 'tavra' } }),
      'page.membership must be mirel, kol or none',
    ],
    ["another client with Kol's membership", clients({ page: { ...page, membership: 'kol' } }), 'do not match the kol'],
    ['Kol as a public client', clients({ kol: { ...kol, kind: 'public' } }), 'do not match the kol client'],
    ['Kol without its membership', clients({ kol: { ...kol, membership: 'none' } }), 'do not match the kol client'],
    [
      'a scope with a blank',
      clients({ page: { ...page, scopes: ['a b'] } }),
      'scopes must be an array of valid strings',
    ],
    ['a scope twice', clients({ page: { ...page, scopes: ['a', 'a'] } }), 'clients.page.scopes contains a duplicate'],
    ['no lifetime', clients({ page: { ...page, maxHandleSeconds: 0 } }), 'page.maxHandleSeconds is invalid'],
    [
      'too long a life',
      clients({ page: { ...page, maxHandleSeconds: 2_592_001 } }),
      'page.maxHandleSeconds is invalid',
    ],
    ['a lifetime as text', clients({ page: { ...page, maxHandleSeconds: '60' } }), 'page.maxHandleSeconds is invalid'],
    ['a claim that is a number', clients({ page: { ...page, orgClaim: 1 } }), 'page.orgClaim must be a boolean'],
    [
      'a server without a name',
      clients({ page }, { page: { ...kolServer, identity: 'kol.example' } }),
      'page.identity must be an exact SAN entry',
    ],
    [
      'a server of a client that is not there',
      clients({ 'kol-web': page }, { kol: { ...kolServer, redeems: ['kol-web'], introspects: ['kol-web', 'cli'] } }),
      'kol refers to unknown client cli',
    ],
    ['Kol without its server', clients({ kol }), 'kol needs its own resource server'],
    [
      'a second server that knows of Kol',
      clients({ kol }, { kol: kolServer, spy: { identity: 'DNS:spy.example', redeems: [], introspects: ['kol'] } }),
      'kol needs its own resource server',
    ],
    [
      "Kol's server with another client beside it",
      clients({ kol, page }, { kol: { ...kolServer, introspects: ['kol', 'page'] } }),
      'kol needs its own resource server',
    ],
    [
      'two servers with one name',
      clients(
        { page },
        { a: { ...kolServer, redeems: [], introspects: [] }, b: { ...kolServer, redeems: ['page'], introspects: [] } },
      ),
      'resource server SAN identities must be unique',
    ],
  ])('%s', (_about, content, message) => {
    // Loaded without options, so Mirel is absent and OpenID Connect is off. The row with two
    // servers of one name matters to the back channel, which finds a peer by the name in its
    // certificate and would refuse one that matches two servers.
    expect(() => load(content)).toThrow(message)
  })

  it.each([
    ['its client', clients({ mirel: page }), 'mirel cannot override the built-in client'],
    [
      'its server',
      clients({}, { mirel: { identity: 'DNS:a', redeems: [], introspects: [] } }),
      'mirel cannot override the built-in resource server',
    ],
  ])('a second entry for Mirel: %s', (_about, content, message) => {
    // Needs Mirel's options, since there is nothing to override without them. The whole beginning
    // of the message is compared here, not just the part about the entry.
    expect(() => load(content, mirel)).toThrow(`invalid Orvane Account clients registry: ${message}`)
  })

  it.each([
    [
      'an OpenID Connect client without that scope',
      { shop: { ...oidcClient, scopes: ['email'] } },
      'must include openid',
    ],
    [
      'an OpenID Connect client with an unknown scope',
      { shop: { ...oidcClient, scopes: ['openid', 'a'] } },
      'must include openid',
    ],
    ['Mirel as an OpenID Connect client', { mirel: oidcClient }, 'mirel is reserved and cannot be an oidc client'],
    [
      'an OpenID Connect client with its secret in plain text',
      { shop: { ...oidcClient, clientSecretSha256: 'secret' } },
      'must be 64 lowercase hex',
    ],
  ])('%s', (_about, entries, message) => {
    // Called with `oidc` on, as these entries would otherwise fail for being unsupported and never
    // reach the rule in question. A missing `openid` and an unknown scope beside it end in the
    // same message.
    expect(() => createClientRegistry({ clients: entries, oidc: true })).toThrow(message)
  })

  it('a file that is not there', () => {
    // Nothing ever writes this name. The message must give both the file and the system's reason.
    expect(() => loadClientRegistry({ file: join(folder, 'none.json') })).toThrow('none.json: ENOENT')
  })
})

describe('a redirect URI', () => {
  // An OpenID Connect client, whose addresses are held to stricter rules than those of a page.
  const strictly = { kind: 'oidc', scopes: ['openid'], clientSecretSha256: DIGEST }
  // Tells whether an entry with this one address can be registered; the address replaces any that
  // the entry already has. Only the error about canonical URLs counts as a refusal. Any other
  // fails the test, so a mistake in the entry cannot pass for a refused address.
  const accepted = (redirectUri: string, entry: object) => {
    try {
      return Boolean(createClientRegistry({ oidc: true, clients: { a: { ...entry, redirectUris: [redirectUri] } } }))
    } catch (error) {
      expect((error as Error).message).toContain('is not a canonical HTTPS URL')
      return false
    }
  }

  it.each([
    ['plain', 'https://a.example/cb', true, true],
    ['with a query', 'https://a.example/cb?from=here', true, true],
    ['with a fragment', 'https://a.example/cb#here', true, false],
    ['with a wildcard', 'https://*.a.example/cb', true, false],
    ['at localhost', 'https://localhost/cb', true, false],
    ['at a loopback address', 'https://127.1.2.3/cb', true, false],
    ['without encryption', 'http://a.example/cb', false, false],
    ['with capitals', 'https://A.example/cb', false, false],
    ['with the default port', 'https://a.example:443/cb', false, false],
    ['without a path', 'https://a.example', false, false],
    ['with a user', 'https://ada@a.example/cb', false, false],
  ])('%s', (_about, redirectUri, forPages, forProviders) => {
    expect([accepted(redirectUri, page), accepted(redirectUri, strictly)]).toEqual([forPages, forProviders])
  })

  // The page has three addresses on two origins, for the test of the origins below; the third
  // differs in host and port.
  const { clients } = createClientRegistry({
    clients: {
      page: { ...page, redirectUris: [CALLBACK, 'https://kol.example/other', 'https://a.example:8443/cb'] },
      cli,
    },
  })

  it.each([
    ['page', 'as registered', CALLBACK, true],
    ['page', 'with a slash after it', `${CALLBACK}/`, false],
    ['cli', 'on any port', 'http://127.0.0.1:50123/callback', true],
    ['cli', 'without a port', 'http://127.0.0.1/callback', true],
    ['cli', 'by name', 'http://localhost:50123/callback', false],
    ['cli', 'over HTTPS', 'https://127.0.0.1:50123/callback', false],
    ['cli', 'with a query', 'http://127.0.0.1:50123/callback?a', false],
    ['cli', 'with a slash after it', 'http://127.0.0.1:50123/callback/', false],
    ['cli', 'with a user', 'http://ada@127.0.0.1:50123/callback', false],
    ['cli', 'that is no URL', 'loopback', false],
  ])('of %s: %s', (id, _about, redirectUri, matches) => {
    expect(redirectMatches(clients.get(id)!, redirectUri)).toBe(matches)
  })

  it('tells where pages are served, with each origin listed once', () => {
    expect(redirectOrigins(clients.get('page')!)).toEqual(['https://kol.example', 'https://a.example:8443'])
    expect(redirectOrigins(clients.get('cli')!)).toEqual([])
  })
})
