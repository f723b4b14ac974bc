/** What becomes of a vault whose folder was copied, or whose secrets were lost or replaced: with files, on the started server. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  copyFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { AccountClient } from '@orvane-tavra/web-core/accounts'
import { TOTP } from 'otpauth'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { AccountService } from './accounts/account-service.ts'
import { openDatabase } from './database/open-database.ts'
import { query } from './database/query.ts'
import { SCHEMA_STEPS, upgradeSchema } from './database/schema/schema-steps.ts'

const DATABASE = 'vault.sqlite'
const SETUP = 'opaque-server-setup.txt'
const KEY = 'two-step-key.txt'
const ADA = { email: 'ada@example.org', password: 'a long vault password' }
const OTHER_KEY = Buffer.alloc(32, 1).toString('base64')
const PRODUCTION = {
  NODE_ENV: 'production',
  RESEND_API_KEY: 'key',
  ORVANE_TAVRA_MAIL_FROM: 'vault@example.org',
  ORVANE_TAVRA_MAIL_API_URL: 'https://mail.example',
}

const root = mkdtempSync(join(tmpdir(), 'lost-secrets-'))
/**
 * Both folders are filled once in `beforeAll`. The tests only read them and start servers on
 * copies, so no test can disturb another.
 */
const withPassword = join(root, 'with-password')
const withTwoStep = join(root, 'with-two-step')
let otherSetup: string
let recoveryCode: string

/**
 * `env` replaces the inherited environment, so a setting of the machine that runs the tests can't
 * reach the program.
 */
function run(file: string, args: string[], env: Record<string, string>) {
  return spawn(process.execPath, [join(import.meta.dirname, file), ...args], { env, stdio: ['ignore', 'pipe', 'pipe'] })
}

/** Starts the server in a folder. `refusal` is what it says when it stops instead, and `accounts` is null then. */
async function start(folder: string, env: Record<string, string> = {}) {
  // Port 0 lets the system choose a free port. The address is therefore taken from the line that
  // the server prints.
  const program = run('main.ts', [], { PORT: '0', ORVANE_TAVRA_DB: join(folder, DATABASE), ...env })
  // Reading begins at once, so nothing written to stderr is missed, however early the program
  // stops.
  const refusal = text(program.stderr)
  const ended = once(program, 'close')
  // Output on stdout means that the server is up, and an end without any means that it refused.
  // `close` comes only after the output streams have ended, so the refusal is complete by then.
  const line = await Promise.race([once(program.stdout, 'data'), ended.then(() => null)])
  // Waits for the end, not just for the signal to be sent: callers copy, change or reopen the
  // files right afterwards.
  async function stop() {
    program.kill()
    await ended
  }
  if (!line) return { accounts: null, refusal: (await refusal).trim(), stop }
  return { accounts: new AccountClient({ baseUrl: /http:\S+/.exec(String(line))![0] }), refusal: null, stop }
}

/** What a sign-in with the old password leads to, or what the server says instead. */
async function signIn(folder: string, env?: Record<string, string>) {
  const { accounts, refusal, stop } = await start(folder, env)
  // A failed login becomes its message, so each outcome can be compared as a text. Without a
  // server this stays undefined.
  const answer = await accounts?.login(ADA).catch(({ message }) => message)
  await stop()
  // The refusal must be looked at first, since `answer` is undefined then. If `answer` is a
  // message, both properties are undefined and the message itself is returned.
  return refusal ?? (answer.twoFactorRequired ? 'second step' : answer.sessionToken ? 'signed in' : answer)
}

/**
 * Latin-1 turns each byte into one character, so the database is compared byte by byte too. With
 * the names as keys, an added or removed file also shows.
 */
const contentsOf = (folder: string) =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'latin1')]))

let copies = 0
/** Copies some files of a vault to an empty place, or all of them. */
function copyOf(folder: string, names = readdirSync(folder)) {
  const copy = join(root, `copy-${++copies}`)
  mkdirSync(copy)
  for (const name of names) copyFileSync(join(folder, name), join(copy, name))
  return copy
}

