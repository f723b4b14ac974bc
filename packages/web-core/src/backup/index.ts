/** Encrypted backups: one file that opens with its own password, without the account. */
export {
  type BackupOptions,
  createEncryptedBackup,
  MIN_BACKUP_PASSWORD_LENGTH,
  type NewBackup,
} from './create-backup.ts'
export { BACKUP_FORMAT, BACKUP_PURPOSE, BACKUP_VERSION, type BackupFile } from './file.ts'
export { type OpenedBackup, openEncryptedBackup } from './open-backup.ts'
export { type NewItems, restoreBackupItems } from './restore.ts'
