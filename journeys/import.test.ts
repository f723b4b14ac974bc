/*
 * Uploads CSV exports to the import page and checks what becomes of their rows. The first test
 * goes through the formats of five managers, the second through a file with a row that can't be
 * taken and a login with several addresses. The third stops an import half way by leaving requests
 * unanswered, leaves and reloads the page, and then imports the same file again to save only what
 * is missing. Each test signs up a person of its own, so their items don't mix.
 */
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { aNewPerson, signIn } from './support/person.ts'

/**
 * Each entry holds the name that the page has to report, the header and one row. Every upload is
 * called export.csv, so the page can tell the manager only by the content.
 */
const EXPORTS = [
  ['Chrome / Google', 'name,url,username,password,note', 'Ferry,https://ferry.example,maya,a1,'],
  ['Apple', 'Title,URL,Username,Password,Notes,OTPAuth', 'Orchard,https://orchard.example,maya,a2,,'],
  [
    'Proton Pass',
    'type,name,url,email,username,password,note,totp,createTime,modifyTime,vault',
    'login,Lighthouse,https://light.example,,maya,a3,,,,,Home',
  ],
  [
    '1Password',
    'Title,Url,Username,Password,OTPAuth,Favorite,Archived,Tags,Notes',
    'Quarry,https://quarry.example,maya,a4,otpauth://totp/Quarry?secret=JBSWY3DPEHPK3PXP,false,false,,',
  ],
  [
    'Bitwarden',
    'folder,favorite,type,name,notes,fields,reprompt,login_uri,login_username,login_password,login_totp',
    ',,login,Tramway,,,0,https://tram.example,maya,a5,',
  ],
] as const

const journey = aVaultAndBrowser()

it('brings the logins of every supported manager, with working one-time codes', async () => {
  const { browser, vault } = journey
  const { page } = await aNewPerson(await browser.newDevice(), vault, 'import@example.org')
  await page.getByRole('button', { name: 'Import from another password manager' }).click()

  for (const [manager, header, row] of EXPORTS) {
    const file = { name: 'export.csv', mimeType: 'text/csv', buffer: Buffer.from(`${header}\n${row}\n`) }
    await page.locator('input[type=file]').setInputFiles(file)
    // The name at the end tells the rounds apart. The message of the round before, which differs
    // only in that name, can't be taken for this one.
    await page.getByText(`1 item imported and encrypted in this vault. From ${manager}.`).waitFor()
  }

  await page.getByRole('button', { name: 'View items' }).click()
  for (const title of ['Ferry', 'Orchard', 'Lighthouse', 'Quarry', 'Tramway']) {
    await page.getByRole('option', { name: title }).waitFor()
  }
  await page.getByRole('option', { name: 'Quarry' }).click()
  await page.getByRole('button', { name: 'Copy one-time code' }).click()
  // The code changes with the time, so only its form is checked: six digits. Quarry is the one row
  // that brings a secret for such codes.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toMatch(/^\d{6}$/)
  expect(browser.complaints).toEqual([])
})

it('imports what it can of an export, with one working link for a login of several addresses', async () => {
  const { browser, vault } = journey
  const { page } = await aNewPerson(await browser.newDevice(), vault, 'part@example.org')
  await page.getByRole('button', { name: 'Import from another password manager' }).click()
  // The login has three addresses in one quoted field, as they are separated by commas. The card
  // is the row that isn't taken, which leaves one item of two.
  const rows = [
    'folder,favorite,type,name,notes,fields,reprompt,login_uri,login_username,login_password,login_totp',
    ',,login,Harbour,,,0,"androidapp://example.harbour,https://harbour.example/login,https://harbour.test",maya,a1,',
    ',,card,Visa,,,0,,,,',
  ]
  const file = { name: 'export.csv', mimeType: 'text/csv', buffer: Buffer.from(`${rows.join('\n')}\n`) }
  await page.locator('input[type=file]').setInputFiles(file)
  await page.getByRole('button', { name: 'Import the rest: 1 item' }).click()
  await page.getByRole('button', { name: 'View items' }).click()
  await page.getByRole('option', { name: 'Harbour' }).click()
  const links = page.getByRole('article').getByRole('link')
  // Only the first web address becomes a link. The address of the Android app is passed over, and
  // the second web address is still shown, but as text.
  expect(await links.evaluateAll((all) => all.map((link) => (link as HTMLAnchorElement).href))).toEqual([
    'https://harbour.example/login',
  ])
  await page.getByText('https://harbour.test').waitFor()
  expect(browser.complaints).toEqual([])
})

