/*
 * Draws the whole vault app in a browser and uses it as a person would. Most tests set the app's
 * state with `update` instead of going through a real sign-in, then render `VaultApp` and look at
 * what it shows. Where requests matter, a mocked `fetch` answers for the server. The last group
 * replaces Recovery Keys and shares helpers that stand in for the server, an unlocked tab and the
 * steps of confirming a key.
 */
import { type DesktopBridge, ORVANE_SERVER, type ServerChoice } from '@orvane-tavra/desktop-bridge'
import { encodeRecoveryKey, reduceSyncChanges, type VaultSession } from '@orvane-tavra/web-core'
import type { ItemRecord, KeyBundle } from '@orvane-tavra/web-core/records'
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { type RenderResult, render } from 'vitest-browser-react'
import { aVault } from '../../../../packages/web-core/test/a-vault.ts'
import { createDisplayPreferences } from '../lib/display-preferences.ts'
import { replaceRecoveryKey } from './account/replace-recovery-key.ts'
import { rememberUnconfirmed } from './account/unconfirmed-recovery-key.ts'
import { createApp, update } from './app.ts'
import { bootVaultApp } from './entry/boot-vault-app.ts'
import { lockVault } from './lock-vault.ts'
import { VaultApp } from './VaultApp.tsx'

afterEach(() => vi.restoreAllMocks())

it('starts again after a failure, and forgets what was typed when the vault is locked', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch')
  // The first request fails, and later ones reach the implementation below. So the app can't start
  // until "Try again" is pressed.
  fetch.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  fetch.mockImplementation(async () => Response.json({ mode: 'accounts' }))
  const app = createApp({ desktop: null })
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  void bootVaultApp(app)
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent("The server can't be reached. Check your connection and try again.")
  await page.getByRole('button', { name: 'Try again' }).click()

  const password = page.getByLabelText('Vault password')
  await password.fill('half typed')
  // The shortcut locks the vault. A password field is on screen afterwards too, so the test looks
  // at its value and not at whether it is there.
  await userEvent.keyboard('{Control>}L{/Control}')
  await expect.element(password).toHaveValue('')
})

it.each([
  ['where they have no account', { mode: 'accounts', place: { view: 'signin' } }],
  ['that has no accounts at all', { mode: 'dev-token', place: { view: 'locked' } }],
] as const)('lets the person leave a server %s', async (_which, state) => {
  // Each of the bridge's `on…` functions takes a listener and returns a function that removes it.
  // This one does neither, but can be called in the same way.
  const none = () => () => {}
  const desktop: Partial<DesktopBridge> = { apiUrl: '', onLock: none, onNewItem: none, onDeepLink: none }
  const app = createApp({ desktop: desktop as DesktopBridge })
  update(app, state)
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await page.getByText('Choose another server').click()
  await expect.element(page.getByRole('heading', { name: 'Choose your server' })).toBeVisible()
})

it('leads a new install to this computer while there is no hosted server', async () => {
  const app = createApp({ desktop: null })
  // The state names the hosted server as the choice. The screen should still have this computer
  // checked and leave the address empty, not fill in that server.
  update(app, { place: { view: 'server-choice' }, serverChoice: { mode: 'remote', url: ORVANE_SERVER } })
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await expect.element(page.getByLabelText('This computer only')).toBeChecked()
  await expect.element(page.getByLabelText('Server HTTPS URL')).toHaveValue('')
})

