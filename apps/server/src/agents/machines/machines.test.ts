/*
 * Exercises the life of a machine through the public methods of Machines: an owner enrols it and
 * grants it items, its token turns into a principal, a use returns a handle, and a report with
 * that handle yields a receipt. The tests work on one store and one clock that the fixture holds,
 * and some write SQL directly to reach states the methods don't produce alone. Order matters
 * within a test, because moving the clock or revoking something changes what later calls may do.
 * Refusals are checked together with the rows left in the database, so a call that throws but
 * still writes would fail here.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { runSteps } from '../../accounts/account-steps.ts'
import { refusal } from '../../accounts/test/an-account-service.ts'
import { accountSteps } from '../../api/all-account-steps.ts'
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { anItem } from '../../store/test/records.ts'
import type { PassportRules } from '../access/decision/use-decision.ts'
import { ADA } from '../uses/test/ada-with-agents.ts'
import { Machines } from './machines.ts'
import { adaWithMachines, aGrantRequest, aPublicKeyRecord } from './test/ada-with-machines.ts'

/**
 * The clock of the fixture counts in milliseconds, so one day is 86,400,000.
 */
const DAY_MS = 24 * 60 * 60_000
/**
 * The use that most tests make. Spread it and override one member to vary a single condition, as
 * in { ...USE, itemId: 'login-2' }.
 */
const USE = { itemId: 'login-1', runId: 'run-1' }

/**
 * Both types follow what the fixture returns, so a change there shows up here when types are
 * checked.
 */
type Ada = ReturnType<typeof adaWithMachines>
type Machine = ReturnType<Ada['aMachine']>

let ada: Ada
// Tests advance the clock and damage tables, so each one needs a store and a clock of its own. The
// expected times count from noon, where a new fixture starts.
beforeEach(() => {
  ada = adaWithMachines()
})

/**
 * A table name can't be a bound parameter in SQL, so it goes into the text itself. Pass fixed
 * names here, not input.
 */
const rowsOf = (table: string) => query<object>(ada.store.db, `SELECT * FROM ${table}`).all()

