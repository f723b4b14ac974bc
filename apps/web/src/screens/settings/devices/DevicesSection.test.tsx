/*
 * Drives the device list through mocked actions, in a real browser page: signing out one device,
 * signing out all others, and recovering from a list that failed to load. The first test works
 * mostly by keyboard, because pressing these buttons removes or replaces them and the focus must
 * survive that.
 */
import type { SignedInDevice } from '@orvane-tavra/web-core/records'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { DevicesSection } from './DevicesSection.tsx'
import { SignedInDevices } from './SignedInDevices.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })

const time = new Date().toISOString()
/**
 * The label doubles as the id, which is why onSignOut is later expected to have been called with
 * "Phone".
 */
const device = (label: string, current = false): SignedInDevice => ({
  id: label,
  label,
  method: 'password',
  createdAt: time,
  lastUsedAt: time,
  current,
})

/**
 * onList keeps answering with the same devices, so a row that vanishes after a sign-out can't owe
 * that to a second listing.
 */
const actionsWith = (...listed: SignedInDevice[]) => ({
  onList: vi.fn(async () => listed),
  onSignOut: vi.fn(async () => {}),
  onSignOutOthers: vi.fn(async () => {}),
})

it('signs out one device after a question, and keeps the keyboard where it was', async () => {
  const actions = actionsWith(device('Phone'), device('This one', true), device('Tablet'))
  await render(<DevicesSection devices={<SignedInDevices {...actions} />} />)
  // Phone was listed first, so this shows that the current device is moved to the top.
  await expect.element(page.getByRole('listitem').first().getByText('This one')).toBeVisible()

  await button('Sign out of all other devices').click()
  await expect.element(page.getByText('Sign out all 2 other devices?')).toBeVisible()
  await button('Sign out Phone').click()
  // Asking about one device withdraws the question about all others, since only one can be open at
  // a time.
  await expect.element(page.getByText('Sign out all 2 other devices?')).not.toBeInTheDocument()
  // The pressed button has been replaced by the question. One Tab must lead to its confirm button,
  // not back to the start of the page.
  await userEvent.keyboard('{Tab}')
  await expect.element(button('Confirm sign out Phone')).toHaveFocus()
  await expect.element(page.getByText(/^A vault that is open there stays open/)).toBeVisible()

  actions.onSignOut.mockRejectedValueOnce(new Error('session not found'))
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert').getByText('session not found')).toBeVisible()
  // After a refusal the focus is still on the confirm button, so Enter alone tries again.
  await expect.element(button('Confirm sign out Phone')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Phone')).not.toBeInTheDocument()
  expect(actions.onSignOut).toHaveBeenLastCalledWith('Phone')
  // The focused button went away with its row. The browser would leave the focus on the body if
  // nothing moved it.
  expect(document.activeElement).not.toBe(document.body)
})

it('signs out all others at once', async () => {
  const actions = actionsWith(device('This one', true), device('Phone'))
  await render(<DevicesSection devices={<SignedInDevices {...actions} />} />)
  await button('Sign out of all other devices').click()
  // With one other device the noun is singular, though the count stays in the sentence.
  await expect.element(page.getByText('Sign out all 1 other device?')).toBeVisible()
  await button('Confirm sign out of all other devices').click()
  await expect.element(page.getByText('Phone')).not.toBeInTheDocument()
  await expect.element(page.getByText('This one')).toBeVisible()
  expect(button('Sign out of all other devices').query()).toBeNull()
})

it('can try again when the list doesn’t come', async () => {
  const actions = actionsWith(device('This one', true))
  // Fails once only, so the retry below gets the list.
  actions.onList.mockRejectedValueOnce(new Error(''))
  await render(<DevicesSection devices={<SignedInDevices {...actions} />} />)
  await expect.element(page.getByRole('alert').getByText('Devices could not be loaded.')).toBeVisible()
  await button('Try loading devices again').click()
  await expect.element(page.getByText('This one')).toBeVisible()
  expect(page.getByRole('alert').query()).toBeNull()
})
