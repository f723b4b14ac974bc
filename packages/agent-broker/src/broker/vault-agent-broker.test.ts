/*
 * Runs whole requests through the broker and checks four things together: the answer or error, the
 * log, the receipts and what reached the runtime. Most cases start from the working world of
 * aBroker and replace one part, or spy on one method of its store so that a single call fails or
 * answers differently. The order of the spies' one-time answers follows the broker's order of
 * calls: reserve the use, log the start, use the secret, save the receipt, log the end. The cases
 * differ mainly in where along that path something goes wrong.
 */
import { expect, it, vi } from 'vitest'
import {
  type AuthorityAdapter,
  type BrokerRequest,
  type CredentialRuntime,
  type Destination,
  redactForPersistence,
  type SecretDescription,
  type SecretMaterial,
  type SecretResolver,
  serializedContainsAnySecret,
  UseResultUnknownError,
  VaultAgentBroker,
  type VaultAgentBrokerOptions,
} from '../index.ts'
import { aBroker, aGrant, apiSecret, aRequest, login, NOW } from './test/a-broker.ts'

/**
 * These members are the same in a receipt and in a line of the log. The purpose is the cleaned
 * one, without the extra spaces of aRequest, and the authority revision comes from the authority
 * in aBroker.
 */
const ABOUT_THE_USE = {
  version: 1,
  grantId: 'grant-1',
  ownerUserId: 'ada',
  agentId: 'bot',
  actorId: 'companion',
  runId: 'run-1',
  traceId: 'trace-1',
  operation: 'USE',
  targetType: 'item',
  targetId: 'item-1',
  purpose: 'Buy ink',
  authorityRevision: 'session-7',
  approvalId: null,
  createdAt: NOW,
}

/**
 * Has the code with which a store says that an approval is missing. The broker has to go by this
 * code, since the grants in these tests don't ask for an approval themselves.
 */
const approvalRequired = Object.assign(new Error('approval required'), { code: 'approval_required' })

/**
 * Without a preflight, the destination comes from the resolver's describe.
 */
function runtimeThat(useCredential: CredentialRuntime['useCredential']): CredentialRuntime {
  return { id: 'a-runtime', useCredential }
}

/**
 * What is described and what is resolved can differ here, which stands for an item that changes
 * between the check and the use. Without a description, the destination isn't known until the item
 * is opened.
 */
function resolverOf(item: SecretMaterial, described?: SecretDescription): SecretResolver {
  const unused = () => Promise.reject(new Error('not part of this test'))
  return { describe: async () => described ?? null, resolve: async () => item, edit: unused, share: unused }
}

it('uses a login for the agent and leaves a receipt and two lines in the log', async () => {
  const { broker, store, uses } = await aBroker()
  // The grant starts at revision 1 and counting the use raises it to 2, so the receipt names the
  // grant as it is after the use. It takes id-2 because the started line was written first.
  const receipt = {
    ...ABOUT_THE_USE,
    kind: 'vaultExecutionReceipt',
    id: 'id-2',
    grantRevision: 2,
    useOrdinal: 1,
    status: 'succeeded',
    runtimeAdapterId: 'a-runtime',
    plaintextDisclosed: false,
    error: null,
  }
  const { context } = aRequest()

  expect(await broker.execute(aRequest())).toEqual({
    status: 'succeeded',
    output: { used: true, kind: 'login', origin: 'https://shop.example', status: 'filled' },
    receipt,
  })
  expect(await store.listReceipts()).toEqual([receipt])
  const event = { ...ABOUT_THE_USE, kind: 'vaultAuditEvent', useOrdinal: 1 }
  // The started line can't name a receipt yet. The last one is written after the receipt was
  // saved, and so can point to id-2.
  expect(await store.listAudit()).toEqual([
    { ...event, id: 'id-1', eventType: 'execution.started', status: 'running', receiptId: null },
    { ...event, id: 'id-3', eventType: 'execution.succeeded', status: 'succeeded', receiptId: 'id-2' },
  ])
  const destination = { type: 'origin', value: 'https://shop.example' }
  // The runtime gets the whole login, but a destination cut down to the origin: the path and query
  // of the item's address are gone.
  expect(uses).toEqual([{ context, target: aRequest().target, purpose: 'Buy ink', material: login, destination }])
})

