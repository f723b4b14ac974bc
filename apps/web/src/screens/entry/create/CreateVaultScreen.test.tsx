/*
 * Walks through the making of a vault as a person would: welcome, a password that is too short, a
 * mismatch, a submission and a return to the form.
 */
import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { CreateVaultScreen } from './CreateVaultScreen.tsx'

it('takes a password that meets every rule and was typed twice, and can be tried again after a failure', async () => {
  let fail = () => {}
  // The promise stays open until the test calls `fail`, which resolves it. The screen stays
  // mounted, so the form has to become usable again.
  const onSubmit = vi.fn((_password: string) => new Promise<void>((resolve) => (fail = resolve)))
  const onEdit = vi.fn()
  const page = await render(<CreateVaultScreen onSubmit={onSubmit} onEdit={onEdit} />)
  await page.getByRole('button', { name: 'Create your vault' }).click()

  // Without `exact`, "Password" would also match the label "Confirm password".
  await expect.element(page.getByLabelText('Password', { exact: true })).toHaveFocus()
  const next = page.getByRole('button', { name: 'Continue' })
  // These are 11 characters, one fewer than the form asks for, so the button stays disabled
  // although both fields agree.
  await userEvent.keyboard('Abcdefgh12!')
  await page.getByLabelText('Confirm password').fill('Abcdefgh12!')
  await expect.element(page.getByText('Good')).toBeVisible()
  await expect.element(next).toBeDisabled()

  await page.getByLabelText('Password', { exact: true }).fill('Abcdefghi12!')
  await expect.element(page.getByRole('alert')).toHaveTextContent("Passwords don't match.")
  await page.getByLabelText('Confirm password').fill('Abcdefghi12!')
  expect(onEdit).toHaveBeenCalled()
  await next.click()
  await expect.element(page.getByRole('button', { name: 'Creating your vault…' })).toBeDisabled()
  expect(onSubmit.mock.calls).toEqual([['Abcdefghi12!']])

  fail()
  await expect.element(next).toBeEnabled()
  await expect.element(next).toHaveFocus()
  await expect.element(page.getByLabelText('Confirm password')).toHaveValue('Abcdefghi12!')
})
