import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createDisplayPreferences } from '../lib/display-preferences.ts'
import { createApp } from './app.ts'
import { bootVaultApp } from './flows/boot-vault-app.ts'
import { VaultApp } from './VaultApp.tsx'

it('boots again after a failure, and a lock empties what was typed', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch')
  fetch.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  fetch.mockImplementation(async () => Response.json({ mode: 'accounts' }))
  const app = createApp({ desktop: null })
  const page = await render(<VaultApp app={app} preferences={createDisplayPreferences()} />)
  void bootVaultApp(app)
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent("The server can't be reached. Check your connection and try again.")
  await page.getByRole('button', { name: 'Try again' }).click()

  const password = page.getByLabelText('Vault password')
  await password.fill('half typed')
  await userEvent.keyboard('{Control>}L{/Control}')
  await expect.element(password).toHaveValue('')
})