it('cannot be built without one of its parts', () => {
  expect(() => new VaultAgentBroker({} as VaultAgentBrokerOptions)).toThrow('broker dependencies are required')
})

// Refusals before anything is spent

const reports = (type: Destination['type'], value: string) => ({
  runtime: { preflight: async () => ({ type, value }), useCredential: async () => ({}) },
})
const INVALID_REPORT = 'the runtime did not report a valid destination'
const NO_DESTINATION = 'an approved use needs a known destination'

// Each row names the world, the change to the request and the message. An expiry equal to the
// present time already counts as expired. The note and the ftp address have no destination that a
// secret may go to: the second does have the host api.example, but that host doesn't match an item
// without a web address.
it.each<[string, Parameters<typeof aBroker>[0], Partial<BrokerRequest>, string]>([
  ['a revoked grant', { grant: { status: 'revoked' } }, {}, 'grant is revoked'],
  ['the grant of another agent', { grant: { agentId: 'other' } }, {}, 'grant agent mismatch'],
  ['an expired grant', { grant: { expiresAt: NOW } }, {}, 'grant is expired'],
  ['another purpose', {}, { purpose: 'Buy paper' }, 'purpose mismatch'],
  ['another item', {}, { target: { type: 'item', id: 'item-2' } }, 'target is outside item grant'],
  ['an operation that wasn’t granted', {}, { operation: 'REVEAL' }, 'operation is not granted'],
  [
    'a site that isn’t allowed',
    { grant: { allowedOrigins: ['https://a.example'] } },
    {},
    'destination is not allowed by this grant',
  ],
  ['a report with a path', reports('origin', 'https://shop.example/'), {}, INVALID_REPORT],
  ['a report of an upper-case host', reports('host', 'API.example'), {}, INVALID_REPORT],
  ['a report of a lookalike name', reports('origin', 'https://xn--shp-tna.example'), {}, INVALID_REPORT],
  [
    'an approved use of a note',
    { grant: { approvalMode: 'per_use' }, item: { kind: 'secure_note', notes: '' } },
    {},
    NO_DESTINATION,
  ],
  [
    'an approved use without a web address',
    { grant: { approvalMode: 'per_use' }, item: { ...apiSecret, endpoint: 'ftp://api.example' } },
    {},
    NO_DESTINATION,
  ],
  [
    'a login without a web address',
    { item: { ...login, origin: 'shop.example' } },
    {},
    'this item has no address to be used at',
  ],
])('refuses %s', async (_what, world, request, message) => {
  const { broker, uses, log, usedCount } = await aBroker(world)
  const refusal = { name: 'BrokerDeniedError', code: 'GRANT_DENIED', message }
  await expect(broker.execute(aRequest(request))).rejects.toMatchObject(refusal)
  // A refusal leaves one line and spends nothing: the use isn't counted and the runtime isn't
  // reached.
  expect(await log()).toEqual(['grant.denied'])
  expect([uses, await usedCount()]).toEqual([[], 0])
})

it('refuses a grant that is not there, and a context that nobody can trust', async () => {
  const { broker, log } = await aBroker()
  await expect(broker.execute(aRequest({ grantId: 'other' }))).rejects.toMatchObject({
    code: 'GRANT_NOT_FOUND',
    message: 'vault access grant is unavailable',
  })
  // The space makes this run id invalid.
  const context = { ...aRequest().context, runId: 'run 1' }
  await expect(broker.execute(aRequest({ context }))).rejects.toThrow('runId must be an opaque id')
  // Neither attempt is logged: the first has no grant to write about, the second no valid context.
  expect(await log()).toEqual([])
})

