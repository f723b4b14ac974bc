/*
 * Follows a person through the app in a real browser: sign-up, saving and finding a login, a
 * second device, and the Back button on a phone. The tests share one server and one browser, and
 * the first two keep apart by signing up with different addresses. The first ends by searching
 * what the server wrote and what the browser sent for anything that should have been encrypted.
 * The last needs no browser and adds up the sizes of the scripts that the start page names.
 */
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, confirmRecoveryKey, PASSWORD, signIn, signUp } from './support/person.ts'

/**
 * Each value is later searched for in the server's and the browser's texts, so it must be too
 * unusual to turn up there by chance.
 */
const LOGIN = { title: 'Harbour Credit Union', username: 'maya.lindqvist', password: 'tidal-Lantern-7741-fern' }
const EMAIL = 'maya@example.org'
const PHONE = { width: 390, height: 844 }

const journey = aVaultAndBrowser()

it('leads from the first visit to a saved login, and to the same login on another device', async () => {
  const { browser, vault } = journey
  const phone = await browser.newDevice()
  const failedRequests: string[] = []
  // Listens from before the sign-up, so the check further down covers everything up to the copied
  // password.
  phone.on('requestfailed', (request) => failedRequests.push(request.url()))
  const recoveryKey = await signUp(phone, vault, EMAIL)
  await confirmRecoveryKey(phone, recoveryKey)

  await phone.getByRole('button', { name: 'Add an item' }).click()
  await phone.getByLabel('Title').fill(LOGIN.title)
  await phone.getByLabel('Username').fill(LOGIN.username)
  // Asks for the text box by its role, because a label search for this word can also match a
  // button such as "Show password".
  await phone.getByRole('textbox', { name: 'Password' }).fill(LOGIN.password)
  await phone.getByLabel('Website').fill('https://harbour.example')
  await phone.getByRole('button', { name: 'Save encrypted' }).click()
  await phone.getByText(`${LOGIN.title} saved and encrypted`).waitFor()

  await phone.getByLabel('Search vault').fill('harbour')
  await phone.getByRole('option', { name: LOGIN.title }).click()
  await phone.getByRole('button', { name: 'Copy password' }).click()
  await phone.getByText('Copied. Clipboard clears in').waitFor()
  expect(await phone.evaluate(() => navigator.clipboard.readText())).toBe(LOGIN.password)

  expect(failedRequests).toEqual([])
  await phone.keyboard.press('Control+l')
  await phone.getByRole('heading', { name: 'Sign in' }).waitFor()
  // Reads the text of the whole body, hidden elements included, so a title that is merely out of
  // sight would still be found.
  expect(await phone.textContent('body')).not.toContain(LOGIN.title)

  const laptop = await browser.newDevice()
  await signIn(laptop, vault, EMAIL)
  await laptop.getByRole('option', { name: LOGIN.title }).click()
  await laptop.getByRole('button', { name: 'Show password' }).click()
  await laptop.getByText(LOGIN.password).waitFor()

  // Taken after the laptop has shown the login, so the search covers the traffic of both devices.
  const server = vault.written()
  const requests = browser.sent.join('\n')
  // The address must be there. Otherwise the checks below would look through the wrong texts.
  expect(server).toContain(EMAIL)
  expect(requests).toContain(EMAIL)
  for (const secret of [...Object.values(LOGIN), 'harbour.example', PASSWORD, recoveryKey]) {
    expect(server).not.toContain(secret)
    expect(requests).not.toContain(secret)
  }
  expect(browser.complaints).toEqual([])
})

it('goes back on a phone without leaving the vault or losing what was typed', async () => {
  const { browser, vault } = journey
  const { page } = await aNewPerson(await browser.newDevice({ viewport: PHONE }), vault, 'back@example.org')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const question = page.getByRole('alertdialog', { name: 'Leave without saving?' })
  /** The browser's history follows what is open a moment later. Nobody presses Back as fast as this test does. */
  const historyHolds = (count: number) =>
    expect.poll(() => page.evaluate(() => history.state?.openThings ?? 0)).toBe(count)
  await addLogin(page, 'Papermill')

  await button('Edit this item').click()
  await page.getByLabel('Username').fill('maya')
  await page.goBack()
  await question.getByRole('button', { name: 'Keep editing' }).click()
  expect(await page.getByLabel('Username').inputValue()).toBe('maya')
  // Two things are open: the item and its editor. The count must be back at 2 before the next
  // Back, or that press would meet a history still being repaired.
  await historyHolds(2)
  await page.goBack()
  await question.getByRole('button', { name: 'Discard changes' }).click()
  await button('Edit this item').waitFor()
  await page.goBack()
  await button('Edit this item').waitFor({ state: 'hidden' })
  await button('Settings view').click()
  await page.getByRole('heading', { name: 'Settings' }).waitFor()
  await historyHolds(1)
  await page.goBack()
  const login = page.getByRole('option', { name: 'Papermill' })
  await login.click()
  await button('Edit this item').waitFor()
  await historyHolds(1)

  // A reload locks the vault. Back then leaves the page at once: nothing is open any more.
  await page.reload()
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  // A browser keeps history.state over a reload, so the page itself has to bring the count down to
  // 0.
  await historyHolds(0)
  expect(page.url()).toBe(`${vault.origin}/`)
  await page.goBack()
  // A new tab starts at about:blank. Landing there with one press shows that no entries of closed
  // things are left in between.
  expect(page.url()).toBe('about:blank')
  expect(browser.complaints).toEqual([])
})

it('needs less than 200 kB of script before a person can type', async () => {
  const { vault } = journey
  const page = await (await fetch(vault.origin)).text()
  // Counts the scripts that the HTML names in script tags. Pieces that the app loads later are
  // left out.
  const addresses = [...page.matchAll(/<script[^>]* src="([^"]+)"/g)].map(([, path]) => vault.origin + path)
  const answers = await Promise.all(addresses.map((url) => fetch(url, { headers: { 'accept-encoding': 'br' } })))
  // With brotli accepted, this header gives the size on the wire and not the unpacked one. A
  // response without it yields Number(null), which is 0, and the check for the smallest size then
  // fails.
  const bytes = answers.map(({ headers }) => Number(headers.get('content-length')))
  // Guards the pattern above: if it matched nothing, there would be no sizes to judge.
  expect(bytes.length).toBeGreaterThan(1)
  expect(Math.min(...bytes)).toBeGreaterThan(0)
  expect(bytes.reduce((sum, size) => sum + size)).toBeLessThan(200_000)
})
