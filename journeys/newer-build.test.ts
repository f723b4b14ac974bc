/*
 * Checks how an open page fares when the server no longer has the pieces it was built with. One
 * test cuts off the assets after the sign-in page has settled, then tries what should still work
 * and what should say that a part is gone. The other compares the built files on disk with what
 * the browser fetched around an unlock.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, inject, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, openSettings, PASSWORD } from './support/person.ts'

const journey = aVaultAndBrowser()

const MISSING = 'A part of this page is missing, most likely because the vault was updated. Load the page again.'

/** A server that was started again has only the pieces of its newer build. */
const startServerAgain = (page: Page) => page.route('**/assets/**', (route) => route.fulfill({ status: 404 }))

it('signs in on a page that was open before, and says which parts are missing', async () => {
  const { browser, vault } = journey
  const { page: phone, email } = await aNewPerson(await browser.newDevice(), vault, 'open-page@example.org')
  await addLogin(phone, 'Harbour')

  // The account and its login come from another device, so this page has loaded nothing beyond
  // what the sign-in screen brings.
  const page = await browser.newDevice()
  await page.goto(vault.origin)
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  // Pieces still on their way must arrive before the assets are cut off, or the test would depend
  // on timing.
  await page.waitForLoadState('networkidle')
  await startServerAgain(page)
  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Vault password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('option', { name: 'Harbour' }).click()
  await page.getByRole('button', { name: 'Share this item' }).click()
  await page.getByRole('dialog', { name: 'Share Harbour' }).waitFor()
  await page.keyboard.press('Escape')
  // Signing in, opening the item and the share dialog all worked without an alert, so their pieces
  // were already there.
  expect(await page.getByRole('alert').allTextContents()).toEqual([])

  await openSettings(page, 'Account')
  await page.getByRole('button', { name: 'Set up two-step sign-in' }).click()
  await page.getByText(MISSING).waitFor()
  await page.getByRole('button', { name: 'Health view' }).click()
  await page.getByText(/^Couldn't load the password-strength check, .* Reload to try again\.$/).waitFor()
  // A count of zero would tell the person that all is well, though the check never ran.
  expect(await page.getByText('0 logins need attention').count()).toBe(0)
  expect(browser.complaints).toEqual([])
})

it('has fetched every piece soon after the unlock', async () => {
  const { browser, vault } = journey
  const page = await browser.newDevice()
  const fetched = new Set<string>()
  // Attached before the page goes anywhere, so the pieces of the first load are counted too.
  page.on('requestfinished', (request) => fetched.add(request.url()))
  await aNewPerson(page, vault, 'open-vault@example.org')
  // A name with an underscore belongs to a stand-in for a Node module, which no browser needs. The pages outside the app
  // have styles of their own.
  const pieces = readdirSync(join(inject('site'), 'assets')).filter((name) => /^(?!_|pages-).*\.(js|css)$/.test(name))
  // Worked out anew at each poll. If the poll gives up, the failure lists the names still to be
  // fetched.
  const missing = () => pieces.filter((name) => !fetched.has(`${vault.origin}/assets/${name}`))
  await expect.poll(missing).toEqual([])
})
