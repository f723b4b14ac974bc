import { emptyRecipientPins, type SyncState, withRecipientPin } from '@orvane-tavra/web-core'
import type { ItemRecord } from '@orvane-tavra/web-core/records'
import * as workflow from '@orvane-tavra/web-core/sharing-workflow'
import { useState } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { FreshVault } from './access.ts'
import { ShareDialog } from './ShareDialog.tsx'
import type { SharingOptions } from './use-sharing.ts'

vi.mock('@orvane-tavra/web-core/sharing-workflow', () => ({
  inspectRecipientIdentity: vi.fn(),
  shareVaultWithRecipient: vi.fn(),
  revokeVaultRecipient: vi.fn(),
  revokeItemRecipient: vi.fn(),
}))
const { inspectRecipientIdentity, shareVaultWithRecipient, revokeVaultRecipient } = vi.mocked(workflow)

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = page.getByRole('textbox', { name: 'Recipient user ID or sharing code' })
const box = page.getByRole('checkbox', { name: "I've confirmed this fingerprint with them" })

const identityOf = (userId: string) => ({ userId, keyId: `sha256:${'b'.repeat(64)}` })
const found = (userId: string) => ({ identity: identityOf(userId), fingerprint: `KEY-OF-${userId}` }) as never

const vaultTarget = { type: 'vault', vault: { id: 'personal' } }
const bank = { record: { id: 'bank', vaultId: 'personal' }, payload: { title: 'Bank' } }

const heard = { onShared: vi.fn(), onFailed: vi.fn(), onClose: vi.fn() }
let members: string[]

beforeEach(() => {
  vi.resetAllMocks()
  members = ['eve', 'cy']
  inspectRecipientIdentity.mockImplementation(async (_api, userId) => found(userId))
})

/** The dialog in an app that remembers a key as soon as it is stored. */
function App({ target = vaultTarget }: { target?: object }) {
  const [isOpen, setOpen] = useState(true)
  const [pins, setPins] = useState(emptyRecipientPins)
  const vault: FreshVault = {
    vaultState: {
      vaults: new Map(),
      items: new Map([['bank', bank.record as ItemRecord]]),
      keyBundle: null,
    } satisfies SyncState,
    recipientPins: { record: null, extraRecords: [], payload: pins },
  }
  const api = {
    userId: 'ana',
    putItem: async () => {},
    listVaultMemberships: async () =>
      members.map((memberUserId) => ({ memberUserId, generation: 1, status: 'active' })),
    listItemShares: async () => [{ recipientUserId: 'eve', generation: 1, status: 'active' }],
  }
  const session = { hasVault: () => true, vaultIds: () => ['__system'], createItem: async () => ({}) }
  const options = { api, session, ownerIdentity: {}, target }
  if (!isOpen) return null
  return (
    <ShareDialog
      {...(options as unknown as SharingOptions)}
      {...heard}
      recipientPins={vault.recipientPins}
      onClose={() => {
        heard.onClose()
        setOpen(false)
      }}
      onChanged={async () => {
        if (shareVaultWithRecipient.mock.calls.length > 0) setPins(withRecipientPin(null, identityOf('ben')))
        return vault
      }}
    />
  )
}

it('shares after the fingerprint was confirmed, at the second attempt when the first one fails', async () => {
  await render(<App />)
  await field.fill('ben')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('KEY-OF-ben')).toBeVisible()
  await expect.element(button('Send encrypted share')).toBeDisabled()
  await box.click()

  shareVaultWithRecipient.mockRejectedValueOnce(new Error('no connection'))
  await button('Send encrypted share').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('no connection')
  await expect.element(page.getByText(/^✓ Same key you verified on/)).toBeVisible()

  members.push('ben')
  await button('Send encrypted share').click()
  await expect.element(page.getByText('Shared with: ben')).toBeVisible()
  await expect.element(page.getByRole('listitem').getByText('ben')).toBeVisible()
  await expect.element(field).toHaveValue('')
  expect(page.getByRole('alert').query()).toBeNull()
  expect(heard.onShared).toHaveBeenCalledExactlyOnceWith('Personal vault shared with ben')
})

it('shows nobody but the person whom the field names', async () => {
  const answer = Promise.withResolvers<never>()
  inspectRecipientIdentity.mockReturnValueOnce(answer.promise)
  await render(<App />)
  await field.fill('ben')
  await button('Look up recipient').click()
  await expect.element(button('Look up recipient')).toBeDisabled()
  await field.fill('dee')
  answer.resolve(found('ben'))
  await button('Look up recipient').click()
  await expect.element(page.getByText('KEY-OF-dee')).toBeVisible()
  expect(page.getByText('KEY-OF-ben').query()).toBeNull()

  await field.fill('de')
  await expect.element(box).not.toBeInTheDocument()
})

it('goes on with a revocation after it was left, and tells how that ended', async () => {
  const answers = [Promise.withResolvers<never>(), Promise.withResolvers<never>()] as const
  for (const { promise } of answers) revokeVaultRecipient.mockReturnValueOnce(promise)

  for (const _ of answers) {
    const { unmount } = await render(<App />)
    await button('Revoke').first().click()
    await expect.element(button('Rotating…')).toBeDisabled()
    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
    await unmount()
  }
  heard.onClose.mockClear()
  answers[0].resolve(undefined as never)
  answers[1].reject(new Error('no connection'))
  await expect.poll(() => heard.onShared.mock.calls).toEqual([['eve can no longer open Personal vault']])
  const failure = 'Revoking access for eve: no connection'
  await expect.poll(() => heard.onFailed.mock.calls).toEqual([[failure]])
  expect(heard.onClose).not.toHaveBeenCalled()
})

it('offers to shut two members out together, and closes when they are', async () => {
  const refusal = new Error('recipient key changed for cy: nothing was revoked')
  revokeVaultRecipient.mockRejectedValueOnce(Object.assign(refusal, { userId: 'cy', isKeyUnusable: true }))
  await render(<App />)
  await button('Revoke').first().click()
  await button('Revoke together').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  const both = { recipientUserId: 'eve', alsoRevokeUserIds: ['cy'], seenUserIds: ['eve', 'cy'] }
  expect(revokeVaultRecipient).toHaveBeenLastCalledWith(expect.objectContaining(both))
  expect(heard.onShared).toHaveBeenCalledExactlyOnceWith('eve and cy can no longer open Personal vault')
})

it('doesn’t claim that an item is closed to somebody who has its vault', async () => {
  await render(<App target={{ type: 'item', item: bank }} />)
  await expect.element(page.getByText('Has the whole vault · read only')).toHaveLength(2)
  // Of the two members, only Eve was given the item as well.
  await button('Revoke').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  const outcome = 'eve can still open Bank: the whole vault is shared with them'
  expect(heard.onShared).toHaveBeenCalledExactlyOnceWith(outcome)
})
