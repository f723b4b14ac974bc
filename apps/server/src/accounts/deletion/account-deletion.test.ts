/*
 * Tests deletion from both sides: who may finish it, and what is left afterwards. `proof` starts a
 * deletion and computes the client's answer, and `finish` sends it and returns the refusal or
 * "accepted". For the remains, `somebodyWithEverything` fills the tables for a person and
 * `rowsNaming` searches every column for the id or the address. A second person with the same data
 * shows that the search does find something and that others keep their rows.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TOTP } from 'otpauth'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { proving, registering } from '../../../test/opaque-client.ts'
import { query } from '../../database/query.ts'
import type { AccountSession } from '../../http/callers.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { aKeyBundle, anItem, aVault } from '../../store/test/records.ts'
import { assertKeyBundleRecord } from '../../validate/vault-records.ts'
import { anAccountService, PASSWORD, refusal } from '../test/an-account-service.ts'

const EMAIL = 'ada@example.org'
const UNAUTHORISED = '401 unauthorised: unauthorised'

let accounts: ReturnType<typeof anAccountService>
let session: AccountSession
beforeEach(async () => {
  accounts = anAccountService()
  session = accounts.sessionOf(await accounts.signUp(EMAIL))
})
afterEach(() => accounts.close())

function proof(password = PASSWORD, by = session) {
  // A wrong password gets through the start as well, since only the finish can tell that the proof
  // fails.
  const { startLoginRequest, finishFor } = proving(password)
  const { loginId, loginResponse } = accounts.service.accountDeleteStart(by, { startLoginRequest })
  return { loginId, finishLoginRequest: finishFor(loginResponse) }
}
const finish = (body: object, by = session) => refusal(() => accounts.service.accountDeleteFinish(by, { ...body }))

it('deletes every trace of the account and leaves the others whole', async () => {
  const bob = await somebodyWithEverything('bob@example.org')
  const eve = await somebodyWithEverything('eve@example.org')
  const traces = rowsNaming(eve.accountId, 'eve@example.org')
  expect(traces).toContain('account_pending_signups.email')
  // Both people must leave the same traces before the deletion. Otherwise an empty list afterwards
  // could mean that there was little to delete.
  expect(rowsNaming(bob.accountId, 'bob@example.org')).toEqual(traces)

  expect(finish(proof(PASSWORD, bob), bob)).toBe('accepted')
  expect(rowsNaming(bob.accountId, 'bob@example.org')).toEqual([])
  expect(rowsNaming(eve.accountId, 'eve@example.org')).toEqual(traces)
  expect(refusal(() => accounts.signIn('bob@example.org'))).toBe(UNAUTHORISED)
})

it('leaves nothing of the account in the files of the database', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'deletion-'))
  // `afterEach` closes only the service that the variable holds by then, so the first one is
  // closed before it is replaced.
  accounts.close()
  accounts = anAccountService({ store: new CiphertextStore(join(folder, 'vault.sqlite')) })
  const { store, service } = accounts
  const people = []
  for (const email of ['bob@example.org', 'eve@example.org']) {
    people.push({ email, userId: (await somebodyWithEverything(email)).accountId })
  }
  // SQLite keeps long records in pages of their own, so there are some of each length, saved in turns.
  for (const repeats of [1, 50, 250, 1, 50, 250]) {
    for (const { email, userId } of people) {
      // The payload repeats the account's id, which makes leftover pieces of a record recognisable
      // in the raw files.
      const sealed = { version: 1, algorithm: 1, nonce: 'AAAA', ciphertext: userId.repeat(repeats) } as const
      const item = anItem({ id: crypto.randomUUID(), vaultId: `vault-${email}`, userId, encryptedPayload: sealed })
      store.putItem(userId, item.id, item)
      // Saving again as revision 2 over revision 1 makes the database replace a record, so bytes
      // of an earlier state are covered too.
      store.putItem(userId, item.id, { ...item, revision: 2 }, 1)
    }
  }

  service.deleteAccount(people[0]!.userId)
  // Reads every file in the folder, including those that SQLite may keep beside the database.
  // Latin-1 maps each byte to one character, so plain text can be found in binary data.
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'latin1'))
  const isNamed = people.map(({ email, userId }) => [email, userId].map((name) => files.join().includes(name)))
  // The second row is the control: the person who stays must be found by both address and id.
  expect(isNamed).toEqual([
    [false, false],
    [true, true],
  ])
  rmSync(folder, { recursive: true })
})

it('takes a proof once, within two minutes, and only from the session that started it', () => {
  const own = proof()
  const other = accounts.sessionOf(accounts.signIn(EMAIL))
  expect(finish(own, other)).toBe(UNAUTHORISED)

  const wrong = proof('wrong')
  expect(finish(wrong)).toBe(UNAUTHORISED)
  // The failed attempt has used up this login id, so even an answer made with the right password
  // cannot revive it.
  expect(finish({ ...own, loginId: wrong.loginId })).toBe(UNAUTHORISED)

  const late = proof()
  // A proof is already too old at exactly two minutes.
  accounts.clock.advance(2 * 60_000)
  expect(finish(late)).toBe(UNAUTHORISED)
  expect(accounts.signIn(EMAIL)).toHaveProperty('sessionToken')
})

it('still takes a proof after another session has tried to use it', () => {
  const own = proof()
  // Ownership is checked before the proof is ended, so this attempt does not use it up.
  expect(finish(own, accounts.sessionOf(accounts.signIn(EMAIL)))).toBe(UNAUTHORISED)
  expect(finish(own)).toBe('accepted')
})

/** A person with something in every table that an account can reach. */
async function somebodyWithEverything(email: string): Promise<AccountSession> {
  const { service, store, clock } = accounts
  // A sign-up that gets as far as registering a password and is then given up.
  const code = await accounts.mailedCode(email)
  service.signupRegister({ email, code, registrationRequest: registering('given up').registrationRequest })
  const person = accounts.sessionOf(await accounts.signUp(email))
  const { accountId } = person

  const { secret } = service.twoStepSetup(person)
  // The clock stands still, so one code serves both to confirm the setup and to sign in.
  const authenticated = { code: new TOTP({ secret }).generate({ timestamp: clock.now() }) }
  service.twoStepConfirm(person, authenticated)
  service.finishTwoFactor({ ...accounts.signIn(email), ...authenticated })

  const { registrationRequest, recordFor } = registering('recovery key')
  const { recovery = '' } = service.credentialsStart(person, { recovery: registrationRequest })
  const keyBundle = aKeyBundle({ userId: accountId })
  // With an idempotency key, the finish also stores a row for repeated requests.
  const change = { recovery: recordFor(recovery), keyBundle, ifRevision: 0, idempotencyKey: 'a-key-of-the-client' }
  service.credentialsFinish(person, change, assertKeyBundleRecord)

  store.putVault(accountId, `vault-${email}`, aVault({ id: `vault-${email}`, userId: accountId }))
  store.putItem(
    accountId,
    `item-${email}`,
    anItem({ id: `item-${email}`, vaultId: `vault-${email}`, userId: accountId }),
  )
  store.enrolApp(accountId, 'tavra', clock.now())

  // Has to come after the change of credentials, which ends the other sessions and open proofs.
  accounts.signIn(email)
  service.listSessions(person)
  // No such session exists, but the attempt is still counted under a name that contains the
  // account's id. `refusal` catches the error.
  refusal(() => service.revokeSession(person, { id: 'x'.repeat(32) }))
  await service.signupStart({ email })
  return person
}

/** The columns that hold the account's id or its address anywhere, once for each row. */
function rowsNaming(accountId: string, email: string): string[] {
  // The tables and columns come from the schema itself, so a table added later is searched without
  // a change here.
  const columns = query<{ table: string; column: string }>(
    accounts.db,
    `SELECT tables.name AS "table", columns.name AS "column"
     FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns WHERE tables.type = 'table'`,
  ).all()
  return columns.flatMap(({ table, column }) => {
    // `instr` also finds the id inside longer text, such as the name of a rate limit. A null
    // column gives null and does not match.
    const naming = `SELECT 1 FROM "${table}" WHERE instr("${column}", ?) > 0 OR instr("${column}", ?) > 0`
    const rows = query(accounts.db, naming).all(accountId, email)
    return rows.map(() => `${table}.${column}`)
  })
}