it('writes down a refused attempt as far as the log can hold it, and refuses also when it can’t', async () => {
  const { broker, store } = await aBroker()
  // A text of this form may not get into the log, even as the id of a target. The check below
  // expects a fixed word in its place.
  const credential = `ota_${'a2'.repeat(13)}_${'Zz_-9'.repeat(8)}abc`
  const strange = { operation: 'STEAL', target: { type: 'item', id: credential } } as unknown as BrokerRequest
  await expect(broker.execute(aRequest(strange))).rejects.toThrow('unsupported vault operation')
  // The log has room for known operations only, so STEAL is written as USE, and the id is
  // replaced. The refusal itself still names the true reason.
  expect(await store.listAudit()).toMatchObject([{ operation: 'USE', targetType: 'item', targetId: 'invalid-target' }])

  // The agent must get the reason of the refusal, not the failure of the log.
  vi.spyOn(store, 'appendAudit').mockRejectedValue(new Error('disk full'))
  await expect(broker.execute(aRequest(strange))).rejects.toThrow('unsupported vault operation')
})

it.each([
  ['before the owner is asked', 'pre_approval', 'per_use'],
  ['before the use', 'pre_execution', 'none'],
] as const)('stops %s when the connection may no longer do this', async (_when, refusedStage, approvalMode) => {
  // Refuses at one stage and allows the other, which shows that the broker asks at both. The first
  // case needs a grant with approvals, or that stage wouldn't be reached.
  const recheck: AuthorityAdapter['recheck'] = async ({ stage }) => ({ allowed: stage !== refusedStage, revision: 'r' })
  const { broker, store, usedCount } = await aBroker({ grant: { approvalMode }, authority: { recheck } })
  await expect(broker.execute(aRequest())).rejects.toMatchObject({
    name: 'BrokerDeniedError',
    code: 'AUTHORITY_DENIED',
  })
  // The revision of the authority is kept also when it says no, so the log shows which state led
  // to the refusal.
  expect(await store.listAudit()).toMatchObject([{ eventType: 'authority.denied', authorityRevision: 'r' }])
  expect(await usedCount()).toBe(0)
})

it('refuses a use whose grant has changed meanwhile', async () => {
  const { broker, store, log, uses } = await aBroker()
  // The broker reads revision 9 once while the store still holds 1, so the real reserveUse refuses
  // it. That error has no code, and the broker doesn't try again: a second try would read revision
  // 1 and succeed.
  vi.spyOn(store, 'getGrant').mockResolvedValueOnce(aGrant({ revision: 9 }))
  const refusal = { code: 'GRANT_CHANGED', message: 'grant changed before execution' }
  await expect(broker.execute(aRequest())).rejects.toMatchObject(refusal)
  expect([await log(), uses]).toEqual([['grant.consume_failed'], []])
})

// Approvals

it('waits for the owner, asks once, and uses an approval once', async () => {
  const { broker, store, log } = await aBroker({ grant: { approvalMode: 'per_use' } })
  const waiting = await broker.execute(aRequest())
  // The agent's view leaves out consumedAt and decidedBy, which the stored approval has as null.
  expect(waiting).toEqual({
    status: 'awaiting_approval',
    approval: {
      id: 'approval-1',
      grantId: 'grant-1',
      grantRevision: 1,
      runId: 'run-1',
      operation: 'USE',
      targetType: 'item',
      targetId: 'item-1',
      purpose: 'Buy ink',
      inputSummary: { destination: { type: 'origin', value: 'https://shop.example' } },
      status: 'pending',
      createdAt: NOW,
      decidedAt: null,
    },
  })
  // The same request finds the approval that is still pending, so there is neither a second
  // approval nor a second line in the log.
  expect(await broker.execute(aRequest())).toEqual(waiting)
  expect(await log()).toEqual(['approval.requested'])

  await store.decideApproval('approval-1', 'approve')
  expect(await broker.execute(aRequest())).toMatchObject({ receipt: { approvalId: 'approval-1', useOrdinal: 1 } })
  // The use before this one raised the grant to revision 2. An approval is bound to a revision, so
  // approval-1 no longer fits and the owner is asked anew.
  expect(await broker.execute(aRequest())).toMatchObject({ approval: { id: 'approval-2', grantRevision: 2 } })
})

