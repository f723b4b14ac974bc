/**
 * The folder of a ledger.
 *
 * A power cut can take back a folder whose entry in the folder above was never flushed, and with it the file. An earlier
 * process may have made folders and died before it flushed them, so the first call flushes all, up to the root.
 */
import { dirname } from 'node:path'
import type { FileSystem } from './file-system.ts'
import { LedgerError, systemCode } from './ledger-error.ts'

/** What folders answer that hold nothing of ours: this user can't read them, or their file system has nothing to flush. */
const NOTHING_TO_FLUSH = ['EACCES', 'EINVAL']

export function createDurableFolder(folder: string, fs: FileSystem, { canFlush }: { canFlush: boolean }) {
  const unflushed = new Set(canFlush ? folderAndAbove(folder) : [])

  /** Makes the folder, with those above it that are missing. */
  async function make() {
    const topmostMade = await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    if (topmostMade !== undefined && canFlush) {
      for (const above of folderAndAbove(folder, dirname(topmostMade))) unflushed.add(above)
    }
    for (const next of unflushed) {
      await flushEntries(next).catch((error) => {
        if (!NOTHING_TO_FLUSH.includes(systemCode(error) ?? '')) throw new LedgerError('storage_sync_failed')
      })
      unflushed.delete(next)
    }
  }

  async function flushEntries(of: string) {
    await using handle = await fs.open(of, 'r')
    await handle.sync()
  }

  return { make, flush: () => flushEntries(folder) }
}

function folderAndAbove(folder: string, last?: string): string[] {
  const above = dirname(folder)
  return folder === last || folder === above ? [folder] : [folder, ...folderAndAbove(above, last)]
}
