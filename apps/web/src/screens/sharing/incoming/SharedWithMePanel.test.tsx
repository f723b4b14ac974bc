/*
 * Tests the panel of incoming shares in a browser, with actions that answer from a small map of
 * payloads instead of a server. One function builds the props, so listing, reading titles and
 * opening agree on the same ids. The tests click buttons by their accessible names and read the
 * outcome from the page.
 */
import { type DecryptedItem, type ItemPayload, textOf } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { IncomingShare, OpenedShare } from '../../../lib/sharing-views.ts'
import { SharedWithMePanel } from './SharedWithMePanel.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const row = (name: string) => page.getByRole('listitem').filter({ hasText: name })

/** Another person's items. Two of them are written to break the page. */
const payloads = new Map<string, object>([
  ['rail', { type: 'login', title: 'Northline Rail', username: 'ben', password: 's3cret' }],
  ['odd', { type: 'identity', title: { toString: 1 }, fullName: ['x'], documentType: 7 }],
  ['odder', { type: ['login'], title: '<img src=x onerror=alert(1)>', url: {} }],
])

/**
 * The 64 b's are drawn as eight groups of BBBB and the a's as eight of AAAA, which tells the
 * sender's fingerprint from the person's own.
 */
const keyId = `sha256:${'b'.repeat(64)}`
const ownKeyId = `sha256:${'a'.repeat(64)}`

/**
 * The default is one vault and four items. The id 'broken' has no payload, so its row is named by
 * the id and opening it throws.
 */
function sharedByBen({ vaults = ['home'], items = [...payloads.keys(), 'broken'] } = {}) {
  const shareOf = (type: IncomingShare['type']) => (id: string) => ({
    type,
    id,
    ownerUserId: 'ben',
    signerKeyId: keyId,
  })
  // The cast lets through payloads of the wrong shape, and a record that has nothing but an id.
  const itemOf = (id: string) => ({ record: { id }, payload: payloads.get(id) }) as DecryptedItem
  return {
    ownKeyId,
    onList: async () => ({ shares: [...vaults.map(shareOf('vault')), ...items.map(shareOf('item'))], problem: '' }),
    onReadTitle: async (itemId: string) => textOf((payloads.get(itemId) as ItemPayload | undefined)?.title),
    async onOpen({ type, id }: IncomingShare): Promise<OpenedShare> {
      if (id === 'broken') throw new Error('invalid share signature')
      const isVault = type === 'vault'
      // A vault opens to all three payloads, an item only to its own.
      const opened = isVault ? [...payloads.keys()] : [id]
      return { title: `${isVault ? 'Vault' : 'Item'} from ben`, items: opened.map(itemOf), unreadableCount: 0 }
    },
  }
}

it('lists what was shared, opens it without showing a secret, and puts aside what is declined', async () => {
  await render(<SharedWithMePanel {...sharedByBen()} />)

  await expect.element(row('home').getByText('BBBB-BBBB-BBBB-BBBB-BBBB-BBBB-BBBB-BBBB')).toBeVisible()
  await expect.element(page.getByText('AAAA-AAAA-AAAA-AAAA-AAAA-AAAA-AAAA-AAAA')).toBeVisible()

  await button('Decline Northline Rail').click()
  await expect.element(row('Northline Rail').getByRole('status')).toHaveTextContent('Declined')
  // A failed opening takes the decision back and shows the message. The next accept clears it, so
  // no alert is left at the end.
  await button('Accept broken').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('invalid share signature')
  await button('Accept <img src=x onerror=alert(1)>').click()
  await expect.element(page.getByRole('heading', { name: 'Item from ben' })).toBeVisible()

  // The vault holds the rail login too, which was declined as an item. Its password is therefore
  // among the opened payloads when the test checks that the page doesn't contain it.
  await button('Accept home').click()
  await expect.element(page.getByRole('heading', { name: 'Vault from ben' })).toBeVisible()
  await expect.element(row('home').getByRole('status')).toHaveTextContent('Accepted')
  await expect.element(page.getByText('Password decrypted locally')).toBeVisible()
  expect(document.body.textContent).not.toContain('s3cret')
  expect(page.getByRole('alert').query()).toBeNull()
  // The button that was clicked has given way to a status, which would drop the focus to the body
  // if nothing caught it.
  expect(document.activeElement).not.toBe(document.body)
})

it('says when there is nothing, and when it isn’t ready', async () => {
  const { rerender } = await render(<SharedWithMePanel {...sharedByBen()} ownKeyId={undefined} />)
  await expect.element(page.getByRole('heading')).toHaveTextContent('Preparing secure sharing identity…')
  await rerender(<SharedWithMePanel {...sharedByBen({ vaults: [], items: [] })} />)
  await expect.element(page.getByText('Nothing has been shared with you yet.')).toBeVisible()
})

it('lists what is shared while it is open, and keeps what was decided', async () => {
  const early = sharedByBen({ items: [] })
  // Each empty array is a new object, so the second render counts as a refresh and lists again.
  const { rerender } = await render(<SharedWithMePanel {...early} refreshed={[]} />)
  await button('Decline home').click()
  await rerender(<SharedWithMePanel {...sharedByBen({ vaults: ['home', 'office'], items: [] })} refreshed={[]} />)
  await expect.element(button('Accept office')).toBeVisible()
  // The share has the same type, id and signer key in both listings, so its decision is found
  // again.
  await expect.element(row('home').getByRole('status')).toHaveTextContent('Declined')
})
