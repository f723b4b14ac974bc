/*
 * Takes two devices of one account through an edit conflict and then a remote sign-out. The phone
 * creates the account and the item, and the laptop signs in to the same vault. The merge joins the
 * username from the phone with the notes from the laptop, and the phone then has to catch up with
 * that result. The waits between the steps fix which device saves first, and the rest of the
 * journey depends on that order.
 */
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, openSettings, signIn } from './support/person.ts'

const journey = aVaultAndBrowser()

it('keeps both versions of an item that two devices edit, merges and pins them, and signs the other device out', async () => {
  const { browser, vault } = journey
  const { page: phone, email } = await aNewPerson(await browser.newDevice(), vault, 'two@example.org')
  await addLogin(phone, 'Papermill')
  const laptop = await browser.newDevice()
  await signIn(laptop, vault, email)

  // Both forms are open before either device saves, so both edits start from the same version.
  // Otherwise the second save would simply follow the first.
  for (const page of [phone, laptop]) {
    await page.getByRole('option', { name: 'Papermill' }).click()
    await page.getByRole('button', { name: 'Edit this item' }).click()
  }
  await phone.getByLabel('Username').fill('from the phone')
  await phone.getByRole('button', { name: 'Save encrypted' }).click()
  // The phone's save must be complete here, because the laptop later picks the username from "the
  // version saved first".
  await phone.getByText('Saved', { exact: true }).waitFor()
  await laptop.getByLabel('Notes').fill('from the laptop')
  await laptop.getByRole('button', { name: 'Save encrypted' }).click()

  await laptop.getByText('Edited on two devices').waitFor()
  await laptop.getByRole('button', { name: 'Compare versions' }).click()
  await laptop.getByRole('button', { name: 'Username from the version saved first' }).click()
  await laptop.getByRole('button', { name: 'Save merged version' }).click()
  await laptop.getByText('Merged. Both devices now have the same version.').waitFor()
  const item = laptop.getByRole('article')
  await item.getByText('from the phone').waitFor()
  await item.getByText('from the laptop').waitFor()
  // The merge leaves one item in the list, not a copy for each device.
  expect(await laptop.getByRole('option').count()).toBe(1)

  // The phone still shows the version that it saved itself, and pins the newest.
  await phone.getByRole('button', { name: 'Pin this item' }).click()
  await phone.getByRole('button', { name: 'Unpin this item' }).waitFor()
  await phone.getByRole('article').getByText('from the laptop').waitFor()
  expect(await phone.getByRole('option').count()).toBe(1)

  await openSettings(laptop, 'Devices')
  // The lookahead skips a button that begins with "Sign out of all", which would end more than the
  // one session.
  await laptop.getByRole('button', { name: /^Sign out (?!of all)/ }).click()
  await laptop.getByRole('button', { name: /^Confirm sign out/ }).click()
  await laptop.getByRole('button', { name: /^Sign out/ }).waitFor({ state: 'detached' })
  await phone.getByRole('button', { name: 'Edit this item' }).click()
  await phone.getByRole('button', { name: 'Save encrypted' }).click()
  await phone.getByText('You were signed out. Sign in again to continue.').waitFor()
  expect(browser.complaints).toEqual([])
})
