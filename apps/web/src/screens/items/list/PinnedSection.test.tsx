/*
 * Renders the pinned section in a real browser page with four items, then presses one button of
 * each kind. Checks which items get a row, and that opening hands over an id while copying hands
 * over the whole item.
 */
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PinnedSection } from './PinnedSection.tsx'

const anItem = (id: string, payload: ItemPayload) => ({ record: { id }, payload }) as DecryptedItem

it('holds the pinned items, to open and to copy from', async () => {
  const note = anItem('note', { type: 'secure_note', pinned: true })
  const items = [
    anItem('login', { type: 'login', title: 'GitHub', username: 'maya', pinned: true }),
    note,
    anItem('no', { type: 'login', title: 'Not pinned', pinned: 'true' }),
    anItem('internal', { type: '__recipient_pins', title: 'Internal', pinned: true }),
  ]
  const [onOpen, onCopy] = [vi.fn(), vi.fn()]
  await render(<PinnedSection items={items} onOpen={onOpen} onCopy={onCopy} />)
  // Two rows with two buttons each: the text 'true' doesn't count as pinned, and the internal type
  // gets no row.
  expect(page.getByRole('button').all()).toHaveLength(4)
  await page.getByRole('button', { name: 'Open GitHub' }).click()
  expect(onOpen).toHaveBeenCalledExactlyOnceWith('login')
  await page.getByRole('button', { name: 'Copy password for item' }).click()
  expect(onCopy).toHaveBeenCalledExactlyOnceWith(note)
})
