import type { ItemPayload } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { CompareVersionsDialog } from './CompareVersionsDialog.tsx'

const current = { type: 'login', title: 'Rail', username: 'maya', password: 'old-secret', url: 'https://rail.example' }
const copy = { ...current, title: 'Rail (conflict copy 2026-02-03 11:00 UTC)', password: 'new-secret', url: '' }

async function open(first: ItemPayload = current, later: ItemPayload = copy) {
  const callbacks = { onMerge: vi.fn<(picks: object) => unknown>(), onKeepBoth: vi.fn(), onClose: vi.fn() }
  await render(<CompareVersionsDialog current={{ payload: first }} copy={{ payload: later }} {...callbacks} />)
  return callbacks
}

const button = (name: string) => page.getByRole('button', { name })
const merge = button('Save merged version')

it('takes the later version until another one is picked', async () => {
  const { onMerge } = await open()
  await expect.element(page.getByRole('dialog', { name: 'Two versions of Rail' })).toBeVisible()
  await expect.element(button('Username is the same in both')).toBeDisabled()
  const [first, later] = [
    button('Website from the version saved first'),
    button('Website from the version saved later'),
  ]
  await expect.element(later).toHaveAttribute('aria-pressed', 'true')
  await expect.element(later).toHaveTextContent('Empty')
  await first.click()
  await expect.element(later).toHaveAttribute('aria-pressed', 'false')
  await merge.click()
  expect(onMerge).toHaveBeenCalledExactlyOnceWith({ url: 'current' })
})

it.each([
  ['only the first version has a new password', '2026-02-03T10:00:00.000Z', undefined, 'current'],
  ['the first version has the newer password', '2026-02-03T10:00:00.000Z', '2026-01-01T10:00:00.000Z', 'current'],
  ['both have a new password', '2026-02-03T10:00:00.000Z', '2026-02-03T11:00:00.000Z', undefined],
])('keeps the newest password when %s', async (_what, firstChangedAt, laterChangedAt, pick) => {
  const first = { ...current, secretChangedAt: firstChangedAt }
  const { onMerge } = await open(first, { ...copy, secretChangedAt: laterChangedAt })
  const side = pick ? 'first' : 'later'
  await expect.element(button(`Password from the version saved ${side}`)).toHaveAttribute('aria-pressed', 'true')
  await merge.click()
  expect(onMerge).toHaveBeenCalledExactlyOnceWith(pick ? { password: pick } : {})
})

const phone = { credentialId: 'phone' }
const stick = { credentialId: 'stick' }

it.each([
  ['the secret of one-time codes that only the first version has', { totpSecret: 'ABCD' }, {}, ['totpSecret']],
  ['the passkey that only the first version has', { passkeys: [phone] }, {}, ['passkeys']],
  ['the second passkey of the first version', { passkeys: [phone, stick] }, { passkeys: [phone] }, ['passkeys']],
  ['the second passkey of the later version', { passkeys: [phone] }, { passkeys: [phone, stick] }, []],
])('keeps %s', async (_what, first, later, pickedFromFirst) => {
  const { onMerge } = await open({ ...current, ...first }, { ...copy, ...later })
  await merge.click()
  expect(onMerge).toHaveBeenCalledExactlyOnceWith(Object.fromEntries(pickedFromFirst.map((key) => [key, 'current'])))
})

it.each([
  ['a password', current, copy, 'Password', 'new-secret'],
  ['the PIN of a card', { type: 'card', pin: '1234' }, { type: 'card', pin: '987654321' }, 'Pin', '987654321'],
])('hides %s until the person asks to see it', async (_what, first, later, label, secret) => {
  await open(first, later)
  const cell = button(`${label} from the version saved later`)
  await expect.element(cell).toMatchTextContent(/^•{8,16}$/)
  await button('Show secrets').click()
  await expect.element(cell).toHaveTextContent(secret)
  await button('Hide secrets').click()
  await expect.element(cell).toMatchTextContent(/^•{8,16}$/)
})

it('waits for a merge, and keeps the picks when it fails', async () => {
  const merging = Promise.withResolvers<void>()
  const { onMerge } = await open()
  onMerge.mockReturnValue(merging.promise)
  await button('Password from the version saved first').click()
  await merge.click()
  await expect.element(merge).toBeDisabled()
  await expect.element(button('Keep both as separate items')).toBeDisabled()
  merging.reject(new Error('The server is away.'))
  await expect.element(merge).toHaveFocus()
  await expect.element(button('Password from the version saved first')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(page.getByRole('alert')).toHaveTextContent('The server is away.')
})

it('closes without a choice', async () => {
  const { onClose, onMerge, onKeepBoth } = await open()
  await userEvent.keyboard('{Escape}')
  await button('Close compare dialog').click()
  expect(onClose).toHaveBeenCalledTimes(2)
  expect([onMerge, onKeepBoth].flatMap(({ mock }) => mock.calls)).toEqual([])
})
