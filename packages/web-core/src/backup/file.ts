/**
 * The backup file: one sealed envelope, and what it takes to derive its key from the backup password. The number of
 * items and the time of the backup can't be seen from outside either.
 */
import { DEFAULT_KDF, type EnvelopeContext, EnvelopePurpose, KDF_FLOOR } from '../crypto.ts'
import { base64ToBytes } from '../encoding.ts'
import { isObject } from '../is-object.ts'
import { textOf } from '../item-types/index.ts'
import type { Envelope, KdfParameters } from '../records/index.ts'

export const BACKUP_FORMAT = 'orvane-tavra-backup'
export const BACKUP_VERSION = 1
export const BACKUP_PURPOSE = EnvelopePurpose.backupArchive
export const SALT_BYTES = 16

export interface BackupFile {
  format: typeof BACKUP_FORMAT
  version: typeof BACKUP_VERSION
  backupId: string
  kdf: { algorithm: 'argon2id' } & KdfParameters
  salt: string
  envelope: Envelope
}

const MEMBERS = ['format', 'version', 'backupId', 'kdf', 'salt', 'envelope']

/** The parameters that a file may ask for. The upper limits keep a forged file from occupying the device for long. */
const KDF_LIMITS = {
  memoryKiB: { lowest: KDF_FLOOR.memoryKiB, highest: 4 * DEFAULT_KDF.memoryKiB },
  iterations: { lowest: KDF_FLOOR.iterations, highest: 4 },
  parallelism: { lowest: KDF_FLOOR.parallelism, highest: 4 },
}

/** Whether a vault's id or an item's type marks data of the product itself, which never goes into a backup. */
export function isInternal(name: unknown): boolean {
  return textOf(name).startsWith('__')
}

export function backupContext(backupId: string): EnvelopeContext {
  return { objectId: `backup:${backupId}`, revision: 1 }
}

/** Checks the form of a backup file. The form of the envelope is checked when it is opened. */
export function assertBackupFile(file: unknown, { allowInsecureTestKdf = false } = {}): asserts file is BackupFile {
  if (!isObject(file)) throw new Error('not an Orvane Tavra backup')
  if (Object.keys(file).some((member) => !MEMBERS.includes(member))) {
    throw new Error('backup file has unexpected fields')
  }
  if (file.format !== BACKUP_FORMAT) throw new Error('not an Orvane Tavra backup')
  if (file.version !== BACKUP_VERSION) throw new Error('unsupported backup version')
  if (typeof file.backupId !== 'string' || !/^[0-9a-f-]{36}$/.test(file.backupId)) {
    throw new Error('backup id is invalid')
  }
  assertBackupKdf(file.kdf, allowInsecureTestKdf)
  if (!isSalt(file.salt)) throw new Error('backup salt is invalid')
  if (typeof file.envelope !== 'object' || !file.envelope) throw new Error('backup envelope is missing')
}

function assertBackupKdf(kdf: unknown, allowInsecureTestKdf: boolean): void {
  if (!isObject(kdf) || kdf.algorithm !== 'argon2id') throw new Error('unsupported backup key derivation')
  for (const [field, { lowest, highest }] of Object.entries(KDF_LIMITS)) {
    const value = kdf[field]
    if (!Number.isSafeInteger(value) || Number(value) < (allowInsecureTestKdf ? 1 : lowest)) {
      throw new Error(`backup kdf.${field} is outside the allowed range`)
    }
    if (Number(value) > highest) throw new Error(`backup kdf.${field} exceeds the allowed maximum`)
  }
}

function isSalt(salt: unknown): boolean {
  try {
    return typeof salt === 'string' && base64ToBytes(salt).length === SALT_BYTES
  } catch {
    return false
  }
}
