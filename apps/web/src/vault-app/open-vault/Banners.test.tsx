/*
 * Draws the banners in a browser and follows the way out of the warning about older data. Two
 * refreshes with made-up answers bring the warning up: the first has cursor 3 and an item, the
 * second cursor 2 and no item. Then a wrong password has to leave the warning in place, and the
 * right one has to end it.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../components.css'
import { reduceSyncChanges } from '@orvane-tavra/web-core'
import type { SyncChange } from '@orvane-tavra/web-core/records'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { anItem, aVault } from '../../../../../packages/web-core/test/a-vault.ts'
import { useStore } from '../../lib/use-store.ts'
import { type App, createApp, update } from '../app.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { Banners } from './Banners.tsx'

const BannersNow = ({ app }: { app: App }) => <Banners app={app} state={useStore(app.state)} />

it('offers a way out when the server has lost data for good, and says what it means', async () => {
  const vault = await aVault({ userId: 'ada' })
  const { record: item } = await anItem(vault)
  const change = (record: SyncChange['record'], entityId: string) =>
    ({ entityType: record.kind, entityId, revision: record.revision, record }) as SyncChange
  // What both answers have in common. Only the item is missing from the second, hence "1 record"
  // in the warning.
  const left = [change(vault.keyBundle, 'ada'), change(vault.vault, vault.vault.id)]
  const app = createApp({ desktop: null })
  app.unlocked = vault
  const sync = vi.spyOn(app.api, 'sync').mockResolvedValue({ cursor: 3, changes: [...left, change(item, item.id)] })
  await refreshVault(app)
  // Holds for every later sync as well, so accepting the data meets the same older answer.
  sync.mockResolvedValue({ cursor: 2, changes: left })
  await refreshVault(app)
  update(app, { place: { view: 'unlocked' } })

  await render(<BannersNow app={app} />)
  const warning = page.getByText(/older data than this device has already seen \(1 record\)/)
  await expect.element(warning).toBeVisible()
  await page.getByRole('button', { name: "Accept this server's data" }).click()
  const dialog = page.getByRole('dialog', { name: "Accept this server's data?" })
  await expect.element(dialog).toHaveAccessibleDescription(/only right after a backup .* was restored/)
  // Types into whatever has the focus, so this also needs the dialog to have put it into the
  // password field.
  await userEvent.keyboard('wrong{Enter}')
  await expect
    .element(dialog.getByText("That password doesn't match this vault. Check it and try again."))
    .toBeVisible()
  await expect.element(warning).toBeVisible()

  await dialog.getByLabelText('Vault password', { exact: true }).fill(vault.password)
  await userEvent.keyboard('{Enter}')
  await expect.element(warning).not.toBeInTheDocument()
  // Built from an empty state, so nothing of the lost item may linger.
  expect(app.state.get().remote).toEqual(reduceSyncChanges({}, left))
})
