/*
 * Runs the hook in a real browser, because the focus lost by a disabled or removed button is the
 * browser's own doing.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useFocusInPlace } from './use-focus-in-place.ts'

function Content({ save }: { save: 'ready' | 'busy' | 'gone' }) {
  return (
    <div {...useFocusInPlace()}>
      <div role="listbox">
        <div role="option" aria-selected="true" tabIndex={0}>
          Bank
        </div>
      </div>
      {save !== 'gone' && (
        <button type="button" disabled={save === 'busy'}>
          Save
        </button>
      )}
    </div>
  )
}

it('gives the focus back to a control that was disabled, and to the open item when the control is gone', async () => {
  const screen = await render(<Content save="ready" />)
  const button = page.getByRole('button')
  const row = page.getByRole('option')
  // Nothing was focused before, but the hook starts as 'gone', so the first render already moves
  // the focus to the selected row.
  await expect.element(row).toHaveFocus()
  await userEvent.keyboard('{Tab}')
  await expect.element(button).toHaveFocus()

  await screen.rerender(<Content save="busy" />)
  await expect.poll(() => document.activeElement).toBe(document.body)
  // Runs the hook once more with the focus already lost. The disabled button is still visible, so
  // the hook picks it over the row, and focus() has no effect yet.
  await screen.rerender(<Content save="busy" />)
  await screen.rerender(<Content save="ready" />)
  await expect.element(button).toHaveFocus()

  await screen.rerender(<Content save="gone" />)
  await expect.element(row).toHaveFocus()
})
