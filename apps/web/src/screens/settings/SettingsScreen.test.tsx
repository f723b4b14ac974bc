/*
 * Drives the settings screen in a real browser through a shared Settings helper, with mocks in
 * place of the actions that reach beyond the page. The tests cover moving between sections, the
 * look of the vault, a new password, the recovery key, auto-lock, the server and deleting the
 * vault. Several let an action fail first, to check that the message appears and that what was
 * typed or chosen is still right afterwards.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Settings } from './test/Settings.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })

// The open section and the look are kept in browser storage, so without this one test would decide
// how the next one starts.
beforeEach(() => {
  sessionStorage.clear()
  localStorage.clear()
})

it('opens the section that was open in this tab', async () => {
  const first = await render(<Settings />)
  await button('Devices section').click()
  await expect.element(page.getByText('Sign in to an Orvane Tavra account to see its devices.')).toBeVisible()
  // Taken off the page first, so that the second screen can know the section from storage alone,
  // and so that button names match once.
  await first.unmount()

  const second = await render(<Settings />)
  await expect.element(button('Devices section')).toHaveAttribute('aria-current', 'true')
  await second.unmount()

  // Section names are matched with their case, so devices is unknown and the screen falls back to
  // Account.
  await render(<Settings section="devices" />)
  await expect.element(button('Account section')).toHaveAttribute('aria-current', 'true')
})

it('brings a section into sight that begins below the screen', async () => {
  // Low enough that the menu and the quick settings leave little room for the section. The last
  // line sets a larger size for the tests that follow.
  await page.viewport(360, 500)
  await render(<Settings />)
  await button('Accessibility section').click()
  await expect.element(page.getByText('Makes all text and controls bigger')).toBeInViewport()
  await page.viewport(414, 896)
})

it('changes how the vault looks, and shows it wherever it is set', async () => {
  await render(<Settings section="Appearance" />)
  await page.getByRole('radio', { name: 'Quick light theme' }).click()
  // The quick settings stand above every section, so both radios are on the page. Without exact,
  // this name would also match Quick light theme.
  await expect.element(page.getByRole('radio', { name: 'Light theme', exact: true })).toBeChecked()
  await page.getByRole('switch', { name: 'Calm mode' }).click()
  await expect.element(page.getByText('Calm mode off')).toBeVisible()

  await button('Accessibility section').click()
  const contrast = page.getByRole('switch', { name: 'Increase contrast' })
  await contrast.click()
  await expect.element(contrast).toBeChecked()
  expect(localStorage).toMatchObject({ 'ot.theme': 'light', 'ot.calm': 'off', 'ot.contrast': 'more' })
  await contrast.click()
  await expect.element(contrast).not.toBeChecked()
})

/**
 * Locators search only when they are used, so they can be made before anything is drawn and shared
 * by the tests below. Without exact, New password would also find the field that confirms it.
 */
const current = page.getByLabelText('Current password')
const next = page.getByLabelText('New password', { exact: true })
const again = page.getByLabelText('Confirm new password')

// The problems come one at a time in a fixed order: a missing current password, then the length,
// then the comparison. Each step below mends one of them to reach the next.
it('asks for a usable new password before it changes anything', async () => {
  const onChangePassword = vi.fn()
  await render(<Settings onChangePassword={onChangePassword} />)
  await button('Change master password ›').click()

  const problem = (text: string) => expect.element(page.getByText(text)).toBeVisible()
  await next.fill('short')
  await button('Change password').click()
  await problem('Enter your current password.')
  await current.fill('the old one')
  // Eleven characters, one too few, and the same in both fields, so that nothing but the length
  // can be wrong.
  await next.fill('eleven sign')
  await again.fill('eleven sign')
  await button('Change password').click()
  await problem('Use at least 12 characters for the new password.')
  // Now twelve characters, while the confirmation still holds the eleven from before.
  await next.fill('twelve signs')
  await button('Change password').click()
  await problem("The new passwords don't match.")
  expect(onChangePassword).not.toHaveBeenCalled()
})

// The boolean that the change resolves to says whether the recovery key is known to be saved, and
// picks the advice after Password changed.
it.each([
  ['one that works', true, 'Your recovery key still works.'],
  ['perhaps none', false, "If you aren't sure that you saved your recovery key, create a new one."],
])(
  'lets typed passwords go only after a success, for somebody with a recovery key: %s',
  async (_key, isSaved, advice) => {
    // Fails once and succeeds from then on, so the same form goes through both outcomes.
    const onChangePassword = vi
      .fn()
      .mockRejectedValueOnce(new Error('Your current vault password is incorrect.'))
      .mockResolvedValue(isSaved)
    await render(<Settings onChangePassword={onChangePassword} />)
    await button('Change master password ›').click()
    await current.fill('the old one')
    await next.fill('twelve signs')
    await again.fill('twelve signs')
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText('Your current vault password is incorrect.')).toBeVisible()
    // Focus stays in the field, so Enter can send the form again from there.
    await expect.element(again).toHaveFocus()

    // Nothing is typed again: this works only because the failure left the passwords in the form.
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText(`Password changed. ${advice}`)).toBeVisible()
    expect(onChangePassword).toHaveBeenLastCalledWith('the old one', 'twelve signs')
    await userEvent.keyboard('{Tab}{Enter}')
    await expect.element(current).toHaveValue('')
  },
)

