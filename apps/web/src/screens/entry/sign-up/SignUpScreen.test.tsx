/*
 * Walks through the whole sign-up in one test: a code that isn't sent, the second step with its
 * code and passwords, and the way back. The steps build on each other, so their order matters.
 */
import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { SignUpScreen } from './SignUpScreen.tsx'

it('goes on once the code was sent, and signs up with a long password of any kind', async () => {
  // The first call answers false and later ones true, so the first Enter has to stay on the e-mail
  // step and the next press goes on.
  const onSendCode = vi.fn(async () => true).mockResolvedValueOnce(false)
  const onSubmit = vi.fn(async () => {})
  // The first press finds no code and the second one fails. Both must end in "no code found", with
  // the button still there to press.
  const onShowDevCode = vi.fn().mockResolvedValueOnce(null).mockRejectedValueOnce(new Error('offline'))
  const page = await render(<SignUpScreen {...{ onSendCode, onSubmit, onShowDevCode }} onCancel={() => {}} />)

  await userEvent.keyboard('maya@example.org{Enter}')
  await expect.poll(() => onSendCode).toHaveBeenCalledTimes(1)
  await expect.element(page.getByRole('heading')).toHaveTextContent('Create your account')
  await page.getByRole('button', { name: 'Continue' }).click()
  await expect.element(page.getByText(/^No mail is sent: .* the code for maya@example.org/)).toBeVisible()

  await page.getByRole('button', { name: 'Show the code' }).click()
  await page.getByRole('button', { name: 'no code found' }).click()
  await expect.element(page.getByRole('button', { name: 'no code found' })).toBeVisible()

  await page.getByLabelText('Sign-up code').fill(' 123 4567')
  await expect.element(page.getByLabelText('Sign-up code')).toHaveValue('123456')
  await page.getByLabelText('Vault password').fill('abcdefghijkl')
  // One letter short of the password, so the button must stay disabled.
  await page.getByLabelText('Confirm password').fill('abcdefghijk')
  const create = page.getByRole('button', { name: 'Create account' })
  await expect.element(create).toBeDisabled()
  await page.getByLabelText('Confirm password').fill('abcdefghijkl')
  await create.click()
  expect(onSubmit).toHaveBeenCalledWith({ email: 'maya@example.org', code: '123456', password: 'abcdefghijkl' })

  // Going back and forward again must keep both the address and the password.
  await page.getByRole('button', { name: 'Back' }).click()
  await expect.element(page.getByLabelText('Email')).toHaveValue('maya@example.org')
  await page.getByRole('button', { name: 'Continue' }).click()
  await expect.element(page.getByLabelText('Vault password')).toHaveValue('abcdefghijkl')
})
