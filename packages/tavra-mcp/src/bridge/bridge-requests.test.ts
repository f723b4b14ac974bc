/*
 * Pins down which questions may cross the bridge, by calling the checks directly with no companion
 * behind them. Accepted parameters are compared with the new object that travels on, refused ones
 * with the exact code and message. The last test covers the envelope around the parameters, whose
 * check hands them to the same rules.
 */
import { describe, expect, it } from 'vitest'
import { assertTavraBridgeParams, assertTavraBridgeRequest, type TavraBridgeMethod } from './bridge.ts'

/**
 * Already in the form that travels on, so it serves both as input and as the expected result.
 */
const ACCESS = { site: 'https://bank.example', purpose: 'Read the balance', operation: 'use' }

describe('parameters', () => {
  it.each<[string, TavraBridgeMethod, unknown, object]>([
    ['no parameters at all', 'profile', undefined, {}],
    ['null for a parameter that may be left out', 'listAccess', { includeInactive: null }, {}],
    ['a choice of false', 'listAccess', { includeInactive: false }, { includeInactive: false }],
    ['an origin with a slash', 'requestAccess', { ...ACCESS, site: 'HTTPS://Bank.example:443/' }, ACCESS],
    [
      'a page on this computer, as its origin',
      'requestAccess',
      { ...ACCESS, site: 'http://localhost:3000/sign-in?next=/#top' },
      { ...ACCESS, site: 'http://localhost:3000' },
    ],
    [
      'a new use beside an empty handle',
      'useCredential',
      { grantId: 'g', itemId: 'i', operationHandle: null },
      { grantId: 'g', itemId: 'i' },
    ],
    ['a use that goes on', 'useCredential', { operationHandle: 'op-1', itemId: null }, { operationHandle: 'op-1' }],
    ['the highest limit', 'recentActivity', { limit: 100 }, { limit: 100 }],
    ['a grant to revoke', 'revokeAccess', { grantId: 'g' }, { grantId: 'g' }],
  ])('let through %s', (_what, method, given, forwarded) => {
    expect(assertTavraBridgeParams(method, given)).toEqual(forwarded)
  })

  const SITE = 'site must be an HTTPS origin or localhost URL'
  const ORIGIN = 'HTTPS sites must be origins without a path, query, or fragment'
  const PURPOSE = 'purpose must be 1 to 200 printable characters'
  // Covers both ways to get the choice wrong: with no argument neither kind of use is recognised,
  // and with all three both are.
  const EITHER = 'useCredential requires either operationHandle or grantId + itemId'

  // Some rows fix the order of the checks. A null argument for the profile is refused, since names
  // are compared before nulls are dropped. A wrong operation beside a site of 1 reports the
  // operation, which is looked at first. JSON.parse makes __proto__ a member of its own, which an
  // object literal would not, so the check of names can see it. One id without the other counts as
  // a new use and fails at the later step that needs both.
  it.each<[string, string, unknown, string]>([
    ['null', 'listAccess', null, 'Orvane Tavra bridge params must be an object'],
    ['a list', 'listAccess', [], 'Orvane Tavra bridge params must be an object'],
    ['an argument for the profile', 'profile', { x: null }, 'profile takes no arguments'],
    ['an argument for the discovery', 'listWebMcpTools', { x: 1 }, 'listWebMcpTools takes no arguments'],
    ['a member named after a prototype', 'profile', JSON.parse('{"__proto__":{}}'), 'profile takes no arguments'],
    ['a word for a choice', 'listAccess', { includeInactive: 'yes' }, 'listAccess accepts only includeInactive'],
    [
      'an unknown argument',
      'requestAccess',
      { ...ACCESS, itemId: 'i' },
      'requestAccess accepts only site, purpose, and operation',
    ],
    ['more than a use', 'requestAccess', { ...ACCESS, operation: 'reveal', site: 1 }, 'operation must be "use"'],
    ['a site that is no address', 'requestAccess', { ...ACCESS, site: 'bank.example' }, SITE],
    ['a site with a user name', 'requestAccess', { ...ACCESS, site: 'https://me@bank.example' }, SITE],
    ['a site with a password', 'requestAccess', { ...ACCESS, site: 'https://:secret@bank.example' }, SITE],
    ['files on this computer', 'requestAccess', { ...ACCESS, site: 'ftp://localhost' }, SITE],
    ['a site over plain HTTP', 'requestAccess', { ...ACCESS, site: 'http://127.0.0.1:3000' }, SITE],
    ['a page of a site', 'requestAccess', { ...ACCESS, site: 'https://bank.example/accounts' }, ORIGIN],
    ['a site with a query', 'requestAccess', { ...ACCESS, site: 'https://bank.example?account=1' }, ORIGIN],
    ['a site with a fragment', 'requestAccess', { ...ACCESS, site: 'https://bank.example#account' }, ORIGIN],
    ['a blank purpose', 'requestAccess', { ...ACCESS, purpose: '   ' }, PURPOSE],
    ['a purpose of two lines', 'requestAccess', { ...ACCESS, purpose: 'Read\nthe balance' }, PURPOSE],
    ['a site for a use', 'useCredential', { site: 'x' }, 'useCredential contains unsupported arguments'],
    ['a use of nothing', 'useCredential', {}, EITHER],
    ['a new use that goes on', 'useCredential', { grantId: 'g', itemId: 'i', operationHandle: 'o' }, EITHER],
    ['a use without a grant', 'useCredential', { itemId: 'i' }, 'grantId and itemId are required'],
    ['a use without a login', 'useCredential', { grantId: 'g' }, 'grantId and itemId are required'],
    ['a malformed handle', 'useCredential', { operationHandle: 'a/b' }, 'operationHandle is invalid'],
    ['an unknown limit', 'recentActivity', { max: 1 }, 'recentActivity accepts only limit'],
    ['a limit of 0', 'recentActivity', { limit: 0 }, 'limit must be an integer from 1 to 100'],
    ['a limit of 101', 'recentActivity', { limit: 101 }, 'limit must be an integer from 1 to 100'],
    ['a broken limit', 'recentActivity', { limit: 2.5 }, 'limit must be an integer from 1 to 100'],
    ['no grant to revoke', 'revokeAccess', {}, 'revokeAccess requires grantId'],
  ])('refuse %s', (_what, method, given, message) => {
    // The matcher compares code and message together, because a test on the message alone would
    // let a wrong code pass.
    const refusal = expect.objectContaining({ code: 'INVALID_INPUT', message })
    expect(() => assertTavraBridgeParams(method as TavraBridgeMethod, given)).toThrow(refusal)
  })

  // Plain objects inherit constructor and __proto__, so looking a method up by name would find
  // something. The check compares with the list of the table's own keys instead.
  it.each(['deleteVault', 'constructor', '__proto__'])('refuse the method %s', (method) => {
    const refusal = { code: 'BRIDGE_METHOD_DENIED', message: 'Unsupported Orvane Tavra bridge method' }
    // The empty parameters are acceptable in themselves, so the refusal can only be about the
    // method.
    expect(() => assertTavraBridgeParams(method as TavraBridgeMethod, {})).toThrow(expect.objectContaining(refusal))
  })
})

it('a request keeps what belongs to it, and nothing else', () => {
  const request = { kind: 'orvane-tavra-mcp-request', version: 1, id: 'r-1', agentId: 'codex', method: 'profile' }
  // The result is built from the named members, which is why token disappears without an error.
  // Null parameters count as none here, although assertTavraBridgeParams refuses null when it is
  // called directly.
  expect(assertTavraBridgeRequest({ ...request, params: null, token: 'secret' })).toEqual({ ...request, params: {} })
})