it('takes neither a denied approval nor a used one', async () => {
  const { broker, store, usedCount } = await aBroker({ grant: { approvalMode: 'per_use' } })
  // Another run makes another binding, so this request gets approval-2 and doesn't share the
  // answer to the first.
  const other = aRequest({ context: { ...aRequest().context, runId: 'run-2' } })
  await broker.execute(aRequest())
  await broker.execute(other)
  await store.decideApproval('approval-1', 'deny')
  await expect(broker.execute(aRequest())).rejects.toMatchObject({ code: 'APPROVAL_DENIED' })
  await store.decideApproval('approval-2', 'approve')
  // Consuming it directly leaves the grant at revision 1. The request therefore still finds
  // approval-2, now spent, and is refused; after a real use the new revision would have led to a
  // new approval.
  await store.consumeApproval('approval-2')
  await expect(broker.execute(other)).rejects.toMatchObject({ code: 'APPROVAL_INVALID' })
  expect(await usedCount()).toBe(0)
})

it('takes a no for an answer, also when the grant changes at that moment', async () => {
  const { broker, store } = await aBroker({ grant: { approvalMode: 'per_use' } })
  await broker.execute(aRequest())
  const denied = await store.decideApproval('approval-1', 'deny')
  // Puts the change exactly between the reading of the grant and the answer about the approval.
  // The denial was for revision 1, and the broker must not ask again under revision 2.
  vi.spyOn(store, 'findApproval').mockImplementationOnce(async () => {
    await store.putGrant(aGrant({ approvalMode: 'per_use', revision: 2 }))
    return denied
  })
  await expect(broker.execute(aRequest())).rejects.toMatchObject({ code: 'APPROVAL_DENIED' })
})

it('asks the owner when only the server wants an approval', async () => {
  const { broker, store, log } = await aBroker()
  // The grant has the approval mode "none", so the wish for an approval reaches the broker through
  // this failure alone.
  const reserveUse = vi.spyOn(store, 'reserveUse').mockRejectedValue(approvalRequired)
  expect(await broker.execute(aRequest())).toMatchObject({ status: 'awaiting_approval' })
  expect(await broker.execute(aRequest())).toMatchObject({ status: 'awaiting_approval' })
  await store.decideApproval('approval-1', 'approve')

  // A server that still wants one gets no second try.
  await expect(broker.execute(aRequest())).rejects.toMatchObject({
    code: 'GRANT_CHANGED',
    message: 'approval required',
  })
  // The two waiting answers share one line. The refusal adds the second, which names the approval
  // that was brought along in vain.
  expect(await store.listAudit()).toMatchObject([
    { eventType: 'approval.requested' },
    { eventType: 'grant.consume_failed', approvalId: 'approval-1' },
  ])
  expect(reserveUse.mock.lastCall?.[0]).toMatchObject({ approvalId: 'approval-1' })

  reserveUse.mockRestore()
  // The failed attempt didn't spend approval-1. Now the store refuses once and then really counts
  // the use, so the broker has to repeat the reservation with the approval.
  vi.spyOn(store, 'reserveUse').mockRejectedValueOnce(approvalRequired)
  expect(await broker.execute(aRequest())).toMatchObject({ receipt: { approvalId: 'approval-1' } })
  expect((await log()).slice(2)).toEqual(['execution.started', 'execution.succeeded'])
})

