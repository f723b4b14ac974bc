/*
 * Runs sign-up, sign-in, recovery, the second step and deletion through the page's own flows,
 * against a real account server whose clock and network the tests control. Most tests share the
 * page and account of `ada`. The first one signs her up, and later ones build on what is stored by
 * then, so the order matters. The last group turns on two-step sign-in for her and ends by
 * deleting the account, so nothing that needs her can follow it.
 */
import { generateTotp } from '@orvane-tavra/web-core'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { changeVaultPassword } from '../account/change-vault-password.ts'
import { deleteVaultAccount } from '../account/delete-vault-account.ts'
import { update } from '../app.ts'
import { saveVaultItem } from '../items/save-vault-item.ts'
import { lockVault } from '../lock-vault.ts'
import { initialState } from '../state.ts'
import { rememberSeen } from '../sync/freshness.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { aNetwork, aWebVault, PASSWORD } from '../test/a-web-vault.ts'
import { editOnboardingPassword, finishRecoveryKit } from './create-new-vault.ts'
import { signInWithRecoveryKey } from './recover-vault.ts'
import { submitSignIn } from './sign-in-flow.ts'
import { submitTwoStepCode } from './two-step-code.ts'

const email = 'ada@example.org'
const UNREACHABLE = "The server can't be reached. Check your connection and try again."
const SIGNED_OUT = 'signin: You were signed out. Sign in again to continue.'

const network = aNetwork()
let server: Awaited<ReturnType<typeof startAccountServer>>
let ada: Awaited<ReturnType<typeof aWebVault>>
let recoveryKey: string

beforeAll(async () => {
  server = await startAccountServer()
  ada = await aWebVault(server)
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))
afterEach(() => network.mend())

/**
 * Locks first, so that each attempt starts from a page that is signed out.
 */
function signIn(password = PASSWORD) {
  lockVault(ada.app, { user: true })
  return submitSignIn(ada.app, { email, password })
}

/**
 * Asks the server and not the page. Any failure of that request counts as signed out, and a
 * missing token is sent as an empty one.
 */
async function isSignedIn(token: string | null) {
  const accounts = await ada.app.loadAccounts()
  return accounts.session(token ?? '').then(Boolean, () => false)
}

it('leads from a sign-up to a vault that can hold items, although storing the vault failed at first', async () => {
  // Only the storing of vaults fails. The sign-up itself gets through, so there is a Recovery Key
  // and a key bundle already.
  network.cut((path) => path.startsWith('/api/vaults'))
  const firstChoice = 'First-choice-77'
  await ada.signUp(email, firstChoice)
  recoveryKey = ada.recoveryKey()
  expect(ada.state().error).toBe(UNREACHABLE)

  network.mend()
  const kit = { recoveryKey, keyBundle: ada.state().remote.keyBundle!, newVaultPassword: firstChoice }
  // Puts the page back to the setup step with its kit, from where the password can still be
  // edited. The Recovery Key and the key bundle in the kit are expected to stay the same.
  update(ada.app, { place: { view: 'setup', step: 'create', kit } })
  await editOnboardingPassword(ada.app, PASSWORD)
  expect(ada.state().place).toEqual({ view: 'recovery-kit', kit: { ...kit, newVaultPassword: PASSWORD } })

  // Signs in with the edited password, which shows that the change has reached the server.
  await signIn()
  expect(ada.shown()).toBe('unlocked')
  // Saving takes a vault of her own, so this fails unless the sign-in has made up for the one that
  // could not be stored.
  await saveVaultItem(ada.app, { type: 'login', title: 'Bank' }, null)
  expect(ada.shown()).toBe('unlocked')
})

it('makes no vault for somebody who is given the account of another person in the same browser', async () => {
  const ben = await aWebVault(server)
  const { accountId } = ada.state().account!
  const accounts = await ben.app.loadAccounts()
  const finishSignup = accounts.finishSignup.bind(accounts)
  // The real sign-up still runs, and only the account id in its answer is swapped for Ada's.
  vi.spyOn(accounts, 'finishSignup').mockImplementation(async (typed) => ({
    ...(await finishSignup(typed)),
    accountId,
  }))
  // This call is made to succeed, so the refusal below can't come from it.
  vi.spyOn(accounts, 'changeCredentials').mockResolvedValue(undefined as never)
  await ben.signUp('ben@example.org')
  expect(ben.shown()).toContain("This server gave you somebody else's account")
  // What this browser remembers of Ada's vault must not have been emptied on the way.
  expect(rememberSeen(accountId, {})).not.toEqual({})
})

