/*
 * Checks that text typed into an item survives the end of a session and comes back after the next
 * sign-in. The three journeys end the editing in different ways: a sign-out from another device, a
 * lock by keyboard followed by a reload, and a step back in the browser history. They look at the
 * page for the offer to continue, and the first two also search the browser's storage for the
 * marker "unsaved-text". That marker has to be there while a draft waits and gone once it is saved
 * or discarded.
 */
import type { Page } from 'playwright'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, openSettings, PASSWORD, signIn } from './support/person.ts'

const journey = aVaultAndBrowser()

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const passwordField = (page: Page) => page.getByRole('textbox', { name: 'Password', exact: true })
/**
 * Puts local and session storage into one string, so that a single search covers both.
 */
const storedBy = (page: Page) => page.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]))

/**
 * Fills in the password alone. Where the form has no email yet, the caller must enter it first.
 */
async function signInAgain(page: Page) {
  await page.getByLabel('Vault password').fill(PASSWORD)
  await button(page, 'Sign in').click()
}

it('keeps a new login with its generated password when another device ends the session', async () => {
  const { browser, vault } = journey
  const { page: phone, email } = await aNewPerson(await browser.newDevice(), vault, 'unsaved@example.org')
  await button(phone, 'New item').click()
  await phone.getByLabel('Title').fill('Papermill')
  await phone.getByLabel('Username').fill('maya.lindqvist')
  await button(phone, 'Generate password').click()
  const password = await passwordField(phone).inputValue()
  // Makes sure that a password was really generated. With an empty field, the later comparisons
  // would prove nothing.
  expect(password).toHaveLength(20)

  const laptop = await browser.newDevice()
  await signIn(laptop, vault, email)
  await openSettings(laptop, 'Devices')
  await laptop.getByRole('button', { name: /^Sign out (?!of all)/ }).click()
  await laptop.getByRole('button', { name: /^Confirm sign out/ }).click()
  // The phone may save only after its session has ended, or the save could still succeed and leave
  // no draft to test.
  await laptop.getByRole('button', { name: /^Sign out/ }).waitFor({ state: 'detached' })

  await button(phone, 'Save encrypted').click()
  await phone.getByText('You were signed out. Sign in again to continue.').waitFor()
  const stored = await storedBy(phone)
  expect(stored).toContain('unsaved-text')
  // The marker shows that a draft is stored, and these checks show that its title, username and
  // password can't be read there as plain text.
  for (const text of [password, 'Papermill', 'maya.lindqvist']) expect(stored).not.toContain(text)

  await signInAgain(phone)
  await phone.getByText("You haven't saved “Papermill” yet.").waitFor()
  await button(phone, 'Continue editing').click()
  expect(await passwordField(phone).inputValue()).toBe(password)
  await button(phone, 'Save encrypted').click()
  await phone.getByText('Papermill saved and encrypted').waitFor()
  await button(phone, 'Show password').click()
  await phone.getByText(password).waitFor()
  // Polled, because the draft may be removed a moment after the page reports the save.
  await expect.poll(() => storedBy(phone)).not.toContain('unsaved-text')
  expect(browser.complaints).toEqual([])
})

it('keeps an edit over Ctrl+L and a reload, until it is discarded, and shows it to nobody else', async () => {
  const { browser, vault } = journey
  const { page, email } = await aNewPerson(await browser.newDevice(), vault, 'edit@example.org')
  const offer = page.getByText("Your changes to “Papermill” aren't saved yet.")
  await addLogin(page, 'Papermill')
  await button(page, 'Edit this item').click()
  await page.getByLabel('Username').fill('maya')
  // Typing goes on behind the filled text and gives "maya@mill". The lock follows the last key at
  // once, so the draft must hold even the newest letters.
  await page.keyboard.type('@mill')
  await page.keyboard.press('Control+l')
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()

  // Another account in the same browser.
  const stranger = await page.context().newPage()
  await aNewPerson(stranger, vault, 'stranger@example.org')
  await button(stranger, 'New item').waitFor()
  expect(await stranger.textContent('body')).not.toContain('Papermill')
  await stranger.close()

  await signIn(page, vault, email)
  await offer.waitFor()
  await button(page, 'Continue editing').click()
  expect(await page.getByLabel('Username').inputValue()).toBe('maya@mill')
  await page.getByLabel('Username').fill('maya@papermill')

  // While one tab has the text open, the others don't offer it.
  const secondTab = await page.context().newPage()
  await signIn(secondTab, vault, email)
  // The vault has to be on screen first, since a missing offer means nothing while the page is
  // still loading.
  await button(secondTab, 'Edit this item').waitFor()
  expect(await secondTab.textContent('body')).not.toContain("aren't saved yet")
  await secondTab.close()

  // Set up before the reload, which can bring up a dialog about leaving the page. Accepting it
  // lets the reload go on.
  page.once('dialog', (dialog) => dialog.accept())
  await page.reload()
  await signIn(page, vault, email)
  await offer.waitFor()
  await button(page, 'Discard').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
  await offer.waitFor({ state: 'detached' })
  expect(await storedBy(page)).not.toContain('unsaved-text')
  expect(browser.complaints).toEqual([])
})

it('offers what was typed when the browser went back from the vault to the questions of agents', async () => {
  const { browser, vault } = journey
  const { page } = await aNewPerson(await browser.newDevice(), vault, 'back@example.org')
  await page.goto(`${vault.origin}/agents/approvals`)
  await page.getByLabel('Email').fill('back@example.org')
  await signInAgain(page)
  await page.getByText('Open Orvane Tavra').click()
  await button(page, 'New item').click()
  await page.getByLabel('Title').fill('Papermill')
  // Goes back from inside the page, without saving or closing the form, to where "Open Orvane
  // Tavra" is offered again.
  await page.evaluate(() => history.go(-2))
  await page.getByText('Open Orvane Tavra').click()
  await page.getByText("You haven't saved “Papermill” yet.").waitFor()
  await button(page, 'Continue editing').click()
  expect(await page.getByLabel('Title').inputValue()).toBe('Papermill')
  expect(browser.complaints).toEqual([])
})
