/** Far more than the largest vault needs. Reading a film or a disk image into memory could crash the page. */
const MAX_BACKUP_BYTES = 256 * 1024 * 1024

/** Returns the text of a file that somebody chose. Whether it is a backup shows only when it is opened. */
export async function readBackupFile(file: Pick<Blob, 'size' | 'arrayBuffer'>): Promise<string> {
  const noBackup = new Error('not an Orvane Tavra backup')
  if (file.size > MAX_BACKUP_BYTES) throw noBackup
  const bytes = await file.arrayBuffer().catch(() => {
    throw new Error('The file could not be read. Choose it again.')
  })
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw noBackup
  }
}
