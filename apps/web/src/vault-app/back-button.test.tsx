/*
 * Renders the whole vault in a real browser and presses Back through history.back(). Each step
 * compares the number in the history's current entry with how many things are open. The history
 * belongs to the page and outlives a test, so the clean-up closes everything and waits for the
 * first entry before it unmounts.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../components.css'
import { type DecryptedItem, encodeRecoveryKey, type VaultSession } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createDisplayPreferences } from '../lib/display-preferences.ts'
import { type App, createApp, update, updateOpen } from './app.ts'
import { lockVault } from './lock-vault.ts'
import type { Place } from './state.ts'
import { VaultApp } from './VaultApp.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const question = page.getByRole('alertdialog', { name: 'Leave without saving?' })
const title = page.getByLabelText('Title')

const items = ['Bank', 'Mail'].map((name) => ({
  record: { id: name.toLowerCase(), vaultId: 'personal', revision: 1 },
  payload: { type: 'login', title: name, password: 'tidal-Lantern-7741' },
})) as DecryptedItem[]

let app: App
let unmount: () => Promise<void>

beforeEach(async () => {
  await page.viewport(390, 844)
  app = createApp({ desktop: null })
  updateOpen(app, { items })
  update(app, { place: { view: 'unlocked' } })
  ;({ unmount } = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />))
  await expect.element(page.getByRole('option', { name: /^Bank/ })).toBeVisible()
})
afterEach(async () => {
  updateOpen(app, { isUnsaved: false, panel: null, editing: null })
  update(app, { place: { view: 'unlocked' } })
  await atEntry(0)
  await unmount()
})

/** Waits until the history is where the vault is. */
const atEntry = (openThings: number) => expect.poll(() => history.state?.openThings ?? 0).toBe(openThings)

async function editBank() {
  await page.getByRole('option', { name: /^Bank/ }).click()
  await button('Edit this item').click()
  // The item is one open thing and its editor the second.
  await atEntry(2)
}

it('closes the editor, then the item, and reopens nothing on Forward', async () => {
  await editBank()
  history.back()
  await expect.element(button('Edit this item')).toBeVisible()
  history.back()
  await expect.element(button('Close item')).not.toBeInTheDocument()
  // Listens before it calls forward(), which returns before the browser has moved.
  const wentForward = new Promise((resolve) => addEventListener('popstate', resolve, { once: true }))
  history.forward()
  // Without this wait the next check could pass at once, as the history is still at entry 0 until
  // Forward takes effect. Forward then leads to entry 1 with nothing open, and the page goes back
  // by 1 - 0 = 1.
  await wentForward
  await atEntry(0)
  expect(app.state.get().open).toMatchObject({ panel: null, editing: null })
})

it('asks before it drops typed text, however often it is pressed', async () => {
  await editBank()
  await title.fill('My bank')
  history.back()
  await expect.element(question).toBeVisible()
  // Back went from entry 2 to 1, but the changed text kept the editor open and raised the
  // question. Item, editor and question make 3, so the history gets two entries more.
  await atEntry(3)
  history.back()
  // This Back lands on entry 2 while 3 things are open, so it closes the innermost one, the
  // question, and keeps the editor with its text.
  await expect.element(question).not.toBeInTheDocument()
  await expect.element(title).toHaveValue('My bank')
  await atEntry(2)
  history.back()
  await question.getByRole('button', { name: 'Discard changes' }).click()
  await expect.element(button('Edit this item')).toBeVisible()
  // Discarding closes both the question and the editor, which leaves the item alone.
  await atEntry(1)
})

it('closes a dialog before what lies under it', async () => {
  await editBank()
  await button('Delete this item').click()
  await atEntry(3)
  history.back()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  await expect.element(title).toBeVisible()
})

it('needs one press after several panels, and none for what was closed by its own button', async () => {
  for (const name of ['Health view', 'Settings view', 'Vaults view']) await button(name).click()
  // Each panel takes the place of the one before, so three clicks leave one thing open and one
  // entry.
  await atEntry(1)
  history.back()
  await expect.element(page.getByRole('option', { name: /^Bank/ })).toBeVisible()
  await page.getByRole('option', { name: /^Mail/ }).click()
  await atEntry(1)
  await button('Close item').click()
  // Nobody pressed Back here: the page itself went back over the entry of the item that was
  // closed.
  await atEntry(0)
})

it('returns to the first entry with a lock', async () => {
  await editBank()
  await userEvent.keyboard('typed')
  lockVault(app)
  // Nothing is open in a locked vault, so the history goes back 2 - 0 = 2 entries in one step, and
  // no question holds up the lock.
  await atEntry(0)
  expect(app.state.get().place.view).toBe('locked')
})

/**
 * The bytes run from 0 to 31 × 7 = 217, so none wraps round at 256.
 */
const recoveryKey = encodeRecoveryKey(Uint8Array.from({ length: 32 }, (_, index) => index * 7))
const keyBundle = { userId: 'ada', revision: 2, recoveryWrappedUserKey: { nonce: 'new' } } as KeyBundle

it.each<[string, Place, string, () => Promise<void>]>([
  [
    'a new Recovery Key',
    { view: 'recovery-kit', kit: { recoveryKey, keyBundle } },
    'Leave your recovery key?',
    () => expect.element(page.getByLabelText('Recovery Key', { exact: true })).toBeVisible(),
  ],
  [
    'what was typed for a new account',
    { view: 'signup' },
    'Leave without an account?',
    () => page.getByLabelText('Email').fill('ada@example.org'),
  ],
])('asks before it drops %s', async (_what, place, title, start) => {
  // The session can do nothing but lock, which is enough for both places.
  app.unlocked = { session: { lock() {} } as VaultSession, keyBundle, load: Promise.resolve() }
  update(app, { place })
  await start()
  // A place with something to lose counts as one open thing, even with no panel or dialog over it.
  // Otherwise the first Back would leave the page without a question.
  await atEntry(1)
  history.back()
  const asked = page.getByRole('alertdialog', { name: title })
  await asked.getByRole('button', { name: 'Stay here' }).click()
  // Back had used up the entry, so staying has to put it back for the next press.
  await atEntry(1)
  // Compares the object itself: staying must not replace the place by a copy, which could have
  // lost what it holds.
  expect(app.state.get().place).toBe(place)
  // dispatchEvent returns false when a listener has called preventDefault, which is how a page
  // makes the browser ask before it closes or reloads. That works on a cancelable event only.
  expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false)
  history.back()
  await asked.getByRole('button', { name: 'Leave', exact: true }).click()
  await atEntry(0)
  expect(app.state.get().place).not.toBe(place)
  // After leaving, no listener objects any more, so the tab closes without a question.
  expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(true)
})

it('leads from the password of a new vault back to its Recovery Key, which nobody has seen yet', async () => {
  const kit = { recoveryKey, keyBundle, newVaultPassword: 'correct Horse 7 battery' }
  update(app, { place: { view: 'recovery-kit', kit } })
  await page.getByRole('button', { name: "I've saved it securely" }).click()
  await expect.element(page.getByLabelText('Group 1')).toBeVisible()
  // The presses lead from the check of the key's groups to the key, then to the password, and from
  // there to the key again.
  for (const heading of ['Save your recovery key', 'Create your vault', 'Save your recovery key']) {
    // Every press uses up the one entry. The next must wait until it is there again, or it would
    // leave the page.
    await atEntry(1)
    history.back()
    await expect.element(page.getByRole('heading', { name: heading })).toBeVisible()
  }
})