describe('a token', () => {
  // Changes the final character and nothing else. 26 base32 characters hold 130 bits, two more
  // than 16 bytes need, and 43 base64url characters hold 258, two more than 32 bytes need. Those
  // spare bits are what the last two cases play with.
  const lastOf = (text: string, other: string) => text.slice(0, -1) + other

  it.each<[string, (token: string) => string]>([
    ['another environment', (token) => token.replace('_build_', '_deploy_')],
    ['another secret', (token) => token.slice(0, -43) + 'A'.repeat(43)],
    ['an unknown id', (token) => token.replace(/[a-z2-7]{26}/, 'a'.repeat(26))],
    // Base32 and base64url leave bits over in their last character. With other bits there, the same bytes come out.
    ['a second way to write its id', (token) => token.replace(/(?<=_)[a-z2-7]{26}(?=_)/, (id) => lastOf(id, 'b'))],
    ['a second way to write its secret', (token) => lastOf(token, 'B')],
  ])('is refused with %s', (_what, change) => {
    const { token } = ada.aMachine()
    // The full text is compared, status and code included: a token with a wrong secret must get
    // the same answer as one with an unknown id, so that the answer doesn't tell which part was
    // wrong.
    expect(refusal(() => ada.machines.authenticate(change(token)))).toBe('401 unauthorised: unauthorised')
  })

  it('works for as many days as the owner says, to the millisecond', () => {
    const { token, machineUid } = ada.aMachine({ days: 90 })
    // The end itself is excluded. With 90 days the token still works after 7,775,999,999 ms and is
    // refused one millisecond later.
    ada.clock.advance(90 * DAY_MS - 1)
    expect(ada.machines.authenticate(token)).toMatchObject({ kind: 'machine', userId: 'ada', machineUid })
    ada.clock.advance(1)
    expect(() => ada.machines.authenticate(token)).toThrow('unauthorised')
  })

  it('ends with its machine, also for a request that is under way', () => {
    const { token, principal, machineUid } = ada.aGrantedMachine()
    // The principal was obtained before the machine is revoked, as in a request that has already
    // passed authentication. So use has to look at the stored state again and can't rely on the
    // principal alone.
    const { handle } = ada.machines.use(principal, USE)
    expect(ada.machines.revoke(ADA, machineUid)).toEqual({ machineUid, rotateAdvised: true })
    expect(() => ada.machines.authenticate(token)).toThrow('unauthorised')
    expect(() => ada.machines.use(principal, USE)).toThrow('unauthorised')
    ada.clock.advance(1)
    // Revoking twice isn't an error, and the first time stands: this call comes a millisecond
    // later, yet the list still shows 12:00:00.000.
    ada.machines.revoke(ADA, machineUid)
    expect(ada.machines.list(ADA)).toMatchObject([{ revokedAt: '2027-01-01T12:00:00.000Z' }])
    // What the machine has done before, it may still report.
    expect(ada.machines.result(principal, handle, { result: 'ok' })).toMatchObject({ afterRevocation: true })
  })

  // Each is enough, should a damaged database keep only one of them.
  it.each([
    ['the token was revoked', 'UPDATE v1_machine_tokens SET revoked_at = 1'],
    ['the machine was revoked', 'UPDATE v1_machines SET revoked_at = 1'],
    ['all agents were stopped', 'UPDATE accounts SET agent_stop_epoch = 1'],
  ])('is dead when it is only known that %s', (_what, sql) => {
    const { token, principal } = ada.aGrantedMachine()
    // Goes past revoke and stopAll, which could set several marks together. This way a single mark
    // is left to stop the token, and both authenticate and use must notice it.
    ada.store.db.exec(sql)
    expect(() => ada.machines.authenticate(token)).toThrow('unauthorised')
    expect(() => ada.machines.use(principal, USE)).toThrow('unauthorised')
  })

  it('records its last use to the minute', () => {
    const { principal } = ada.aGrantedMachine()
    // The advances add up: the first use comes 59,999 ms after the start and the second at exactly
    // 60,000.
    const usedAfter = (ms: number) => {
      ada.clock.advance(ms)
      ada.machines.use(principal, USE)
      return ada.machines.list(ADA)[0]?.lastUsedAt
    }
    // Time is never rounded up: one millisecond before the full minute, the list still shows
    // 12:00.
    expect(usedAfter(59_999)).toBe('2027-01-01T12:00:00.000Z')
    expect(usedAfter(1)).toBe('2027-01-01T12:01:00.000Z')
  })

  it('ends when the owner stops all agents, until the machine is enrolled again', () => {
    const { token, principal, machineUid } = ada.aGrantedMachine()
    ada.uses.stopAll(ADA)
    expect(() => ada.machines.authenticate(token)).toThrow('unauthorised')
    expect(() => ada.machines.use(principal, USE)).toThrow('unauthorised')
    // Stopping takes the token away but doesn't revoke the machine. That difference is what lets
    // the owner enrol it again below.
    expect(ada.machines.list(ADA)).toMatchObject([{ machineUid, revokedAt: null, tokenId: null, expiresAt: null }])

    const again = ada.machines.reenrol(ADA, machineUid, { publicKeyRecord: aPublicKeyRecord() })
    const back = ada.machines.authenticate(again.token)
    expect(back).toMatchObject({ environment: 'build', machineUid: again.machineUid })
    // The new token is accepted, so the refusal is now use_refused and not unauthorised: the grant
    // belonged to the old uid and doesn't come along.
    expect(() => ada.machines.use(back, USE)).toThrow('use_refused')
    // Enrolling again adds a second entry with the same label and revokes the old one, which stays
    // in the list after the newer.
    expect(ada.machines.list(ADA)).toMatchObject([
      { machineUid: again.machineUid, label: 'Build server', revokedAt: null },
      { machineUid, tokenId: null, revokedAt: '2027-01-01T12:00:00.000Z' },
    ])
    // The old uid has been replaced and is revoked by now, so it can't be the start of yet another
    // machine.
    expect(() => ada.machines.reenrol(ADA, machineUid, { publicKeyRecord: aPublicKeyRecord() })).toThrow(
      'access denied',
    )
  })
})

