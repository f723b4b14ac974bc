import type { DecryptedItem, OrvaneTavraApi } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { VaultsPanel } from './VaultsPanel.tsx'

const vault = (id: string) => ({ id, deleted: false }) as VaultRecord
const itemIn = (vaultId: string) => ({ record: { id: vaultId, vaultId } }) as DecryptedItem

/** A server that knows who has which vault. */
function aServer(members: Record<string, { status: string }[]>) {
  const listVaultMemberships = vi.fn(async (id: string) => members[id] ?? [])
  return { members, listVaultMemberships, api: { listVaultMemberships } as unknown as OrvaneTavraApi }
}
const nothing = { onOpenVault: () => {}, onShareVault: () => {} }

it('lists the vaults with what is in them, and opens or shares the one that was pressed', async () => {
  const onOpenVault = vi.fn()
  const onShareVault = vi.fn()
  const vaults = [vault('personal'), vault('__system'), vault('family')]
  const items = [itemIn('personal'), itemIn('__system')]
  const { api } = aServer({})
  await render(<VaultsPanel {...{ api, vaults, items, onOpenVault, onShareVault }} />)
  await expect.element(page.getByText('2 vaults')).toBeVisible()
  const rows = page.getByRole('listitem')
  await expect.element(rows.nth(0)).toHaveTextContent('PPersonal1 itemOnly youShare')
  await expect.element(rows.nth(1)).toHaveTextContent('VVault 20 itemsOnly youShare')

  await page.getByRole('button', { name: 'Open Vault 2 vault' }).click()
  expect(onOpenVault).toHaveBeenCalledExactlyOnceWith('family')
  await page.getByRole('button', { name: 'Share Personal vault' }).click()
  expect(onShareVault).toHaveBeenCalledExactlyOnceWith(vaults[0])
})

it('says who can open a vault as of the last refresh, and nothing when it can’t know', async () => {
  const { api, members, listVaultMemberships } = aServer({ home: [{ status: 'active' }, { status: 'revoked' }] })
  const asked = vault('home')
  const { rerender } = await render(<VaultsPanel api={api} vaults={[asked]} {...nothing} />)
  const row = page.getByRole('button', { name: 'Open Vault 1 vault' })
  await expect.element(row).toHaveAccessibleDescription('Shared with 1 person')
  await rerender(<VaultsPanel api={api} vaults={[asked]} items={[itemIn('home')]} {...nothing} />)
  expect(listVaultMemberships).toHaveBeenCalledTimes(1)

  members.home = [{ status: 'active' }, { status: 'active' }]
  await rerender(<VaultsPanel api={api} vaults={[vault('home')]} {...nothing} />)
  await expect.element(page.getByText('Shared with 2 people')).toBeVisible()

  listVaultMemberships.mockRejectedValueOnce(new Error('no connection'))
  await rerender(<VaultsPanel api={api} vaults={[vault('home')]} {...nothing} />)
  await expect.element(page.getByText(/Shared with|Only you/)).not.toBeInTheDocument()
})

it('says when there is none', async () => {
  await render(<VaultsPanel api={aServer({}).api} {...nothing} />)
  await expect.element(page.getByText('No vaults are available from the current server.')).toBeVisible()
  await expect.element(page.getByText('0 vaults')).toBeVisible()
})
