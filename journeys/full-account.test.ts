/*
 * Fills an account that may store 1 MB and checks both places where that shows: an import that
 * stops part of the way, and a single item that can't be saved. The import has to come first,
 * since it uses up the room that the single item then lacks.
 */
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { aNewPerson } from './support/person.ts'

const FULL =
  'Your account has used up the 1 MB that it can store on this server, so nothing more can be saved. Deleting items frees no room: ask whoever runs the server for more.'

const journey = aVaultAndBrowser({ ORVANE_TAVRA_MAX_ACCOUNT_MB: '1' })

it('says when an account is full, and keeps what was typed', async () => {
  const { browser, vault } = journey
  const { page } = await aNewPerson(await browser.newDevice(), vault, 'full@example.org')
  await page.getByRole('button', { name: 'Import from another password manager' }).click()
  // Five characters 60,000 times make 300,000 for each item. Three items are about 900 kB of plain
  // text, yet only two are expected to fit, so what is stored takes more room than the text.
  const notes = 'long '.repeat(60_000)
  const rows = ['Ferry', 'Orchard', 'Quarry'].map((name) => `${name},https://site.example,maya,a1,${notes}\n`)
  const csv = `name,url,username,password,note\n${rows.join('')}`
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'a.csv', mimeType: 'text/csv', buffer: Buffer.from(csv) })
  await page.getByText(`Saved 2 of 3 items, then there was no room left. ${FULL}`).waitFor()

  await page.getByRole('button', { name: 'New item' }).click()
  await page.getByLabel('Title').fill('Tramway')
  await page.getByRole('textbox', { name: 'Password' }).fill('tidal-Lantern-7741')
  await page.getByLabel('Notes').fill(notes)
  await page.getByRole('button', { name: 'Save encrypted' }).click()
  // The message of the import ends with the same words. `exact` keeps it from matching here.
  await page.getByText(FULL, { exact: true }).waitFor()
  expect(await page.getByLabel('Title').inputValue()).toBe('Tramway')
  expect(browser.complaints).toEqual([])
})
