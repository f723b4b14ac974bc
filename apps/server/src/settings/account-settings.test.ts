/*
 * Tests how account settings are read from an environment object, and where the two secrets come
 * from when it doesn't give them. The tests share one temporary folder, and those that create
 * secrets do so in subfolders of their own, so that none finds the files of another. Whether a new
 * secret may be made depends on the database in `place`, where null stands for none yet. Warnings
 * are caught before each test, which keeps them off the console and lets a test inspect them.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, type MockInstance, vi } from 'vitest'
import { DevOutbox } from '../accounts/mail/dev-outbox.ts'
import { ResendMailer } from '../accounts/mail/resend-mailer.ts'
import { openDatabase } from '../database/open-database.ts'
import { accountSettingsFromEnv } from './account-settings.ts'

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'account-settings-'))
})
afterAll(() => rmSync(folder, { recursive: true }))
let warned: MockInstance
beforeEach(() => {
  warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => warned.mockRestore())

const MAIL = {
  RESEND_API_KEY: 'key',
  ORVANE_TAVRA_MAIL_FROM: 'vault@example.org',
  ORVANE_TAVRA_MAIL_API_URL: 'https://mail.example',
}
/**
 * The value 'setup' is taken as it is: a secret from the environment is only compared with the
 * database, and these tests pass none.
 */
const PRODUCTION = { NODE_ENV: 'production', ORVANE_TAVRA_OPAQUE_SETUP: 'setup', ...MAIL }

it('makes the secrets once and keeps mail in memory when nothing is set', async () => {
  // Giving a folder without an earlier one also switches off the search in the default data
  // folder.
  const place = { db: null, folder: join(folder, 'data') }
  const { mailer, devOutbox, ...secrets } = await accountSettingsFromEnv({}, place)
  expect(mailer).toBeInstanceOf(DevOutbox)
  expect(devOutbox).toBe(mailer)
  const files = ['opaque-server-setup.txt', 'two-step-key.txt'].map((name) => join(place.folder, name))
  expect(files.map((path) => readFileSync(path, 'utf8'))).toEqual([secrets.serverSetup, secrets.twoFactorKey])
  // A key without a sender isn't enough for real mail, so outside production the outbox is used
  // again. The secrets now come from the files of the first call.
  const again = await accountSettingsFromEnv({ RESEND_API_KEY: 'a key without a sender' }, place)
  expect(again).toMatchObject({ ...secrets, devOutbox: expect.any(DevOutbox) })
})

it('takes over the secret of an earlier release, which kept it elsewhere, for the accounts that need it', async () => {
  const earlierFolder = join(folder, 'earlier')
  const earlier = await accountSettingsFromEnv({}, { db: null, folder: earlierFolder })
  using db = openDatabase(':memory:')
  db.exec('CREATE TABLE accounts (id)')
  // Each name gets a fresh folder, as a file left by the previous call would be read before the
  // earlier folder is considered.
  const setupFor = async (name: string) =>
    (await accountSettingsFromEnv({}, { db, folder: join(folder, name), earlierFolder })).serverSetup
  // With no accounts nobody depends on an old secret, so a new one is made and the earlier folder
  // isn't even read.
  expect(await setupFor('new-vault')).not.toBe(earlier.serverSetup)
  // One account is enough to forbid a new secret. The earlier file is then checked and taken over.
  db.exec("INSERT INTO accounts VALUES ('ada')")
  expect(await setupFor('earlier-vault')).toBe(earlier.serverSetup)
})

it('takes everything from the environment in production', async () => {
  const sender = 'Our vault <vault@example.org>'
  const env = { ...PRODUCTION, ORVANE_TAVRA_MAIL_FROM: sender, ORVANE_TAVRA_TRUST_PROXY: '1' }
  const settings = await accountSettingsFromEnv(env, { db: null, folder })
  // The two-step key isn't set, and in production no file is made for it, so it comes back as an
  // empty string.
  expect(settings).toEqual({
    serverSetup: 'setup',
    mailer: expect.any(ResendMailer),
    devOutbox: null,
    twoFactorKey: '',
  })
  expect(warned).not.toHaveBeenCalled()
  // The same settings without ORVANE_TAVRA_TRUST_PROXY still work, but give exactly one warning.
  await accountSettingsFromEnv(PRODUCTION, { db: null, folder })
  expect(warned.mock.calls).toEqual([
    [expect.stringContaining('set ORVANE_TAVRA_TRUST_PROXY=1 behind a trusted proxy')],
  ])
})

// Each row overrides one valid production setting. An empty sender counts as absent and so gets
// the "required" error, while 'vault' fails for want of an @. The key '…' fails because only
// printable ASCII characters without spaces are accepted.
it.each([
  ['a server setup', { ORVANE_TAVRA_OPAQUE_SETUP: '' }, 'ORVANE_TAVRA_OPAQUE_SETUP is required in production'],
  ['a sender', { ORVANE_TAVRA_MAIL_FROM: '' }, 'RESEND_API_KEY and ORVANE_TAVRA_MAIL_FROM are required in production'],
  ['a mail API address', { ORVANE_TAVRA_MAIL_API_URL: '' }, 'ORVANE_TAVRA_MAIL_API_URL must be a URL'],
  ['a valid mail API address', { ORVANE_TAVRA_MAIL_API_URL: 'proxy' }, 'ORVANE_TAVRA_MAIL_API_URL must be a URL'],
  ['the key of the mail provider', { RESEND_API_KEY: '…' }, 'RESEND_API_KEY must be the key of the mail provider'],
  ['the address of a sender', { ORVANE_TAVRA_MAIL_FROM: 'vault' }, 'ORVANE_TAVRA_MAIL_FROM must be an email address'],
])('does not start in production without %s', async (_about, env, message) => {
  await expect(accountSettingsFromEnv({ ...PRODUCTION, ...env }, { db: null, folder })).rejects.toThrow(message)
})
