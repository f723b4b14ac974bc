import { useState } from 'react'
import type { BackupSummary } from '../../../lib/backup-summary.ts'
import type { useFeedback } from '../../../ui/use-feedback.ts'
import { backupSummaryText } from './backup-summary-text.ts'
import { readBackupFile } from './read-backup-file.ts'

export interface BackupFileActions {
  /** Adds the backup's items to the vault, and calls `onProgress` after each of them. */
  onRestore: (text: string, password: string, onProgress: (restored: number, total: number) => void) => Promise<unknown>
  onCheckBackup?: (text: string, password: string) => Promise<BackupSummary>
}

/** The backup file that somebody chose, its password, and what can be done with both. */
export function useBackupFile(run: ReturnType<typeof useFeedback>['run'], actions: BackupFileActions) {
  const { onRestore, onCheckBackup } = actions
  const [file, setFile] = useState<File | null>(null)
  const [password, setPassword] = useState('')
  /** The result of the last check, or how far the running restore has come. */
  const [news, setNews] = useState('')

  function choose(chosen: File | null) {
    setFile(chosen)
    setPassword('')
    setNews('')
  }

  function restore(chosen: File) {
    return run(async () => {
      setNews('')
      try {
        const text = await readBackupFile(chosen)
        await onRestore(text, password, (restored, total) => setNews(`Restoring ${restored} of ${total}…`))
        choose(null)
      } finally {
        setNews('')
      }
    }, 'Backup restored. Restored items were added alongside your existing ones.')
  }

  const check =
    onCheckBackup &&
    ((chosen: File) =>
      run(async () => {
        setNews('')
        try {
          setNews(backupSummaryText(await onCheckBackup(await readBackupFile(chosen), password)))
        } finally {
          setPassword('')
        }
      }))

  return { file, password, setPassword, news, choose, restore, check }
}
