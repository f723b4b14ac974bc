/*
 * Fills in the recovery form in a real browser step by step, and checks which message shows at
 * each point and what is finally sent.
 */
import { encodeRecoveryKey } from '@orvane-tavra/web-core'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { RecoverScreen } from './RecoverScreen.tsx'

it('says what is missing from the first press on, and sends only a complete form', async () => {
  const onSubmit = vi.fn(async () => {})
  const page = await render(<RecoverScreen onSubmit={onSubmit} onCancel={() => {}} withEmail />)
  const reset = page.getByRole('button', { name: 'Reset password' })
  const alert = page.getByRole('alert')
  await expect.element(page.getByLabelText('Email')).toHaveFocus()
  await expect.element(alert).not.toBeInTheDocument()
  await reset.click()
  await expect.element(alert).toHaveTextContent('Enter your account email.')

  // Typed in lower case, the key must reach `onSubmit` unchanged: the screen passes on the text as
  // it was typed.
  const typed = encodeRecoveryKey(new Uint8Array(32).fill(9)).toLowerCase()
  await page.getByLabelText('Email').fill('maya@example.org')
  // After the first press the message follows the typing, without another press.
  await expect.element(alert).toHaveTextContent('Enter your full recovery key.')
  await page.getByLabelText('Recovery key').fill(typed)
  await page.getByLabelText('New password').fill('Abcdefghi12!')
  // One character short, so no field is empty and only the mismatch holds the form back.
  await page.getByLabelText('Confirm password').fill('Abcdefghi12')
  await reset.click()
  await expect.element(alert).toHaveTextContent("Passwords don't match.")
  expect(onSubmit).not.toHaveBeenCalled()

  await page.getByLabelText('Confirm password').fill('Abcdefghi12!')
  await reset.click()
  expect(onSubmit).toHaveBeenCalledWith(typed, 'Abcdefghi12!', 'maya@example.org')
})
