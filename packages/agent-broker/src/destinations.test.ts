/*
 * Checks how addresses, host names and allowlist entries are read, and what those readings permit.
 * The first tables fix which spellings count at all. The next ones match a host against a list,
 * compare a child list with its parent's, and decide whether a destination may receive a given
 * secret. Input that can't be read has to end in null, false or an error, also where two
 * unreadable values would equal each other. The comparison of lists takes `hostAllowed` as its
 * measure, so it is worth only as much as the tables for that function.
 */
import { describe, expect, it } from 'vitest'
import {
  assertDestination,
  destinationMatchesMaterial,
  destinationOrigin,
  GrantValidationError,
  hostAllowed,
  hostListNarrows,
  isAllowedHostEntry,
  isHostName,
} from './index.ts'

// The URL parser does part of the work: it lowers capitals, drops port 443 under https and turns
// `bücher` into an `xn--` label. So punycode has to be looked for in the parsed name, not in the
// text given. The list in the last row would become a valid address if it were turned into a
// string, hence the need to check its type.
it.each([
  ['a path, a query and capitals', 'HTTPS://Shop.Example/a?b=1#c', 'https://shop.example'],
  ['the default port', 'https://shop.example:443', 'https://shop.example'],
  ['another port', 'http://shop.example:8080/', 'http://shop.example:8080'],
  ['no scheme', 'shop.example', null],
  ['another scheme', 'ftp://shop.example', null],
  ['a user name', 'https://ada@shop.example', null],
  ['a password alone', 'https://:secret@shop.example', null],
  ['a name in punycode', 'https://shop.xn--80ak6aa92e.example', null],
  ['a name that the URL parser writes in punycode', 'https://bücher.example', null],
  ['no text', ['https://shop.example'], null],
])('reads the origin of an address with %s', (_what, address, origin) => {
  expect(destinationOrigin(address)).toBe(origin)
})

const LONGEST_LABEL = 'a'.repeat(63)
/**
 * Three labels of 63, one of 61 and three dots make 253 characters. One more `a` gives a last
 * label of 62, still short enough, so the row with 254 fails for the total length alone.
 */
const LONGEST_NAME = [LONGEST_LABEL, LONGEST_LABEL, LONGEST_LABEL, 'a'.repeat(61)].join('.')

it.each([
  ['a single label', 'localhost', true],
  ['digits and hyphens inside', '0a.b--c.example', true],
  ['253 characters', LONGEST_NAME, true],
  ['254 characters', `${LONGEST_NAME}a`, false],
  ['a label of 64 characters', `a${LONGEST_LABEL}.example`, false],
  ['no character', '', false],
  ['a capital', 'Api.example', false],
  ['a dot at the end', 'api.example.', false],
  ['two dots in a row', 'api..example', false],
  ['a port', 'api.example:443', false],
  ['an underscore', 'my_api.example', false],
  ['a hyphen in front', '-api.example', false],
  ['a hyphen at the end of a label', 'api-.example', false],
  ['a line feed at the end', 'api.example\n', false],
  ['a label in punycode', 'api.xn--bcher-kva.example', false],
  ['a wildcard', '*.api.example', false],
  ['no text', ['api.example'], false],
])('as a host name, %s', (_what, name, isValid) => {
  expect(isHostName(name)).toBe(isValid)
})

// A wildcard needs at least two labels below it, so `*.example` can't open a whole top-level
// domain. An IPv4 address may stand only as an exact entry, since `*.168.0.1` would treat its
// numbers as nested names.
it.each([
  ['an exact name', 'api.example', true],
  ['an exact IPv4 address', '192.168.0.1', true],
  ['a wildcard over two labels', '*.shop.example', true],
  ['a wildcard over one label', '*.example', false],
  ['a wildcard over an address', '*.168.0.1', false],
  ['a wildcard over nothing', '*.', false],
  ['a wildcard without a dot', '*shop.example', false],
  ['two wildcards', '*.*.shop.example', false],
  ['a wildcard over punycode', '*.xn--bcher-kva.example', false],
  ['a capital', '*.Shop.example', false],
  ['no text', null, false],
])('as an entry of allowedHosts, %s', (_what, entry, isValid) => {
  expect(isAllowedHostEntry(entry)).toBe(isValid)
})

