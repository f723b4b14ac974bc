/*
 * Puts the download of an encrypted backup and the restore or check of a backup file in one
 * section. Pressing "Restore from file" clicks a hidden file input, and the chosen file goes to
 * useBackupFile, whose file value makes the password form appear. Restore and check read that file
 * and call the parent's actions with its text and the password. Progress and check results arrive
 * as news, while outcomes and errors appear through the shared feedback.
 */
import { useRef } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Feedback } from '../../../ui/Feedback.tsx'
import { Field } from '../../../ui/Field.tsx'
import { useFeedback } from '../../../ui/use-feedback.ts'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { DownloadBackup } from './DownloadBackup.tsx'
import { type BackupFileActions, useBackupFile } from './use-backup-file.ts'

export interface BackupSectionProps extends BackupFileActions {
  /** Downloads the whole vault, sealed under the password. */
  onExport: (password: string) => Promise<unknown>
}

/**
 * Everything except onExport is passed on as actions for the chosen file. Without onCheckBackup
 * among them there is no check function, and "Check this backup" stays disabled.
 */
export function BackupSection({ onExport, ...actions }: BackupSectionProps) {
  // One run and one busy flag serve the download, the restore and the check, so while one is
  // running the controls of the others are disabled.
  const { feedback, busy, run } = useFeedback()
  // Both choose(file) and choose(null) empty the password and the news, so a password typed for
  // one file is never tried on the next.
  const { file, password, setPassword, news, choose, restore, check } = useBackupFile(run, actions)
  // Lets an ordinary button open the file picker, since the input itself is hidden and out of the
  // tab order.
  const chooser = useRef<HTMLInputElement>(null)
  const keptFocus = useKeptFocus<HTMLElement>()

  return (
    <section className="group" aria-label="Encrypted backup" {...keptFocus}>
      <header>
        <h2>Encrypted backup</h2>
        <p className="note">
          Download every item in one file, encrypted with a separate backup password. Keep that password somewhere other
          than the file.
        </p>
      </header>
      <div className="card">
        <DownloadBackup busy={busy} run={run} onExport={onExport}>
          <button type="button" className="button" disabled={busy} onClick={() => chooser.current?.click()}>
            Restore from file
          </button>
        </DownloadBackup>
        <input
          ref={chooser}
          type="file"
          hidden
          tabIndex={-1}
          aria-label="Backup file"
          accept="application/json,.json"
          disabled={busy}
          onChange={({ target }) => {
            // The list can be empty when the picker is dismissed. The earlier choice then stays as
            // it is.
            const chosen = target.files?.[0]
            if (chosen) choose(chosen)
            // So that the same file can be chosen again.
            target.value = ''
          }}
        />
      </div>

      {file && (
        <form
          className="card form"
          onSubmit={(event) => {
            event.preventDefault()
            // The same conditions as on the Restore button, kept here too because this handler is
            // what starts the restore.
            if (password && !busy) void restore(file)
          }}
        >
          <p>Backup file: {file.name}</p>
          <p className="note">
            A restore adds the items of this backup beside those in your vault. It replaces nothing, so whatever is
            still in your vault will be there twice.
          </p>
          <Field
            label="Password for this backup"
            type="password"
            aria-label="Backup password for restore"
            // The focus also scrolls to the field, which may be below what a phone shows.
            ref={focusOnArrival}
            disabled={busy}
            value={password}
            onType={setPassword}
          />
          <div className="actions">
            <button type="submit" className="button" disabled={busy || !password}>
              Restore
            </button>
            <button
              type="button"
              className="button"
              disabled={busy || !password || !check}
              onClick={() => check?.(file)}
            >
              Check this backup
            </button>
            <button type="button" className="button" disabled={busy} onClick={() => choose(null)}>
              Cancel
            </button>
          </div>
        </form>
      )}
      <p className="backup-news" role="status">
        {busy && <i className="spinner" />}
        {news}
      </p>
      <Feedback feedback={feedback} />
    </section>
  )
}
