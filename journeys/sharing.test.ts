import { expect, it } from 'vitest'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { addLogin, aNewPerson, openSettings } from './support/person.ts'

const journey = aVaultAndBrowser()

it('shares a vault with somebody by their sharing code, and takes it back', async () => {
  const { browser, vault } = journey
  const [{ page: ana }, { page: ben }] = await Promise.all([
    aNewPerson(await browser.newDevice(), vault, 'ana@example.org'),
    aNewPerson(await browser.newDevice(), vault, 'ben@example.org'),
  ])
  await addLogin(ana, 'Beach house Wi-Fi')

  await openSettings(ben, 'Account')
  const sharingCode = await ben.getByText(/^OT1-/).textContent()

  await ana.getByRole('button', { name: 'Vaults view' }).click()
  await ana.getByRole('button', { name: 'Share Personal vault' }).click()
  await ana.getByLabel('Recipient user ID or sharing code').fill(sharingCode!)
  await ana.getByRole('button', { name: 'Look up recipient' }).click()
  await ana.getByText('✓ Verified with their sharing code').waitFor()
  await ana.getByLabel("I've confirmed this fingerprint with them").check()
  await ana.getByRole('button', { name: 'Send encrypted share' }).click()
  await ana.getByText(/^Shared with: /).waitFor()

  const openShares = async () => {
    await ben.getByRole('button', { name: 'Items view' }).click()
    await ben.getByRole('button', { name: 'Sharing view' }).click()
  }
  await openShares()
  await ben.getByRole('button', { name: /^Accept / }).click()
  await ben.getByText('Beach house Wi-Fi').waitFor()
  await ben.getByText('Password decrypted locally').waitFor()

  await ana.getByRole('button', { name: 'Revoke' }).click()
  await ana.getByRole('dialog').waitFor({ state: 'detached' })
  await openShares()
  await ben.getByText('Nothing has been shared with you yet.').waitFor()

  // The vault has new keys by now, and Ana can still open her items.
  await ana.getByRole('button', { name: 'Items view' }).click()
  await ana.getByRole('option', { name: 'Beach house Wi-Fi' }).click()
  await ana.getByRole('button', { name: 'Show password' }).click()
  await ana.getByText('tidal-Lantern-7741').waitFor()
  expect(browser.complaints).toEqual([])
})
