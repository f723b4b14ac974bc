/*
 * Shares a vault and a single login between two people, each on a device of their own. The
 * recipient's sharing code goes from one page to the other, and the sender looks the recipient up
 * by it and confirms the key. The first test accepts a whole vault and then takes it back. The
 * second sends one login and opens it through the client library, because a page shows only part
 * of what was sent.
 */
import { decryptItemRecords, reduceSyncChanges, unlockVault } from '@orvane-tavra/web-core'
import { AccountClient, apiForSession } from '@orvane-tavra/web-core/accounts'
import { acceptSharedItem, ensureSharingIdentity } from '@orvane-tavra/web-core/sharing-workflow'
import type { Page } from 'playwright'
import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, openSettings, PASSWORD } from './support/person.ts'

const journey = aVaultAndBrowser()

/** Looks up somebody in the open share dialog by their sharing code, and confirms their key. */
async function chooseRecipient(page: Page, sharingCode: string) {
  await page.getByLabel('Recipient user ID or sharing code').fill(sharingCode)
  await page.getByRole('button', { name: 'Look up recipient' }).click()
  // The confirmation is ticked after the lookup has checked the key against the code, so a wrong
  // code stops the helper here.
  await page.getByText('✓ Verified with their sharing code').waitFor()
  await page.getByLabel("I've confirmed this fingerprint with them").check()
}

/**
 * Leaves the page in the settings, so a caller who goes on with it has to open another view first.
 */
async function readSharingCode(page: Page) {
  await openSettings(page, 'Account')
  return (await page.getByText(/^OT1-/).textContent())!
}

it('shares a vault with somebody by their sharing code, and takes it back', async () => {
  const { browser, vault } = journey
  const [{ page: ana }, { page: ben }] = await Promise.all([
    aNewPerson(await browser.newDevice(), vault, 'ana@example.org'),
    aNewPerson(await browser.newDevice(), vault, 'ben@example.org'),
  ])
  await addLogin(ana, 'Beach house Wi-Fi')

  const sharingCode = await readSharingCode(ben)
  await ana.getByRole('button', { name: 'Vaults view' }).click()
  await ana.getByRole('button', { name: 'Share Personal vault' }).click()
  await chooseRecipient(ana, sharingCode)
  await ana.getByRole('button', { name: 'Send encrypted share' }).click()
  await ana.getByText(/^Shared with: /).waitFor()

  // Goes by way of the items, so the sharing view is opened anew even when it is already showing.
  // The second call needs that to notice the revoked share.
  const openShares = async () => {
    await ben.getByRole('button', { name: 'Items view' }).click()
    await ben.getByRole('button', { name: 'Sharing view' }).click()
  }
  await openShares()
  await ben.getByRole('button', { name: /^Accept / }).click()
  await ben.getByText('Beach house Wi-Fi').waitFor()
  await ben.getByText('Password decrypted locally').waitFor()

  await ana.getByRole('button', { name: 'Revoke' }).click()
  // The dialog goes away when the revoking is done. Without this wait, Ben could look while the
  // share still stands.
  await ana.getByRole('dialog').waitFor({ state: 'detached' })
  await openShares()
  await ben.getByText('Nothing has been shared with you yet.').waitFor()

  // The vault has new keys by now, and Ana can still open her items.
  await ana.getByRole('button', { name: 'Items view' }).click()
  await ana.getByRole('option', { name: 'Beach house Wi-Fi' }).click()
  await ana.getByRole('button', { name: 'Show password' }).click()
  // The login was added without naming a password, so this is the default of `addLogin`.
  await ana.getByText('tidal-Lantern-7741').waitFor()
  expect(browser.complaints).toEqual([])
})

