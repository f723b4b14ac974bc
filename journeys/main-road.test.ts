import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { confirmRecoveryKey, PASSWORD, signIn, signUp } from './support/person.ts'

const LOGIN = { title: 'Harbour Credit Union', username: 'maya.lindqvist', password: 'tidal-Lantern-7741-fern' }
const EMAIL = 'maya@example.org'

const journey = aVaultAndBrowser()

it('leads from the first visit to a saved login, and to the same login on another device', async () => {
  const { browser, vault } = journey
  const phone = await browser.newDevice()
  const recoveryKey = await signUp(phone, vault, EMAIL)
  await confirmRecoveryKey(phone, recoveryKey)

  await phone.getByRole('button', { name: 'Add an item' }).click()
  await phone.getByLabel('Title').fill(LOGIN.title)
  await phone.getByLabel('Username').fill(LOGIN.username)
  await phone.getByRole('textbox', { name: 'Password' }).fill(LOGIN.password)
  await phone.getByLabel('Website').fill('https://harbour.example')
  await phone.getByRole('button', { name: 'Save encrypted' }).click()
  await phone.getByText(`${LOGIN.title} saved and encrypted`).waitFor()

  await phone.getByLabel('Search vault').fill('harbour')
  await phone.getByRole('option', { name: LOGIN.title }).click()
  await phone.getByRole('button', { name: 'Copy password' }).click()
  await phone.getByText('Copied. Clipboard clears in').waitFor()
  expect(await phone.evaluate(() => navigator.clipboard.readText())).toBe(LOGIN.password)

  await phone.keyboard.press('Control+l')
  await phone.getByRole('heading', { name: 'Sign in' }).waitFor()
  expect(await phone.textContent('body')).not.toContain(LOGIN.title)

  const laptop = await browser.newDevice()
  await signIn(laptop, vault, EMAIL)
  await laptop.getByRole('option', { name: LOGIN.title }).click()
  await laptop.getByRole('button', { name: 'Show password' }).click()
  await laptop.getByText(LOGIN.password).waitFor()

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

it('needs less than 200 kB of script before a person can type', async () => {
  const { vault } = journey
  const page = await (await fetch(vault.origin)).text()
  const addresses = [...page.matchAll(/<script[^>]* src="([^"]+)"/g)].map(([, path]) => vault.origin + path)
  const answers = await Promise.all(addresses.map((url) => fetch(url, { headers: { 'accept-encoding': 'br' } })))
  const bytes = answers.map(({ headers }) => Number(headers.get('content-length')))
  expect(bytes.length).toBeGreaterThan(1)
  expect(Math.min(...bytes)).toBeGreaterThan(0)
  expect(bytes.reduce((sum, size) => sum + size)).toBeLessThan(200_000)
})
