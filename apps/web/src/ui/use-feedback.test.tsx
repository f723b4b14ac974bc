/*
 * Runs an action twice through `useFeedback`, first to a failure and then to a success. The test
 * settles each promise itself, so it can look at the button while the work still goes on.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Feedback } from './Feedback.tsx'
import { useFeedback } from './use-feedback.ts'

function Backup({ work }: { work: () => Promise<void> }) {
  const { feedback, busy, run } = useFeedback()
  return (
    <>
      <button type="button" disabled={busy} onClick={() => run(work, 'Backup restored.')}>
        Restore
      </button>
      <Feedback feedback={feedback} />
    </>
  )
}

it('says how the last action ended, and waits for it', async () => {
  const attempts = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let count = 0
  // Each press takes the next promise: the first is rejected below, the second resolved.
  await render(<Backup work={() => attempts[count++]!.promise} />)
  const restore = page.getByRole('button', { name: 'Restore' })

  await restore.click()
  await expect.element(restore).toBeDisabled()
  attempts[0]!.reject(new Error('That file holds no backup.'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('That file holds no backup.')

  await restore.click()
  // The second promise is still open here, so the old error has gone because the new run began.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  attempts[1]!.resolve()
  await expect.element(page.getByRole('status')).toHaveTextContent('Backup restored.')
  await expect.element(restore).toBeEnabled()
})
