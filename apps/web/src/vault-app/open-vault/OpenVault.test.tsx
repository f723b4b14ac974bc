/*
 * Draws the open vault in a browser and uses it as a person would, with clicks, keys and window
 * sizes. Each test builds an app of its own with three made-up logins and puts whatever else it
 * needs straight into the state. The tests cover the ways between items and panels, panels that
 * crash, saves that fail or finish late, and the question before a half-written item is left. No
 * vault is really unlocked: a test that saves provides a session with just the methods that the
 * save calls.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../components.css'
import type { DecryptedItem, SyncState, VaultSession } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import { describe, expect, it, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createDisplayPreferences } from '../../lib/display-preferences.ts'
import { rememberUnconfirmed } from '../account/unconfirmed-recovery-key.ts'
import { createApp, update, updateOpen } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { listenToPage } from '../page-events.ts'
import { nothingOpen } from '../state.ts'
import { OpenVault } from './OpenVault.tsx'

/**
 * Shared by all tests, so a test that needs other contents spreads an item into a new one and
 * leaves these as they are. The ids are the titles in lower case, such as 'bank'.
 */
const items = ['Bank', 'Mail', 'Shop'].map((title) => ({
  record: { id: title.toLowerCase(), vaultId: 'personal', revision: 1 },
  payload: { type: 'login', title, password: 'tidal-Lantern-7741' },
})) as DecryptedItem[]

async function showVault() {
  const app = createApp({ desktop: null })
  updateOpen(app, { items })
  // A container that is passed to render isn't put into the document by it, and without that there
  // would be no layout to measure.
  const container = document.body.appendChild(document.createElement('div'))
  container.id = 'root'
  await render(<OpenVault app={app} preferences={createDisplayPreferences().get()} />, { container })
  return app
}

/** Returns what a person sees in the place of an element, which something else may cover. */
function elementAt(locator: Locator) {
  // Takes the middle of the element: one at x 20 with a width of 100 is probed at 70. Both calls
  // count from the corner of the window, so the element has to be in sight.
  const { x, y, width, height } = locator.element().getBoundingClientRect()
  return document.elementFromPoint(x + width / 2, y + height / 2)
}

it('shows an item over the list on a phone, and leads back to its row', async () => {
  await page.viewport(390, 800)
  await showVault()
  await page.getByRole('option', { name: /^Mail/ }).click()
  // The button belongs to the list. What lies at its place is part of the open item, so the item
  // really covers the list.
  expect(elementAt(page.getByRole('button', { name: 'New item' }))?.closest('.open-item')).not.toBeNull()
  await page.getByRole('button', { name: 'Close item' }).click()
  await expect.element(page.getByRole('option', { name: /^Mail/ })).toHaveFocus()
})

it('opens every panel and item at its beginning, however far the one before was scrolled', async () => {
  await page.viewport(1280, 400)
  const app = await showVault()
  // Eighty lines are far more than a window 400 pixels high can show, so each item has something
  // to scroll.
  const notes = 'A long story.\n'.repeat(80)
  updateOpen(app, { items: items.map((item) => ({ ...item, payload: { ...item.payload, notes } })) })

  /** Scrolls what lies around a heading to its end. */
  async function scrollFrom(heading: string) {
    // Waits for the heading, then climbs to the element that scrolls: .page around a panel,
    // .open-item around an item.
    const place = (await page.getByRole('heading', { name: heading, exact: true }).findElement()).closest(
      '.page, .open-item',
    )!
    place.scrollTop = place.scrollHeight
    // Without this, the test would also pass if nothing had scrolled at all.
    expect(place.scrollTop).toBeGreaterThan(100)
  }
  const expectInSight = (heading: string) =>
    expect.element(page.getByRole('heading', { name: heading, exact: true })).toBeInViewport()

  await page.getByRole('option', { name: /^Mail/ }).click()
  await scrollFrom('Mail')
  await page.getByRole('option', { name: /^Shop/ }).click()
  await expectInSight('Shop')
  await scrollFrom('Shop')
  // From here on it goes from an item to a panel and then from panel to panel, where both places
  // have the class .page and only the key tells them apart.
  await page.getByRole('button', { name: 'Settings view' }).click()
  await expectInSight('Settings')
  await scrollFrom('Settings')
  await page.getByRole('button', { name: 'Health view' }).click()
  await expectInSight('Health')
})

it('shows no conflict copy among the pinned items while its item is there', async () => {
  const app = await showVault()
  const [bank, mail] = items as [DecryptedItem, DecryptedItem]
  const pinned = { ...bank, payload: { ...bank.payload, pinned: true } }
  // The copy takes over pinned from the payload of its item, so conflictOf is the only reason to
  // leave it out.
  const copy = { ...mail, payload: { ...pinned.payload, title: 'Copy', conflictOf: bank.record.id } }
  updateOpen(app, { items: [pinned, copy] })
  const section = page.getByRole('region', { name: 'Pinned' })
  await expect.element(section.getByRole('button', { name: 'Open Bank' })).toBeInTheDocument()
  // Says something only because Bank was found first: before the section is drawn, every button is
  // missing from it.
  await expect.element(section.getByRole('button', { name: 'Open Copy' })).not.toBeInTheDocument()
})

