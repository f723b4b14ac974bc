/*
 * Checks the limits card together with its hook, in a real browser and with its real styles, while
 * `onRead` and `onSave` are mocks. The tests cover a failed read and its repeat, a save, input
 * that must not be sent, and saves that are refused. Where a button is replaced or disabled, they
 * also check where the keyboard focus ends up.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AccountLimitsCard } from './AccountLimitsCard.tsx'
import type { AccountLimitsActions } from './use-account-limits.ts'

const dollars = page.getByLabelText('Daily spend limit (A$)')
const uses = page.getByLabelText('Uses per agent per minute')
const save = page.getByRole('button', { name: 'Save agent limits' })

/**
 * Limits in the shape that `onRead` gives. The amount is in cents: 2505 has to appear as 25.05 in
 * the field.
 */
const limits = (dailySpendLimitCents: number, agentUsesPerMinute: number) =>
  ({ version: 1, currency: 'AUD', dayTimeZone: 'Australia/Perth', dailySpendLimitCents, agentUsesPerMinute }) as const

/**
 * Made anew for each test, so calls and one-time answers don't carry over. `onSave` answers with
 * what it was sent, laid over zeros, as a server would that stored it.
 */
const actions = () => ({
  onRead: vi.fn<AccountLimitsActions['onRead']>(async () => limits(2505, 12)),
  onSave: vi.fn<AccountLimitsActions['onSave']>(async (next) => ({ ...limits(0, 0), ...next })),
})

it('reads the limits again when they didn’t come, and keeps the keyboard in the card', async () => {
  const { onRead, onSave } = actions()
  onRead.mockRejectedValueOnce(new Error('HTTP 500'))
  await render(<AccountLimitsCard onRead={onRead} onSave={onSave} />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('Couldn’t load your agent limits. Try again.')
  await expect.element(dollars).toBeDisabled()

  // The promise's executor runs at once, so `answer` is already the real `resolve` when the button
  // is clicked. Until it is called, the card stays in its loading state.
  let answer = (_limits: ReturnType<typeof limits>) => {}
  onRead.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Loading agent limits…')
  // The "Try again" button has been replaced by now, so the focus has to be on the card itself.
  await expect.element(page.getByRole('region', { name: 'Account-wide agent limits' })).toHaveFocus()
  answer(limits(2505, 12))
  await expect.element(dollars).toHaveValue(25.05)
  await expect.element(uses).toHaveValue(12)
  await expect.element(page.getByRole('status')).toBeEmptyDOMElement()
})

it('saves what was typed, and shows what the server has stored until the owner types again', async () => {
  const { onRead, onSave } = actions()
  await render(<AccountLimitsCard onRead={onRead} onSave={onSave} />)
  await expect.element(dollars).toBeEnabled()
  await uses.fill('40')
  // Filled last, so that the focus is in this field when Enter is pressed.
  await dollars.fill('7.5')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('status')).toHaveTextContent('Agent limits saved.')
  expect(onSave).toHaveBeenCalledExactlyOnceWith({
    version: 1,
    dailySpendLimitCents: 750,
    agentUsesPerMinute: 40,
  })
  // Read as text on purpose: for a number field, `toHaveValue` compares numbers, and 7.5 would
  // pass for 7.50. The typed 7.5 went out as 750 cents and came back as 7.50.
  expect(dollars.element()).toHaveProperty('value', '7.50')
  await expect.element(dollars).toHaveFocus()
  await uses.fill('41')
  await expect.element(page.getByRole('status')).toBeEmptyDOMElement()
})

it.each([
  ['5.555', '30'],
  ['', '30'],
  ['10000000.01', '30'],
  ['50', '0'],
  ['50', '10001'],
  ['50', '1.5'],
  ['50', ''],
])('sends nothing for %j dollars and %j uses', async (amount, count) => {
  const { onRead, onSave } = actions()
  await render(<AccountLimitsCard onRead={onRead} onSave={onSave} />)
  await dollars.fill(amount)
  await uses.fill(count)
  // The button stays enabled for bad input. The click has to lead to the card's own message and
  // not to a request.
  await save.click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Enter an AUD amount with up to two decimal places and 1–10,000 uses per minute.')
  expect(onSave).not.toHaveBeenCalled()
})

/**
 * An error with the HTTP status and code of a refused request. The plain Error in the table has
 * neither, and its own text is shown as it is.
 */
const refusal = (status: number, code: string) => Object.assign(new Error(code), { status, code })

it.each([
  [
    refusal(401, 'reauth_required'),
    "Raising a limit is only available when you're signed in to an account. You can lower limits here, but not raise them again.",
  ],
  [refusal(500, 'internal_error'), 'Couldn’t save your agent limits. Try again.'],
  [
    new Error('You cancelled the password check, so nothing was changed.'),
    'You cancelled the password check, so nothing was changed.',
  ],
])('says why nothing was saved, and keeps what was typed: %s', async (error, text) => {
  const { onRead, onSave } = actions()
  onSave.mockRejectedValueOnce(error)
  await render(<AccountLimitsCard onRead={onRead} onSave={onSave} />)
  await dollars.fill('99')
  await save.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(text)
  await expect.element(dollars).toHaveValue(99)
  await expect.element(save).toHaveFocus()
})
