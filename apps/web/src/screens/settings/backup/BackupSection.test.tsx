/*
 * Runs the backup section in a real browser page, with mocks in place of the export, restore and
 * check actions. The tests follow each action through refusal, failure and success. They also fix
 * when typed passwords are kept: a failed restore keeps its password for another attempt, while a
 * check clears it whether it succeeds or fails.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { BackupSection } from './BackupSection.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * The content needn't be a real backup, because the section passes the text on unopened and the
 * mocks don't look inside.
 */
const file = new File(['{"format":"a backup"}'], 'my-backup.json', { type: 'application/json' })
const restorePassword = page.getByLabelText('Backup password for restore')
const nothing = async () => {}

it('downloads a backup under a password that was typed twice', async () => {
  const onExport = vi.fn(nothing)
  await render(<BackupSection onExport={onExport} onRestore={nothing} />)
  const password = page.getByLabelText('Backup password', { exact: true })
  const again = page.getByLabelText('Confirm backup password')
  // The second field is shown only once the first holds something.
  expect(again.query()).toBeNull()

  // This has 11 characters, one short of the minimum, so the length is refused although both
  // fields agree.
  await password.fill('eleven sign')
  await again.fill('eleven sign')
  await button('Download encrypted backup').click()
  await expect.element(page.getByText('Use at least 12 characters for the backup password.')).toBeVisible()
  // Now 12 characters are enough, but the second field still holds the old text, so the refusal
  // changes to the mismatch.
  await password.fill('twelve signs')
  await button('Download encrypted backup').click()
  await expect.element(page.getByText("The backup passwords don't match.")).toBeVisible()
  await again.fill('twelve signs')
  await button('Download encrypted backup').click()
  await expect.element(page.getByText('Encrypted backup downloaded.')).toBeVisible()
  // One call in all: the two refused attempts never reached onExport.
  expect(onExport.mock.calls).toEqual([['twelve signs']])
  await expect.element(password).toHaveValue('')
})

it('shows how far a restore has come, and what has stopped it', async () => {
  let stop = (_error: Error) => {}
  const onRestore = vi.fn((_text: string, _password: string, onProgress: (restored: number, total: number) => void) => {
    // Reports progress and then stays pending, so the running state can be inspected without a
    // race.
    onProgress(12, 40)
    return new Promise((_resolve, reject) => {
      stop = reject
    })
  })
  await render(<BackupSection onExport={nothing} onRestore={onRestore} />)
  await page.getByLabelText('Backup file').upload(file)
  await expect.element(restorePassword).toHaveFocus()
  await expect.element(page.getByText(/^A restore adds the items of this backup beside those/)).toBeVisible()
  await restorePassword.fill('a password')
  await button('Restore').click()
  await expect.element(page.getByText('Restoring 12 of 40…')).toBeVisible()
  await expect.element(button('Cancel')).toBeDisabled()

  stop(new Error('12 of 40 items were restored.'))
  await expect.element(page.getByRole('alert').getByText('12 of 40 items were restored.')).toBeVisible()
  // The progress line must go after a failure too, or the section would still seem to be restoring
  // beside the alert.
  expect(page.getByText(/Restoring/).query()).toBeNull()

  onRestore.mockResolvedValueOnce(40)
  // The password isn't typed again: the failed restore kept both the file and the password, so the
  // button is still enabled.
  await button('Restore').click()
  await expect.element(page.getByText(/Restored items were added/)).toBeVisible()
  expect(onRestore).toHaveBeenLastCalledWith('{"format":"a backup"}', 'a password', expect.any(Function))
  // Success drops the chosen file, and the whole form goes with it.
  expect(restorePassword.query()).toBeNull()
})

it('checks a backup, and forgets its password either way', async () => {
  // A null createdAt leads to the words "an unknown date" in the sentence expected below.
  const summary = { createdAt: null, itemCount: 1, invalid: 0, byType: { login: 1 } }
  const onCheckBackup = vi.fn(async () => summary)
  await render(<BackupSection onExport={nothing} onRestore={nothing} onCheckBackup={onCheckBackup} />)
  await page.getByLabelText('Backup file').upload(file)
  await expect.element(button('Check this backup')).toBeDisabled()
  await restorePassword.fill('a password')
  await button('Check this backup').click()
  await expect
    .element(page.getByText('Backup from an unknown date: 1 item (login: 1). Nothing was imported.'))
    .toBeVisible()
  await expect.element(restorePassword).toHaveValue('')

  // The same file can be chosen again after a cancel.
  await button('Cancel').click()
  await page.getByLabelText('Backup file').upload(file)
  // Choosing a file clears the result of the last check, which would otherwise seem to belong to
  // the new choice.
  expect(page.getByText(/Nothing was imported/).query()).toBeNull()
  onCheckBackup.mockRejectedValueOnce(new Error('backup contents are invalid'))
  await restorePassword.fill('a password')
  await button('Check this backup').click()
  await expect.element(page.getByRole('alert').getByText('backup contents are invalid')).toBeVisible()
  await expect.element(restorePassword).toHaveValue('')
})