it('asks before an import is left, says how far it came when its page was closed, and saves the rest later', async () => {
  const { browser, vault } = journey
  const { page, email } = await aNewPerson(await browser.newDevice(), vault, 'many@example.org')
  // Three requests go through. The fourth is neither continued nor answered, so it stays open and
  // the page stands still at 3 of 10 during the steps below.
  let sent = 0
  // From the fourth item on, the server never answers.
  await page.route('**/api/items/*', (route) => (++sent > 3 ? undefined : route.continue()))
  await page.getByRole('button', { name: 'Import from another password manager' }).click()
  const rows = Array.from({ length: 10 }, (_, row) => `Login ${row},https://site.example,maya,a${row},\n`)
  const csv = `name,url,username,password,note\n${rows.join('')}`
  const file = { name: 'export.csv', mimeType: 'text/csv', buffer: Buffer.from(csv) }
  await page.locator('input[type=file]').setInputFiles(file)
  await page.getByText('Importing 3 of 10…').waitFor()

  const question = page.getByRole('alertdialog', { name: 'Leave while your import runs?' })
  /** The browser's history follows a moment after something has closed. Another step before that would meet it. */
  const historyIsAt = (openThings: number) =>
    expect.poll(() => page.evaluate(() => history.state?.openThings ?? 0)).toBe(openThings)

  await page.goBack()
  await question.getByRole('button', { name: 'Stay here' }).click()
  // The question is closed again and the import is still open, which leaves one step in the
  // history for the next `goBack`.
  await historyIsAt(1)
  await page.goBack()
  await question.getByRole('button', { name: 'Leave', exact: true }).click()
  await page.getByText("Your items are still being added. Keep this page open until they're saved.").waitFor()
  // Three items are saved and more are on their way, so the list must not call the vault empty in
  // the meantime.
  expect(await page.getByText('Your vault is empty').count()).toBe(0)

  await historyIsAt(0)
  const asked: string[] = []
  // A reload during the import makes the browser ask. With a listener in place, Playwright leaves
  // the answer to it, and the reload would wait forever without `accept`.
  page.on('dialog', (dialog) => {
    asked.push(dialog.type())
    void dialog.accept()
  })
  await page.reload()
  expect(asked).toEqual(['beforeunload'])
  await signIn(page, vault, email)
  await page.getByText('Your import or restore stopped when its page was closed: 3 of 10 items were saved.').waitFor()

  // Requests have to reach the server again before the second attempt, or it would stop like the
  // first.
  await page.unroute('**/api/items/*')
  // `exact` leaves out longer names that also contain this word, such as the button used at the
  // start.
  await page.getByRole('button', { name: 'Import', exact: true }).click()
  await page.locator('input[type=file]').setInputFiles(file)
  // It is the same file as before. The three saved rows are recognised, so 10 - 3 = 7 are offered.
  await page.getByText('Your vault already has 3 of the 10 items in this file.').waitFor()
  await page.getByRole('button', { name: 'Import the rest: 7 items' }).click()
  await page.getByRole('button', { name: 'View items' }).click()
  // Ten and not thirteen: the rows that were already there haven't been added twice.
  await expect.poll(() => page.getByRole('option').count()).toBe(10)
  expect(browser.complaints).toEqual([])
})
