/*
 * Drives the choice group by keyboard and pointer inside a small stateful parent. The parent's
 * button has the picked value in its name, so it shows what reached the state and is also the next
 * Tab stop after the group.
 */
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ChoiceGroup } from './ChoiceGroup.tsx'

const OPTIONS = [
  { value: 60, label: '1 min' },
  { value: 300, label: '5 min', name: 'Five minutes' },
  { value: 900, label: '15 min' },
]

function AutoLock({ initial }: { initial: number | null }) {
  const [seconds, setSeconds] = useState(initial)
  return (
    <>
      <ChoiceGroup label="Auto-lock after" options={OPTIONS} value={seconds} onPick={setSeconds} />
      <button type="button">{`Save ${seconds}`}</button>
    </>
  )
}

it('is one stop for the Tab key, in which the arrow keys pick and go round', async () => {
  await render(<AutoLock initial={300} />)
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('radio', { name: 'Five minutes' })).toHaveFocus()
  // From 300, Right picks 900, and Down goes past the end to 60.
  await userEvent.keyboard('{ArrowRight}{ArrowDown}')
  await expect.element(page.getByRole('radio', { name: '1 min' })).toBeChecked()
  // Left from the first option wraps back to 900, and one Tab then leaves the whole group.
  await userEvent.keyboard('{ArrowLeft}{Tab}')
  await expect.element(page.getByRole('button', { name: 'Save 900' })).toHaveFocus()
})

it('starts at the first while none is chosen, and takes a press', async () => {
  await render(<AutoLock initial={null} />)
  // Tab focuses the first option without picking it, so the value stays null until the press.
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('radio', { name: '1 min' })).toHaveFocus()
  await page.getByRole('radio', { name: '15 min' }).click()
  await expect.element(page.getByRole('button', { name: 'Save 900' })).toBeVisible()
})
