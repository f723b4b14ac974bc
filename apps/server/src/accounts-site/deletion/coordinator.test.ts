/*
 * Runs the coordinator against a real store with a clock that the tests move by hand. The first
 * group commits deletions and looks at memberships, sessions, status tokens, repeats and
 * companies; the second begins each test with a committed account deletion and submits receipts to
 * it. Refusals are compared by their code through one helper, and the refusal tables also compare
 * the state before and after, so a refusal that leaves traces fails. The last test covers what the
 * constructor demands.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { sha256Hex } from '../../lib/tokens.ts'
import { rowsNaming } from '../../store/test/two-friends.ts'
import type { AuthorityError } from '../common/authority-error.ts'
import { createOrgs } from '../companies/orgs.ts'
import { DeletionCoordinator } from './coordinator.ts'
import type { DeletionReceipt } from './receipts.ts'
import { type Deletions, deletions, ISSUER, intentKeys, SEAL_KEY } from './test/deletions.ts'

const SECOND = 1000
const DAY = 24 * 60 * 60 * SECOND

/**
 * Both are replaced before each test, so no test sees the rows or the clock of another.
 */
let service: Deletions
let ada: Awaited<ReturnType<Deletions['member']>>
beforeEach(async () => {
  service = deletions()
  ada = await service.member('ada')
})
afterEach(() => service.close())

/** Returns the code of a refusal, else "accepted". */
function outcome(work: () => unknown) {
  try {
    work()
    return 'accepted'
  } catch (error) {
    // An error without a code shows up by its name, so a TypeError can't pass for an expected
    // refusal.
    return (error as AuthorityError).code ?? (error as Error).name
  }
}
/**
 * The default is evaluated at each call and so means the ada of the current test. Without a
 * membership the result is undefined.
 */
const stateIn = (app: 'mirel' | 'tavra' | 'kol', { accountId } = ada) =>
  service.store.appMembership(accountId, app)?.state

