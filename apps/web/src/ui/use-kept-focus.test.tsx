/*
 * Checks where the keyboard is while controls are disabled, removed or covered by a dialog.
 * `Passkey` calls the hook itself and is drawn again with every step. In `Backups` the step
 * belongs to a child, so the hook has to notice the change in the DOM. Promises that the tests
 * settle hold the busy step open for as long as they need it.
 */
import { useState } from 'react'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ModalDialog } from './ModalDialog.tsx'
import { useKeptFocus } from './use-kept-focus.ts'

/** A passkey that can be removed after a question. During the removal no button can be pressed. */
function Passkey({ remove = async () => {} }) {
  const [step, setStep] = useState<'listed' | 'asking' | 'busy' | 'gone'>('listed')

  async function confirm() {
    // This closes the dialog and disables Remove in the same render, so the button can't hold the
    // focus that the dialog gives up.
    setStep('busy')
    await remove().then(
      () => setStep('gone'),
      () => setStep('listed'),
    )
  }

  return (
    <section aria-label="Passkeys" {...useKeptFocus<HTMLElement>()}>
      {step !== 'gone' && (
        <button type="button" disabled={step === 'busy'} onClick={() => setStep('asking')}>
          Remove
        </button>
      )}
      {step === 'asking' && (
        <ModalDialog title="Remove it?" onClose={() => setStep('listed')}>
          <button type="button" onClick={confirm}>
            Yes
          </button>
        </ModalDialog>
      )}
    </section>
  )
}

const removeButton = page.getByRole('button', { name: 'Remove' })
const region = page.getByRole('region', { name: 'Passkeys' })

it('leaves the focus to what a dialog gave it back to', async () => {
  await render(<Passkey />)
  await removeButton.click()
  // Tab first moves the focus within the dialog, then Escape closes it.
  await userEvent.keyboard('{Tab}{Escape}')
  await expect.element(removeButton).toHaveFocus()
})

it('holds the focus while a control is disabled, and takes it when the control has gone', async () => {
  const attempts = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let count = 0
  await render(<Passkey remove={() => attempts[count++]!.promise} />)
  await removeButton.click()
  await userEvent.keyboard('{Enter}')
  await expect.element(region).toHaveFocus()
  // The failure leads back to "listed". Remove is enabled again and gets the focus that the region
  // held for it.
  attempts[0]!.reject(new Error('away'))
  await expect.element(removeButton).toHaveFocus()

  // The first Enter presses Remove, which has the focus again, and the second confirms in the
  // dialog.
  await userEvent.keyboard('{Enter}{Enter}')
  attempts[1]!.resolve()
  await expect.element(removeButton).not.toBeInTheDocument()
  await expect.element(region).toHaveFocus()
})

/** A part of a region that changes by itself. The region isn't drawn again with it. */
function Backup({ write }: { write: () => Promise<void> }) {
  const [step, setStep] = useState<'offered' | 'busy' | 'done'>('offered')
  const press = () => {
    setStep('busy')
    void write().then(() => setStep('done'))
  }
  return (
    step !== 'done' && (
      <button type="button" disabled={step === 'busy'} onClick={press}>
        Back up
      </button>
    )
  )
}

/**
 * The hook is called here but the step changes in `Backup`, so no render of this component runs
 * the hook's layout effect again. Its observer has to see the `disabled` attribute and the removed
 * button.
 */
const Backups = (props: Parameters<typeof Backup>[0]) => (
  <section aria-label="Backups" {...useKeptFocus<HTMLElement>()}>
    <Backup {...props} />
  </section>
)

it('holds and takes the focus also when only a part of the region has changed', async () => {
  const written = Promise.withResolvers<void>()
  await render(<Backups write={() => written.promise} />)
  const button = page.getByRole('button', { name: 'Back up' })
  const backups = page.getByRole('region', { name: 'Backups' })
  await button.click()
  await expect.element(backups).toHaveFocus()
  written.resolve()
  await expect.element(button).not.toBeInTheDocument()
  await expect.element(backups).toHaveFocus()
})
