import * as workflow from '@orvane-tavra/web-core/sharing-workflow'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { SharedWithMePanel } from './SharedWithMePanel.tsx'

vi.mock('@orvane-tavra/web-core/sharing-workflow', () => ({ acceptSharedItem: vi.fn(), acceptSharedVault: vi.fn() }))
const { acceptSharedItem, acceptSharedVault } = vi.mocked(workflow)

const button = (name: string) => page.getByRole('button', { name, exact: true })
const row = (name: string) => page.getByRole('listitem').filter({ hasText: name })

/** Other people's items, and what somebody may have written there to break the page. */
const payloads = new Map<string, object>([
  ['rail', { type: 'login', title: 'Northline Rail', username: 'ben', password: 's3cret' }],
  ['odd', { type: 'identity', title: { toString: 1 }, fullName: ['x'], documentType: 7 }],
  ['odder', { type: ['login'], title: '<img src=x onerror=alert(1)>', url: {} }],
])

const keyId = `sha256:${'b'.repeat(64)}`
const envelope = { signerKeyId: keyId }

function sharedByBen({ vaults = ['home'], items = [...payloads.keys(), 'broken'] } = {}) {
  const api = {
    listIncomingVaultShares: async () =>
      vaults.map((vaultId) => ({ membership: { vaultId, ownerUserId: 'ben' }, envelope })),
    listIncomingItemShares: async () => items.map((itemId) => ({ itemId, ownerUserId: 'ben', envelope })),
  }
  const session = {
    assertUnlocked() {},
    hasVault: () => true,
    decryptItem: async ({ id }: { id: string }) => payloads.get(id),
  }
  return { api, session, ownerIdentity: { keyId: `sha256:${'a'.repeat(64)}` } } as unknown as Parameters<
    typeof SharedWithMePanel
  >[0]
}

it('lists what was shared, opens it without showing a secret, and puts aside what is declined', async () => {
  acceptSharedItem.mockImplementation(async ({ itemId: id }) => {
    if (id === 'broken') throw new Error('invalid share signature')
    return { share: { ownerUserId: 'ben', envelope }, item: { id }, payload: payloads.get(id) } as never
  })
  const records = [...payloads.keys()].map((id) => ({ id }))
  acceptSharedVault.mockResolvedValue({ membership: { ownerUserId: 'ben' }, envelope, items: records } as never)
  await render(<SharedWithMePanel {...sharedByBen()} />)

  await expect.element(row('home').getByText('BBBB-BBBB-BBBB-BBBB-BBBB-BBBB-BBBB-BBBB')).toBeVisible()
  await expect.element(page.getByText('AAAA-AAAA-AAAA-AAAA-AAAA-AAAA-AAAA-AAAA')).toBeVisible()

  await button('Decline Northline Rail').click()
  await expect.element(row('Northline Rail').getByRole('status')).toHaveTextContent('Declined')
  await button('Accept broken').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('invalid share signature')
  await button('Accept <img src=x onerror=alert(1)>').click()
  await expect.element(page.getByRole('heading', { name: 'Item from ben' })).toBeVisible()

  await button('Accept home').click()
  await expect.element(page.getByRole('heading', { name: 'Vault from ben' })).toBeVisible()
  await expect.element(row('home').getByRole('status')).toHaveTextContent('Accepted')
  await expect.element(page.getByText('Password decrypted locally')).toBeVisible()
  expect(document.body.textContent).not.toContain('s3cret')
  expect(page.getByRole('alert').query()).toBeNull()
  expect(document.activeElement).not.toBe(document.body)
})

it('says when there is nothing, and when it isn’t ready', async () => {
  const { rerender } = await render(<SharedWithMePanel {...sharedByBen()} ownerIdentity={null} />)
  await expect.element(page.getByRole('heading')).toHaveTextContent('Preparing secure sharing identity…')
  await rerender(<SharedWithMePanel {...sharedByBen({ vaults: [], items: [] })} />)
  await expect.element(page.getByText('Nothing has been shared with you yet.')).toBeVisible()
})