describe('a reported host', () => {
  it.each([
    ['an equal entry', 'api.example', ['api.example'], true],
    ['a wildcard far above it', 'a.b.shop.example', ['*.shop.example'], true],
    ['an equal address', '10.0.0.1', ['10.0.0.1'], true],
    ['a valid entry beside invalid ones', 'api.example', [null, '*.example', 'api.example'], true],
  ])('is allowed by %s', (_what, host, list, allowed) => {
    expect(hostAllowed(host, list)).toBe(allowed)
  })

  // Several rows would pass a looser comparison. `myshop.example.org` ends with
  // `shop.example.org`, so the dot of the wildcard has to count. `Api.example` stands in its list
  // letter for letter, yet the host itself is invalid. A plain string also has `includes`, so the
  // list must be a real array.
  it.each([
    ['the wildcard of its own name', 'shop.example', ['*.shop.example']],
    ['the wildcard of a name that it only ends like', 'myshop.example.org', ['*.shop.example.org']],
    ['an exact entry above it', 'a.shop.example', ['shop.example']],
    ['an invalid wildcard', 'shop.example', ['*.example']],
    ['an equal entry with a capital', 'Api.example', ['Api.example', 'api.example']],
    ['an entry that differs by a dot at the end', 'api.example.', ['api.example', '*.api.example']],
    ['an entry without its port', 'api.example:443', ['api.example']],
    ['the wildcard above its punycode', 'xn--bcher-kva.shop.example', ['*.shop.example']],
    ['a text that holds it', 'api.example', 'api.example'],
    ['no list', 'api.example', undefined],
  ])('is refused by %s', (_what, host, list) => {
    expect(hostAllowed(host, list)).toBe(false)
  })
})

describe('a narrower host list', () => {
  // All names of one to four labels, and all entries whose hosts are among them.
  const namesOf = (labels: number): string[] =>
    labels === 1 ? ['a', 'b'] : namesOf(labels - 1).flatMap((name) => [`a.${name}`, `b.${name}`])
  // Four labels are needed because `*.a.a.a` reaches no shorter name. With two letters per label,
  // every wildcard here reaches at least two hosts, so no exact parent can seem to cover it.
  const hosts = [1, 2, 3, 4].flatMap(namesOf)
  const entries = [...[1, 2, 3].flatMap(namesOf), ...[2, 3].flatMap(namesOf).map((base) => `*.${base}`)]

  it('covers exactly the entries whose every host the parent allows', () => {
    const wrong = entries.flatMap((parent) =>
      entries.filter((child) => {
        const reached = hosts.filter((host) => hostAllowed(host, [child]))
        // Each of the 26 entries is tried as parent of each, itself included. For example, `*.a.b`
        // covers `*.a.a.b`, but not the exact `a.b`, which no wildcard over it allows.
        return hostListNarrows([parent], [child]) !== reached.every((host) => hostAllowed(host, [parent]))
      }),
    )
    expect(wrong).toEqual([])
  })

  // Parents are found by coverage, not by position in the list. The empty child is refused on
  // purpose: a bare check of every entry would be true for it.
  it.each([
    ['each entry has a parent of its own', ['b.example', '*.a.example'], ['x.a.example', 'b.example'], true],
    ['one entry has no parent', ['*.a.example'], ['x.a.example', 'b.example'], false],
    ['it is empty', ['a.example'], [], false],
    ['an entry of it is invalid', ['*.a.example'], ['X.a.example'], false],
    ['the parent entry above it is invalid', ['*.example'], ['*.a.example'], false],
    ['the parent has no list', undefined, ['a.example'], false],
    ['it is a text', ['a.example'], 'a.example', false],
  ])('when %s', (_what, parent, child, narrows) => {
    expect(hostListNarrows(parent, child)).toBe(narrows)
  })
})