describe('a commit', () => {
  it('suspends everything that is about to be deleted, and returns a token to follow the deletion', () => {
    // With this third membership the deletion covers 'kol' too, although the intent doesn't decide
    // that: the commit finds it in the store.
    service.store.enrolApp(ada.accountId, 'kol', 1)
    const { operation, statusToken, statusExpiresAt } = service.commit(ada)
    const pending = { state: 'pending', receipt: null, error: null }
    expect(operation).toEqual({
      version: 1,
      operationId: expect.any(String),
      action: 'account-delete',
      state: 'pending',
      apps: { mirel: pending, tavra: pending, kol: pending },
      updatedAt: new Date(service.clock.now()).toISOString(),
    })
    expect([stateIn('mirel'), stateIn('tavra'), stateIn('kol')]).toEqual(['suspended', 'suspended', 'suspended'])
    expect(outcome(() => service.service.authenticate(ada.sessionToken))).toBe('unauthorised')
    expect(outcome(() => service.signIn('ada@example.org'))).toBe('account_deleting')

    const { operationId } = operation
    // Goes to the last millisecond of the 30 days, where both kinds of reader still get the
    // status. One millisecond later the time equals the expiry and the token is refused.
    service.clock.advance(30 * DAY - 1)
    expect(statusExpiresAt).toBe(new Date(service.clock.now() + 1).toISOString())
    expect(service.coordinator.status(operationId, { statusToken })).toEqual(operation)
    expect(service.coordinator.status(operationId, { accountId: ada.accountId })).toEqual(operation)
    service.clock.advance(1)
    expect(outcome(() => service.coordinator.status(operationId, { statusToken }))).toBe('unauthorised')
    // Another account's owner gets the same code as for an operation that doesn't exist, so the
    // answer doesn't reveal that there is one.
    expect(outcome(() => service.coordinator.status(operationId, { accountId: 'acct-eve' }))).toBe(
      'operation_not_found',
    )
    expect(outcome(() => service.coordinator.status(randomUUID(), { accountId: ada.accountId }))).toBe(
      'operation_not_found',
    )
    // With a token the code is 'unauthorised' for an unknown operation too, the same as for an
    // expired token.
    expect(outcome(() => service.coordinator.status(randomUUID(), { statusToken }))).toBe('unauthorised')
  })

  it('for one application leaves the others and the sessions alone', () => {
    const { operation } = service.commit(ada, { action: 'mirel-data-delete' })
    expect(operation.apps).toMatchObject({ mirel: { state: 'pending' }, tavra: { state: 'not_targeted' } })
    // An application that is merely not targeted is listed as such, but 'kol' is absent, since
    // only a whole account deletion adds it.
    expect(operation.apps).not.toHaveProperty('kol')
    expect([stateIn('mirel'), stateIn('tavra')]).toEqual(['suspended', 'active'])
    expect(service.service.authenticate(ada.sessionToken)).toMatchObject({ accountId: ada.accountId })
    expect(outcome(() => service.commit(ada, { action: 'mirel-data-delete' }))).toBe('deletion_pending')
    // The whole account is refused as well, because its targets include the membership that is
    // already suspended.
    expect(outcome(() => service.commit(ada))).toBe('deletion_pending')
  })

  it('can be repeated for a minute, by the session that it has ended, and gets the same answer', () => {
    const { coordinator, clock } = service
    const body = { version: 1, intent: service.intentOf(ada.accountId) }
    const answer = coordinator.commit(ada, body)
    // What the coordinator gets after the first commit: the session no longer leads to an account,
    // but its hash is the same.
    const ended = { accountId: null, sessionTokenHash: ada.sessionTokenHash }
    clock.advance(59 * SECOND)
    expect(coordinator.commit(ended, body)).toEqual(answer)

    // Each of the next three requests differs in one respect: another session, another intent for
    // the same operation, and an intent for a new operation. The last is no repeat at all, so it
    // fails for want of a session.
    const another = { ...ended, sessionTokenHash: sha256Hex('another') }
    expect(outcome(() => coordinator.commit(another, body))).toBe('operation_conflict')
    const { operationId } = answer.operation
    const fresh = { version: 1, intent: service.intentOf(ada.accountId, { operationId }) }
    expect(outcome(() => coordinator.commit(ended, fresh))).toBe('operation_conflict')
    expect(outcome(() => coordinator.commit(ended, { ...body, intent: service.intentOf(ada.accountId) }))).toBe(
      'unauthorised',
    )

    // At 59 seconds the window is still open, so the sweep must leave the sealed token, and the
    // repeat after it proves that.
    coordinator.sweepReplayWindows()
    expect(coordinator.commit(ended, body)).toEqual(answer)
    // No row contains the token in plain text, even while the commit can be repeated.
    expect(Object.keys(rowsNaming(service.store, answer.statusToken))).toEqual([])
    // Exactly 60 seconds after the commit, the sweep counts the window as over.
    clock.advance(SECOND)
    coordinator.sweepReplayWindows()
    const sealed = service.db.prepare('SELECT sealed_status_token AS token FROM deletion_operations').get()
    expect(sealed).toEqual({ token: null })
  })

  // The cases are functions because this table is built before any beforeEach has run, when
  // service and ada are still undefined. The action 'toString' is a name that every ordinary
  // object inherits, so a plain lookup in a table of actions would find something.
  it.each([
    [
      'a body with more in it',
      'invalid_request',
      () => service.coordinator.commit(ada, { version: 1, intent: '', at: 1 }),
    ],
    ['an intent for an application', 'wrong_audience', () => service.commit(ada, { aud: 'mirel' })],
    ['an unknown action', 'wrong_action', () => service.commit(ada, { action: 'toString' as 'account-delete' })],
    ["somebody else's account", 'forbidden', () => service.commit(ada, { sub: `acct-${randomUUID()}` })],
    [
      'an earlier membership',
      'generation_mismatch',
      () => service.commit(ada, { generations: { mirel: 2, tavra: 1 } }),
    ],
    [
      'no membership where there is one',
      'generation_mismatch',
      () => service.commit(ada, { generations: { mirel: null, tavra: 1 } }),
    ],
  ])('is refused with %s, and changes nothing', (_about, code, commit) => {
    const before = rowsNaming(service.store, ada.accountId)
    expect(outcome(commit)).toBe(code)
    expect(rowsNaming(service.store, ada.accountId)).toEqual(before)
    expect(rowsNaming(service.store, 'suspended')).toEqual({})
    // The mismatched generations are noticed only after the intent has been used, so the zero
    // shows that the transaction took that back.
    expect(service.store.db.prepare('SELECT count(*) AS uses FROM deletion_intent_uses').get()).toEqual({ uses: 0 })
  })

  it('never leaves a company without an owner, and ends one that has nobody else', async () => {
    const orgs = createOrgs(service.service)
    const bob = await service.member('bob')
    const { id: shared } = orgs.create(ada.accountId, 'Harbour')
    // Nobody else belongs to this one, so it doesn't stop the deletion but ends with it. The
    // shared one does stop it as long as its other member is only an admin.
    const { id: own } = orgs.create(ada.accountId, 'Pier')
    await orgs.invite(shared, ada.accountId, 'bob@example.org', 'admin', ISSUER)
    const [, token] = service.outbox.latest('bob@example.org')!.text.split('/companies/join#')
    orgs.accept({ account: bob.accountId, email: 'bob@example.org', token, ip: '' })
    expect(outcome(() => service.commit(ada))).toBe('last_owner')
    // The refused commit has changed neither the companies nor the memberships.
    expect(orgs.list(ada.accountId)).toHaveLength(2)
    expect(stateIn('mirel')).toBe('active')

    orgs.change(shared, ada.accountId, bob.accountId, 'owner')
    service.commit(ada)
    expect(orgs.detail(shared, bob.accountId).members).toHaveLength(1)
    const ended = service.db.prepare('SELECT id FROM orgs WHERE deleted_at IS NOT NULL').all()
    expect(ended).toEqual([{ id: own }])
  })
})

