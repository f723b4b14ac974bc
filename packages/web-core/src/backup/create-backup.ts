import { DEFAULT_KDF, deriveKek, randomBytes, seal, wipe, withBytes } from '../crypto.ts'
import { type Bytes, bytesToBase64, concatBytes, utf8 } from '../encoding.ts'
import type { ItemPayload } from '../item-types/index.ts'
import { prepareKdf } from '../kdf-internal.ts'
import { nextTurn } from '../next-turn.ts'
import type { ItemRecord, KdfParameters } from '../records/index.ts'
import { decryptItemRecords, type VaultSession } from '../vault/index.ts'
import {
  BACKUP_FORMAT,
  BACKUP_PURPOSE,
  BACKUP_VERSION,
  type BackupFile,
  backupContext,
  isInternal,
  SALT_BYTES,
} from './file.ts'

export const MIN_BACKUP_PASSWORD_LENGTH = 12

export interface NewBackup {
  file: BackupFile
  itemCount: number
  /** How many items are missing from the file, since they are damaged and nobody can open them. */
  unreadableCount: number
}

export interface BackupOptions {
  /** Parameters above the limits in `file.ts` make a backup that can't be opened. */
  kdf?: KdfParameters
  now?: Date
  allowInsecureTestKdf?: boolean
}

/** Puts every item that the session can open, shared ones too, into one file, sealed under a password of its own. */
export async function createEncryptedBackup(
  session: VaultSession,
  records: readonly ItemRecord[],
  password: string,
  { kdf = DEFAULT_KDF, now = new Date(), allowInsecureTestKdf = false }: BackupOptions = {},
): Promise<NewBackup> {
  if (typeof password !== 'string' || password.length < MIN_BACKUP_PASSWORD_LENGTH) {
    throw new Error('backup password must be at least 12 characters')
  }
  const exportable = records.filter(({ vaultId }) => !isInternal(vaultId))
  let unreadableCount = 0
  const onUnreadable = () => unreadableCount++
  const decrypted = await decryptItemRecords(session, exportable, { onUnreadable })
  const items = decrypted.map(({ payload }) => payload).filter((payload) => payload && !isInternal(payload.type))

  await prepareKdf()
  const backupId = crypto.randomUUID()
  const salt = randomBytes(SALT_BYTES)
  const envelope = await withBytes(deriveKek(password, salt, kdf, { allowInsecureTestKdf }), async (key) =>
    withBytes(await encodeContents(now, items), (contents) =>
      seal(key, BACKUP_PURPOSE, backupContext(backupId), contents),
    ),
  )
  // No backup is returned when the vault was locked meanwhile.
  session.assertUnlocked()

  const { memoryKiB, iterations, parallelism } = kdf
  const file: BackupFile = {
    format: BACKUP_FORMAT,
    version: BACKUP_VERSION,
    backupId,
    kdf: { algorithm: 'argon2id', memoryKiB, iterations, parallelism },
    salt: bytesToBase64(salt),
    envelope,
  }
  return { file, itemCount: items.length, unreadableCount }
}

const ITEMS_A_TURN = 500

/** Returns the contents as JSON. It writes some items at a time, so that a page can react to its user in between. */
async function encodeContents(createdAt: Date, items: ItemPayload[]): Promise<Bytes> {
  const parts = [utf8(`{"createdAt":"${createdAt.toISOString()}","items":[`)]
  try {
    for (let start = 0; start < items.length; start += ITEMS_A_TURN) {
      const texts = items.slice(start, start + ITEMS_A_TURN).map((item) => JSON.stringify(item))
      parts.push(utf8((start > 0 ? ',' : '') + texts.join(',')))
      await nextTurn()
    }
    return concatBytes(...parts, utf8(']}'))
  } finally {
    parts.forEach(wipe)
  }
}
