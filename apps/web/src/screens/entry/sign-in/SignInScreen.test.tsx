/*
 * Checks where the sign-in form puts the focus, with and without a remembered e-mail address, and
 * that the password is passed on unchanged.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { forgetLastEmail, rememberLastEmail } from '../../../lib/last-email.ts'
import { SignInScreen } from './SignInScreen.tsx'

const others = { onCreate: () => {}, onRecover: () => {} }

// The remembered address outlives the rendered screen. Left in place, it would move the second
// test's focus to the password.
afterEach(() => forgetLastEmail())

it('knows who signed in last and asks only for the password', async () => {
  rememberLastEmail('Maya@example.org')
  const onSubmit = vi.fn(async () => {})
  const page = await render(<SignInScreen onSubmit={onSubmit} {...others} />)
  await expect.element(page.getByLabelText('Vault password')).toHaveFocus()
  // Typed without a click, so this works only if the password has the focus. Both outer spaces
  // must survive.
  await userEvent.keyboard(' with spaces {Enter}')
  expect(onSubmit).toHaveBeenCalledWith({ email: 'Maya@example.org', password: ' with spaces ' })
})

it('begins with the e-mail where nobody is known', async () => {
  const page = await render(<SignInScreen onSubmit={async () => {}} {...others} />)
  await expect.element(page.getByLabelText('Email')).toHaveFocus()
  await expect.element(page.getByRole('button', { name: 'Sign in' })).toBeDisabled()
})
