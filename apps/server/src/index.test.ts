/** What other programs build by themselves from this server's exports, with no more than the options they know. */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { aCertificateAuthority } from '../test/certificates.ts'
import { registering } from '../test/opaque-client.ts'
import { authorisePath, MIREL_CALLBACK } from './accounts-site/test/accounts-site.ts'
import {
  AccountService,
  type AuthConfig,
  authFromEnv,
  CiphertextStore,
  createBackchannelServer,
  createOrvaneTavraServer,
  DevOutbox,
} from './index.ts'
import { aKeyBundle, anItem, aVault } from './store/test/records.ts'
import { rowsNaming } from './store/test/two-friends.ts'

let serverSetup: string
// The setup is made only after ready() has completed. All tests share it, while store, mailer and
// accounts are new for each.
beforeAll(async () => {
  await AccountService.ready()
  serverSetup = AccountService.createServerSetup()
})

let store: CiphertextStore
let mailer: DevOutbox
let accounts: AccountService
beforeEach(() => {
  // Must come before the store and the service are built, so that intervals they begin are counted
  // and moved by hand. Other timers stay real, since some tests talk to a listening server.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  store = new CiphertextStore()
  mailer = new DevOutbox()
  accounts = new AccountService({ store, serverSetup, mailer })
})
afterEach(() => {
  // Some tests close the store themselves.
  if (store.db.isOpen) store.close()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('an account service from a store, a setup and a mailer deletes an account in every room of the server', () => {
  // The vault goes straight into the store, without a server or a sign-up. The account service
  // reaches it only through the store it was built with.
  store.putVault('ada', 'ada-home', aVault())
  accounts.deleteAccount('ada')
  expect([store.holdsVault('ada'), store.isAccountDeleted('ada')]).toEqual([false, true])
})

// The second column holds functions because this table is built before beforeEach has assigned a
// store.
it.each([
  ['settings of its own', () => undefined],
  ['a store of its own', () => store],
])('a host with %s has accounts and vaults in one database, so that both are deleted together', async (_about, own) => {
  const folder = mkdtempSync(join(tmpdir(), 'host-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // The process names another database than the host's own settings do. If the server took its
  // store from the process, the vault would end up there and the check at the end would fail.
  vi.stubEnv('ORVANE_TAVRA_DB', join(folder, 'of-the-process.sqlite'))
  const env = { ORVANE_TAVRA_DB: join(folder, 'of-the-host.sqlite'), ORVANE_TAVRA_OPAQUE_SETUP: serverSetup }
  const auth = await authFromEnv(env, own())
  if (auth.mode !== 'accounts') throw new Error('accounts are on by default')
  // No store is passed, so the server has to use the one that belongs to the accounts.
  const server = createOrvaneTavraServer(undefined, { auth })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  const { accountId: userId, sessionToken } = await signUp(auth.accounts, auth.devOutbox!)
  const saved = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/api/key-bundle`, {
    method: 'PUT',
    headers: { authorization: `Bearer ${sessionToken}` },
    body: JSON.stringify({ record: aKeyBundle({ userId }) }),
  })
  expect(saved.status).toBe(200)
  // Closing the server must leave the store open, as it is still read here and closed by the test
  // itself.
  await new Promise((resolve) => server.close(resolve))
  expect(auth.accounts.store.holdsVault(userId)).toBe(true)
  auth.accounts.store.close()
})

/**
 * Goes through the whole sign-up, in which each step needs the one before: the start sends a mail,
 * whose subject carries the code after a colon, the registration gives the response from which the
 * client makes its record, and the finish returns the account and its session.
 */
async function signUp(service: AccountService, outbox: DevOutbox) {
  const email = 'ada@example.org'
  await service.signupStart({ email })
  const code = outbox.messages.at(-1)!.subject.split(': ')[1]
  const { registrationRequest, recordFor } = registering('correct horse')
  const { signupId, registrationResponse } = service.signupRegister({ email, code, registrationRequest })
  return service.signupFinish({ signupId, registrationRecord: recordFor(registrationResponse) })
}

it('a server says that it needs to know how callers prove who they are', () => {
  // The error comes when the server is built, before it could listen.
  expect(() => createOrvaneTavraServer(store)).toThrow('auth configuration is required')
})

it('a host that closes its server and then its store leaves nothing that uses the database', async () => {
  // A job that fails on the closed database may do no more than log it, so the log is watched as
  // well.
  const failures = vi.spyOn(console, 'error').mockImplementation(() => {})
  const server = createOrvaneTavraServer(store, { auth: { mode: 'accounts', accounts, devOutbox: mailer } })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  await new Promise((resolve) => server.close(resolve))
  store.close()
  // Two hours pass on the faked clock, so that an interval left running has its chance to use the
  // closed store.
  vi.advanceTimersByTime(2 * 60 * 60_000)
  expect(failures).not.toHaveBeenCalled()
  expect(vi.getTimerCount()).toBe(0)
})

it('a host that builds its server by itself deletes a large account to its end', () => {
  // Timeouts are faked here, so that the deletion goes on only when the test moves the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const server = createOrvaneTavraServer(store, { auth: { mode: 'accounts', accounts, devOutbox: mailer } })
  store.putVault('ada', 'ada-home', aVault())
  const { encryptedPayload } = anItem()
  // Each item has 800,000 characters of ciphertext, which makes 12.8 million for all 16. That is
  // too much for one go, as the rows left right after the deletion show.
  const long = { ...encryptedPayload, ciphertext: 'c2VhbGVk'.repeat(100_000) }
  for (let n = 1; n <= 16; n++) store.putItem('ada', `ada-${n}`, anItem({ id: `ada-${n}`, encryptedPayload: long }))
  accounts.deleteAccount('ada')
  expect(rowsNaming(store, 'ada-')).not.toEqual({})

  // Timeouts that are set while the clock moves run too, so a deletion in many steps can reach its
  // end here.
  vi.advanceTimersByTime(5000)
  expect(rowsNaming(store, 'ada-')).toEqual({})
  server.close()
  expect(vi.getTimerCount()).toBe(0)
})

it('an application without a client registry is Mirel, on the accounts site and on the back channel', async () => {
  const tls = await (await aCertificateAuthority()).issue({ type: 'ip', value: '127.0.0.1' })
  const auth: AuthConfig = {
    mode: 'accounts',
    accounts,
    v1: { origin: 'http://accounts.example', csrfKey: Buffer.alloc(32) },
    delegation: {
      listen: { host: '127.0.0.1', port: 0 },
      tls,
      mirelIdentity: 'DNS:mirel.example',
      redirectUri: MIREL_CALLBACK,
    },
  }
  // The back channel is built from the same settings without an error, and doesn't listen until
  // its host tells it to.
  expect(createBackchannelServer(store, { auth }).listening).toBe(false)
  const server = createOrvaneTavraServer(store, { auth })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  // Both applications send the same callback, so a different status can come only from the client
  // id.
  const signIn = async (clientId: string) =>
    (await fetch(`http://127.0.0.1:${port}${authorisePath(clientId, MIREL_CALLBACK)}`)).status
  // The site asks Mirel's visitors to sign in, and knows no other application.
  expect([await signIn('mirel'), await signIn('kol')]).toEqual([401, 400])
  await new Promise((resolve) => server.close(resolve))
})
