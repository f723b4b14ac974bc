/*
 * Drives one desktop app from two sides, its window and the vault that its main process gives to
 * the host, and checks that both work on the same items. The owner signs up and adds a login in
 * the page, and the commands of `host.vault` then list that login and save a second item. The page
 * shows and renames that item, and the main process reads the new title by its id. A screen lock
 * ends this access, and the database is read only after the app has quit.
 */
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, it } from 'vitest'
import { aComputer, startApp, startHere, unlockForAiApps } from './support/a-desktop.ts'
import { aVaultHost } from './support/a-vault-host.ts'
import { addLogin } from './support/person.ts'

const API_KEY = 'sk-Tidal-Lantern-7741-fern'

it('lets the main process use the vault that the owner has in the window, until a lock', async () => {
  const computer = aComputer()
  const host = aVaultHost(API_KEY)
  const app = await startApp(computer, host)
  const page = await app.page()
  await startHere(page)
  await addLogin(page, 'Harbour Credit Union')

  // Not awaited yet: the sign-in that it waits for is made by the next line.
  const closed = host.promptUnlock()
  await unlockForAiApps(app)
  await closed
  const vault = await host.vault
  const { commands, describeProviderItem } = vault
  expect(vault.state.unlocked).toBe(true)

  const [login] = await commands.dispatch(host.tester, 'items.list')
  expect(login).toMatchObject({ title: 'Harbour Credit Union' })
  const metadata = { title: 'Models', service: 'openai', endpoint: 'https://api.openai.com' }
  const saved = await commands.dispatch(host.tester, 'items.save', { vaultId: login!.vaultId, metadata })
  expect(saved).toMatchObject({ status: 'saved', item: { title: 'Models', hasSecret: true } })
  // The whole answer is searched as text, so the key would be found in any field, however deep.
  expect(JSON.stringify(saved)).not.toContain(API_KEY)

  await page.keyboard.press('Control+k')
  await page.getByRole('option', { name: 'Sync now' }).click()
  await page.getByRole('option', { name: 'Models' }).click()
  await page.getByRole('button', { name: 'Show' }).click()
  await page.getByText(API_KEY).waitFor()
  await page.getByRole('button', { name: 'Edit this item' }).click()
  await page.getByLabel('Title').fill('All models')
  await page.getByRole('button', { name: 'Save encrypted' }).click()
  await page.getByText('Saved', { exact: true }).waitFor()
  const { id } = (saved as { item: { id: string } }).item
  expect(await describeProviderItem(id)).toMatchObject({ title: 'All models', hasSecret: true })

  app.person.lockScreen()
  // No await stands between the lock and this check, so the state has to change before
  // `lockScreen` returns.
  expect(vault.state.unlocked).toBe(false)
  await expect(describeProviderItem(id)).rejects.toThrow('Vault operation unavailable.')
  await app.quit()

  // Signing up began the session of the window. The other one would stay in the owner's list of devices.
  using database = new DatabaseSync(join(computer.dataFolder, 'vault/orvane-tavra.sqlite'), { readOnly: true })
  const sessions = database.prepare("SELECT revoked_at FROM account_sessions WHERE method = 'password'").all()
  expect(sessions).toEqual([{ revoked_at: expect.any(Number) }])
})
