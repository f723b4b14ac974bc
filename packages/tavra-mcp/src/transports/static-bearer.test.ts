/*
 * Checks how a request's Authorization header is turned into a caller, and which client lists are
 * refused. One authenticator with two clients serves the header cases, and each answers with the
 * full caller object or null, never an exception. Bad configuration behaves differently: it throws
 * while the authenticator is being created, before any request exists.
 */
import { describe, expect, it } from 'vitest'
import { createStaticBearerAuthenticator, createStaticBearerSetAuthenticator } from './static-bearer.node.ts'

/**
 * Exactly 32 characters, the shortest length accepted, so `TOKEN.slice(1)` below gives the 31 that
 * are refused.
 */
const TOKEN = 'a-token-of-thirty-two-characters'
const OTHER = 'b-token-of-thirty-two-characters'

const presenting = (authorization: string) => new Request('https://vault.example/mcp', { headers: { authorization } })

describe('fixed bearer tokens', () => {
  const authenticate = createStaticBearerSetAuthenticator({
    clients: [
      { clientId: 'one', token: TOKEN },
      { clientId: 'another', token: OTHER, scopes: ['mcp', 'orvane-tavra'] },
    ],
  })

  // The second case has two spaces after the scheme and is still accepted. The altered token keeps
  // its 32 characters and differs just in the case of its last letter, so a comparison that
  // ignored case or checked only the length would fail here.
  it.each([
    ['the scheme in lower case', `bearer ${TOKEN}`, { clientId: 'one', token: TOKEN, scopes: ['mcp'] }],
    ['the second client', `Bearer  ${OTHER}`, { clientId: 'another', token: OTHER, scopes: ['mcp', 'orvane-tavra'] }],
    ['another scheme', `Basic ${TOKEN}`, null],
    ['no token', 'Bearer', null],
    ['another last character', `Bearer ${TOKEN.slice(0, -1)}S`, null],
    ['one character more', `Bearer ${TOKEN}s`, null],
  ])('%s', (_case, authorization, caller) => {
    expect(authenticate(presenting(authorization))).toEqual(caller)
  })

  it('a single client has a name and a scope by default', () => {
    expect(createStaticBearerAuthenticator({ token: TOKEN })(presenting(`Bearer ${TOKEN}`))).toEqual({
      clientId: 'orvane-tavra-mcp-client',
      token: TOKEN,
      scopes: ['mcp'],
    })
    expect(() => createStaticBearerAuthenticator({ token: 'short' })).toThrow('at least 32 characters')
  })

  it.each([
    ['no clients', [], 'clients are required'],
    ['something else', [null], 'invalid bearer client'],
    ['a client without an id', [{ clientId: '', token: TOKEN }], 'clientId is required'],
    ['a token of 31 characters', [{ clientId: 'one', token: TOKEN.slice(1) }], 'token must be at least 32 characters'],
    [
      'one id twice',
      [
        { clientId: 'one', token: TOKEN },
        { clientId: 'one', token: OTHER },
      ],
      'duplicate clientId',
    ],
    [
      'one token for two clients',
      [
        { clientId: 'one', token: TOKEN },
        { clientId: 'another', token: TOKEN },
      ],
      'bearer tokens must be unique per client',
    ],
  ])('are refused with %s', (_case, clients, refusal) => {
    // The cast lets malformed lists past the type checker, so the checks at run time are what is
    // tested.
    expect(() => createStaticBearerSetAuthenticator({ clients: clients as never })).toThrow(refusal)
  })
})