it('keeps nothing of the open vault after a lock, and ends the session on the server', async () => {
  await signIn()
  // Token and session are read now, because the lock takes both out of the app.
  const { token } = ada.app.api
  const session = ada.app.unlocked?.session
  // Without items before the lock, an empty state after it would prove nothing.
  expect(ada.state().open.items).not.toEqual([])

  lockVault(ada.app, { user: true })
  expect(() => session?.assertUnlocked()).toThrow('vault is locked')
  expect(ada.app).toMatchObject({ unlocked: null, api: { token: null, onTaken: undefined } })
  const { generation } = ada.state()
  // Compares the whole state, so anything left over from the open vault would show. Only
  // `generation` is taken from the state itself.
  expect(ada.state()).toEqual({ ...initialState(), mode: 'accounts', place: { view: 'signin' }, generation })
  // `lockVault` isn't awaited, so the end of the session on the server is polled for.
  await expect.poll(() => isSignedIn(token)).toBe(false)
})

// The first two rows are refusals by the server and blame what was typed. The others must name
// their own reason.
it.each([
  ['a wrong password', () => signIn('wrong'), "That email and password don't match an account."],
  [
    "another's Recovery Key",
    () => signInWithRecoveryKey(ada.app, email, '0'.repeat(52), PASSWORD),
    "That email and Recovery Key don't match an account.",
  ],
  [
    'a server that is away',
    () => {
      network.cut(() => true)
      return signIn()
    },
    UNREACHABLE,
  ],
  [
    'a failure in the page',
    async () => {
      // A plain RangeError is no refusal by the server, so `refusedWith` puts its message behind
      // the words about the page.
      vi.spyOn(await ada.app.loadAccounts(), 'login').mockRejectedValueOnce(new RangeError('Out of memory.'))
      return signIn()
    },
    'This page could not sign you in. Out of memory.',
  ],
  [
    'too many tries',
    () => {
      network.limit()
      return signIn()
    },
    'Too many attempts. Wait a few minutes and try again.',
  ],
])('says why nobody is let in after %s', async (_case, attempt, sentence) => {
  await attempt()
  expect(ada.shown()).toBe(`signin: ${sentence}`)
})

// The lock falls either before there is a session at all, or when `unlocked` is set but the vault
// isn't shown yet.
it.each([
  ['before the answer', () => Promise.resolve()],
  ['while the vault is being read', () => expect.poll(() => ada.app.unlocked).toBeTruthy()],
])('shows nothing of a sign-in that a lock overtakes %s', async (_case, moment) => {
  // Not awaited, so that the lock can come in between.
  const signingIn = signIn()
  await moment()
  lockVault(ada.app)
  await signingIn
  expect(ada.shown()).toBe('signin')
  expect(ada.app).toMatchObject({ unlocked: null, api: { token: null } })
})

it('says that the session has ended, whatever was under way', async () => {
  await signIn()
  // Lets the background work end first, so that saving is what meets the ended session.
  await ada.complete()
  const accounts = await ada.app.loadAccounts()
  // Ends the session directly on the server. The page doesn't know of it until its next request.
  await accounts.logout(ada.app.api.token!)
  await saveVaultItem(ada.app, { type: 'login', title: 'Too late' }, null)
  expect(ada.shown()).toBe(SIGNED_OUT)
})

it('stays signed in when a refusal of an earlier session comes late', async () => {
  await signIn()
  await ada.complete()
  const { api } = ada.app
  const accounts = await ada.app.loadAccounts()
  await accounts.logout(api.token!)
  // Sent with the ended token, which is replaced before the refusal arrives. That refusal speaks
  // of the old token, so it must not sign out the page.
  const late = api.sync()
  api.token = 'of the session that took its place'
  await expect(late).rejects.toThrow('You signed in again meanwhile.')
  expect(ada.shown()).toBe('unlocked')
})

it('makes no new vaults while the server withholds the existing ones', async () => {
  const { api } = ada.app
  const sync = api.sync.bind(api)
  // Lets only the key bundle through. To the page this looks like an account that has keys but no
  // vaults, where it would otherwise make new ones.
  const withheld = vi.spyOn(api, 'sync').mockImplementation(async () => {
    const { changes, ...answer } = await sync()
    return { ...answer, changes: changes.filter(({ entityType }) => entityType === 'userKeyBundle') }
  })
  await signIn()
  // Waits for any background run, so that a vault it made would show up in the list below.
  await ada.app.unlocked?.completion
  expect(ada.state().open.staleWarning).toContain('older data')
  withheld.mockRestore()

  const { nextRemote } = await refreshVault(ada.app)
  // Exactly one vault of each kind. Another one would mean that the page had made new vaults while
  // the old ones were withheld.
  expect([...nextRemote.vaults.keys()]).toEqual([
    expect.stringMatching(/^personal-/),
    expect.stringMatching(/^__system-/),
  ])
})

