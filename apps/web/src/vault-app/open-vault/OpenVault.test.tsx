import '@orvane-tavra/tavra-ui/tokens.css'
import '../../components.css'
import type { DecryptedItem, VaultSession } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createDisplayPreferences } from '../../lib/display-preferences.ts'
import { createApp, updateOpen } from '../app.ts'
import { OpenVault } from './OpenVault.tsx'

const items = ['Bank', 'Mail', 'Shop'].map((title) => ({
  record: { id: title.toLowerCase(), vaultId: 'personal', revision: 1 },
  payload: { type: 'login', title, password: 'tidal-Lantern-7741' },
})) as DecryptedItem[]

async function showVault() {
  const app = createApp({ desktop: null })
  updateOpen(app, { items })
  const container = document.body.appendChild(document.createElement('div'))
  container.id = 'root'
  await render(<OpenVault app={app} preferences={createDisplayPreferences().get()} />, { container })
  return app
}

/** What a person sees where an element is. */
function elementAt(locator: Locator) {
  const { x, y, width, height } = locator.element().getBoundingClientRect()
  return document.elementFromPoint(x + width / 2, y + height / 2)
}

it('shows an item over the list on a phone, and leads back to its row', async () => {
  await page.viewport(390, 800)
  await showVault()
  await page.getByRole('option', { name: /^Mail/ }).click()
  expect(elementAt(page.getByRole('button', { name: 'New item' }))?.closest('.open-item')).not.toBeNull()
  await page.getByRole('button', { name: 'Close item' }).click()
  await expect.element(page.getByRole('option', { name: /^Mail/ })).toHaveFocus()
})

it('keeps what was typed, and says why, when it can’t be saved', async () => {
  await page.viewport(390, 800)
  const app = await showVault()
  const session = { isUnderOldKey: () => false, vaultIds: () => ['personal'], updateItem: async () => items[0]!.record }
  app.unlocked = { session: session as unknown as VaultSession, keyBundle: undefined! }
  vi.spyOn(app.api, 'putItem').mockRejectedValue(new Error('The server is full.'))

  await page.getByRole('option', { name: /^Bank/ }).click()
  await page.getByRole('button', { name: 'Edit this item' }).click()
  await page.getByLabelText('Title').fill('My bank')
  await userEvent.keyboard('{Enter}')
  const message = page.getByText('The server is full.')
  await expect.element(message).toBeVisible()
  await expect.element(page.getByLabelText('Title')).toHaveValue('My bank')
  // The message isn't covered by the editor.
  expect(elementAt(message)?.closest('[role=alert]')).not.toBeNull()
})
