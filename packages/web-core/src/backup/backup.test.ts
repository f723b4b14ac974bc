/*
 * Makes backups with a real session and opens them again, mostly through `opened`, which needs
 * only a file and a password. One file, sealed once with weak and therefore quick parameters,
 * serves many tests, which change copies of it and leave the original as it is. The refusals are
 * compared by their exact message, since the order of the checks and the silence about causes are
 * part of what is promised. Later tests seal contents of their own choice and watch the buffers
 * that pass through the platform's cryptography.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { aVault, type TestVault, WEAK_KDF } from '../../test/a-vault.ts'
import { deriveKek, seal } from '../crypto.ts'
import { base64ToBytes, utf8 } from '../encoding.ts'
import type { ItemRecord } from '../records/index.ts'
import { BACKUP_PURPOSE, type BackupFile, createEncryptedBackup, openEncryptedBackup } from './index.ts'

/**
 * Exactly 12 characters, the shortest password that is accepted. Without its first one it has 11
 * and is refused.
 */
const PASSWORD = 'twelve signs'
const WEAK = { kdf: WEAK_KDF, allowInsecureTestKdf: true }
const now = new Date('2026-03-01T09:30:00Z')
/**
 * Values that a careless export would alter: outer spaces, a leading equals sign, members that no
 * type knows, and half a surrogate pair. `JSON.stringify` writes the latter as an escape, so it
 * survives the encoding as UTF-8.
 */
const payloads = [
  { type: 'login', title: 'Bank 🏦', password: ' =1+1 ', passkeys: [{ id: 1 }], unknown: { to: ['us'] } },
  { type: 'secure_note', notes: 'half a sign \ud800, "quoted"\n' },
]

let owner: TestVault
let records: ItemRecord[]
let file: BackupFile

beforeAll(async () => {
  owner = await aVault()
  records = await Promise.all(payloads.map((payload) => sealed(payload)))
  file = (await createEncryptedBackup(owner.session, records, PASSWORD, { ...WEAK, now })).file
})

// Some tests replace the environment, `process` or methods of `crypto.subtle`. Left in place,
// these would reach into the tests after them.
afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

function sealed(payload: object, vaultId = owner.vault.id) {
  return owner.session.createItem(vaultId, crypto.randomUUID(), payload)
}

/**
 * The flag is needed for every file made with `WEAK`, whose parameters are below the minimum.
 */
function opened(backup: unknown, password = PASSWORD) {
  return openEncryptedBackup(backup as BackupFile, password, { allowInsecureTestKdf: true })
}

it('gives every item back to somebody who has only the file and its password', async () => {
  const contents = { createdAt: '2026-03-01T09:30:00.000Z', items: payloads }
  expect(await opened(JSON.stringify(file, null, 2))).toEqual(contents)
  expect(await opened(file)).toEqual(contents)
})

it('says nothing about its contents outside the envelope', () => {
  // Sixteen bytes of salt are 22 base64 characters and two of padding. The comparison ignores the
  // order of members, so the next one looks at the keys themselves.
  expect(JSON.parse(JSON.stringify(file))).toEqual({
    format: 'orvane-tavra-backup',
    version: 1,
    backupId: expect.stringMatching(/^[0-9a-f-]{36}$/),
    kdf: { algorithm: 'argon2id', ...WEAK_KDF },
    salt: expect.stringMatching(/^[\w+/]{22}==$/),
    envelope: { version: 1, algorithm: 1, nonce: expect.any(String), ciphertext: expect.any(String) },
  })
  expect(Object.keys(file)).toEqual(['format', 'version', 'backupId', 'kdf', 'salt', 'envelope'])
})

it('holds thousands of items, in their order', async () => {
  // 2402 items are written in five turns, four of 500 and one of 402. A comma lost or doubled
  // between two turns would make the contents unreadable.
  const many = Array(1201).fill(records).flat()
  const backup = await createEncryptedBackup(owner.session, many, PASSWORD, WEAK)
  expect(backup).toMatchObject({ itemCount: 2402, unreadableCount: 0 })
  expect((await opened(backup.file)).items).toEqual(Array(1201).fill(payloads).flat())
})

// Only the first record counts as damaged: its revision isn't the one it was sealed with. The
// internal record with a changed revision isn't counted, because its vault is filtered out before
// anything is decrypted.
it('leaves out items that are deleted, internal or in a vault without a key, and counts damaged ones', async () => {
  const [bank, note] = records as [ItemRecord, ItemRecord]
  const systemVault = await owner.session.createVault('__system-1')
  const internal = await sealed({ type: 'login' }, systemVault.id)
  const backup = await createEncryptedBackup(
    owner.session,
    [
      { ...bank, revision: 7 },
      owner.session.deleteItem(bank),
      { ...bank, vaultId: 'elsewhere' },
      await sealed({ type: '__sharing_identity' }),
      internal,
      { ...internal, revision: 7 },
      note,
    ],
    PASSWORD,
    WEAK,
  )
  expect(backup).toMatchObject({ itemCount: 1, unreadableCount: 1 })
  expect((await opened(backup.file)).items).toEqual([payloads[1]])
})