it.each<[string, ServerChoice, RegExp]>([
  ['by mail from a server elsewhere', { mode: 'remote', url: 'https://vault.example' }, /We'll email you a 6-digit/],
  ['on this device for a vault on this computer', { mode: 'local' }, /You'll get a sign-up code on this device/],
])('tells in the desktop window that the sign-up code comes %s', async (_way, serverChoice, promise) => {
  const none = () => () => {}
  const desktop = { apiUrl: '', onLock: none, onNewItem: none, onDeepLink: none } as Partial<DesktopBridge>
  vi.stubGlobal('orvaneTavraDesktop', desktop)
  // `restoreAllMocks` doesn't take back a stubbed global, so without this the later tests would
  // find a desktop bridge too.
  onTestFinished(() => void vi.unstubAllGlobals())
  const app = createApp()
  update(app, { mode: 'accounts', place: { view: 'signup' }, serverChoice })
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await expect.element(page.getByText(promise)).toBeVisible()
})

it('promises nothing of a vault on this computer that needs a server elsewhere', async () => {
  const app = createApp({ desktop: null })
  app.unlocked = { ...(await aVault({ userId: 'uma' })), load: Promise.resolve() }
  // Makes a new response for each request, since the body of a response can be read only once.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json([]))
  update(app, { mode: 'accounts', place: { view: 'unlocked' }, serverChoice: { mode: 'local' } })
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await expect.element(page.getByText('Stays on this computer only')).toBeVisible()
  await expect.element(page.getByText(/on mobile|Share items/)).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Agents view' }).click()
  await expect.element(page.getByText(/such as ChatGPT, can’t reach it/)).toBeVisible()
})

it('ends a sign-in that was cancelled while the server still checked the code', async () => {
  // The answer to the code stays open until `accept` is called, which gives the test time to
  // cancel in between.
  const { promise: checked, resolve: accept } = Promise.withResolvers<Response>()
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({}))
  // Holds back the first request, the one that sends the code. Later ones, such as the logout, are
  // answered at once.
  fetch.mockReturnValueOnce(checked)
  const app = createApp({ desktop: null })
  const place = { view: 'two-step-signin', email: 'ada@example.org', challengeToken: 'challenge' } as const
  update(app, { mode: 'accounts', place: { ...place, secret: { password: 'typed before' } } })
  app.api.token = null
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await page.getByLabelText('Authenticator or recovery code').fill('123456')
  await userEvent.keyboard('{Enter}')
  // Without this wait, the cancel could come before the code was sent, and there would be no late
  // answer to deal with.
  await expect.poll(() => fetch).toHaveBeenCalled()
  await page.getByText('Cancel sign-in').click()

  accept(Response.json({ sessionToken: 'late', accountId: 'ada', expiresAt: '' }))
  // The server has opened a session that nobody wants any more. The logout has to carry the token
  // of that late answer, as the app itself keeps none.
  const headers = expect.objectContaining({ authorization: 'Bearer late' })
  const logout = { method: 'POST', headers, body: '{}', keepalive: true }
  await expect.poll(() => fetch).toHaveBeenLastCalledWith(`${location.origin}/api/auth/logout`, logout)
  expect(app).toMatchObject({ unlocked: null, api: { token: null } })
  await expect.element(page.getByRole('heading', { name: 'Sign in' })).toBeVisible()
})

it('keeps nothing in memory of what was on screen before a lock', async () => {
  const app = createApp({ desktop: null })
  // The kit is made in a function of its own, so that no variable of the test keeps it alive. The
  // test holds only the weak reference.
  function showKit() {
    const kit = { recoveryKey: 'ABCD-EFGH', keyBundle: {} as KeyBundle }
    update(app, { place: { view: 'recovery-kit', kit } })
    return new WeakRef(kit)
  }
  const kit = showKit()
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await expect.element(page.getByText('ABCD - EFGH')).toBeVisible()
  lockVault(app)
  // Waits until the lock screen is drawn. Before that, the recovery kit's screen could still hold
  // the kit.
  await expect.element(page.getByRole('heading', { name: 'Welcome back' })).toBeVisible()
  // A weak reference is emptied only when garbage is collected, so the test asks the browser for
  // that over its DevTools protocol.
  await cdp().send('HeapProfiler.collectGarbage')
  expect(kit.deref()).toBeUndefined()
})

it.each([
  ['a vault with items', 'vault', false],
  ['a vault that only holds what the app keeps for itself', '__system', true],
])('after a new Recovery Key for %s, asks for a first password only if there is none', async (_what, vaultId, asks) => {
  const app = createApp({ desktop: null })
  const items = new Map([['one', { id: 'one', vaultId, deleted: false } as ItemRecord]])
  const keyBundle = { userId: 'ada', recoveryWrappedUserKey: { nonce: 'n' } } as KeyBundle
  // The bytes are 0, 7, 14 and so on up to 217, so the key is the same in every run and each value
  // fits in a byte.
  const recoveryKey = encodeRecoveryKey(new Uint8Array(32).map((_, index) => index * 7))
  update(app, {
    remote: { ...app.state.get().remote, items },
    place: { view: 'recovery-kit', kit: { recoveryKey, keyBundle } },
  })
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await page.getByRole('button', { name: "I've saved it securely" }).click()
  // The screen counts groups from 1 and the array from 0: group 4 is `split('-')[3]`.
  for (const number of [1, 4, 6, 8]) {
    await page.getByLabelText(`Group ${number}`).fill(recoveryKey.split('-')[number - 1]!)
  }
  await page.getByRole('button', { name: 'Verify key' }).click()
  await expect.element(page.getByRole('heading', { name: 'Your vault is ready' })).toBeVisible()
  // The heading above is already visible, so a missing text means that the screen doesn't ask, not
  // that it isn't drawn yet.
  expect(page.getByText(/^Save your first password/).query() !== null).toBe(asks)
})

it.each([
  ['recover', 'Recovery key'],
  ['signup', 'Email'],
] as const)('shows the error of the last try on the screen "%s" only until something is typed', async (view, field) => {
  const app = createApp({ desktop: null })
  // Starts with the error already in the app's state, as a failed try would leave it. One typed
  // letter has to take it away.
  update(app, { mode: 'accounts', place: { view }, error: 'That was wrong.' })
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('That was wrong.')
  await page.getByLabelText(field).fill('a')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

describe('a new Recovery Key', () => {
  const recoveryCode = encodeRecoveryKey(Uint8Array.from({ length: 32 }, (_, index) => index * 7))

  /** Stands in for a server that accepts everything, and has the last key bundle that it was sent. */
  function acceptEverything() {
    let changes: object[] = []
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (_url, init) => {
      // A request without a body reads the changes. One with a body writes, and gets its own body
      // back as the answer.
      if (!init?.body) return Response.json({ changes })
      const body = JSON.parse(`${init.body}`)
      const { record = {} } = body
      // Of all that is written, only records with a `userId` are kept. Each replaces the one
      // before, so the list holds at most one change.
      if (record.userId) {
        changes = [{ seq: 1, entityType: 'userKeyBundle', entityId: record.userId, revision: record.revision, record }]
      }
      return Response.json(body)
    })
  }

  it('is shown only to somebody who knows the vault password', async () => {
    const app = createApp({ desktop: null })
    const vault = await aVault({ userId: 'uma' })
    acceptEverything()
    app.unlocked = { ...vault, load: Promise.resolve() }
    // Marks the key bundle as unconfirmed, for which the vault offers "Create new recovery key".
    rememberUnconfirmed(vault.keyBundle)
    update(app, { place: { view: 'unlocked' }, remote: reduceSyncChanges({ keyBundle: vault.keyBundle }, []) })

    const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
    await page.getByRole('button', { name: 'Create new recovery key' }).click()
    const dialog = page.getByRole('dialog', { name: 'Re-enter your vault password' })
    await dialog.getByLabelText('Vault password').fill('a guess')
    await dialog.getByRole('button', { name: 'Continue' }).click()
    await expect.element(dialog.getByRole('alert')).toBeVisible()
    // The wrong guess was turned down without a single request, so the password is checked on the
    // device.
    expect(fetch).not.toHaveBeenCalled()
    await dialog.getByLabelText('Vault password').fill(vault.password)
    await dialog.getByRole('button', { name: 'Continue' }).click()
    await expect.element(page.getByRole('heading', { name: 'Save your recovery key' })).toBeVisible()
  })

  /** The web vault in a tab of its own, in front of a server that accepts everything. */
  function openTab() {
    const app = createApp({ desktop: null })
    // Answers the question for the password, so that `replaceRecoveryKey` goes on without a
    // dialog.
    vi.spyOn(app.passwordPrompt, 'ask').mockResolvedValue('their password')
    acceptEverything()
    const keyBundle = { userId: app.api.userId, revision: 1 } as KeyBundle
    // The code is the same each time, so `confirmKey` can type it for any key. The random nonce
    // and ciphertext make every key bundle a different one.
    const regenerateRecoveryKey = async () => {
      const recoveryWrappedUserKey = { nonce: crypto.randomUUID(), ciphertext: crypto.randomUUID() }
      return { recoveryCode, keyBundle: { ...keyBundle, recoveryWrappedUserKey } }
    }
    function unlock() {
      // The session is no real one. These members answer as one without any vaults, and the cast
      // below lets it pass as a `VaultSession`.
      const noVaults = {
        vaultIds: () => [],
        heldVaultRecords: () => [],
        async takeVaultRecords() {},
        assertUnlocked() {},
      }
      const session = { userId: keyBundle.userId, regenerateRecoveryKey, lock() {}, ...noVaults }
      app.unlocked = { session: session as unknown as VaultSession, keyBundle, load: Promise.resolve() }
      update(app, { place: { view: 'unlocked' } })
    }
    unlock()
    return { app, unlock }
  }

  // Goes from the kit's screen through the four groups that it asks for into the vault. The wait
  // at the end lets the tests look at the open vault right after.
  async function confirmKey(page: RenderResult) {
    await page.getByRole('button', { name: "I've saved it securely" }).click()
    const groups = recoveryCode.split('-')
    for (const number of [1, 4, 6, 8]) await page.getByLabelText(`Group ${number}`).fill(groups[number - 1]!)
    await page.getByRole('button', { name: 'Verify key' }).click()
    await page.getByRole('button', { name: 'Open your vault' }).click()
    await expect.element(page.getByRole('button', { name: 'New item' })).toBeVisible()
  }

  it('can be replaced by another when a lock came before it was confirmed', async () => {
    const { app, unlock } = openTab()
    // The lock may end it before it has refreshed the list.
    replaceRecoveryKey(app).catch(() => {})
    const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
    await expect.element(page.getByRole('heading', { name: 'Save your recovery key' })).toBeVisible()
    // Locks while the first key is on screen and still unconfirmed. The unlock below puts a
    // session with the earlier key bundle back in place.
    lockVault(app)

    unlock()
    await page.getByRole('button', { name: 'Create new recovery key' }).click()
    await confirmKey(page)
    // The offer goes away once the second key is confirmed, although the first one never was.
    await expect.element(page.getByRole('button', { name: 'Create new recovery key' })).not.toBeInTheDocument()
  })

  it('stays unconfirmed when its owner confirms the previous key in another tab', async () => {
    const { app } = openTab()
    await replaceRecoveryKey(app)
    const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
    // The second tab is another app in the same page. `acceptEverything` runs again with it, so
    // from here on `fetch` answers from a new, empty list.
    const other = openTab()
    await replaceRecoveryKey(other.app)
    // Takes the list before the lock, while it still has the second tab's key bundle.
    const { remote } = other.app.state.get()
    lockVault(other.app)

    // A refresh has brought the newest key bundle by now.
    update(app, { remote })
    await confirmKey(page)
    // The code typed was right for the kit on this page, but the newest key bundle belongs to the
    // other tab's key. So the offer has to stay.
    await expect.element(page.getByRole('button', { name: 'Create new recovery key' })).toBeVisible()
  })
})
