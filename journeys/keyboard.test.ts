/** The main road without a mouse: the test types into and presses only what the keyboard has moved the focus to. */
import type { Locator } from 'playwright'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { findBarriers } from './support/barriers.ts'
import { PASSWORD, readRecoveryKey } from './support/person.ts'

/**
 * The names are the labels of the fields as well. Their order is the order of typing, so it should
 * follow the order of the form, or `moveTo` has to go all the way round.
 */
const LOGIN = { Title: 'Harbour Credit Union', Username: 'maya.lindqvist', Password: 'tidal-Lantern-7741-fern' }
const EMAIL = 'maya@example.org'

/** The focus stops some twenty times in the menus before it reaches the content. */
const MOST_STOPS = 40

const journey = aVaultAndBrowser()

it('saves a login and finds it again with the keyboard alone, on pages that shut nobody out', async () => {
  const { browser, vault } = journey
  // Without animations, so that the colours are checked in their final state.
  const page = await browser.newDevice({ reducedMotion: 'reduce' })
  const { keyboard } = page
  const button = (name: string) => page.getByRole('button', { name })

  // Enter goes to whatever has the focus, so the focus is moved first. Tab does that unless
  // another key is given.
  async function press(target: Locator, key?: 'ArrowUp') {
    await moveTo(target, key)
    await keyboard.press('Enter')
  }
  async function type(target: Locator, text: string) {
    await moveTo(target)
    await keyboard.type(text)
  }

  await page.goto(vault.origin)
  await arriveAt(page.getByRole('heading', { name: 'Sign in' }))
  await press(page.getByText('New to Orvane Tavra? Create an account'))
  await arriveAt(page.getByRole('heading', { name: 'Create your account' }))
  await type(page.getByLabel('Email'), EMAIL)
  await press(button('Send code'))
  await arriveAt(page.getByRole('heading', { name: 'Set your vault password' }))
  // The code is fetched before the focus moves, as the argument is awaited before `type` is
  // called.
  await type(page.getByLabel('Code from the email'), await vault.mailedCode(EMAIL))
  await type(page.getByLabel('Vault password'), PASSWORD)
  await type(page.getByLabel('Confirm password'), PASSWORD)
  await press(button('Create account'))

  await arriveAt(page.getByRole('heading', { name: 'Save your recovery key' }))
  const groups = (await readRecoveryKey(page)).split('-')
  await press(button("I've saved it securely"))
  await arriveAt(page.getByRole('heading', { name: 'Confirm your recovery key' }))
  // The page counts the groups from 1 and the array from 0: 'Group 4' is `groups[3]`.
  for (const number of [1, 4, 6, 8]) await type(page.getByLabel(`Group ${number}`), groups[number - 1]!)
  await press(button('Verify key'))
  await arriveAt(page.getByRole('heading', { name: 'Your vault is ready' }))
  await press(button('Open your vault'))

  await arriveAt(page.getByRole('heading', { name: 'Your vault is empty' }))
  await press(button('Add an item'))
  await arriveAt(page.getByRole('heading', { name: 'New item' }))
  for (const [field, value] of Object.entries(LOGIN)) await type(page.getByRole('textbox', { name: field }), value)
  await press(button('Save encrypted'))
  await arriveAt(page.getByText(`${LOGIN.Title} saved and encrypted`))

  await type(page.getByLabel('Search vault'), 'harbour')
  await arriveAt(page.getByRole('heading', { name: 'Search results' }))
  await press(page.getByRole('option', { name: LOGIN.Title }))
  await press(button('Copy password'))
  await arriveAt(page.getByText('Copied. Clipboard clears in'))
  // Shows that Enter on the button copied the password itself, and not just that the page said so.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(LOGIN.Password)

  await press(button('Profile menu'))
  await arriveAt(page.getByRole('menu'))
  // The items of an open menu are reached with the arrow keys, so Tab isn't used here.
  await press(page.getByRole('menuitem', { name: 'Lock vault' }), 'ArrowUp')
  await arriveAt(page.getByRole('heading', { name: 'Sign in' }))
  // Only the password is typed. The page has to remember the email of the person who locked the
  // vault.
  await type(page.getByLabel('Vault password'), PASSWORD)
  await press(button('Sign in'))
  await arriveAt(page.getByRole('option', { name: LOGIN.Title }))
  expect(browser.complaints).toEqual([])
})

/**
 * Presses the key until the target itself has the focus, and fails when it can't be reached that
 * way. It never sets the focus, since that would hide an element that the keyboard can't get to.
 */
async function moveTo(target: Locator, key = 'Tab') {
  await target.waitFor()
  // The check comes before the press, so a target that already has the focus costs none. With a
  // limit of 40, the last check follows the 39th press.
  for (let stops = 0; stops < MOST_STOPS; stops++) {
    // Compares the elements themselves. Focus on something inside the target or around it doesn't
    // count.
    if (await target.evaluate((element) => element === document.activeElement)) return
    await target.page().keyboard.press(key)
  }
  expect.fail(`${key} doesn't lead to ${target}`)
}

/** Waits for a place, and checks that the focus isn't lost and that everybody can use the page in either theme. */
async function arriveAt(place: Locator) {
  // The checks below look at the page once, without waiting, so the place has to be there first.
  await place.waitFor()
  const page = place.page()
  // The browser falls back to the body when the focused element disappears. Somebody at the
  // keyboard would then have lost their place on the page.
  const isFocusLost = await page.evaluate(() => document.activeElement === document.body)
  expect(isFocusLost, `the focus is lost at ${place}`).toBe(false)
  // An empty list means that nothing was found. Otherwise the message names the place, as the same
  // check runs at many of them.
  expect(await findBarriers(page), `at ${place}`).toEqual([])
}