it('holds the items of a vault that somebody else shares too', async () => {
  const other = await aVault()
  const { session } = await aVault()
  const theirs = await other.session.createItem(other.vault.id, 'theirs', { type: 'login', title: 'Theirs' })
  await other.session.withVaultKey(other.vault.id, (key) => session.addVaultKey(other.vault.id, key, { shared: true }))
  const { file } = await createEncryptedBackup(session, [theirs], PASSWORD, WEAK)
  expect((await opened(file)).items).toMatchObject([{ title: 'Theirs' }])
})

// Neither call passes the test flag, so the default parameters must lie within the limits for
// opening too. Without items the loop in `encodeContents` never runs, and the list is closed right
// after it was opened.
it('is made with current parameters, even without items, and opens under them', async () => {
  const backup = await createEncryptedBackup(owner.session, [], PASSWORD)
  expect(backup.itemCount).toBe(0)
  expect(backup.file.kdf).toEqual({ algorithm: 'argon2id', memoryKiB: 19456, iterations: 2, parallelism: 1 })
  expect((await openEncryptedBackup(backup.file, PASSWORD)).items).toEqual([])
})

it.each([
  ['a password of 11 characters', PASSWORD.slice(1), WEAK, 'backup password must be at least 12 characters'],
  ['no password', undefined as never, WEAK, 'backup password must be at least 12 characters'],
  ['weak parameters', PASSWORD, { kdf: WEAK_KDF }, 'kdf parameters are below the minimum'],
])('is not made with %s', async (_what, password, options, refusal) => {
  await expect(createEncryptedBackup(owner.session, records, password, options)).rejects.toThrow(new Error(refusal))
})

it('is not returned when the vault is locked meanwhile', async () => {
  const { session, vault } = await aVault()
  const record = await session.createItem(vault.id, 'item', {})
  // `encodeContents` asks for the time after the records are decrypted and the key is derived.
  // Locking at that moment leaves only the last check, `assertUnlocked`, to stop the backup.
  const lockingDate = Object.assign(new Date(), { toISOString: () => session.lock() })
  await expect(
    createEncryptedBackup(session, [record], PASSWORD, { ...WEAK, now: lockingDate as never }),
  ).rejects.toThrow('vault is locked')
})

describe('a file is refused', () => {
  // These files are opened without the test flag. The rows about salt and envelope therefore need
  // parameters of full strength, or the check of the derivation would refuse them first.
  const kdf = { algorithm: 'argon2id', memoryKiB: 19456, iterations: 2, parallelism: 1 }

  // Two rows are wrong in two ways and fix the order of the checks: unknown members are reported
  // before the format, and the format before the version.
  it.each<[string, (backup: BackupFile) => unknown, string]>([
    ['that is no JSON', () => '{"items', 'not an Orvane Tavra backup'],
    ['that is a list', () => '[]', 'not an Orvane Tavra backup'],
    ['that is null', () => 'null', 'not an Orvane Tavra backup'],
    ['with an unknown member', (backup) => ({ ...backup, format: '', items: 1 }), 'backup file has unexpected fields'],
    ['of another format', (backup) => ({ ...backup, format: 'zip', version: 2 }), 'not an Orvane Tavra backup'],
    ['whose version is text', (backup) => ({ ...backup, version: '1' }), 'unsupported backup version'],
    ['with an id in capitals', (backup) => ({ ...backup, backupId: 'A'.repeat(36) }), 'backup id is invalid'],
    ['without key derivation', ({ kdf: _, ...backup }) => backup, 'unsupported backup key derivation'],
    ['with another derivation', (backup) => ({ ...backup, kdf: {} }), 'unsupported backup key derivation'],
    ['with a short salt', (backup) => ({ ...backup, kdf, salt: btoa('a short salt') }), 'backup salt is invalid'],
    ['with a salt that is no base64', (backup) => ({ ...backup, kdf, salt: '*' }), 'backup salt is invalid'],
    ['without an envelope', (backup) => ({ ...backup, kdf, envelope: null }), 'backup envelope is missing'],
  ])('%s', async (_what, change, refusal) => {
    await expect(openEncryptedBackup(change(file) as BackupFile, PASSWORD)).rejects.toThrow(new Error(refusal))
  })

  // The highest memory is four times the default, 4 × 19456 = 77824, so 77825 is the first value
  // above it. Values that aren't whole numbers, the text `'1'` among them, count as outside the
  // range. All this is refused before any key is derived, so a costly file costs nothing.
  it.each([
    ['memoryKiB', 19455, 'is outside the allowed range'],
    ['memoryKiB', 77825, 'exceeds the allowed maximum'],
    ['iterations', 1, 'is outside the allowed range'],
    ['iterations', 5, 'exceeds the allowed maximum'],
    ['parallelism', 1.5, 'is outside the allowed range'],
    ['parallelism', '1', 'is outside the allowed range'],
    ['parallelism', 5, 'exceeds the allowed maximum'],
  ])('with kdf.%s %j', async (field, value, refusal) => {
    const costly = { ...file, kdf: { ...kdf, [field]: value } } as BackupFile
    await expect(openEncryptedBackup(costly, PASSWORD)).rejects.toThrow(new Error(`backup kdf.${field} ${refusal}`))
  })

  // Each of these passes the check of the form and fails only at the envelope. The id takes part
  // in the sealing through `backupContext`, so a file can't be given another one. An empty
  // envelope is still an object, and gets the same message as a wrong password.
  it.each<[string, (backup: BackupFile) => BackupFile, string?]>([
    ['under another password', (backup) => backup, 'twelve sighs'],
    ['under another id', (backup) => ({ ...backup, backupId: crypto.randomUUID() })],
    [
      'with another envelope',
      (backup) => ({ ...backup, envelope: { ...backup.envelope, nonce: btoa('twelve bytes') } }),
    ],
    ['with half an envelope', (backup) => ({ ...backup, envelope: {} as never })],
  ])('%s, without a word about what was wrong', async (_what, change, password) => {
    await expect(opened(change(file), password)).rejects.toThrow(
      new Error('backup password is wrong or the file was modified'),
    )
  })
})