it('consumes the approval where the store leaves that to it', async () => {
  const { broker, store } = await aBroker({ grant: { approvalMode: 'per_use' } })
  await broker.execute(aRequest())
  await store.decideApproval('approval-1', 'approve')
  // This answer lacks approvalConsumed, which leaves the approval to the broker. The mock doesn't
  // touch the stored approval either.
  vi.spyOn(store, 'reserveUse').mockResolvedValue({ grant: aGrant({ revision: 2 }), useOrdinal: 1 } as never)
  await broker.execute(aRequest())
  // Consuming works from the state "approved" alone, so this failure proves that the broker has
  // already done it.
  await expect(store.consumeApproval('approval-1')).rejects.toThrow('approval is not approved')
})

// Where a secret goes

it.each<[string, SecretMaterial, SecretDescription]>([
  ['moved to another site after it was allowed', login, { kind: 'login', origin: 'https://old.example' }],
  ['was a login when it was allowed', apiSecret, { kind: 'login', origin: 'https://shop.example' }],
  ['has lost its address meanwhile', { ...login, origin: '' }, { kind: 'login', origin: 'https://shop.example' }],
  ['has become a note', { kind: 'secure_note', notes: 'n' }, { kind: 'login', origin: 'https://shop.example' }],
])('releases nothing of an item that %s', async (_what, item, described) => {
  // The broker allows the use by the description, and then resolves another item. The mismatch
  // shows up after the use was counted, so it ends in a failed receipt and not in a refusal.
  const { broker, store, uses, log } = await aBroker({ secretResolver: resolverOf(item, described) })
  const message = 'the destination does not match this item'
  // The use stays spent, hence the ordinal 1. No adapter is named, because the runtime was not
  // called.
  await expect(broker.execute(aRequest())).rejects.toMatchObject({
    name: 'BrokerExecutionError',
    code: 'EXECUTION_FAILED',
    message,
    receipt: { status: 'failed', error: message, useOrdinal: 1, plaintextDisclosed: false, runtimeAdapterId: null },
  })
  expect([uses, await log()]).toEqual([[], ['execution.started', 'execution.failed']])
  expect(await store.listReceipts()).toHaveLength(1)
})

it('sends an API secret to its host alone', async () => {
  const { broker, uses } = await aBroker({ item: apiSecret })
  expect(await broker.execute(aRequest())).toMatchObject({ output: { kind: 'api_secret', service: 'Weather' } })
  // A host has no port: of api.weather.example:8443 just the name remains.
  expect(uses[0]?.destination).toEqual({ type: 'host', value: 'api.weather.example' })
})

// What leaves the broker

it.each([
  [
    { used: false, status: 'no_form', page: '<html>' },
    { used: false, status: 'no_form' },
  ],
  [{ status: 'Filled' }, { used: true }],
  [{ status: 'x'.repeat(33) }, { used: true }],
  [undefined, { used: true }],
])('tells the agent of %j only %j', async (output, told) => {
  // The status is passed on if it has 1 to 32 lower-case letters or underscores. "Filled" fails by
  // its capital and the 33 letters by their length. An answer without "used", or none at all,
  // counts as used; the page is dropped.
  const { broker } = await aBroker({ runtime: runtimeThat(async () => ({ output })) })
  const answer = await broker.execute(aRequest())
  expect(answer).toMatchObject({ status: 'succeeded' })
  expect('output' in answer && answer.output).toEqual({ ...told, kind: 'login', origin: 'https://shop.example' })
})