it('keeps the vault open when a panel can’t be drawn', async () => {
  await page.viewport(1280, 800)
  const app = await showVault()
  // React reports an error to the console even when a boundary catches it.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // A vault that is null makes the panel throw while it is being drawn, which is the case that the
  // guard is there for.
  const broken = new Map([['personal', null]]) as unknown as SyncState['vaults']
  update(app, { remote: { ...app.state.get().remote, vaults: broken } })
  await page.getByRole('button', { name: 'Vaults view' }).click()
  await expect.element(page.getByText('This page can’t be shown')).toBeVisible()
  // The cause has to go before the click, because trying again draws the panel from the same
  // state.
  update(app, { remote: { ...app.state.get().remote, vaults: new Map() } })
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByText('This page can’t be shown')).not.toBeInTheDocument()
})

it('offers to load the page again when the code of a panel is missing', async () => {
  const app = await showVault()
  // The real reload would take the test's own page away.
  app.reload = vi.fn()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Throws the error of a failed import as soon as the panel goes through the vaults. The message
  // is what marks it as missing code, so the button says "Load again" and not "Try again".
  const vaults = {
    values() {
      throw new TypeError('Failed to fetch dynamically imported module: /assets/AgentsPanel-1.js')
    },
  } as unknown as SyncState['vaults']
  update(app, { remote: { ...app.state.get().remote, vaults } })
  await page.getByRole('button', { name: 'Vaults view' }).click()
  await page.getByRole('button', { name: 'Load again' }).click()
  expect(app.reload).toHaveBeenCalled()
})

it('keeps what was typed, and says why, when it can’t be saved', async () => {
  await page.viewport(390, 800)
  const app = await showVault()
  // Enough of a session for the save to get as far as putItem, which then refuses. The failure
  // comes from the server and not from encryption.
  const session = {
    needsNewItemKey: () => false,
    vaultIds: () => ['personal'],
    updateItem: async () => items[0]!.record,
  }
  app.unlocked = { session: session as unknown as VaultSession, keyBundle: undefined! }
  vi.spyOn(app.api, 'putItem').mockRejectedValue(new Error('The server is full.'))

  await page.getByRole('option', { name: /^Bank/ }).click()
  await page.getByRole('button', { name: 'Edit this item' }).click()
  await page.getByLabelText('Title').fill('My bank')
  await userEvent.keyboard('{Enter}')
  const message = page.getByText('The server is full.')
  await expect.element(message).toBeVisible()
  await expect.element(page.getByLabelText('Title')).toHaveValue('My bank')
  // The message isn't covered by the editor.
  expect(elementAt(message)?.closest('[role=alert]')).not.toBeNull()
})

