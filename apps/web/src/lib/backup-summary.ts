/** What a check found in a backup file. */
export interface BackupSummary {
  /** ISO 8601 in UTC, or null when the backup names no valid time. */
  createdAt: string | null
  itemCount: number
  /** Damaged entries, which aren't among the items. */
  invalid: number
  /** How many items there are of each type, or of "other", in order of first appearance. */
  byType: Record<string, number>
}