it('clears the error message when the form for a new password closes', async () => {
  const problem = 'Your current vault password is incorrect.'
  await render(<Settings onChangePassword={() => Promise.reject(new Error(problem))} />)
  await button('Change master password ›').click()
  await current.fill('the old one')
  await next.fill('twelve signs')
  await again.fill('twelve signs')
  await button('Change password').click()
  await expect.element(page.getByText(problem)).toBeVisible()
  // The same button opens and closes the form, and the message has to go with it.
  await button('Change master password ›').click()
  await expect.element(page.getByText(problem)).not.toBeInTheDocument()
})

it('replaces the recovery key only after the person has confirmed it', async () => {
  const onReplaceRecoveryKey = vi.fn()
  // Answers the browser's dialog in advance, first no and then yes, since a real one would wait
  // for a person. It is restored at the end for later tests.
  const confirm = vi.spyOn(window, 'confirm').mockReturnValueOnce(false).mockReturnValueOnce(true)
  await render(<Settings onReplaceRecoveryKey={onReplaceRecoveryKey} />)
  await button('Create new recovery key').click()
  expect(onReplaceRecoveryKey).not.toHaveBeenCalled()
  await button('Create new recovery key').click()
  expect(onReplaceRecoveryKey).toHaveBeenCalledOnce()
  confirm.mockRestore()
})

it('shows the auto-lock time that holds, also when the desktop refuses another', async () => {
  const onSetAutoLockSeconds = vi.fn().mockRejectedValue(new Error('Choose an auto-lock time from the list.'))
  await render(<Settings onSetAutoLockSeconds={onSetAutoLockSeconds} />)
  await page.getByRole('radio', { name: '4 hours' }).click()
  await expect.element(page.getByText('Choose an auto-lock time from the list.')).toBeVisible()
  // Four hours in seconds: 4 × 60 × 60 = 14,400. The request was made, yet the choice goes back to
  // 5 min because it was refused.
  expect(onSetAutoLockSeconds).toHaveBeenCalledWith(14_400)
  await expect.element(page.getByRole('radio', { name: '5 min', exact: true })).toBeChecked()
})

it('passes the chosen server on as it was typed, and says why the desktop refuses it', async () => {
  const onChangeServer = vi.fn().mockRejectedValue(new Error('Use an HTTPS address.'))
  await render(<Settings section="Advanced" serverChoice={{ mode: 'local' }} onChangeServer={onChangeServer} />)
  await expect.element(page.getByRole('radio', { name: 'This computer only' })).toBeChecked()
  // The address field is there only for a server of one's own. query gives null for a missing
  // element, where other lookups would throw.
  expect(page.getByLabelText('HTTPS server URL').query()).toBeNull()
  await page.getByRole('radio', { name: 'My Orvane Tavra server' }).click()
  await page.getByLabelText('HTTPS server URL').fill(' http://vault ')
  await button('Use this server').click()
  await expect.element(page.getByRole('alert').getByText('Use an HTTPS address.')).toBeVisible()
  // The blanks around the address are still there: the screen neither trims nor judges it, but
  // leaves that to the receiver.
  expect(onChangeServer).toHaveBeenCalledWith({ mode: 'remote', url: ' http://vault ' })
})

it('deletes the vault only after exactly DELETE was typed', async () => {
  const onDeleteAccount = vi.fn().mockRejectedValueOnce(new Error('The vault password is incorrect.'))
  await render(<Settings section="Advanced" onDeleteAccount={onDeleteAccount} />)
  await button('Delete vault').click()
  const confirmation = page.getByLabelText('Type DELETE to confirm')
  const forever = button('Delete vault forever')
  await expect.element(confirmation).toHaveFocus()
  await confirmation.fill('DELETE')
  // The right word isn't enough while the password is missing.
  await expect.element(forever).toBeDisabled()
  await page.getByLabelText('Vault password').fill('a password')
  // With the password filled in, only the word can hold the button back: case and blanks both
  // count.
  for (const almost of ['delete', ' DELETE', 'DELETE ']) {
    await confirmation.fill(almost)
    await expect.element(forever).toBeDisabled()
  }
  await confirmation.fill('DELETE')
  await forever.click()
  await expect.element(page.getByRole('alert').getByText('The vault password is incorrect.')).toBeVisible()
  // A refused password doesn't cost the person the typed confirmation.
  await expect.element(confirmation).toHaveValue('DELETE')

  // Escape closes the form and gives focus back to the button that opened it, so Enter opens it
  // again, now without the old text.
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Delete vault')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(confirmation).toHaveValue('')
})

it('says why a vault without an account can’t be deleted here', async () => {
  // Without onDeleteAccount there is nothing to call. The reason is tied to the button as its
  // description, so a screen reader reads it out too.
  await render(<Settings section="Advanced" />)
  await expect.element(button('Delete vault')).toBeDisabled()
  await expect
    .element(button('Delete vault'))
    .toHaveAccessibleDescription("Deleting is only available when you're signed in to an account.")
})
