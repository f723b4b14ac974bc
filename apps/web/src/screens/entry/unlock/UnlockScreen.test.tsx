/*
 * Drives the unlock screen through wrong passwords, the wait that follows five of them, passkeys
 * and a server that is away. The count of failed tries is read from `sessionStorage`, which lasts
 * across a reload, and the clock is faked so that the wait can be skipped. What `onSubmit`
 * resolves to decides how a try is counted: false is a wrong password, 'not-tried' is not.
 */
import { lockedOutWait, UNLOCK_ERRORS } from '@orvane-tavra/tavra-ui'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { UnlockScreen } from './UnlockScreen.tsx'

beforeEach(() => {
  // A count left by one test would bring the next one closer to the wait.
  sessionStorage.clear()
  // Only the clock and the intervals are faked. `setTimeout` stays real, so anything that waits by
  // it still goes on.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
})
afterEach(() => {
  vi.useRealTimers()
})

const refuse = () => vi.fn(async (_password: string) => false)

it('counts failed tries across a reload, closes for half a minute, and leaves the passkey usable', async () => {
  const onSubmit = refuse()
  const onPasskey = vi.fn(async () => {})
  const screen = <UnlockScreen onSubmit={onSubmit} onPasskey={onPasskey} onRecover={() => {}} error="refused" />
  let page = await render(screen)
  const alert = () => page.getByRole('alert')

  await page.getByLabelText('Vault password').fill('guess')
  // Four wrong tries leave the form open, and the fifth, made after the reload, closes it. The
  // password is filled in once, so it has to stay in the field after a refusal.
  for (let attempt = 1; attempt <= 4; attempt++) {
    await userEvent.keyboard('{Enter}')
    // Waits until the try is stored before the next Enter, which would be ignored while a try is
    // still running. The comma makes the number match as a whole.
    await expect.poll(() => sessionStorage.getItem('orvane-tavra.unlockLockout')).toContain(`:${attempt},`)
  }
  await expect.element(alert()).toHaveTextContent(UNLOCK_ERRORS.wrong)

  // Unmounting drops the component's state, so the new screen can know of the four tries only from
  // the storage.
  await page.unmount()
  page = await render(screen)
  await page.getByLabelText('Vault password').fill('guess')
  await userEvent.keyboard('{Enter}')
  await expect.element(alert()).toHaveTextContent(lockedOutWait(30))
  await expect.element(page.getByRole('button', { name: 'Unlock vault' })).toBeDisabled()

  // Enter must not get past the closed form: the calls stay at five.
  await userEvent.keyboard('{Enter}')
  expect(onSubmit).toHaveBeenCalledTimes(5)
  await page.getByRole('button', { name: 'Unlock with passkey' }).click()
  expect(onPasskey).toHaveBeenCalledTimes(1)

  // The steps above took time on this clock too, so moving it by 29 seconds would be too much.
  const { until } = JSON.parse(sessionStorage.getItem('orvane-tavra.unlockLockout')!)
  // Stops one second before the end. If the steps took 2 of the 30 seconds, 28 are left and the
  // clock moves by 27.
  vi.advanceTimersByTime(until - 1_000 - Date.now())
  await expect.element(alert()).toHaveTextContent(lockedOutWait(1))
  vi.advanceTimersByTime(1_000)
  await expect.element(alert()).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'Unlock vault' })).toBeEnabled()
})

it('asks for a missing password without counting a try, and then shows why the passkey failed', async () => {
  const onSubmit = refuse()
  const actions = { onSubmit, onPasskey: async () => {}, onRecover: () => {} }
  const page = await render(<UnlockScreen {...actions} />)
  await page.getByRole('button', { name: 'Unlock vault' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter your vault password.')
  expect(onSubmit).not.toHaveBeenCalled()

  // Pressing the passkey button has to put the missing password's message aside, or it would hide
  // the error that comes next.
  await page.getByRole('button', { name: 'Unlock with passkey' }).click()
  await page.rerender(<UnlockScreen {...actions} error="Passkey unlock was cancelled." />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('Passkey unlock was cancelled.')
})

it('says that the server is away, which is no wrong password', async () => {
  const away = "The server can't be reached."
  // A third answer besides true and false: the password was never checked, so the try must not
  // count.
  const page = await render(<UnlockScreen onSubmit={async () => 'not-tried'} onRecover={() => {}} error={away} />)
  await userEvent.keyboard('right{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent(away)
  expect(sessionStorage.getItem('orvane-tavra.unlockLockout')).not.toContain('"attempts":1')
})

it('shows that a try is running, runs no second one, and says how to get a passkey', async () => {
  // Replaced by the promise's own `resolve` when `onSubmit` is called, so the test decides when
  // the try ends.
  let open = (_isOpen: boolean) => {}
  const onSubmit = vi.fn(() => new Promise<boolean>((resolve) => (open = resolve)))
  const page = await render(<UnlockScreen onSubmit={onSubmit} onRecover={() => {}} />)
  await expect.element(page.getByLabelText('Vault password')).toHaveFocus()
  // The second Enter comes while the first try is still open, and `onSubmit` must see only one
  // call.
  await userEvent.keyboard('right{Enter}{Enter}')

  const button = page.getByRole('button', { name: 'Unlock vault' })
  await expect.element(button).toHaveAttribute('aria-busy', 'true')
  await expect.element(button).toHaveTextContent('Opening encrypted vault…')
  expect(onSubmit.mock.calls).toEqual([['right']])
  open(true)
  await expect.element(button).toHaveTextContent('Unlock')
  // A successful unlock leaves no count behind.
  expect(sessionStorage.getItem('orvane-tavra.unlockLockout')).toBeNull()

  await page.getByRole('button', { name: 'Unlock with passkey' }).click()
  await expect
    .element(page.getByText('No passkey on this vault yet. Unlock with your password, then add one.'))
    .toBeVisible()
})