describe('the contents', () => {
  // Seals any text under the key and context of the shared file. Opening then succeeds, and only
  // `readContents` is left to refuse it. The context must equal that of `backupContext`, or the
  // error would be the one about the password.
  async function holding(text: string): Promise<BackupFile> {
    const key = deriveKek(PASSWORD, base64ToBytes(file.salt), WEAK_KDF, WEAK)
    const context = { objectId: `backup:${file.backupId}`, revision: 1 }
    return { ...file, envelope: await seal(key, BACKUP_PURPOSE, context, utf8(text)) }
  }

  // The parser's message could quote `hunter2`, so the exact comparison shows that it was
  // replaced. The other texts are valid JSON without a list of items.
  it.each(['hunter2', 'null', '{"items":{}}', '{}'])('%s are refused and not repeated', async (text) => {
    await expect(opened(await holding(text))).rejects.toThrow(new Error('backup contents are invalid'))
  })

  it('are returned without internal items, and with damaged entries for the caller to count', async () => {
    // An empty time becomes null. `null` and `7` have no type, so they aren't internal and stay.
    const backup = await holding('{"createdAt":"","items":[null,{"type":"__x"},7,{"type":"card"}]}')
    expect(await opened(backup)).toEqual({ createdAt: null, items: [null, 7, { type: 'card' }] })
  })
})

it('leaves neither key nor plaintext behind', async () => {
  const buffers: Uint8Array[] = []
  const { subtle } = crypto
  // Taken before the spies are set, since these call the real methods. Those must run as methods
  // of `subtle`, or the platform refuses them.
  const { importKey, decrypt } = subtle
  vi.spyOn(subtle, 'importKey').mockImplementation((...args: unknown[]) => {
    buffers.push(args[1] as Uint8Array)
    return Reflect.apply(importKey, subtle, args)
  })
  vi.spyOn(subtle, 'decrypt').mockImplementation(async (...args) => {
    const plaintext = await decrypt.apply(subtle, args)
    // A view of the same memory, not a copy, so wiping the plaintext later shows here.
    buffers.push(new Uint8Array(plaintext))
    return plaintext
  })
  await createEncryptedBackup(owner.session, [], PASSWORD, WEAK)
  await opened(file)
  await opened(file, 'wrong password').catch(() => {})
  // One key for the backup, a key and a plaintext for the opening, and one key for the failed
  // attempt, whose decryption rejects before it adds anything. The backup has no items, so none of
  // their keys are among them.
  expect(buffers).toHaveLength(4)
  expect(buffers.flatMap((bytes) => [...bytes]).every((byte) => byte === 0)).toBe(true)
})

it.each([
  ['in production', () => vi.stubEnv('NODE_ENV', 'production')],
  ['in a page', () => vi.stubGlobal('process', undefined)],
])('takes no weak parameters %s', async (_where, pretend) => {
  pretend()
  const opening = opened(file)
  // The flag is checked before the first `await` of `openEncryptedBackup`, so the call has already
  // seen the pretended surroundings. `process` can return before the test goes on.
  vi.unstubAllGlobals()
  await expect(opening).rejects.toThrow('allowInsecureTestKdf is only available when NODE_ENV is test')
})