// The last row checks the order of two steps. The 995 dashes leave room for 5 characters in a text
// of 1000, so "[REDACTED]" is cut to "[REDA". Cutting first would leave the start of the password,
// which no longer matches the whole secret.
it.each([
  ['in a failure', `typed ${login.password} into the page`, 'typed [REDACTED] into the page'],
  ['in a failure, encoded', btoa(encodeURIComponent(login.password)), '[REDACTED]'],
  // The server refuses texts like these, and the receipt with them.
  ['after its name', `wrong password: ${login.password}`, 'wrong [REDACTED]'],
  ['of a header', 'sent Authorization: Basic YWRhOmFkYQ==', 'sent [REDACTED]'],
  ['in a long text', `${'-'.repeat(995)}${login.password}`, `${'-'.repeat(995)}[REDA`],
])('keeps a secret out of receipt, log and error: %s', async (_where, message, told) => {
  const failing = runtimeThat(() => Promise.reject(new Error(message)))
  const { broker, store } = await aBroker({ runtime: failing })
  // Turns the rejection into a value, so that its message, stack and receipt can be searched
  // below.
  const error = await broker.execute(aRequest()).catch((thrown) => thrown)
  expect(error).toMatchObject({ name: 'BrokerExecutionError', message: told, receipt: { error: told } })
  // The stack is searched too, since it usually repeats the message with which an error was made.
  const written = [await store.listReceipts(), await store.listAudit(), error.message, error.stack, error.receipt]
  // The second text isn't a secret of the item, so knowing the item's secrets isn't enough to
  // remove it.
  expect(serializedContainsAnySecret(written, [login.password, 'YWRhOmFkYQ=='])).toBe(false)
})

it('keeps a secret that the runtime hands back from the agent', async () => {
  // The password looks like a status word, so the pattern for those lets it through and the known
  // secret has to stop it. The adapter's name contains it as well, and is replaced by "unknown" as
  // a whole.
  const item: SecretMaterial = { ...login, password: 'hunter' }
  const careless = runtimeThat(async () => ({ adapterId: 'a-hunter', output: { status: 'hunter' } }))
  const { broker, store } = await aBroker({ item, runtime: careless })
  const answer = await broker.execute(aRequest())
  expect(answer).toMatchObject({ output: { status: '[REDACTED]' }, receipt: { runtimeAdapterId: 'unknown' } })
  expect(serializedContainsAnySecret([answer, await store.listAudit()], ['hunter'])).toBe(false)
})

it.each(['USE', 'item', 'vaultExecutionReceipt', 'Buy', 'login', 'succeeded'])(
  'writes the same records when the password is “%s”',
  async (password) => {
    // Two separate brokers count their ids from 1, so their records can be compared whole. A
    // password that is also an ordinary word of the records must not blank that word there.
    const usual = await aBroker()
    const { broker, store } = await aBroker({ item: { ...login, password } })
    expect(await broker.execute(aRequest())).toEqual(await usual.broker.execute(aRequest()))
    expect(await store.listReceipts()).toEqual(await usual.store.listReceipts())
    // No name of a member speaks of a secret: the server would blank its value.
    expect(redactForPersistence(await store.listReceipts())).toEqual(await store.listReceipts())
    // Redacting once more must change nothing, or the stored line would differ from what the
    // broker has written.
    expect(redactForPersistence(await store.listAudit())).toEqual(await store.listAudit())
  },
)

it('answers with the receipt that the store has written', async () => {
  const { broker, store } = await aBroker()
  const own = { kind: 'vaultExecutionReceipt', id: 'of-the-server' }
  // A store may answer with a receipt of its own, and the answer and the log then have to name
  // that one.
  vi.spyOn(store, 'saveReceipt').mockResolvedValueOnce(own as never)
  expect(await broker.execute(aRequest())).toMatchObject({ receipt: own })
  expect((await store.listAudit()).at(-1)).toMatchObject({ receiptId: 'of-the-server' })
  // This answer is no receipt, so the broker keeps the one it made.
  vi.spyOn(store, 'saveReceipt').mockResolvedValueOnce({ ok: true } as never)
  expect(await broker.execute(aRequest())).toMatchObject({ receipt: { ...ABOUT_THE_USE, status: 'succeeded' } })
})

// Lost answers