describe('a machine', () => {
  it('and what is done with it changes nothing for another', () => {
    const other = ada.aGrantedMachine()
    ada.machines.use(other.principal, USE)
    // Reads whole rows, not chosen columns, so that a change to any column of the other machine is
    // noticed.
    const stateOfOther = () =>
      ['v1_machines', 'v1_machine_tokens', 'v1_machine_grants', 'v1_machine_uses'].flatMap((table) =>
        query<object>(ada.store.db, `SELECT * FROM ${table} WHERE machine_uid = ?`).all(other.machineUid),
      )
    const before = stateOfOther()
    // Last use is kept to the minute. Without this step, a stray update of the other machine's
    // time could write the same value again and go unseen.
    ada.clock.advance(60_000)

    const { machineUid, principal } = ada.aMachine({ label: 'Deploy server' })
    // A token alone opens nothing. Until the owner grants an item, a use is refused.
    expect(() => ada.machines.use(principal, USE)).toThrow('use_refused')
    ada.grant(machineUid)
    ada.grant(machineUid, { itemId: 'login-2' })
    const { handle, item } = ada.machines.use(principal, { ...USE, itemId: 'login-2' })
    expect(item.id).toBe('login-2')
    ada.machines.result(principal, handle, { result: 'ok' })
    // Takes back one of two grants. The next use shows that the grant for login-2 still stands.
    ada.machines.deleteGrant(ADA, machineUid, 'login-1')
    expect(ada.machines.use(principal, { ...USE, itemId: 'login-2' })).toMatchObject({ item: { id: 'login-2' } })
    const again = ada.machines.reenrol(ADA, machineUid, { publicKeyRecord: aPublicKeyRecord() })
    ada.machines.revoke(ADA, again.machineUid)

    expect(stateOfOther()).toEqual(before)
    // Three entries from two servers: the deploy server was enrolled again, so its old and its new
    // uid are both listed, although both are revoked.
    expect(ada.machines.list(ADA).map(({ label }) => label)).toEqual(['Deploy server', 'Deploy server', 'Build server'])
  })

  it('of another account goes on when all agents of this one are stopped', () => {
    // Written directly because this test needs a second account in the same database, next to
    // ada's.
    ada.store.db.exec(`INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at)
      VALUES ('bob', 'bob@example.org', '', 0, 0)`)
    const bob = { accountId: 'bob', fresh: true }
    // The key record has to name bob as its owner, or create would refuse it. The same enrolment
    // is used twice below, so neither the label nor the key record has to be unique.
    const enrolment = {
      environment: 'build',
      label: 'Server',
      publicKeyRecord: aPublicKeyRecord({ ownerUserId: 'bob' }),
    }
    const { token } = ada.machines.create(bob, enrolment)
    ada.uses.stopAll(ADA)
    expect(ada.machines.authenticate(token)).toMatchObject({ userId: 'bob' })
    // A token made after the stop is checked as well as one made before: the count of stops sits
    // on the row of each account, so ada's must not affect bob's tokens in either case.
    const later = ada.machines.create(bob, enrolment)
    expect(ada.machines.authenticate(later.token)).toMatchObject({ userId: 'bob' })
  })

  // Each case starts from a machine that could make a use, so the malformed value is the reason
  // for the refusal. The report in the last case has an empty handle, yet the message is about its
  // fields: result reads the body before it looks for the use.
  it.each<[string, (machine: Machine) => unknown, string]>([
    ['a machine', () => ada.machines.revoke(ADA, 'a b'), 'machineUid must be an opaque id'],
    ['an item', ({ machineUid }) => ada.machines.deleteGrant(ADA, machineUid, 'a b'), 'itemId must be an opaque id'],
    ['an item', ({ machineUid }) => ada.machines.grant(ADA, machineUid, 'a b', {}), 'itemId must be an opaque id'],
    ['a grant', ({ machineUid }) => ada.machines.grant(ADA, machineUid, 'login-1', { uses: 1 }), 'unsupported fields'],
    ['a vault', ({ machineUid }) => ada.machines.grant(ADA, machineUid, 'login-1', {}), 'vaultId must be an opaque id'],
    [
      'a mode',
      ({ machineUid }) =>
        ada.machines.grant(ADA, machineUid, 'login-1', { vaultId: 'home', mode: 'ask', generation: 1 }),
      'mode must be allowed or never',
    ],
    ['a new key', ({ machineUid }) => ada.machines.reenrol(ADA, machineUid, { label: 'x' }), 'unsupported fields'],
    ['a use', ({ principal }) => ada.machines.use(principal, { ...USE, purpose: 'x' }), 'unsupported fields'],
    [
      'an item',
      ({ principal }) => ada.machines.use(principal, { ...USE, itemId: 'a b' }),
      'itemId must be an opaque id',
    ],
    ['a run', ({ principal }) => ada.machines.use(principal, { ...USE, runId: '' }), 'runId must be an opaque id'],
    [
      'a report',
      ({ principal }) => ada.machines.result(principal, '', { result: 'ok', more: 1 }),
      'unsupported fields',
    ],
  ])('is not asked about what isn’t %s', (_what, ask, message) => {
    // Given a string, toThrow looks for it anywhere in the message, so 'unsupported fields'
    // matches whatever name stands before it.
    expect(() => ask(ada.aGrantedMachine())).toThrow(message)
  })
})

