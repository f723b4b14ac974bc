/*
 * Checks the summary of a backup in two ways. Real encrypted files show the counts and the
 * refusals, while openers that return or throw something fixed bring in contents and errors of any
 * shape. The summary's text is checked along with it.
 */
import { createEncryptedBackup, type OpenedBackup, openEncryptedBackup } from '@orvane-tavra/web-core'
import { expect, it } from 'vitest'
import { aVault, WEAK_KDF } from '../../../../../packages/web-core/test/a-vault.ts'
import { backupSummaryText } from '../../screens/settings/backup/backup-summary-text.ts'
import { checkEncryptedBackup } from './check-encrypted-backup.ts'

const PASSWORD = 'twelve signs'
/**
 * The file below is made with a weak key derivation to keep the test quick, and opening it needs
 * the same permission as making it.
 */
const open = (text: string, password: string) => openEncryptedBackup(text, password, { allowInsecureTestKdf: true })
/**
 * Skips file and password, so that a test can hand over contents that break the declared type.
 */
const holding = (contents: unknown) => async () => contents as OpenedBackup

it('counts what a backup holds', async () => {
  const { session, vault } = await aVault()
  // Two logins, one note and the unknown boat, counted as other, make 4 items. The entry without a
  // type is the 1 damaged one.
  const payloads = [
    { type: 'login' },
    { type: 'secure_note' },
    { type: 'login' },
    { title: 'no type' },
    { type: 'boat' },
  ]
  const records = await Promise.all(
    payloads.map((payload) => session.createItem(vault.id, crypto.randomUUID(), payload)),
  )
  const now = new Date('2024-05-01T10:00:00Z')
  const weak = { kdf: WEAK_KDF, allowInsecureTestKdf: true, now }
  const { file } = await createEncryptedBackup(session, records, PASSWORD, weak)

  const summary = await checkEncryptedBackup(open, JSON.stringify(file), PASSWORD)
  expect(summary).toEqual({
    createdAt: '2024-05-01T10:00:00.000Z',
    itemCount: 4,
    invalid: 1,
    byType: { login: 2, secure_note: 1, other: 1 },
  })
  // The expected date is formatted here too, as its form depends on the language and time zone of
  // the machine.
  expect(backupSummaryText(summary)).toBe(
    `Backup from ${now.toLocaleString()}: 4 items (login: 2, secure_note: 1, other: 1). ` +
      '1 entry is damaged and could not be read. Nothing was imported.',
  )

  const guess = checkEncryptedBackup(open, JSON.stringify(file), 'another password')
  await expect(guess).rejects.toThrow('backup password is wrong or the file was modified')
})

it.each([
  ['no JSON', 'hello', 'not an Orvane Tavra backup'],
  ['a newer backup', '{"format":"orvane-tavra-backup","version":2}', 'unsupported backup version'],
])('says why %s is refused', async (_file, text, refusal) => {
  await expect(checkEncryptedBackup(open, text, PASSWORD)).rejects.toThrow(refusal)
})

it('passes on no message that could quote the contents', async () => {
  const failing = async () => {
    throw new Error('Unexpected token in {"password":"hunter2"')
  }
  // The anchors matter: toThrow with a plain string would also accept a longer message that has
  // the quoted contents after it.
  await expect(checkEncryptedBackup(failing, '', '')).rejects.toThrow(/^could not check this backup$/)
})

// A date alone counts as midnight UTC, and 10:00 at +08:00 is 02:00 UTC. Month 13 has the right
// form and fails only when parsed. The free text is the reverse: Date.parse may well read it, but
// the form is refused first.
it.each([
  ['a date alone', '2024-05-01', '2024-05-01T00:00:00.000Z'],
  ['another time zone', '2024-05-01T10:00:00+08:00', '2024-05-01T02:00:00.000Z'],
  ['a month that doesn’t exist', '2024-13-45', null],
  ['free text', 'May 1, 2024', null],
  ['no text', 1, null],
])('reads the time of a backup from %s', async (_form, createdAt, time) => {
  expect(await checkEncryptedBackup(holding({ createdAt, items: [] }), '', '')).toMatchObject({ createdAt: time })
})

// Contents that lack a date and hold a string for items still give a summary, with null for the
// date and no items counted.
it('describes a backup without a date or items', async () => {
  const summary = await checkEncryptedBackup(holding({ items: 'none' }), '', '')
  expect(backupSummaryText(summary)).toBe('Backup from an unknown date: 0 items. Nothing was imported.')
})