describe('a receipt', () => {
  let operationId: string
  // Builds a body that would be accepted for ada, in which a test changes just the field it is
  // about. The operation's id is read at the call, after beforeEach has set it.
  const receipt = (changes: Partial<DeletionReceipt> = {}) => ({
    version: 1,
    receipt: {
      version: 1,
      operationId,
      app: 'mirel',
      subjectHash: sha256Hex(ada.accountId),
      generation: 1,
      result: 'deleted',
      completedAt: '2026-01-15T12:00:00Z',
      ...changes,
    },
  })
  // The sending application and the operation's id are passed apart from the body, so a test can
  // make them contradict the receipt.
  const submit = (body: unknown, app = 'mirel', id = operationId) => service.coordinator.submitReceipt(app, id, body)
  beforeEach(() => {
    operationId = service.commit(ada).operation.operationId
  })

  it('ends the membership, and the last one completes the deletion', () => {
    service.clock.advance(SECOND)
    const first = submit(receipt())
    expect(first).toMatchObject({ state: 'pending', updatedAt: new Date(service.clock.now()).toISOString() })
    expect(first.apps.mirel).toEqual({ state: 'complete', receipt: receipt().receipt, error: null })
    expect([stateIn('mirel'), stateIn('tavra')]).toEqual(['deleted', 'suspended'])
    // Ada has no 'kol' membership here, so two receipts are all that the deletion waits for.
    expect(submit(receipt({ app: 'tavra' }), 'tavra').state).toBe('complete')
    // The account is still there, and nobody may begin anything new with it.
    expect(outcome(() => service.signIn('ada@example.org'))).toBe('account_deleting')
  })

  it('may come twice, but only with the same content', () => {
    const first = submit(receipt())
    // Time passes so that an equal answer proves something: had the second receipt been recorded
    // again, updatedAt would have moved.
    service.clock.advance(SECOND)
    expect(submit(receipt())).toEqual(first)
    expect(outcome(() => submit(receipt({ completedAt: '2026-01-15T12:00:01Z' })))).toBe('receipt_conflict')
    expect(service.coordinator.operation(operationId)).toEqual(first)
  })

  it('is still known when the account is gone', () => {
    const { coordinator } = service
    submit(receipt())
    // One application is still open, so the account's id has to stay. After the second receipt it
    // can be replaced, and a further call finds nothing left to replace.
    expect(coordinator.forgetSubject(operationId)).toBe(false)
    submit(receipt({ app: 'tavra' }), 'tavra')
    expect(coordinator.forgetSubject(operationId)).toBe(true)
    expect(coordinator.forgetSubject(operationId)).toBe(false)
    // The stored id is now a digest, yet a repeated receipt and the owner's status request must
    // both still match it.
    expect(submit(receipt()).state).toBe('complete')
    expect(coordinator.status(operationId, { accountId: ada.accountId }).state).toBe('complete')
  })

  // Ada's membership has generation 1, so a receipt for 2 is refused, and so is one that says
  // 'absent' although there was a membership.
  it.each([
    ['for another application', 'forbidden', () => submit(receipt({ app: 'tavra' }))],
    ['of an application that was not asked', 'forbidden', () => submit(receipt({ app: 'kol' }), 'kol')],
    ['about another account', 'forbidden', () => submit(receipt({ subjectHash: sha256Hex('eve') }))],
    ['for another deletion', 'operation_not_found', () => submit(receipt({ operationId: randomUUID() }))],
    ['for an unknown deletion', 'operation_not_found', () => submit(receipt(), 'mirel', randomUUID())],
    ['for an earlier membership', 'generation_mismatch', () => submit(receipt({ generation: 2 }))],
    ['that found nothing of a member', 'generation_mismatch', () => submit(receipt({ result: 'absent' }))],
    ['without a time', 'invalid_request', () => submit(receipt({ completedAt: 'soon' }))],
    ['with another result', 'invalid_request', () => submit(receipt({ result: 'later' as 'absent' }))],
    ['when it is null', 'invalid_request', () => submit({ version: 1, receipt: null })],
  ])('is refused %s', (_about, code, work) => {
    const before = service.coordinator.operation(operationId)
    expect(outcome(work)).toBe(code)
    expect(service.coordinator.operation(operationId)).toEqual(before)
  })
})

it('needs keys to verify with, and one to seal with', () => {
  const { store, accounts } = service.coordinator
  const options = { store, accounts, verifyKeys: intentKeys, sealKey: SEAL_KEY, issuer: ISSUER }
  // Leaving out the first byte makes a key of 31 bytes.
  expect(() => new DeletionCoordinator({ ...options, sealKey: SEAL_KEY.subarray(1) })).toThrow(
    'sealKey must be 32 bytes',
  )
  // An empty map is refused when the coordinator is built, not at the first commit.
  expect(() => new DeletionCoordinator({ ...options, verifyKeys: new Map() })).toThrow('coordinator needs pinned')
})