it('calls a reservation whose answer was lost neither refused nor done', async () => {
  const { broker, store, log, uses } = await aBroker()
  // The tests compare with this very object, so the broker must hand the error on without wrapping
  // it.
  const lost = new UseResultUnknownError()
  vi.spyOn(store, 'reserveUse').mockRejectedValue(lost)
  await expect(broker.execute(aRequest())).rejects.toBe(lost)
  // The started line is the sole trace that the use may have been counted. A receipt would claim a
  // result that isn't known, and the secret wasn't handed out.
  expect([await log(), await store.listReceipts(), uses]).toEqual([['execution.started'], [], []])
})

it('writes one line about a lost answer, also when the server had first asked for an approval', async () => {
  const { broker, store } = await aBroker()
  const lost = new UseResultUnknownError()
  const reserveUse = vi.spyOn(store, 'reserveUse').mockRejectedValueOnce(approvalRequired)
  await broker.execute(aRequest())
  await store.decideApproval('approval-1', 'approve')
  // The second request reserves twice: first it is told to bring an approval, then it brings
  // approval-1 and loses the answer. That must not add a line for each try.
  reserveUse.mockRejectedValueOnce(approvalRequired).mockRejectedValueOnce(lost)
  await expect(broker.execute(aRequest())).rejects.toBe(lost)
  // Leaves out the line about the request for the approval.
  expect((await store.listAudit()).slice(1)).toMatchObject([
    { eventType: 'execution.started', approvalId: 'approval-1' },
  ])
})

it.each(['its receipt', 'its line in the log'])(
  'never calls a filled login a failure when %s is lost',
  async (what) => {
    const { broker, store, uses, log } = await aBroker()
    // In the other case the first one-time answer lets the started line pass without storing it,
    // and the second fails the line after the use.
    if (what === 'its receipt') vi.spyOn(store, 'saveReceipt').mockRejectedValueOnce(new TypeError('Failed to fetch'))
    else
      vi.spyOn(store, 'appendAudit')
        .mockResolvedValueOnce({} as never)
        .mockRejectedValueOnce(new Error('HTTP 502'))
    // The login was filled in by now. Reporting a failure would invite the agent to do it again.
    await expect(broker.execute(aRequest())).rejects.toMatchObject({
      name: 'UseResultUnknownError',
      code: 'USE_RESULT_UNKNOWN',
    })
    expect(uses).toHaveLength(1)
    // Also holds for an empty list, which is what remains when the receipt is lost.
    expect((await store.listReceipts()).every(({ status }) => status === 'succeeded')).toBe(true)
    expect(await log()).not.toContain('execution.failed')
  },
)

it('writes no failure when the runtime can’t know whether the login was filled in', async () => {
  const lost = new UseResultUnknownError()
  // The runtime itself reports the doubt here, unlike above, where the store fails after the use.
  const { broker, store } = await aBroker({ runtime: runtimeThat(() => Promise.reject(lost)) })
  await expect(broker.execute(aRequest())).rejects.toBe(lost)
  // A failed receipt would say that the secret wasn't used, which nobody knows.
  expect(await store.listReceipts()).toEqual([])
})

it.each(['consumeApproval', 'appendAudit'] as const)(
  'reports a spent use as failed when %s fails before the secret was used',
  async (call) => {
    const { broker, store, uses } = await aBroker({ grant: { approvalMode: 'per_use' } })
    await broker.execute(aRequest())
    await store.decideApproval('approval-1', 'approve')
    // Without approvalConsumed, the broker has to call consumeApproval itself, so both cases reach
    // the call that fails.
    vi.spyOn(store, 'reserveUse').mockResolvedValue({ grant: aGrant({ revision: 2 }), useOrdinal: 1 } as never)
    // Set up after the first request, so that the failure doesn't hit the line about the request
    // for the approval.
    vi.spyOn(store, call).mockRejectedValueOnce(new Error('HTTP 503'))
    // The use is already counted at this point, so the agent gets a failure with a receipt and not
    // a refusal.
    await expect(broker.execute(aRequest())).rejects.toMatchObject({ receipt: { status: 'failed', error: 'HTTP 503' } })
    expect(uses).toEqual([])
    expect(await store.listReceipts()).toHaveLength(1)
  },
)