/** Opens, with no page in between, everything that the one item shared with somebody holds. */
async function readSharedItem(email: string) {
  const baseUrl = journey.vault.origin
  const signedIn = await new AccountClient({ baseUrl }).login({ email, password: PASSWORD })
  // An account with two-step sign-in gets an answer without a session token, and the steps below
  // need one.
  if (!('sessionToken' in signedIn)) throw new Error('this account has two-step sign-in')
  const api = apiForSession(signedIn, { baseUrl })
  const { changes } = await api.sync()
  // Keeps the vault records out of all changes. The empty array drops the others and lets the type
  // checker see vault records alone.
  const vaultRecords = changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))
  const session = await unlockVault(PASSWORD, (await api.getKeyBundle())!, vaultRecords, { adapter: 'js' })
  // The changes are first reduced to the present state, so an item that was changed several times
  // is decrypted once, in its latest form.
  const decryptedItems = await decryptItemRecords(session, [...reduceSyncChanges({}, changes).items.values()])
  const { privateIdentity } = await ensureSharingIdentity({ api, session, decryptedItems })
  // Takes the first share, so the account should have exactly one. With none, reading its itemId
  // throws.
  const [share] = await api.listIncomingItemShares()
  return acceptSharedItem({ api, itemId: share!.itemId, recipientPrivateIdentity: privateIdentity })
}

it('shares a login whose password was changed twice, and nothing of what it was before', async () => {
  const { browser, vault } = journey
  const [{ page: ana }, { page: ben, email }] = await Promise.all([
    aNewPerson(await browser.newDevice(), vault, 'anna@example.org'),
    aNewPerson(await browser.newDevice(), vault, 'benno@example.org'),
  ])
  const sharingCode = await readSharingCode(ben)
  await addLogin(ana, 'Papermill', 'used-everywhere-1')
  for (const password of ['refused-by-the-site-2', 'tidal-Lantern-7741']) {
    await ana.getByRole('button', { name: 'Edit this item' }).click()
    await ana.getByRole('textbox', { name: 'Password' }).fill(password)
    await ana.getByRole('button', { name: 'Save encrypted' }).click()
    // The button comes back when the editor has closed, so the next round doesn't start in the
    // middle of saving.
    await ana.getByRole('button', { name: 'Edit this item' }).waitFor()
  }
  // Previous values count from the newest. The password went from "used-everywhere-1" to
  // "refused-by-the-site-2" to the present one, so number 2 is the very first.
  await ana.getByRole('button', { name: 'Show previous value 2' }).click()
  await ana.getByText('used-everywhere-1').waitFor()

  // Shared from the editor, where Ana is writing a note.
  await ana.getByRole('button', { name: 'Edit this item' }).click()
  await ana.getByLabel('Notes').fill('for both of us')
  await ana.getByRole('button', { name: 'Share this item' }).click()
  await chooseRecipient(ana, sharingCode)
  const share = ana.getByRole('button', { name: 'Send encrypted share' })
  // The recipient is already confirmed, so what still holds the button back is the old passwords
  // that the item keeps.
  expect(await share.isDisabled()).toBe(true)
  await ana.getByText('This item still keeps 2 previous passwords').waitFor()
  await ana.getByLabel("I've used the new password and it works").check()
  await share.click()
  await ana.getByText(/^Shared with: /).waitFor()
  // Closes the dialog and returns to the editor, where the note is still waiting to be saved.
  await ana.getByRole('button', { name: 'Cancel sharing' }).click()
  await ana.getByRole('button', { name: 'Save encrypted' }).click()
  await ana.getByRole('article').getByText('for both of us').waitFor()
  // Sharing from an open editor and saving afterwards must leave one item, not a second copy.
  expect(await ana.getByRole('option').count()).toBe(1)

  const { payload } = await readSharedItem(email)
  expect(payload).toMatchObject({ title: 'Papermill', password: 'tidal-Lantern-7741', notes: 'for both of us' })
  // Searches the whole payload as text, so an old password would be found in any field, a history
  // included.
  expect(JSON.stringify(payload)).not.toMatch(/used-everywhere|refused-by/)
  expect(browser.complaints).toEqual([])
})