describe('the owner', () => {
  it('has to have signed in recently, for everything but the list', () => {
    const { machineUid } = ada.aMachine()
    const old = { ...ADA, fresh: false }
    // Some bodies are empty and would be refused themselves. That the answer is still
    // reauth_required shows that the session is checked before the body is read.
    for (const manage of [
      () => ada.machines.create(old, {}),
      () => ada.machines.revoke(old, machineUid),
      () => ada.machines.reenrol(old, machineUid, {}),
      () => ada.machines.grant(old, machineUid, 'login-1', {}),
      () => ada.machines.deleteGrant(old, machineUid, 'login-1'),
    ]) {
      expect(refusal(manage)).toBe('401 reauth_required: sign in again to manage a machine')
    }
    // An old session can still see its machines, since list needs no more than the account id.
    expect(ada.machines.list(old)).toHaveLength(1)
  })

  // Each case changes one member of a valid enrolment. A signature of 4097 characters is one over
  // its own limit, while one of 8192 already fails the size check of the whole record, which runs
  // first and has another message. The list ['a'] matters because a regular expression would turn
  // it into 'a' and accept it, so the type has to be checked too.
  it.each<[string, object, string]>([
    ['an environment in capitals', { environment: 'Build' }, 'environment is invalid'],
    ['a label with a line break', { label: 'Build\nserver' }, 'label must be 1-80 printable characters'],
    ['no day', { days: 0 }, 'days must be 1-90'],
    ['too many days', { days: 91 }, 'days must be 1-90'],
    ['another field', { admin: true }, 'machine request has unsupported fields or size'],
    ['no key', { publicKeyRecord: null }, 'publicKeyRecord must be an object'],
    ["somebody else's key", { publicKeyRecord: aPublicKeyRecord({ ownerUserId: 'bob' }) }, 'publicKeyRecord binding'],
    ['a key for elsewhere', { publicKeyRecord: aPublicKeyRecord({ environment: 'test' }) }, 'publicKeyRecord binding'],
    ['a key without an id', { publicKeyRecord: aPublicKeyRecord({ keyId: 'sha256:1' }) }, 'keyId is invalid'],
    ['a key that is no base64', { publicKeyRecord: aPublicKeyRecord({ signature: 'a b' }) }, 'signature is invalid'],
    ['a key in a list', { publicKeyRecord: aPublicKeyRecord({ signature: ['a'] as never }) }, 'signature is invalid'],
    ['a long key', { publicKeyRecord: aPublicKeyRecord({ signature: 'a'.repeat(4097) }) }, 'signature is invalid'],
    ['a huge key', { publicKeyRecord: aPublicKeyRecord({ signature: 'a'.repeat(8192) }) }, 'has unsupported fields or'],
  ])('enrols no machine with %s', (_what, over, message) => {
    expect(() => ada.aMachine(over)).toThrow(message)
    expect(rowsOf('v1_machines')).toEqual([])
  })

  // The request is built from the uid because the envelope names the machine it is sealed to. For
  // generation 0, the request and the envelope are changed together: they agree, so it is the
  // value that is refused. For generation 2, only the request changes, and the mismatch with the
  // envelope's 1 is refused.
  it.each<[string, string, (uid: string) => object, string]>([
    ['sealed to another machine', 'login-1', () => aGrantRequest('mach_other'), 'envelopeRecord binding is invalid'],
    [
      'sealed to another key',
      'login-1',
      (uid) => aGrantRequest(uid, { recipientKeyId: `sha256:${'3'.repeat(64)}` }),
      'envelope key binding is invalid',
    ],
    [
      'signed with another key than the machine itself',
      'login-1',
      (uid) => aGrantRequest(uid, { signerKeyId: `sha256:${'3'.repeat(64)}` }),
      'envelope key binding is invalid',
    ],
    [
      'of generation 0',
      'login-1',
      (uid) => ({ ...aGrantRequest(uid, { generation: 0 }), generation: 0 }),
      'generation',
    ],
    ['of another generation', 'login-1', (uid) => ({ ...aGrantRequest(uid), generation: 2 }), 'binding is invalid'],
    ['together with "never"', 'login-1', (uid) => ({ ...aGrantRequest(uid), mode: 'never' }), 'never cannot carry'],
    ['for no use at all', 'login-1', (uid) => ({ ...aGrantRequest(uid), dailyLimit: 0 }), 'dailyLimit is invalid'],
    ["of somebody else's item", 'bobs-login', (uid) => aGrantRequest(uid, { itemId: 'bobs-login' }), 'access denied'],
    ['of an item in another vault', 'login-1', (uid) => ({ ...aGrantRequest(uid), vaultId: 'work' }), 'access denied'],
    [
      'of an internal vault',
      'sharing-keys',
      (uid) => ({ ...aGrantRequest(uid), vaultId: '__sharing' }),
      'access denied',
    ],
    // Nothing else about these is looked at.
    ['of what only clients use', '__history', () => ({ vaultId: 'home' }), 'access denied'],
    ['of a vault that only clients use', 'login-1', () => ({ vaultId: '__sharing' }), 'access denied'],
  ])('gives a machine no key %s', (_what, itemId, request, message) => {
    // A machine without grants, so that one row in the table would be enough to show that a
    // refused grant was stored.
    const { machineUid } = ada.aMachine()
    expect(() => ada.machines.grant(ADA, machineUid, itemId, request(machineUid))).toThrow(message)
    expect(rowsOf('v1_machine_grants')).toEqual([])
  })

  it("can't touch another account's machine, and can't tell that it exists", () => {
    const { machineUid } = ada.aMachine()
    const bob = { accountId: 'bob', fresh: true }
    // The uid exists but belongs to ada. The answer is not_found and not a refusal of access,
    // which would give its existence away.
    expect(() => ada.machines.revoke(bob, machineUid)).toThrow('not_found')
    expect(() => ada.machines.deleteGrant(bob, machineUid, 'login-1')).toThrow('not_found')
    expect(ada.machines.list(bob)).toEqual([])
  })

  // Deletion of an account runs its steps inside one transaction, while deletion of the vault goes
  // through the store. Both have to clear the machine tables, also when there are uses that refer
  // to a machine.
  it.each([
    ['the account', () => immediate(ada.store.db, () => runSteps(accountSteps.deletion, ada.store.db, 'ada', 1))],
    [
      'the vault alone',
      () => expect(ada.store.deleteTavraData('ada', { operationId: 'op', deletedAt: 1 }).removed).toBe(true),
    ],
  ])('can delete %s after a machine was used', (_what, deleteIt) => {
    const { principal } = ada.aGrantedMachine()
    ada.machines.use(principal, USE)
    deleteIt()
    // The principal outlives the rows it came from, so use must also cope with a token that is
    // gone altogether.
    expect(() => ada.machines.use(principal, USE)).toThrow('unauthorised')
    const tables = ['v1_machines', 'v1_machine_tokens', 'v1_machine_grants', 'v1_machine_uses']
    // flatMap also passes an index and the array, which rowsOf ignores because it takes a single
    // parameter.
    expect(tables.flatMap(rowsOf)).toEqual([])
  })
})