it('gives up on a grant that changes without end, before anything is used', async () => {
  const { broker, store, uses, log } = await aBroker()
  // This code makes the broker try again, unlike the plain error of a changed grant in the test
  // further up.
  const conflict = Object.assign(new Error('the grant changed'), { code: 'revision_conflict' })
  const reserve = vi.spyOn(store, 'reserveUse').mockRejectedValue(conflict)
  await expect(broker.execute(aRequest())).rejects.toMatchObject({
    code: 'GRANT_CHANGED',
    message: 'the grant changed',
  })
  // After 20 tries it gives up. They leave one line in the log together, and none of them reached
  // the runtime.
  expect([reserve.mock.calls.length, uses, await log()]).toEqual([20, [], ['grant.consume_failed']])
})

it('names the stored receipt of a failure whose line in the log is lost', async () => {
  const { broker, store } = await aBroker({ runtime: runtimeThat(() => Promise.reject(new Error('no form'))) })
  // The started line passes and the one about the failure is lost. The receipt lies between the
  // two and is stored.
  vi.spyOn(store, 'appendAudit')
    .mockResolvedValueOnce({} as never)
    .mockRejectedValueOnce(new Error('HTTP 502'))
  const error = await broker.execute(aRequest()).catch((thrown) => thrown)
  // The error still gives the runtime's reason and not the log's "HTTP 502".
  expect(error).toMatchObject({ code: 'EXECUTION_FAILED', message: 'no form' })
  expect(await store.listReceipts()).toEqual([error.receipt])
})

// The other operations

const patch = { title: 'Shop', password: 'a new one', notes: 'under the mat' }

// Revealing hands out the login unchanged, and its receipt says so with plaintextDisclosed. For
// the edit, the resolver's answer repeats the new notes and the new password; both came in with
// the patch and are blanked, while the title stays.
it.each<[Partial<BrokerRequest>, object, unknown, boolean]>([
  [{ operation: 'REVEAL' }, { runtimeAdapterId: 'vault-reveal' }, login, true],
  [
    { operation: 'EDIT', input: { patch } },
    { runtimeAdapterId: 'an-editor' },
    { edited: 'Shop', was: '[REDACTED] and [REDACTED]' },
    false,
  ],
  [
    { operation: 'SHARE', input: { recipientUserId: 'bob', expectedRecipientKeyId: 'key-1' } },
    { runtimeAdapterId: 'vault-share' },
    { shared: true },
    false,
  ],
])('carries out %j after the owner has approved it', async (change, told, output, plaintextDisclosed) => {
  // Names no adapter, so the receipt falls back to "vault-share".
  const share = vi.fn(async () => ({ output: { shared: true } }))
  const secretResolver: SecretResolver = {
    resolve: async () => login,
    edit: async () => ({ adapterId: 'an-editor', output: { edited: 'Shop', was: 'under the mat and a new one' } }),
    share,
  }
  // The approval mode is still "none" from aGrant, yet these three operations have to wait for the
  // owner.
  const { broker, store } = await aBroker({ grant: { operations: ['REVEAL', 'EDIT', 'SHARE'] }, secretResolver })
  const request = aRequest(change)
  expect(await broker.execute(request)).toMatchObject({ status: 'awaiting_approval' })
  await store.decideApproval('approval-1', 'approve')
  const answer = await broker.execute(request)
  expect(answer).toMatchObject({ output, receipt: { ...told, plaintextDisclosed } })
  // Looks at the receipts alone, since the answer to REVEAL holds the password on purpose.
  expect(serializedContainsAnySecret(await store.listReceipts(), [login.password, patch.password])).toBe(false)
  if (change.operation === 'SHARE')
    expect(share).toHaveBeenCalledWith(request.target, expect.objectContaining(change.input))
})