it.each([
  [390, 664],
  [1280, 800],
])('shows messages above the buttons of the editor, in a window of %i by %i', async (width, height) => {
  await page.viewport(width, height)
  const app = await showVault()
  await page.getByRole('option', { name: /^Bank/ }).click()
  await page.getByRole('button', { name: 'Edit this item' }).click()
  const buttons = await page.getByRole('button', { name: 'Cancel editing' }).findElement()
  updateOpen(app, { toast: "Sharing isn't ready yet. Try again in a moment." })
  const message = await page.getByText(/^Sharing isn't ready yet/).findElement()
  // The top of the bar that holds the buttons. Coordinates grow downwards, so the message has to
  // end at or before this value.
  const top = buttons.parentElement!.getBoundingClientRect().top
  expect(message.getBoundingClientRect().bottom).toBeLessThanOrEqual(top)
})

describe('a half-written item', () => {
  // A locator looks for its element only when it is used, so these can be made before anything is
  // drawn.
  const question = page.getByRole('alertdialog', { name: 'Leave without saving?' })
  const title = page.getByLabelText('Title')

  /** Whether the browser would ask before it closes the page. */
  const isHeldBack = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))

  async function editBank() {
    await page.viewport(1280, 800)
    const app = await showVault()
    // lockVault closes the vault only when the view isn't 'loading', 'error' or 'server-choice',
    // and the test with the lock relies on that.
    update(app, { place: { view: 'unlocked' } })
    await page.getByRole('option', { name: /^Bank/ }).click()
    await page.getByRole('button', { name: 'Edit this item' }).click()
    return app
  }

  it.each<[string, () => Promise<void>, string]>([
    ['another item', () => page.getByRole('option', { name: /^Mail/ }).click(), 'Mail'],
    ['a panel', () => page.getByRole('button', { name: 'Settings view' }).click(), 'Settings'],
    ['its item by the ×', () => page.getByRole('button', { name: 'Close editor' }).click(), 'Bank'],
    ['its item by "Cancel"', () => page.getByRole('button', { name: 'Cancel editing' }).click(), 'Bank'],
    ['what the palette offers', () => userEvent.keyboard('{Control>}k{/Control}New card{Enter}'), 'New item'],
  ])('is only left for %s when its writer says so', async (_where, leave, heading) => {
    const app = await editBank()
    // Stopped only at the very end, so this app's listeners still answer the last isHeldBack.
    const stop = listenToPage(app)
    await title.fill('My bank')
    expect(isHeldBack()).toBe(true)
    await leave()
    await question.getByRole('button', { name: 'Keep editing' }).click()
    // To stay must neither change the text nor use the question up: the same way out has to ask
    // once more.
    await expect.element(title).toHaveValue('My bank')
    await leave()
    await question.getByRole('button', { name: 'Discard changes' }).click()
    await expect.element(page.getByRole('heading', { name: heading, exact: true }).first()).toBeVisible()
    await expect.element(question).not.toBeInTheDocument()
    expect(isHeldBack()).toBe(false)
    stop()
  })

  it('is left at once when nothing has changed in it', async () => {
    await editBank()
    expect(isHeldBack()).toBe(false)
    await page.getByRole('option', { name: /^Mail/ }).click()
    await expect.element(page.getByRole('heading', { name: 'Mail' })).toBeVisible()
  })

  it('stays open when the save of an earlier item, which the person has left, succeeds', async () => {
    await page.viewport(1280, 800)
    const app = await showVault()
    const session = {
      vaultIds: () => ['personal'],
      // Returns the ids that it was given, so the save goes on with a record that fits the new
      // item.
      createItem: async (vaultId: string, id: string) => ({ id, vaultId, revision: 1 }),
      decryptItem: async () => ({ type: 'login', title: 'First' }),
    }
    app.unlocked = { session: session as unknown as VaultSession, keyBundle: undefined! }
    // Settled by hand, so the first save stays under way for as long as the test needs it to.
    const { promise: stored, resolve: store } = Promise.withResolvers<never>()
    const putItem = vi.spyOn(app.api, 'putItem').mockReturnValue(stored)

    const newItem = page.getByRole('button', { name: 'New item' })
    await newItem.click()
    await title.fill('First')
    await userEvent.keyboard('{Enter}')
    // The request has to be out before the person leaves. Otherwise there would be no earlier save
    // that could succeed later.
    await expect.poll(() => putItem).toHaveBeenCalled()
    await page.getByRole('button', { name: 'Settings view' }).click()
    // A save under way doesn't count as saved yet, so leaving still asks. To discard closes the
    // editor but doesn't call the request back.
    await question.getByRole('button', { name: 'Discard changes' }).click()
    await newItem.click()
    await title.fill('Second')
    // The first save succeeds while the second item is being typed. Its message may appear, but it
    // must not close or fill the editor that is open now.
    store(undefined as never)
    await expect.element(page.getByText('First saved and encrypted')).toBeVisible()
    await expect.element(title).toHaveValue('Second')
  })

  it('is not pushed aside by a new Recovery Key', async () => {
    const app = await editBank()
    const keyBundle = { userId: 'ada', recoveryWrappedUserKey: { nonce: 'unseen' } } as KeyBundle
    // Marked before the bundle reaches the state, because the banner asks for the state of the key
    // while it is drawn.
    rememberUnconfirmed(keyBundle)
    update(app, { remote: { ...app.state.get().remote, keyBundle } })
    const create = page.getByRole('button', { name: 'Create new recovery key' })
    // An open editor with nothing changed in it doesn't block the button. Only what is typed next
    // does.
    await expect.element(create).toBeEnabled()
    await title.fill('My bank')
    await expect.element(create).toBeDisabled()
  })

  it('is only left by the × of a new item when its writer says so', async () => {
    const app = await showVault()
    await page.getByRole('button', { name: 'New item' }).click()
    await title.fill('Gym')
    await page.getByRole('button', { name: 'Close editor' }).click()
    await question.getByRole('button', { name: 'Discard changes' }).click()
    await expect.element(title).not.toBeInTheDocument()
    // A new item has no stored item to fall back to, so the panel closes, whereas the × on an
    // edited Bank leads back to Bank.
    expect(app.state.get().open.panel).toBeNull()
  })

  it('goes with a lock, and the question with it', async () => {
    const app = await editBank()
    await title.fill('My bank')
    await page.getByRole('option', { name: /^Mail/ }).click()
    await expect.element(question).toBeVisible()
    // The lock comes while the question waits for an answer. Nobody answers it: it goes because
    // the lock starts from a new initial state and carries nothing of the open part over.
    lockVault(app)
    await expect.element(question).not.toBeInTheDocument()
    expect(isHeldBack()).toBe(false)
    expect(app.state.get().open).toEqual(nothingOpen)
  })
})
