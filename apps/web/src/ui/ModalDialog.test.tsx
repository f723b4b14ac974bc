/*
 * Opens one or two stacked dialogs from a small screen and follows where the focus goes while they
 * open, take keys and close. The real stylesheets are loaded. A key listener on the document
 * stands for the rest of the app and shows which keys get past a dialog.
 */
import { useState } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '@orvane-tavra/tavra-ui/tokens.css'
import '../components.css'
import { ModalDialog } from './ModalDialog.tsx'

const othersHear = vi.fn()
// Listening in the capture phase, it hears a key before any element inside the document does, so a
// key must be stopped early to stay unheard.
document.addEventListener('keydown', othersHear, true)
afterEach(() => {
  othersHear.mockClear()
})

/** A screen with a button that opens a dialog, from which a second one opens. */
function Screen({ closeOnBackdrop = false }) {
  // 0 is no dialog, 1 the share dialog, 2 the password dialog over it. Closing the upper one goes
  // back to 1.
  const [open, setOpen] = useState(0)
  return (
    <>
      <button type="button" onClick={() => setOpen(1)}>
        Share
      </button>
      {open > 0 && (
        <ModalDialog
          title="Share vault"
          description="It is encrypted first."
          closeLabel="Close share dialog"
          closeOnBackdrop={closeOnBackdrop}
          onClose={() => setOpen(0)}
        >
          <input aria-label="Recipient" />
          <button type="button" onClick={() => setOpen(2)}>
            Send
          </button>
          <button type="button" disabled>
            Later
          </button>
        </ModalDialog>
      )}
      {open > 1 && <ModalDialog title="Password" closeLabel="Close password" onClose={() => setOpen(1)} />}
    </>
  )
}

/**
 * The label comes first because the close button holds only an icon and the field has no text.
 */
const focusedName = () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent

it('starts in its first field, keeps the focus inside, and gives it back', async () => {
  await render(<Screen />)
  await page.getByRole('button', { name: 'Share' }).click()
  const dialog = page.getByRole('dialog', { name: 'Share vault' })
  await expect.element(dialog).toHaveAccessibleDescription('It is encrypted first.')
  // The screen behind must be inert while the dialog is open.
  expect(page.getByRole('button', { name: 'Share', exact: true }).element().closest('[inert]')).not.toBeNull()

  const stops = [focusedName()]
  for (const key of ['{Tab}', '{Tab}', '{Tab}', '{Shift>}{Tab}{/Shift}', '{Shift>}{Tab}{/Shift}']) {
    await userEvent.keyboard(key)
    stops.push(focusedName())
  }
  // The close button precedes the field in the page, and the disabled Later is skipped, so Tab
  // from Send wraps to the close button. The two backward steps cross the same edge the other way.
  expect(stops).toEqual(['Recipient', 'Send', 'Close share dialog', 'Recipient', 'Close share dialog', 'Send'])

  // Forgets the Tab presses, so that the check below is about Escape alone.
  othersHear.mockClear()
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  expect(focusedName()).toBe('Share')
  expect(othersHear).not.toHaveBeenCalled()
})

it('lies over another dialog, and Escape closes them one by one', async () => {
  await render(<Screen />)
  await page.getByRole('button', { name: 'Share' }).click()
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.element(page.getByRole('button', { name: 'Close password' })).toHaveFocus()

  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog', { name: 'Password' })).not.toBeInTheDocument()
  // Each dialog gives the focus back to what had it at opening: Send for the upper one, Share for
  // the lower.
  expect(focusedName()).toBe('Send')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Share' })).toHaveFocus()
})

it.each([
  ['closes where the dialog says so', true, 0],
  ['changes nothing otherwise', false, 1],
])('a press beside the dialog %s', async (_case, closeOnBackdrop, left) => {
  await render(<Screen closeOnBackdrop={closeOnBackdrop} />)
  await page.getByRole('button', { name: 'Share' }).click()
  // Presses near the layer's corner, away from the card, because a press that starts on the card
  // doesn't count as beside it.
  await userEvent.click(document.querySelector('.scrim')!, { position: { x: 4, y: 4 } })
  await expect.poll(() => page.getByRole('dialog').elements().length).toBe(left)
  // With the dialog still open, the press must not have pulled the focus out of its field.
  expect(focusedName()).toBe(left ? 'Recipient' : 'Share')
})
