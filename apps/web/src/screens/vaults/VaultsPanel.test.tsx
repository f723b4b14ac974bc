import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { VaultsPanel } from './VaultsPanel.tsx'

const vault = (id: string) => ({ id, deleted: false }) as VaultRecord
const itemIn = (vaultId: string) => ({ record: { id: vaultId, vaultId } }) as DecryptedItem

it('lists the vaults with what is in them, and opens or shares the one that was pressed', async () => {
  const onOpenVault = vi.fn()
  const onShareVault = vi.fn()
  const vaults = [vault('personal'), vault('__system'), vault('family')]
  const items = [itemIn('personal'), itemIn('__system')]
  await render(<VaultsPanel vaults={vaults} items={items} onOpenVault={onOpenVault} onShareVault={onShareVault} />)
  await expect.element(page.getByText('2 vaults')).toBeVisible()
  const [personal, family] = page.getByRole('listitem').elements()
  expect(personal).toHaveTextContent('PPersonal1 itemOnly youShare')
  expect(family).toHaveTextContent('VVault 20 itemsOnly youShare')

  await page.getByRole('button', { name: 'Open Vault 2 vault' }).click()
  expect(onOpenVault).toHaveBeenCalledExactlyOnceWith('family')
  await page.getByRole('button', { name: 'Share Personal vault' }).click()
  expect(onShareVault).toHaveBeenCalledExactlyOnceWith(vaults[0])
})

it('says when there is none', async () => {
  await render(<VaultsPanel onOpenVault={() => {}} onShareVault={() => {}} />)
  await expect.element(page.getByText('No vaults are available from the current server.')).toBeVisible()
  await expect.element(page.getByText('0 vaults')).toBeVisible()
})
