import { deriveKek, open, withBytes } from '../crypto.ts'
import { type Bytes, base64ToBytes, utf8Decoder } from '../encoding.ts'
import type { ItemPayload } from '../item-types/index.ts'
import { prepareKdf } from '../kdf-internal.ts'
import { assertBackupFile, BACKUP_PURPOSE, type BackupFile, backupContext, isInternal } from './file.ts'

export interface OpenedBackup {
  createdAt: string | null
  /** The items as they were backed up. They may be damaged, since nothing has checked them. */
  items: ItemPayload[]
}

/** Opens a backup with nothing but its password. The error doesn't tell a wrong password from a modified file. */
export async function openEncryptedBackup(
  file: BackupFile | string,
  password: string,
  { allowInsecureTestKdf = false } = {},
): Promise<OpenedBackup> {
  if (allowInsecureTestKdf && !isTestRun()) {
    throw new Error('allowInsecureTestKdf is only available when NODE_ENV is test')
  }
  const backup: unknown = typeof file === 'string' ? parseFile(file) : file
  assertBackupFile(backup, { allowInsecureTestKdf })

  await prepareKdf()
  const key = await withBytes(base64ToBytes(backup.salt), (salt) =>
    deriveKek(password, salt, backup.kdf, { allowInsecureTestKdf }),
  )
  const contents = await withBytes(key, () =>
    open(key, BACKUP_PURPOSE, backupContext(backup.backupId), backup.envelope),
  ).catch(() => {
    throw new Error('backup password is wrong or the file was modified')
  })
  return withBytes(contents, readContents)
}

/** A page has no process, and so is never a test run. */
function isTestRun(): boolean {
  const { process } = globalThis as { process?: { env: Record<string, string | undefined> } }
  return process?.env.NODE_ENV === 'test'
}

function parseFile(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('not an Orvane Tavra backup')
  }
}

function readContents(plaintext: Bytes): OpenedBackup {
  try {
    const { createdAt, items } = JSON.parse(utf8Decoder.decode(plaintext))
    return { createdAt: createdAt || null, items: items.filter((item: ItemPayload | null) => !isInternal(item?.type)) }
  } catch {
    // The parser's own message would quote the decrypted text.
    throw new Error('backup contents are invalid')
  }
}