describe('a use', () => {
  it('hands out the sealed key and the encrypted item, and is in the log and in a receipt that stands alone', () => {
    // A label is free text and could hold a pasted token. The secret here has 20 characters
    // instead of 43, so a token that was cut short has to be redacted as well.
    const label = `Server with ot_tok_build_${'a'.repeat(26)}_${'b'.repeat(20)}`
    const { principal, machineUid } = ada.aGrantedMachine({ label })
    const { handle, ...used } = ada.machines.use(principal, USE)
    const { envelopeRecord } = aGrantRequest(machineUid)
    const item = anItem({ id: 'login-1', vaultId: 'home', userId: 'ada' })
    // An exact comparison: apart from the handle, the machine gets the envelope, its generation
    // and the item as stored, and nothing more.
    expect(used).toEqual({ envelopeRecord, generation: 1, item })
    // Whoever holds the handle can close the use, so the log must not contain it in readable form.
    expect(JSON.stringify(rowsOf('v1_machine_uses'))).not.toContain(handle)

    const receipt = ada.machines.result(principal, handle, { result: 'failed', reason: 'timeout' })
    expect(rowsOf('v1_machine_uses')).toMatchObject([{ result: 'failed', reason: 'timeout' }])
    const { attestation, ...claims } = receipt
    // The id is new for each receipt and is therefore taken from the receipt itself. The rest is
    // fixed: the grant id joins the machine's uid and the item, the run id serves as trace id too,
    // and the reason 'timeout' becomes the error.
    expect(claims).toEqual({
      kind: 'vaultExecutionReceipt',
      version: 1,
      id: receipt.id,
      receiptId: receipt.id,
      grantId: `machine:${machineUid}:login-1`,
      grantRevision: 1,
      ownerUserId: 'ada',
      agentId: machineUid,
      actorId: 'Server with [REDACTED]',
      runId: 'run-1',
      traceId: 'run-1',
      operation: 'USE',
      targetType: 'item',
      targetId: 'login-1',
      purpose: 'Machine secret use',
      status: 'failed',
      authorityRevision: null,
      approvalId: null,
      useOrdinal: 1,
      runtimeAdapterId: null,
      plaintextDisclosed: true,
      error: 'timeout',
      channel: 'machine',
      afterRevocation: false,
      createdAt: '2027-01-01T12:00:00.000Z',
      signed: true,
    })
    // The flag is left out of the comparison with the envelope. The other claims must all be in
    // there, or they could differ from what was signed.
    const { signed, ...signedClaims } = claims
    const contractVersion = 'orvane.tavra.usage-receipt.v1'
    expect(attestation).toMatchObject({ envelope: { contractVersion, ...signedClaims } })
    // The receipt isn't a link in the account's chain, which stays empty.
    expect(ada.store.listReceiptChain('ada')).toEqual([])
    const logged = { agentId: machineUid, actorId: 'Server with [REDACTED]', channel: 'machine' }
    // Newest first. The entry for the start has no receipt id, because a receipt is made only when
    // the use is reported.
    expect(ada.store.listAgentAudit('ada')).toMatchObject([
      { ...logged, eventType: 'execution.failed', status: 'failed', receiptId: receipt.id, detail: 'timeout' },
      { ...logged, eventType: 'execution.started', status: 'running', receiptId: null, detail: null },
    ])
  })

  // Each change comes after a valid grant, so use has to judge the state at the moment of the
  // call. Moving the item is enough for a refusal, since the grant was given for its old vault.
  // Where signed uses are required, the code differs, so that the machine can tell this from a
  // missing grant.
  it.each<[string, (machine: Machine) => void, string]>([
    [
      'its owner said "never"',
      ({ machineUid }) =>
        ada.machines.grant(ADA, machineUid, 'login-1', { vaultId: 'home', mode: 'never', generation: 1 }),
      'use_refused',
    ],
    [
      'the secret was taken back',
      ({ machineUid }) => ada.machines.deleteGrant(ADA, machineUid, 'login-1'),
      'use_refused',
    ],
    [
      'the item has moved',
      () => ada.store.putItem('ada', 'login-1', anItem({ id: 'login-1', vaultId: 'work', revision: 2 }), 1),
      'use_refused',
    ],
    [
      'the item was deleted',
      () => {
        // A deleted item is still a stored record, marked as deleted, so it isn't enough for use
        // to find one. The const assertion keeps 'item' and true as literal types.
        const tombstone = { kind: 'item', id: 'login-1', vaultId: 'home', userId: 'ada', deleted: true } as const
        ada.store.putItem('ada', 'login-1', { ...tombstone, revision: 2 }, 1)
      },
      'use_refused',
    ],
    [
      'every use has to be signed',
      () => ada.store.db.exec("INSERT INTO tavra_use_intent_settings (account_id, signed_only) VALUES ('ada', 1)"),
      'signed_use_required',
    ],
  ])('is refused once %s, and leaves nothing behind', (_what, change, code) => {
    const machine = ada.aGrantedMachine()
    change(machine)
    expect(() => ada.machines.use(machine.principal, USE)).toThrow(code)
    // Neither a use nor an audit entry may remain, or a refused attempt would look like one that
    // had started.
    expect([...rowsOf('v1_machine_uses'), ...ada.store.listAgentAudit('ada')]).toEqual([])
  })

  it('is refused for what only clients use, and where a rule for all callers forbids it', () => {
    const { principal } = ada.aGrantedMachine()
    expect(() => ada.machines.use(principal, { ...USE, itemId: '__history' })).toThrow('access denied')
    const passports: PassportRules = { effectiveMode: () => 'never', latest: () => null }
    // A second instance on the same store and clock knows the same machine and grant. What refuses
    // the use is the passport rule, which outweighs the owner's grant.
    const machines = new Machines({ store: ada.store, passports, now: ada.clock.now })
    expect(() => machines.use(principal, USE)).toThrow('use_refused')
  })

  it('counts toward the limit of the day whatever the item, and whether or not it was reported', () => {
    const { principal, machineUid } = ada.aGrantedMachine()
    ada.grant(machineUid, { itemId: 'login-2', dailyLimit: 2 })
    ada.machines.use(principal, USE)
    ada.clock.advance(1000)
    ada.machines.use(principal, { ...USE, itemId: 'login-2' })
    // The limit of 2 belongs to the grant for login-2, but the use of login-1 counts too: one for
    // each item makes two, and the third is refused.
    expect(() => ada.machines.use(principal, { ...USE, itemId: 'login-2' })).toThrow('daily_limit')
    // A use by another machine at the same moment. If it counted here, the use after the next
    // advance would be refused.
    ada.machines.use(ada.aGrantedMachine().principal, USE)
    // Now exactly one day has passed since the first use, which drops out, while the second is
    // 1000 ms younger and still counts. That leaves room for one more. The day is thus a moving
    // span of 24 hours that doesn't start again at midnight, and refused attempts don't count.
    ada.clock.advance(DAY_MS - 1000)
    ada.machines.use(principal, { ...USE, itemId: 'login-2' })
    expect(() => ada.machines.use(principal, { ...USE, itemId: 'login-2' })).toThrow('daily_limit')
  })

  it('no longer counts toward the limit once a clock that was days ahead is right again', () => {
    const { principal, machineUid } = ada.aGrantedMachine()
    // Granting the same item again puts the new limit in place of the earlier one.
    ada.grant(machineUid, { dailyLimit: 1 })
    ada.clock.advance(3 * DAY_MS)
    ada.machines.use(principal, USE)
    // The use just made now lies three days in the future. If it counted, the machine would be
    // locked out until the clock had caught up. The next use therefore passes, and the one after
    // it meets the limit of 1.
    ada.clock.advance(-3 * DAY_MS)
    ada.machines.use(principal, USE)
    expect(() => ada.machines.use(principal, USE)).toThrow('daily_limit')
  })

  // A reason has to be one of a set of fixed words. Free text could carry the secret itself into
  // the log and the receipt, as the third case shows.
  it.each<[string, object, string]>([
    ['a reason for a success', { result: 'ok', reason: 'other' }, 'reason is only for failed uses'],
    ['a failure without a reason', { result: 'failed' }, 'reason is invalid'],
    ['a reason in its own words', { result: 'failed', reason: 'the key is abc' }, 'reason is invalid'],
    ['another result', { result: 'fine' }, 'result is invalid'],
  ])('takes no report with %s', (_what, report, message) => {
    const { principal } = ada.aGrantedMachine()
    const { handle } = ada.machines.use(principal, USE)
    expect(() => ada.machines.result(principal, handle, report)).toThrow(message)
  })

  it('is reported once, by the machine that made it', () => {
    const { principal } = ada.aGrantedMachine()
    const { handle } = ada.machines.use(principal, USE)
    // A correct handle isn't enough: it has to come from the machine that made the use. The answer
    // is the same as for a handle that doesn't exist.
    expect(() => ada.machines.result(ada.aMachine().principal, handle, { result: 'ok' })).toThrow('not_found')
    // Upper and lower case count in a handle, so it must be passed on unchanged.
    expect(() => ada.machines.result(principal, handle.toLowerCase(), { result: 'ok' })).toThrow('not_found')
    // The two refused attempts have left the use open, so its own machine can still close it.
    ada.machines.result(principal, handle, { result: 'ok' })
    expect(rowsOf('v1_machine_uses')).toMatchObject([{ result: 'ok', reason: null }])
    // A repeated report is refused even when it says the same, so one use can't get two receipts.
    expect(() => ada.machines.result(principal, handle, { result: 'ok' })).toThrow('result_already_recorded')
  })
})