beforeAll(async () => {
  await AccountService.ready()
  otherSetup = AccountService.createServerSetup()
  const first = await start(withPassword)
  await first.accounts!.startSignup(ADA.email)
  await first.accounts!.finishSignup({ ...ADA, code: (await first.accounts!.devCode(ADA.email))! })
  await first.stop()

  // Copied once the first server has ended, so both folders hold the same account and the same
  // secret for signing in. Two-step sign-in is then turned on in this one alone.
  cpSync(withPassword, withTwoStep, { recursive: true })
  const second = await start(withTwoStep)
  const { sessionToken } = (await second.accounts!.login(ADA)) as { sessionToken: string }
  const { secret } = await second.accounts!.twoStepSetup(sessionToken)
  const codes = await second.accounts!.twoStepConfirm(sessionToken, new TOTP({ secret }).generate())
  recoveryCode = codes.recoveryCodes[0]!
  await second.stop()
})
afterAll(() => rmSync(root, { recursive: true }))

it('opens a copy of the whole folder with the old password, and with two-step sign-in', async () => {
  // The list must match exactly, so a side file of the database left by the ended server would
  // show here. These three files are all that a copy needs.
  expect(readdirSync(withTwoStep).sort()).toEqual([SETUP, KEY, DATABASE].sort())
  const { accounts, stop } = await start(copyOf(withTwoStep))
  const challenge = (await accounts!.login(ADA)) as { challengeToken: string }
  await expect(accounts!.finishTwoFactor(challenge.challengeToken, recoveryCode)).resolves.toHaveProperty(
    'sessionToken',
  )
  await stop()
})

describe('a server whose secret', () => {
  const setupInSettings = () => ({ ORVANE_TAVRA_OPAQUE_SETUP: readFileSync(join(withTwoStep, SETUP), 'utf8') })

  // The settings are functions because the table is built before `beforeAll` runs. At that time
  // `otherSetup` has no value and the file that `setupInSettings` reads doesn't exist yet.
  it.each([
    ['for signing in was left behind', [DATABASE, KEY], () => ({}), `${SETUP} is missing, so nobody could sign in`],
    [
      'for signing in was made anew',
      [DATABASE, KEY],
      () => ({ ORVANE_TAVRA_OPAQUE_SETUP: otherSetup }),
      "ORVANE_TAVRA_OPAQUE_SETUP isn't the secret that belongs to this vault",
    ],
    [
      'for two-step sign-in was left behind',
      [DATABASE, SETUP],
      () => ({}),
      `${KEY} is missing, so nobody who uses two`,
    ],
    [
      'for two-step sign-in was made anew',
      [DATABASE, SETUP],
      () => ({ ORVANE_TAVRA_2FA_KEY: OTHER_KEY }),
      "ORVANE_TAVRA_2FA_KEY isn't the secret that belongs to this vault",
    ],
    [
      'for two-step sign-in is no setting in production',
      [DATABASE, KEY],
      () => ({ ...PRODUCTION, ...setupInSettings() }),
      'ORVANE_TAVRA_2FA_KEY is missing',
    ],
  ])('%s says so and changes nothing', async (_about, names, env, sentence) => {
    const copy = copyOf(withTwoStep, names)
    const before = contentsOf(copy)
    const { refusal } = await start(copy, env())
    // `stop` isn't needed here: a refusal is returned only after the program has ended, so the
    // files can be compared at once.
    expect(refusal).toContain(sentence)
    expect(contentsOf(copy)).toEqual(before)
  })

  it.each([
    [SETUP, 'cut short', (whole: string) => whole.slice(0, 20)],
    [KEY, 'cut short', (whole: string) => whole.slice(0, 20)],
    [KEY, 'empty', () => ''],
  ])('%s is %s names the file, also where nobody has needed it yet', async (name, _fault, damage) => {
    // The second list leaves out the database, so there are no accounts that could need the
    // secret. The damage must be reported even then, and the damaged file kept as it is.
    for (const names of [
      [DATABASE, SETUP, KEY],
      [SETUP, KEY],
    ]) {
      const copy = copyOf(withTwoStep, names)
      const path = join(copy, name)
      writeFileSync(path, damage(readFileSync(path, 'utf8')))
      const before = contentsOf(copy)
      expect((await start(copy)).refusal).toContain(`${path} is damaged, so nobody`)
      expect(contentsOf(copy)).toEqual(before)
    }
  })

  it('for two-step sign-in is lost starts where nobody uses it, or once it is turned off', async () => {
    expect(await signIn(copyOf(withPassword, [DATABASE, SETUP]))).toBe('signed in')
    const copy = copyOf(withTwoStep, [DATABASE, SETUP])
    const command = run('two-step-off-command.ts', [join(copy, DATABASE)], {})
    // Reading to the end of the output waits until the command has reported its result, before a
    // server opens the same database. The count is 1 because the vault holds only Ada's account.
    expect(await text(command.stdout)).toBe('Two-step sign-in is off. Accounts that had it: 1\n')
    expect(await signIn(copy)).toBe('signed in')
  })

  it('for signing in is lost makes a new one where there are no accounts', async () => {
    const folder = join(root, 'without-accounts')
    // The first round makes the vault and removes the secret for signing in, so the second start
    // must manage without it. `rmSync` without `force` fails on an absent file, so each round also
    // shows that the server had made that secret.
    for (const name of [SETUP, KEY]) {
      const { accounts, stop } = await start(folder)
      expect(accounts).not.toBe(null)
      await stop()
      rmSync(join(folder, name))
    }
  })
})

