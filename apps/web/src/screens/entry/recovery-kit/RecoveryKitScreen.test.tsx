/*
 * Walks through the Recovery Key screens in a real browser: copying the key, typing groups back,
 * and leaving by way of the last step or without it. The style sheets are imported because the
 * last test measures the layout.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { encodeRecoveryKey } from '@orvane-tavra/web-core'
import { afterEach, expect, it, vi } from 'vitest'
import { type RenderResult, render } from 'vitest-browser-react'
import { groupsOf } from './key-groups.ts'
import { RecoveryKitScreen } from './RecoveryKitScreen.tsx'

/**
 * The largest value is 31 × 7 = 217, which still fits in a byte, so all 32 bytes differ.
 */
const code = encodeRecoveryKey(Uint8Array.from({ length: 32 }, (_, index) => index * 7))

// The clipboard spy and the root font size outlive a single render, so they would otherwise leak
// into the next test.
afterEach(() => {
  vi.restoreAllMocks()
  document.documentElement.style.fontSize = ''
})

/**
 * Labels count from 1 and `groupsOf` from 0, so Group 6 is entry 5. Lower case shows that case
 * doesn't matter.
 */
async function typeGroups(page: RenderResult) {
  for (const number of [1, 4, 6, 8]) {
    await page.getByLabelText(`Group ${number}`).fill(groupsOf(code)[number - 1]!.toLowerCase())
  }
}

it('hands out the key, lets nobody on with a wrong group, and ends at the ready vault', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const onConfirmed = vi.fn()
  const onDone = vi.fn()
  const page = await render(<RecoveryKitScreen code={code} onConfirmed={onConfirmed} onDone={onDone} firstRun />)
  await page.getByRole('button', { name: 'Copy recovery key' }).click()
  await expect.element(page.getByRole('status')).toHaveTextContent('✓')
  expect(writeText.mock.calls).toEqual([[code]])
  await page.getByRole('button', { name: "I've saved it securely" }).click()

  await typeGroups(page)
  // Four characters enable the button, so the mismatch comes to light only on the press.
  await page.getByLabelText('Group 6').fill('UUUU')
  const verify = page.getByRole('button', { name: 'Verify key' })
  await verify.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent("Those groups don't match. Check your saved key.")

  // Somebody who goes back to look finds the groups as they were.
  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('button', { name: "I've saved it securely" }).click()
  await expect.element(page.getByLabelText('Group 6')).toHaveValue('UUUU')
  // The groups live in the parent and survive going back; the record of a failed press belongs to
  // the step and doesn't.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()

  // Trimmed, this is two characters long, too short for the button to be enabled.
  await page.getByLabelText('Group 6').fill('UU ')
  await expect.element(verify).toBeDisabled()
  await typeGroups(page)
  // Typing the right groups isn't enough: only the press reports the key as kept.
  expect(onConfirmed).not.toHaveBeenCalled()
  await verify.click()
  await expect.element(page.getByText('Step 4 of 4')).toBeVisible()
  // The key counts as kept from here on, even if the person closes the tab now.
  expect(onConfirmed).toHaveBeenCalledTimes(1)
  await page.getByRole('button', { name: 'Open your vault' }).click()
  expect(onDone).toHaveBeenCalledTimes(1)
})

it('goes straight on, and once only, when something waits for the open vault', async () => {
  // This promise never settles, so the action is still running when the second click of the double
  // click arrives.
  const onDone = vi.fn(() => new Promise(() => {}))
  const page = await render(<RecoveryKitScreen code={code} onDone={onDone} skipReady />)
  await page.getByRole('button', { name: "I've saved it securely" }).click()
  await typeGroups(page)
  await page.getByRole('button', { name: 'Verify key' }).dblClick()
  expect(onDone).toHaveBeenCalledTimes(1)
})

it('shows the whole key on a phone with letters of twice the size', async () => {
  // Twice the usual 16px. If anything stuck out sideways, the page would be wider than the window.
  document.documentElement.style.fontSize = '32px'
  await render(<RecoveryKitScreen code={code} onDone={vi.fn()} />)
  expect(document.documentElement.scrollWidth).toBe(window.innerWidth)
})
