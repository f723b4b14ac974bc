/*
 * Plays an owner's story across several devices that share one vault server. A phone turns on
 * two-step sign-in, a laptop gets in with a recovery code and downloads an encrypted backup, and
 * fresh accounts restore it before and after the old account is deleted. Each stage feeds the
 * next, so the order matters: the laptop needs the phone's recovery code, and the restores need
 * the laptop's file.
 */
import { readFileSync } from 'node:fs'
import { generateTotp, parseTotpInput } from '@orvane-tavra/web-core'
import type { Locator } from 'playwright'
import decodeQR from 'qr/decode.js'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, openSettings, PASSWORD, signIn } from './support/person.ts'

const journey = aVaultAndBrowser()

/** Returns what a phone reads when its camera looks at the screen. */
async function scan(picture: Locator): Promise<string> {
  const png = (await picture.screenshot()).toString('base64')
  const camera = await journey.browser.newDevice()
  // A second browser page does the PNG decoding, because decodeQR takes raw pixels and not an
  // image file.
  const { data, ...size } = await camera.evaluate(async (base64) => {
    const image = new Image()
    image.src = `data:image/png;base64,${base64}`
    await image.decode()
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d')!
    canvas.drawImage(image, 0, 0)
    const { width, height, data } = canvas.getImageData(0, 0, image.width, image.height)
    // The pixels cross over as plain numbers, four to a pixel, and become bytes again before
    // decoding: a picture of 200 by 200 gives 160,000 of them.
    return { width, height, data: [...data] }
  }, png)
  return decodeQR({ ...size, data: Uint8Array.from(data) })
}

it('uses two-step sign-in, moves a backup into a new account, and deletes the old one', async () => {
  const { browser, vault } = journey
  const { page: phone, email } = await aNewPerson(await browser.newDevice(), vault, 'old@example.org')
  await addLogin(phone, 'Northline Rail')

  // The message covers a part of the page for a moment.
  await phone.getByText('Northline Rail saved').waitFor({ state: 'detached' })

  await openSettings(phone, 'Account')
  await phone.getByRole('button', { name: 'Set up two-step sign-in' }).click()
  const secret = parseTotpInput(await scan(phone.getByRole('img', { name: 'Authenticator setup QR code' })))
  // Works out the code at the moment of the call, since a code is good only for a short time step.
  const currentCode = () => generateTotp(secret).token
  await phone.getByLabel('Current 6-digit code').fill(currentCode())
  await phone.getByRole('button', { name: 'Confirm and enable' }).click()
  const recoveryCodes = await phone
    .getByText(/^[0-9A-F]{4}-[0-9A-F]{4}-/)
    .first()
    .textContent()
  // Both ways of leaving must raise the question. Staying keeps the codes on the screen for the
  // second round and for the Done button.
  for (const leave of [() => phone.goBack(), () => phone.getByRole('button', { name: 'Devices section' }).click()]) {
    await leave()
    const question = phone.getByRole('alertdialog', { name: 'Leave your recovery codes?' })
    await question.getByRole('button', { name: 'Stay here' }).click()
  }
  await phone.getByRole('button', { name: 'Done' }).click()

  const laptop = await browser.newDevice()
  await signIn(laptop, vault, email)
  // Nineteen characters are four groups of four with three hyphens, 4 × 4 + 3, so one code is
  // typed even where the text goes on.
  await laptop.getByLabel('Authenticator or recovery code').fill(recoveryCodes!.slice(0, 19))
  await laptop.getByRole('button', { name: 'Verify and sign in' }).click()
  await laptop.getByRole('option', { name: 'Northline Rail' }).waitFor()
  await laptop.getByText('You signed in with a recovery code, and that code is used up now.').waitFor()

  // What the notice advises to somebody without their authenticator, up to the end of this journey.
  await openSettings(laptop, 'Backup')
  await laptop.getByLabel('Backup password', { exact: true }).fill('a backup password')
  await laptop.getByLabel('Confirm backup password').fill('a backup password')
  // Starts listening before the click, or a quick download could be missed. Awaiting it here would
  // hang, as the click comes after it.
  const download = laptop.waitForEvent('download')
  await laptop.getByRole('button', { name: 'Download encrypted backup' }).click()
  const backup = await download
  expect(backup.suggestedFilename()).toMatch(/^orvane-tavra-backup-\d{4}-\d\d-\d\d\.json$/)
  expect(readFileSync(await backup.path(), 'utf8')).not.toContain('Northline')

  // Checks the file first, which counts its items without importing them, then fills in the
  // password again and restores. Playwright deletes a download when its browser context closes, so
  // the laptop must stay open until the last call.
  async function restoreAs(newEmail: string) {
    const { page: other } = await aNewPerson(await browser.newDevice(), vault, newEmail)
    await openSettings(other, 'Backup')
    await other.getByLabel('Backup file').setInputFiles(await backup.path())
    await other.getByLabel('Backup password for restore').fill('a backup password')
    await other.getByRole('button', { name: 'Check this backup' }).click()
    await other.getByText(/: 1 item \(login: 1\)\. Nothing was imported\.$/).waitFor()
    await other.getByLabel('Backup password for restore').fill('a backup password')
    await other.getByRole('button', { name: 'Restore', exact: true }).click()
    await other.getByText('Backup restored.').waitFor()
    await other.getByRole('button', { name: 'Items view' }).click()
    await other.getByRole('option', { name: 'Northline Rail' }).waitFor()
  }
  await restoreAs('new@example.org')

  await openSettings(laptop, 'Advanced')
  await laptop.getByRole('button', { name: 'Delete vault' }).click()
  await laptop.getByLabel('Type DELETE to confirm').fill('DELETE')
  await laptop.getByLabel('Vault password').fill(PASSWORD)
  await laptop.getByRole('button', { name: 'Delete vault forever' }).click()
  await laptop.getByText('Vault deleted.').waitFor()
  await signIn(laptop, vault, email)
  await laptop.getByText("That email and password don't match an account.").waitFor()
  // The deleted account's address signs up anew here, so the item can come only from the backup
  // file.
  await restoreAs(email)
  expect(browser.complaints).toEqual([])
})