describe('a vault of an earlier release, which has kept no digest', () => {
  /** The same accounts, in a database that hasn't been upgraded yet. */
  function makeOlder(path: string) {
    const older = `${path}-older`
    const db = openDatabase(older)
    upgradeSchema(db, SCHEMA_STEPS.slice(0, 15))
    db.exec(`ATTACH '${path}' AS later`)
    for (const table of ['accounts', 'account_two_step']) {
      // The column names come from the older table. Columns that later steps added are thus left
      // out, and naming them on both sides makes their order irrelevant.
      const list = query<{ names: string }>(db, 'SELECT group_concat(name) AS names FROM pragma_table_info(?)')
      const { names } = list.get(table)!
      db.exec(`INSERT INTO ${table} (${names}) SELECT ${names} FROM later.${table}`)
    }
    db.close()
    // Takes the place of the newer database, which must be closed by then, as it was attached to
    // the same connection.
    renameSync(older, path)
  }

  it.each([SETUP, KEY])('asks for %s too, before it is upgraded', async (name) => {
    const copy = copyOf(
      withTwoStep,
      [DATABASE, SETUP, KEY].filter((other) => other !== name),
    )
    makeOlder(join(copy, DATABASE))
    // Taken after the database was made older, so equal contents afterwards show that the refusal
    // came before any upgrade.
    const before = contentsOf(copy)
    expect((await start(copy)).refusal).toContain(`${name} is missing`)
    expect(contentsOf(copy)).toEqual(before)
  })

  it('remembers the secret with which somebody has signed in first, and no wrong one', async () => {
    const copy = copyOf(withTwoStep)
    using db = openDatabase(join(copy, DATABASE))
    db.exec('DELETE FROM account_server_setup')
    // The order matters. The wrong secret comes first and must not be remembered, or the right one
    // would be refused on the next line. After the right one has led to the second step, the same
    // wrong secret, now in the file, stops the server from starting.
    expect(await signIn(copy, { ORVANE_TAVRA_OPAQUE_SETUP: otherSetup })).toContain("don't match")
    expect(await signIn(copy)).toBe('second step')
    writeFileSync(join(copy, SETUP), otherSetup)
    expect(await signIn(copy)).toContain(`${SETUP} isn't the secret that belongs to this vault`)
  })
})