describe('a destination', () => {
  it.each([
    { type: 'origin', value: 'https://shop.example:8443' },
    { type: 'host', value: 'api.example' },
  ])('is handed back: $type', (destination) => {
    // `toBe` compares identity, so the caller must get the same object back, not a copy.
    expect(assertDestination(destination)).toBe(destination)
  })

  // An origin has to be written exactly as the parser would write it, so a final slash or `:443`
  // is enough to refuse it. With the value null, comparing it to its own origin would give null on
  // both sides, which must not pass.
  it.each([
    ['no object', null],
    ['a list', ['origin', 'https://shop.example']],
    ['an origin with a slash at the end', { type: 'origin', value: 'https://shop.example/' }],
    ['an origin with its default port', { type: 'origin', value: 'https://shop.example:443' }],
    ['an origin longer than any host name', { type: 'origin', value: `https://${'a.'.repeat(200)}example` }],
    ['an origin as a host', { type: 'host', value: 'https://shop.example' }],
    ['a wildcard as a host', { type: 'host', value: '*.shop.example' }],
    ['another type', { type: 'url', value: 'shop.example' }],
    ['no value', { type: 'origin' }],
    ['no value that is the origin of nothing', { type: 'origin', value: null }],
    ['a third member', { type: 'host', value: 'api.example', port: 443 }],
  ])('is refused: %s', (_what, destination) => {
    expect(() => assertDestination(destination)).toThrow(new GrantValidationError('destination is invalid'))
  })
})

describe('a secret', () => {
  const login = (origin: unknown) => ({ kind: 'login', origin })
  const apiSecret = (endpoint: unknown) => ({ kind: 'api_secret', endpoint })
  const shop = { type: 'origin', value: 'https://shop.example' }
  const api = { type: 'host', value: 'api.example' }

  // A login is bound to scheme, host and port together. An API secret is bound to the host name
  // alone, so port 8443 and plain http make no difference to it.
  it.each([
    ['a login to the origin of its saved address', shop, login('https://shop.example/sign-in?next=1')],
    ['an API secret to the host of its endpoint', api, apiSecret('https://API.example:8443/v1')],
    ['an API secret to a host without TLS', api, apiSecret('http://api.example')],
  ])('is released: %s', (_what, destination, material) => {
    expect(destinationMatchesMaterial(destination, material)).toBe(true)
  })

  // The lookalike row guards against null equal to null: the saved address has no readable origin,
  // and neither has the destination. The note carries both addresses, but its kind is never
  // released.
  it.each([
    ['a login to another scheme', shop, login('http://shop.example')],
    ['a login to another port', shop, login('https://shop.example:8443')],
    ['a login to a host below its own', shop, login('https://www.shop.example')],
    ['a login saved without a scheme', shop, login('shop.example')],
    ['a login saved with a user name', shop, login('https://ada@shop.example')],
    ['a login to a host', { type: 'host', value: 'shop.example' }, login('https://shop.example')],
    ['a login to a lookalike that it was saved with', { type: 'origin', value: null }, login('https://bücher.example')],
    ['an API secret to an origin', shop, apiSecret('https://shop.example')],
    ['an API secret to a host in capitals', { type: 'host', value: 'API.example' }, apiSecret('https://API.example')],
    ['an API secret with a password in its endpoint', api, apiSecret('https://:secret@api.example')],
    ['an API secret without an endpoint', api, apiSecret(undefined)],
    ['a note', api, { kind: 'note', endpoint: 'https://api.example', origin: 'https://api.example' }],
    ['no material', api, null],
    ['no destination', null, login(null)],
  ])('is kept back: %s', (_what, destination, material) => {
    expect(destinationMatchesMaterial(destination, material)).toBe(false)
  })
})
