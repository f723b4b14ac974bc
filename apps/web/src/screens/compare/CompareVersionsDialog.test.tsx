/*
 * Drives the compare dialog in a real browser and checks which picks reach the merge, what is
 * hidden and what happens on failure or closing. Each test opens the dialog with two payloads and
 * gets the callbacks as mocks. Fields that follow the later version by default are absent from the
 * picks, so the expected objects list only what departs from it.
 */
import type { ItemPayload } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { CompareVersionsDialog } from './CompareVersionsDialog.tsx'

const current = { type: 'login', title: 'Rail', username: 'maya', password: 'old-secret', url: 'https://rail.example' }
/**
 * The empty address matters: only the first version has one, so the dialog starts with a pick for
 * it. Tests that expect exact picks give the copy an address of its own, or the same one, to keep
 * that pick out.
 */
const copy = { ...current, title: 'Rail (conflict copy 2026-02-03 11:00 UTC)', password: 'new-secret', url: '' }

/**
 * The mocks return undefined, so a merge succeeds at once unless a test sets another result. They
 * are returned after rendering, and a test can still change what they do.
 */
async function open(first: ItemPayload = current, later: ItemPayload = copy) {
  const callbacks = { onMerge: vi.fn<(picks: object) => unknown>(), onKeepBoth: vi.fn(), onClose: vi.fn() }
  await render(<CompareVersionsDialog current={{ payload: first }} copy={{ payload: later }} {...callbacks} />)
  return callbacks
}

const button = (name: string) => page.getByRole('button', { name })
/**
 * A locator looks for its element each time it is used, so it can be made before any dialog is
 * open.
 */
const merge = button('Save merged version')

it('takes the later version until another one is picked', async () => {
  // Both addresses are filled and differ, so neither side has a reason to be picked at the start.
  const { onMerge } = await open(current, { ...copy, url: 'https://new.example' })
  await expect.element(page.getByRole('dialog', { name: 'Two versions of Rail' })).toBeVisible()
  await expect.element(button('Username is the same in both')).toBeDisabled()
  const [first, later] = [
    button('Website from the version saved first'),
    button('Website from the version saved later'),
  ]
  await expect.element(later).toHaveAttribute('aria-pressed', 'true')
  await expect.element(later).toHaveTextContent('https://new.example')
  await first.click()
  await expect.element(later).toHaveAttribute('aria-pressed', 'false')
  await merge.click()
  // The password differs too, but it was left at the later version and so isn't sent.
  expect(onMerge).toHaveBeenCalledExactlyOnceWith({ url: 'current' })
})

// The last column is the pick expected at the start. At 10:00 against 11:00 the later version is
// newer, which is the default, so no pick is expected.
it.each([
  ['only the first version has a new password', '2026-02-03T10:00:00.000Z', undefined, 'current'],
  ['the first version has the newer password', '2026-02-03T10:00:00.000Z', '2026-01-01T10:00:00.000Z', 'current'],
  ['both have a new password', '2026-02-03T10:00:00.000Z', '2026-02-03T11:00:00.000Z', undefined],
])('keeps the newest password when %s', async (_what, firstChangedAt, laterChangedAt, pick) => {
  const first = { ...current, secretChangedAt: firstChangedAt }
  const { onMerge } = await open(first, { ...copy, url: current.url, secretChangedAt: laterChangedAt })
  const side = pick ? 'first' : 'later'
  await expect.element(button(`Password from the version saved ${side}`)).toHaveAttribute('aria-pressed', 'true')
  await merge.click()
  expect(onMerge).toHaveBeenCalledExactlyOnceWith(pick ? { password: pick } : {})
})

it.each([
  ['the secret of one-time codes', { totpSecret: 'ABCD' }],
  ['a note', { notes: 'The branch opens at nine.' }],
  ['a field of another client', { rank: 5 }],
])('keeps %s that only the first version has, until the person picks the empty side', async (_what, added) => {
  const { onMerge } = await open({ ...current, ...added }, { ...copy, url: current.url })
  // Each row adds exactly one field, so its key is enough to build the expected picks.
  const [key] = Object.keys(added)
  await merge.click()
  expect(onMerge).toHaveBeenCalledExactlyOnceWith({ [key!]: 'current' })
})

it('offers no choice between passkeys, since the merge keeps those of both versions', async () => {
  // The passkey `old` is in both versions and counts once, so two lists of two give three.
  const [phone, stick, old] = ['phone', 'stick', 'old'].map((credentialId) => ({ credentialId }))
  await open({ ...current, passkeys: [old, phone] }, { ...copy, passkeys: [old, stick] })
  const kept = button('Passkeys of both versions are kept')
  await expect.element(kept).toHaveTextContent('3 passkeys')
  await expect.element(kept).toBeDisabled()
})

it.each([
  ['a password', current, copy, 'Password', 'new-secret'],
  ['the PIN of a card', { type: 'card', pin: '1234' }, { type: 'card', pin: '987654321' }, 'Pin', '987654321'],
])('hides %s until the person asks to see it', async (_what, first, later, label, secret) => {
  await open(first, later)
  const cell = button(`${label} from the version saved later`)
  // The bullets are matched by range because their number depends on the secret: 10 for
  // `new-secret`, 9 for the longer PIN.
  await expect.element(cell).toMatchTextContent(/^•{8,16}$/)
  await button('Show secrets').click()
  await expect.element(cell).toHaveTextContent(secret)
  await button('Hide secrets').click()
  await expect.element(cell).toMatchTextContent(/^•{8,16}$/)
})

it('waits for a merge, and keeps the picks when it fails', async () => {
  // Held open by hand, so that the test can look at the buttons while the merge is running and
  // then let it fail.
  const merging = Promise.withResolvers<void>()
  const { onMerge } = await open()
  onMerge.mockReturnValue(merging.promise)
  await button('Password from the version saved first').click()
  await merge.click()
  await expect.element(merge).toBeDisabled()
  await expect.element(button('Keep both as separate items')).toBeDisabled()
  merging.reject(new Error('The server is away.'))
  // A button loses the focus while it is disabled. This checks that a keyboard user is back at the
  // same button after the failure.
  await expect.element(merge).toHaveFocus()
  await expect.element(button('Password from the version saved first')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(page.getByRole('alert')).toHaveTextContent('The server is away.')
})

it('closes without a choice', async () => {
  const { onClose, onMerge, onKeepBoth } = await open()
  // The mock doesn't take the dialog away, so it is still there after Escape and the close button
  // can be tried as well.
  await userEvent.keyboard('{Escape}')
  await button('Close compare dialog').click()
  expect(onClose).toHaveBeenCalledTimes(2)
  // Gathers the calls of both mocks, so an empty list proves that neither ran.
  expect([onMerge, onKeepBoth].flatMap(({ mock }) => mock.calls)).toEqual([])
})
