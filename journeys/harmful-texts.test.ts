/** Texts that would keep a browser busy for minutes, if it had to draw all of them. Anybody can put them into an export or a share. */
import type { Page } from 'playwright'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { aNewPerson, openSettings, signIn } from './support/person.ts'

const PHONE = { width: 390, height: 844 }
/** One letter with a great many accents, words that change direction at every letter, and two that can't be broken into lines. */
const TEXTS = [
  `Z${'\u0301'.repeat(150_000)}`,
  'a\u05d0'.repeat(100_000),
  '\u{1f3fd}'.repeat(75_000),
  '\u0e01'.repeat(100_000),
]
/**
 * Each text is both the title and the note of its row, with an empty address between them. None of
 * them contains a comma, a quote or a line break, so the fields need no quoting.
 */
const EXPORT = ['name,url,username,password,note', ...TEXTS.map((text) => `${text},,ben,a1,${text}`)]

const journey = aVaultAndBrowser()

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })

// Ben imports the texts and shares his vault, Ana accepts it, and a narrow third device signs in
// as Ben to edit and delete every item. The steps pass only if the page still answers within the
// time limits of the test.
it('lets people share, open, shorten and delete items that were written to freeze the page', async () => {
  const { browser, vault } = journey
  const [{ page: ben, email }, { page: ana }] = await Promise.all([
    aNewPerson(await browser.newDevice(), vault, 'ben@example.org'),
    aNewPerson(await browser.newDevice(), vault, 'ana@example.org'),
  ])
  await openSettings(ana, 'Account')
  // Taken from Ana's settings first, because Ben needs it to look her up.
  const sharingCode = (await ana.getByText(/^OT1-/).textContent())!

  await button(ben, 'Import from another password manager').click()
  const file = { name: 'export.csv', mimeType: 'text/csv', buffer: Buffer.from(EXPORT.join('\n')) }
  await ben.locator('input[type=file]').setInputFiles(file)
  await ben.getByText(`${TEXTS.length} items imported and encrypted in this vault.`).waitFor()

  await button(ben, 'Vaults view').click()
  await button(ben, 'Share Personal vault').click()
  await ben.getByLabel('Recipient user ID or sharing code').fill(sharingCode)
  await button(ben, 'Look up recipient').click()
  await ben.getByLabel("I've confirmed this fingerprint with them").check()
  await button(ben, 'Send encrypted share').click()
  await ben.getByText(/^Shared with: /).waitFor()
  await button(ana, 'Sharing view').click()
  await button(ana, /^Accept /).click()
  // One such line is expected for each text, so an item that got lost on the way to Ana would
  // show.
  await expect.poll(() => ana.getByText('Password decrypted locally').count()).toBe(TEXTS.length)

  const phone = await browser.newDevice({ viewport: PHONE })
  await signIn(phone, vault, email)
  // Each round deletes the item that it has opened, so the first option is one that is still left,
  // and the vault is empty after as many rounds as there are texts.
  for (const _ of TEXTS) {
    await phone.getByRole('option').first().click()
    await button(phone, 'Show password').click()
    await button(phone, 'Edit this item').click()
    const title = phone.getByLabel('Title')
    // Puts the cursor before the long text, so that the typing has to work while all of it is
    // still in the field.
    await title.press('Home')
    await title.pressSequentially('Bank ')
    // Title and note hold the same long text, so more than one such button can be there.
    // Playwright refuses to click when several match.
    await button(phone, 'Delete them').first().click()
    await title.fill('Bank')
    await button(phone, 'Save encrypted').click()
    await phone.getByRole('heading', { name: 'Bank', exact: true }).waitFor()
    await button(phone, 'Edit this item').click()
    await button(phone, 'Delete this item').click()
    await phone.getByRole('alertdialog', { name: 'Delete “Bank”?' }).getByRole('button', { name: 'Delete' }).click()
    // The form has to be gone before the next round clicks the first option.
    await title.waitFor({ state: 'detached' })
  }
  await phone.getByText('Your vault is empty').waitFor()
  expect(browser.complaints).toEqual([])
})
