/*
 * Checks the settings of the server, of its authentication and of the local store, mostly with
 * tables of rows spread over a base that works. The server settings are plain values, while
 * `authFromEnv` is asynchronous and in accounts mode starts a real account service on the store it
 * is given. Those tests therefore wait until `AccountService` is ready, get a new store each and
 * close what they open. The last test works on real files, since it is about folders, permissions
 * and the one shared store.
 */
import { existsSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { AccountService } from '../accounts/account-service.ts'
import { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import { CiphertextStore } from '../store/ciphertext-store.ts'
import { authFromEnv } from './auth-settings.ts'
import { localStore } from './local-store.ts'
import { accountMegabytesFromEnv, serverSettingsFromEnv } from './server-settings.ts'

describe('the server settings', () => {
  // What an empty environment gives. A row below names only the settings in which it differs.
  const defaults = {
    port: 4174,
    bindAddress: '127.0.0.1',
    webOrigin: 'http://127.0.0.1:4173',
    allowInsecureTestKdf: false,
  }

  // Empty values must act like unset ones, so the second row expects the plain defaults.
  it.each([
    ['nothing set', {}, {}],
    ['empty values', { PORT: '', ORVANE_TAVRA_BIND: '', ORVANE_TAVRA_WEB_ORIGIN: '' }, {}],
    ['every network', { ORVANE_TAVRA_BIND: '0.0.0.0', PORT: '80' }, { bindAddress: '0.0.0.0', port: 80 }],
    ['a test run', { NODE_ENV: 'test' }, { allowInsecureTestKdf: true }],
    ['a web origin', { ORVANE_TAVRA_WEB_ORIGIN: 'https://vault.example' }, { webOrigin: 'https://vault.example' }],
  ])('with %s', (_about, env, settings) => {
    expect(serverSettingsFromEnv(env)).toEqual({ ...defaults, ...settings })
  })

  // 65536 is one above the highest TCP port. The web origin fails for its trailing slash alone, as
  // browsers send origins without one.
  it.each([
    ['ORVANE_TAVRA_BIND', 'localhost', 'ORVANE_TAVRA_BIND must be 127.0.0.1 or 0.0.0.0'],
    ['PORT', '4174a', 'PORT must be a TCP port number'],
    ['PORT', '65536', 'PORT must be a TCP port number'],
    ['NODE_ENV', 'prod', 'NODE_ENV must be production, development or test'],
    [
      'ORVANE_TAVRA_WEB_ORIGIN',
      'https://vault.example/',
      "ORVANE_TAVRA_WEB_ORIGIN must be the web vault's exact origin",
    ],
  ])('refuse %s=%s', (name, value, message) => {
    expect(() => serverSettingsFromEnv({ [name]: value })).toThrow(message)
  })
})

it('take a number of megabytes for each account, and nothing else', () => {
  expect(accountMegabytesFromEnv({})).toBeUndefined()
  expect(accountMegabytesFromEnv({ ORVANE_TAVRA_MAX_ACCOUNT_MB: '2000' })).toBe(2000)
  // The pattern wants a whole number that doesn't begin with 0, so zero, a fraction and a unit
  // each fail.
  for (const wrong of ['0', '1.5', '1 GB']) {
    const read = () => accountMegabytesFromEnv({ ORVANE_TAVRA_MAX_ACCOUNT_MB: wrong })
    expect(read).toThrow('ORVANE_TAVRA_MAX_ACCOUNT_MB must be a number of megabytes')
  }
})

describe('the authentication settings', () => {
  // The smallest environment in which the development token is accepted: the mode, a `NODE_ENV`
  // that allows it, and the token.
  const devToken = { ORVANE_TAVRA_AUTH: 'dev-token', NODE_ENV: 'development', ORVANE_TAVRA_API_TOKEN: 'secret' }
  const auth = {
    mode: 'dev-token',
    token: 'secret',
    agentLegacyUserReserve: true,
    agentShieldRequireApproval: false,
    agentApprovalCategories: false,
    production: false,
    remoteMcp: false,
  }

  // In the last row the switch for hosted MCP and its origin are both valid, yet `remoteMcp` stays
  // false in this mode.
  it.each([
    ['the development token', {}, {}],
    ['a test run', { NODE_ENV: 'test' }, {}],
    ['the older agent calls off', { ORVANE_TAVRA_AGENT_LEGACY_USER_RESERVE: '0' }, { agentLegacyUserReserve: false }],
    ['approval of every use', { TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL: '1' }, { agentShieldRequireApproval: true }],
    ['approval by category', { TAVRA_AGENT_APPROVAL_CATEGORIES: '1' }, { agentApprovalCategories: true }],
    ['hosted MCP, which stays off', { TAVRA_REMOTE_MCP: '1', PUBLIC_ORIGIN: 'https://vault.example' }, {}],
  ])('take %s', async (_about, env, settings) => {
    expect(await authFromEnv({ ...devToken, ...env })).toEqual({ ...auth, ...settings })
  })

  // The rows about `PUBLIC_ORIGIN` show that the origin is checked in this mode too, although
  // hosted MCP stays off in it. The last row has two faults, and its message tells which is found
  // first: the agent switch is checked before the mode. Unlike many other settings, the two
  // approval switches don't take an empty text for unset.
  it.each([
    ['dev-token in production', { NODE_ENV: 'production' }, 'ORVANE_TAVRA_AUTH=dev-token is not allowed outside'],
    ['dev-token without NODE_ENV', { NODE_ENV: undefined }, 'ORVANE_TAVRA_AUTH=dev-token is not allowed outside'],
    ['dev-token without a token', { ORVANE_TAVRA_API_TOKEN: '' }, 'needs ORVANE_TAVRA_API_TOKEN'],
    ['an unknown mode', { ORVANE_TAVRA_AUTH: 'none' }, 'unknown ORVANE_TAVRA_AUTH: none'],
    ['a switch that is neither 0 nor 1', { TAVRA_REMOTE_MCP: 'yes' }, 'TAVRA_REMOTE_MCP must be 0 or 1'],
    [
      'a public origin with a trailing slash',
      { TAVRA_REMOTE_MCP: '1', PUBLIC_ORIGIN: 'https://vault.example/' },
      'PUBLIC_ORIGIN must be the exact HTTPS origin when TAVRA_REMOTE_MCP=1',
    ],
    [
      'a public origin without HTTPS',
      { TAVRA_REMOTE_MCP: '1', PUBLIC_ORIGIN: 'http://vault.example' },
      'PUBLIC_ORIGIN must be the exact HTTPS origin when TAVRA_REMOTE_MCP=1',
    ],
    [
      'an empty text as the switch for approvals',
      { TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL: '' },
      'TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL must be 0 or 1',
    ],
    [
      'an empty text as the switch for categories',
      { TAVRA_AGENT_APPROVAL_CATEGORIES: '' },
      'TAVRA_AGENT_APPROVAL_CATEGORIES must be 0 or 1',
    ],
    [
      'a switch for approvals with a space before it',
      { TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL: ' 1' },
      'TAVRA_AGENT_SHIELD_REQUIRE_APPROVAL must be 0 or 1',
    ],
    [
      'a wrong agent switch, before the mode is looked at',
      { ORVANE_TAVRA_AGENT_CREDENTIALS: '2', ORVANE_TAVRA_AUTH: 'none' },
      'ORVANE_TAVRA_AGENT_CREDENTIALS must be 0 or 1',
    ],
  ])('refuse %s', async (_about, env, message) => {
    // `authFromEnv` reports errors by rejecting, so the assertion must be awaited; otherwise the
    // test could end before it is decided.
    await expect(authFromEnv({ ...devToken, ...env })).rejects.toThrow(message)
  })
})

describe('in accounts mode', () => {
  // `beforeAll` puts the real OPAQUE setup into this object. The tests spread `env` inside their
  // bodies, so they see the finished value; a table row is built earlier, when the tests are
  // collected, and would miss it.
  const env = { ORVANE_TAVRA_OPAQUE_SETUP: '', ORVANE_TAVRA_2FA_KEY: Buffer.alloc(32).toString('base64') }
  let store: CiphertextStore
  beforeAll(async () => {
    // Has to come before `createServerSetup` and before any test that starts the service.
    await AccountService.ready()
    env.ORVANE_TAVRA_OPAQUE_SETUP = AccountService.createServerSetup()
  })
  // A new store for each test, so no accounts or credentials pass from one to the next.
  beforeEach(() => {
    store = new CiphertextStore()
  })
  afterEach(() => store.close())

  it('the account service runs on the given store', async () => {
    // Signed uses need the public origin, which comes back as their `audience`.
    const signedUses = { ORVANE_TAVRA_USE_INTENT_V2: '1', PUBLIC_ORIGIN: 'https://vault.example' }
    const auth = await authFromEnv({ ...env, ...signedUses, ORVANE_TAVRA_TRUST_PROXY: '1' }, store)
    expect(auth).toMatchObject({
      mode: 'accounts',
      devOutbox: expect.any(DevOutbox),
      trustProxy: true,
      useIntentV2: { enabled: true, audience: 'https://vault.example' },
    })
    // Only narrows the type for the lines below. The assertion above has already failed if the
    // mode is another one.
    if (auth.mode !== 'accounts') return
    auth.accounts.close()
    // `toBe` asks for the same object: the service must work on the caller's store and not open
    // one of its own.
    expect(auth.accounts.store).toBe(store)
  })

  // Everything that production needs beyond `env` to start in accounts mode. Without the mail
  // settings it refuses, as a row further down shows.
  const production = {
    NODE_ENV: 'production',
    RESEND_API_KEY: 'key',
    ORVANE_TAVRA_MAIL_FROM: 'vault@example.org',
    ORVANE_TAVRA_MAIL_API_URL: 'https://mail.example',
    ORVANE_TAVRA_TRUST_PROXY: '1',
  }
  // Spread before the agent switch in its row, so there hosted MCP is on while the credentials are
  // explicitly off.
  const hosted = { TAVRA_REMOTE_MCP: '1', PUBLIC_ORIGIN: 'https://vault.example' }

  // The last row shows that hosted MCP wins over the switch: credentials can be created although
  // `ORVANE_TAVRA_AGENT_CREDENTIALS` is `0`.
  it.each([
    ['can', 'by default', {}, 'reauth_required'],
    ["can't", 'when that is off', { ORVANE_TAVRA_AGENT_CREDENTIALS: '0' }, 'agent_credentials_unavailable'],
    ["can't", 'in production by default', production, 'agent_credentials_unavailable'],
    ['can', 'in production when that is on', { ...production, ORVANE_TAVRA_AGENT_CREDENTIALS: '1' }, 'reauth_required'],
    ['can', 'wherever agents connect online', { ...hosted, ORVANE_TAVRA_AGENT_CREDENTIALS: '0' }, 'reauth_required'],
  ])('people %s create credentials for agents %s', async (_can, _where, more, code) => {
    const auth = await authFromEnv({ ...env, ...more }, store)
    if (auth.mode !== 'accounts') throw new Error('accounts mode is needed')
    // This call fails in every row, since the sign-in isn't fresh. What matters is the code:
    // `reauth_required` means that the feature is on and only the fresh sign-in is lacking,
    // `agent_credentials_unavailable` that it is off.
    const issue = () => auth.accounts.agentCredentials.issue({ accountId: 'ada', fresh: false }, {})
    expect(issue).toThrow(expect.objectContaining({ code }))
    auth.accounts.close()
  })

  // The two-step key is well-formed base64 but far too short: four characters give three bytes,
  // not 32.
  it.each([
    ['no mail provider in production', { NODE_ENV: 'production' }, 'RESEND_API_KEY and ORVANE_TAVRA_MAIL_FROM are'],
    ['half a two-step key', { ORVANE_TAVRA_2FA_KEY: 'AAAA' }, 'ORVANE_TAVRA_2FA_KEY must be base64 for exactly 32'],
    ['a damaged OPAQUE setup', { ORVANE_TAVRA_OPAQUE_SETUP: 'AAAA' }, 'the OPAQUE server setup is damaged'],
  ])('%s stops the start before there is a database', async (_about, wrong, message) => {
    // A random name that nothing has used, so a file found there afterwards could only come from
    // this call.
    const path = join(tmpdir(), `${crypto.randomUUID()}.sqlite`)
    // No store is passed, so a start that got far enough would have to open the database at this
    // path.
    await expect(authFromEnv({ ...env, ...wrong, ORVANE_TAVRA_DB: path })).rejects.toThrow(message)
    // A refused start must leave nothing behind, or the next one would find an empty vault that
    // nobody meant to begin.
    expect(existsSync(path)).toBe(false)
  })
})

it('the local store makes its folder and a file for its owner alone, and stays the only one until it is closed', () => {
  const folder = mkdtempSync(join(tmpdir(), 'vault-'))
  // Neither `new` nor `deep` exists yet, so the store has to make the whole chain of folders.
  const path = join(folder, 'new', 'deep', 'vault.sqlite')
  // Keeps the warning out of the test output and records it for the check at the end.
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  const store = localStore({ ORVANE_TAVRA_DB: path })
  // The mask drops the bits for the file type: a regular file with mode `0o100600` leaves `0o600`,
  // reading and writing for the owner and nothing for others.
  expect(statSync(path).mode & 0o777).toBe(0o600)
  // While a store is open, a second call returns it and disregards the other path.
  expect(localStore({ ORVANE_TAVRA_DB: join(folder, 'other.sqlite') })).toBe(store)
  store.close()
  // After `close` the shared store must be let go, or this call would hand back a closed database.
  const again = localStore({ ORVANE_TAVRA_DB: path })
  expect(again.db.isOpen).toBe(true)
  again.close()
  // Once, since the second start finds the vault of the first.
  expect(warned.mock.calls).toEqual([[`There was no vault yet, so a new, empty one begins in ${path}`]])
  // The spy sits on the global `console`, so it has to be taken off again for whatever runs later
  // in this file.
  warned.mockRestore()
  rmSync(folder, { recursive: true })
})
