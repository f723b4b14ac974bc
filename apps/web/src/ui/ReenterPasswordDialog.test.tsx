/*
 * Takes the password dialog through a wrong password, a check that fails, the right password and a
 * cancel, in one run. The steps build on each other, since the same dialog stays open throughout.
 */
import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ReenterPasswordDialog } from './ReenterPasswordDialog.tsx'

it('hands on only the right password, and nothing on Escape', async () => {
  const onDone = vi.fn()
  const onCancel = vi.fn()
  const onCheck = vi.fn(async (password: string) => password === 'right')
  const page = await render(<ReenterPasswordDialog onCheck={onCheck} onDone={onDone} onCancel={onCancel} />)
  await expect.element(page.getByRole('dialog', { name: 'Re-enter your vault password' })).toBeVisible()

  // Typed without a click first, so this also needs the field to have the focus from the start.
  await userEvent.keyboard('wrong{Enter}')
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent("That password doesn't match this vault. Check it and try again.")
  const field = page.getByLabelText('Vault password', { exact: true })
  await expect.element(field).toHaveFocus()
  // Rejects one check only; the next compares the password again.
  onCheck.mockRejectedValueOnce(new Error('Out of memory.'))
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Your password could not be checked. Out of memory.')
  await field.fill('right')
  // Editing the field must clear the old message before anything is submitted.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Continue' }).click()
  await expect.poll(() => onDone).toHaveBeenCalledWith('right')

  // The mocked callback doesn't remove the dialog, so it is still there to take Escape.
  await userEvent.keyboard('{Escape}')
  expect(onCancel).toHaveBeenCalledOnce()
})
