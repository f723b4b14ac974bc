/*
 * Puts the result of a backup check into one line of text, with the date in the browser's own
 * language and format.
 */
import { itemCount } from '@orvane-tavra/tavra-ui'
import type { BackupSummary } from '../../../lib/backup-summary.ts'

/** "Backup from 1/5/2024, 6:00:00 pm: 4 items (login: 3, secure_note: 1). Nothing was imported." */
export function backupSummaryText(summary: BackupSummary): string {
  const { createdAt, invalid } = summary
  const time = createdAt ? new Date(createdAt).toLocaleString() : 'an unknown date'
  const counts = Object.entries(summary.byType).map(([type, count]) => `${type}: ${count}`)
  const types = counts.length > 0 ? ` (${counts.join(', ')})` : ''
  // Starts with the full stop that ends the sentence before it: 2 gives ". 2 entries are damaged
  // and could not be read".
  const damaged = `. ${invalid} ${invalid === 1 ? 'entry is' : 'entries are'} damaged and could not be read`
  return `Backup from ${time}: ${itemCount(summary.itemCount)}${types}${invalid > 0 ? damaged : ''}. Nothing was imported.`
}