// In the first row the vault can't be stored. In the second the request about the keys loses its
// answer, so the page can't tell whether the server took them.
it.each([
  ['storing it fails', () => network.cut((path) => path.startsWith('/api/vaults'))],
  ['the answer about its keys gets lost', () => network.loseAnswers((path) => path.endsWith('/credentials/finish'))],
])('sets a vault up again after its data was deleted, although %s at first', async (problem, fail) => {
  const eve = await aWebVault(server)
  const person = { email: `${problem.replaceAll(' ', '-')}@example.org`, password: PASSWORD }
  await eve.signUp(person.email)
  await eve.complete()
  await saveVaultItem(eve.app, { type: 'login', title: 'Bank' }, null)
  const { userId } = eve.app.api
  lockVault(eve.app, { user: true })
  // The data goes but the account stays. The next sign-in therefore succeeds, finds no key bundle
  // and goes on to make a new vault.
  server.store.deleteTavraData(userId, { operationId: crypto.randomUUID(), deletedAt: server.clock.now() })

  fail()
  await submitSignIn(eve.app, person)
  expect(eve.state().error).not.toBe('')
  network.mend()
  await submitSignIn(eve.app, person)
  await finishRecoveryKit(eve.app)
  await eve.complete()
  expect(eve.shown()).toBe('unlocked')
  // This browser has seen the deleted vault, and the new one must not be taken for older data.
  expect(eve.state().open.staleWarning).toBe('')
  expect(await saveVaultItem(eve.app, { type: 'login', title: 'Mail' }, null)).toMatchObject({ conflict: false })
})

describe('with two-step sign-in', () => {
  let secret: string
  // Codes follow the clock of the server, which the tests move, and not the real time.
  const code = () => generateTotp(secret, { timestamp: server.clock.now() }).token
  // Puts a space after the first three digits: "123456" becomes "123 456".
  const asShown = () => code().replace(/.../, '$& ')

  beforeAll(async () => {
    // A `beforeAll` runs before the outer `beforeEach`, so the time has to be moved on here as
    // well.
    server.clock.advance(15 * 60_000)
    await signIn()
    const accounts = await ada.app.loadAccounts()
    secret = (await accounts.twoStepSetup(ada.app.api.token!)).secret
    await accounts.twoStepConfirm(ada.app.api.token!, code())
  })
  // From here on each sign-in stops at the question for a code, and the tests start there.
  beforeEach(() => signIn())

  it('takes a second try at the code, and then forgets the password', async () => {
    await submitTwoStepCode(ada.app, 'wrong')
    expect(ada.shown()).toBe('two-step-signin: That code is incorrect or the sign-in has expired.')
    // The code is accepted, but then the vault can't be read. The page still asks for a code, and
    // the password must be gone from the whole state.
    network.cut((path) => path === '/api/sync')
    await submitTwoStepCode(ada.app, code())
    expect(ada.shown()).toBe(`two-step-signin: ${UNREACHABLE}`)
    expect(JSON.stringify(ada.state())).not.toContain(PASSWORD)
  })

  it('changes the password within the first minutes, and says what to do after them', async () => {
    await submitTwoStepCode(ada.app, asShown())
    expect(ada.shown()).toBe('unlocked')
    await expect(changeVaultPassword(ada.app, 'wrong', 'next')).rejects.toThrow(
      'Your current vault password is incorrect.',
    )
    await changeVaultPassword(ada.app, PASSWORD, `${PASSWORD}!`)
    // Changes the password back, since later tests sign in with it.
    await changeVaultPassword(ada.app, `${PASSWORD}!`, PASSWORD)

    // One minute more than the ten that the message allows, so even the right password is refused.
    server.clock.advance(11 * 60_000)
    await expect(changeVaultPassword(ada.app, PASSWORD, 'next')).rejects.toThrow(
      'For your safety, lock and sign in again, then change the password within 10 minutes.',
    )
  })

  it('shows a new Recovery Key after a sign-in with the old one and a code', async () => {
    // Drops the password sign-in that `beforeEach` began. The reset sets the same password again,
    // so the next test can use it.
    lockVault(ada.app, { user: true })
    await signInWithRecoveryKey(ada.app, email, recoveryKey, PASSWORD)
    await submitTwoStepCode(ada.app, code())
    expect(ada.recoveryKey()).not.toBe(recoveryKey)
    await finishRecoveryKit(ada.app)
    expect(ada.shown()).toBe('unlocked')
  })

  it('deletes the account, and what this browser remembers of it', async () => {
    const stored = new Map<string, string>()
    // Starts out empty, so the keys listed below are just those written from here on.
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, text: string) => stored.set(key, text),
      removeItem: (key: string) => stored.delete(key),
    })
    await submitTwoStepCode(ada.app, code())
    await ada.complete()
    expect([...stored.keys()]).toEqual(['orvane-tavra.lastEmail', expect.stringContaining('orvane-tavra:watermark:')])
    // A refused deletion has to leave the account as it is, or the real one below would fail.
    await expect(deleteVaultAccount(ada.app, 'wrong')).rejects.toThrow('The vault password is incorrect.')

    await deleteVaultAccount(ada.app, PASSWORD)
    expect([...stored.keys()]).toEqual([])
    expect(ada.state()).toMatchObject({ place: { view: 'signin' }, open: { toast: 'Vault deleted.' }, account: null })
  })
})
