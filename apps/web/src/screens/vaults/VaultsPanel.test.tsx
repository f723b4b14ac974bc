/*
 * Renders the vaults panel in a browser with stubbed access lists and spied callbacks, then reads
 * the rows as a person or a screen reader meets them. The access stub is a mock, so a test can
 * count how often the panel asks who shares a vault, or make one answer fail. Rerendering with the
 * same or a new record object stands for a plain redraw or a refresh.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ShareTarget } from '../../lib/sharing-views.ts'
import { VaultsPanel } from './VaultsPanel.tsx'

/**
 * Cast from just the fields that the panel and its list read, so code that starts to read another
 * one finds undefined here.
 */
const vault = (id: string) => ({ id, deleted: false }) as VaultRecord
const itemIn = (vaultId: string) => ({ record: { id: vaultId, vaultId } }) as DecryptedItem

/** Who else has a vault, by its id. */
const listing = (members: Record<string, string[]>) =>
  vi.fn(async (target: ShareTarget) => {
    // A vault without an entry gets an empty list, which the row words as "Only you".
    const userIds = target.type === 'vault' ? members[target.vault.id] : undefined
    return (userIds ?? []).map((userId) => ({ userId, generation: 1 }))
  })
const nothing = { onOpenVault: () => {}, onShareVault: () => {} }

it('lists the vaults with what is in them, and opens or shares the one that was pressed', async () => {
  const onOpenVault = vi.fn()
  const onShareVault = vi.fn()
  const vaults = [vault('personal'), vault('__system'), vault('family')]
  const items = [itemIn('personal'), itemIn('__system')]
  const onListAccess = listing({})
  await render(<VaultsPanel {...{ onListAccess, vaults, items, onOpenVault, onShareVault }} />)
  await expect.element(page.getByText('2 vaults')).toBeVisible()
  const rows = page.getByRole('listitem')
  // Text content runs together without spaces: the tile letter P, "Personal", "1 item", "Only you"
  // and the Share button.
  await expect.element(rows.nth(0)).toHaveTextContent('PPersonal1 itemOnly youShare')
  // The "__system" vault is dropped before places are counted, so "family" comes second and is
  // Vault 2.
  await expect.element(rows.nth(1)).toHaveTextContent('VVault 20 itemsOnly youShare')

  await page.getByRole('button', { name: 'Open Vault 2 vault' }).click()
  expect(onOpenVault).toHaveBeenCalledExactlyOnceWith('family')
  await page.getByRole('button', { name: 'Share Personal vault' }).click()
  expect(onShareVault).toHaveBeenCalledExactlyOnceWith(vaults[0])
})

it('says who can open a vault as of the last refresh, and nothing when it can’t know', async () => {
  const members = { home: ['ben'] }
  const onListAccess = listing(members)
  const asked = vault('home')
  const { rerender } = await render(<VaultsPanel onListAccess={onListAccess} vaults={[asked]} {...nothing} />)
  const row = page.getByRole('button', { name: 'Open Vault 1 vault' })
  await expect.element(row).toHaveAccessibleDescription('Shared with 1 person')
  // The record is the same object, so new items alone must not ask again.
  await rerender(<VaultsPanel onListAccess={onListAccess} vaults={[asked]} items={[itemIn('home')]} {...nothing} />)
  expect(onListAccess).toHaveBeenCalledTimes(1)

  members.home.push('cy')
  // An equal id in a new object counts as a refresh, and the grown list is fetched.
  await rerender(<VaultsPanel onListAccess={onListAccess} vaults={[vault('home')]} {...nothing} />)
  await expect.element(page.getByText('Shared with 2 people')).toBeVisible()

  // Fails the next call only. The earlier answer must go too, since it may no longer hold.
  onListAccess.mockRejectedValueOnce(new Error('no connection'))
  await rerender(<VaultsPanel onListAccess={onListAccess} vaults={[vault('home')]} {...nothing} />)
  await expect.element(page.getByText(/Shared with|Only you/)).not.toBeInTheDocument()
})

it('says when there is none', async () => {
  await render(<VaultsPanel onListAccess={listing({})} {...nothing} />)
  await expect.element(page.getByText('No vaults are available from the current server.')).toBeVisible()
  await expect.element(page.getByText('0 vaults')).toBeVisible()
})
