/*
 * Reports the results of uses and checks what each report leaves behind: the receipt, the newest
 * audit event and the row of the use. Every test starts from a new account and agent, held in two
 * variables that the helpers read when they are called, so a test may replace both. The usual path
 * is to use a grant, keep the handle that this returns, and report with that handle. Time moves
 * only when a test advances the clock, which is why exact times can be expected.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { limitGrowth } from '../../../database/daily-growth.ts'
import { query } from '../../../database/query.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { verifyAccountChain } from '../../evidence/receipts/receipt-chain.ts'
import { ADA, adaWithAgents, aUseOf } from '../test/ada-with-agents.ts'

type Ada = ReturnType<typeof adaWithAgents>
type Agent = ReturnType<Ada['anAgent']>

let ada: Ada
let bot: Agent
beforeEach(() => {
  ada = adaWithAgents()
  bot = ada.anAgent()
})

/**
 * The price is set to 25 cents so that receipts have a cost to show.
 */
const use = () => ada.uses.use(bot.principal, aUseOf(ada.giveGrant({ spendPerUseCents: 25, unmetered: undefined })))

/** The agent's report, with whatever credential it has by now. */
function report(handle: string, over: object = {}, { credential }: Agent = bot) {
  // The spread comes last, so a test can replace the status, even with one that isn't valid.
  const body = { version: 1, status: 'succeeded', ...over }
  // The credential is identified again for each report. The test of late results relies on this
  // still working once the credential is revoked.
  return ada.uses.result(ada.credentials.identify(credential), handle, body)
}

/**
 * Asks for a single event, so it has to be read before anything else is audited.
 */
const newestEvent = () => ada.store.listAgentAudit('ada', 1)[0]

it('a result ends in a signed receipt, which says all that the server knows of the use', () => {
  const { handle, grant } = use()
  // One second passes between use and report, so the receipt's 12:00:01 proves that it carries the
  // time of the report. The use was made at 12:00:00.
  ada.clock.advance(1000)
  const receipt = report(handle, { runtimeAdapterId: 'browser', authorityRevision: '7' })
  // The whole receipt is compared, so a field added to receipts has to be added here too.
  expect(receipt).toEqual({
    kind: 'vaultExecutionReceipt',
    version: 1,
    id: expect.any(String),
    receiptId: receipt.id,
    grantId: grant.id,
    grantRevision: 2,
    ownerUserId: 'ada',
    agentId: 'bot',
    actorId: 'bot',
    runId: 'run-1',
    traceId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: grant.purpose,
    status: 'succeeded',
    authorityRevision: '7',
    approvalId: null,
    capApprovalId: null,
    useOrdinal: 1,
    runtimeAdapterId: 'browser',
    plaintextDisclosed: false,
    error: null,
    channel: 'cli',
    afterRevocation: false,
    spendCents: 25,
    currency: 'AUD',
    createdAt: '2027-01-01T12:00:01.000Z',
    signed: true,
    sequence: 1,
    previousDigest: null,
    attestation: expect.any(Object),
  })
  expect(ada.store.listAgentReceipts('ada')).toEqual([receipt])
  expect(newestEvent()).toMatchObject({
    eventType: 'execution.succeeded',
    status: 'succeeded',
    agentUid: bot.principal.agentUid,
    receiptId: receipt.id,
    useOrdinal: 1,
    authorityRevision: '7',
    detail: null,
  })

  // A second receipt gives the chain a link to check: the first has no previous digest.
  expect(report(use().handle)).toMatchObject({ sequence: 2 })
  expect(verifyAccountChain(ada.store, 'ada', ada.signer.publicKeyInfo.publicKey)).toMatchObject({
    ok: true,
    checked: 2,
  })
})

it('a failure is named by a code, and stays paid', () => {
  // Without an error code a failure is recorded as 'other'. The 25 cents come from the use,
  // whatever its result.
  expect(report(use().handle, { status: 'failed' })).toMatchObject({ status: 'failed', error: 'other', spendCents: 25 })
  expect(report(use().handle, { status: 'failed', errorCode: 'timeout' })).toMatchObject({ error: 'timeout' })
  expect(newestEvent()).toMatchObject({ eventType: 'execution.failed', status: 'failed', detail: 'timeout' })
})

it('receipts of a server without a key are not signed', () => {
  ada = adaWithAgents({ signer: null })
  // The agent has to be made again as well, since the old one belongs to the account that was just
  // replaced.
  bot = ada.anAgent()
  const receipt = report(use().handle)
  expect(receipt).toMatchObject({ signed: false })
  expect(receipt).not.toHaveProperty('sequence')
})

describe('a handle', () => {
  it('is good for one result, by the credential that made the use', () => {
    const { handle } = use()
    // Another credential's use and a use that doesn't exist must give the same error, so that a
    // handle reveals nothing to others.
    const unknown = expect.objectContaining({ code: 'not_found', status: 404 })
    expect(() => report(handle, {}, ada.anAgent())).toThrow(unknown)
    // 43 characters fit the pattern of a handle, so it is the lookup that fails here.
    expect(() => report('A'.repeat(43))).toThrow(unknown)
    report(handle)
    const recorded = expect.objectContaining({ code: 'result_already_recorded', status: 409 })
    expect(() => report(handle)).toThrow(recorded)
    expect(ada.store.listAgentReceipts('ada')).toHaveLength(1)
  })

  it('is checked before the body when it can be none, and after it otherwise', () => {
    // 42 characters fail the pattern before the body is read. With 43 the body is checked next,
    // and its error comes before the lookup could find that no such use exists.
    expect(() => report('A'.repeat(42), { status: 'wrong' })).toThrow('not_found')
    expect(() => report('A'.repeat(43), { status: 'wrong' })).toThrow('status is invalid')
  })

  it('tells only its own credential how the use stands', () => {
    const { handle } = use()
    const other = ada.anAgent().principal
    expect(ada.uses.status(bot.principal, handle)).toEqual({ status: 'pending', resultAt: null })
    report(handle, { status: 'failed' })
    const failed = { status: 'failed', resultAt: '2027-01-01T12:00:00.000Z' }
    expect(ada.uses.statusByHash(bot.principal, sha256Hex(handle))).toEqual(failed)
    // Hashes are compared letter by letter, and sha256Hex writes them in lower case.
    expect(ada.uses.statusByHash(bot.principal, sha256Hex(handle).toUpperCase())).toBeNull()
    expect(ada.uses.status(other, handle)).toBeNull()
    expect(ada.uses.receiptByHash(bot.principal, sha256Hex(handle))).toMatchObject({ status: 'failed' })
    expect(ada.uses.receiptByHash(other, sha256Hex(handle))).toBeNull()
    // Reading a status doesn't check the form of a handle. A longer one just hashes to something
    // unknown, which gives null instead of an error.
    expect(ada.uses.status(bot.principal, `${handle}A`)).toBeNull()
  })
})

// The actions are functions because this table is built before beforeEach has set the account.
it.each<[string, () => unknown]>([
  ['the credential is revoked', () => ada.credentials.revoke(ADA, bot.principal.credentialId)],
  [
    'the grant is revoked',
    () => ada.store.listAgentGrants('ada').map(({ id }) => ada.store.revokeAgentGrant('ada', id)),
  ],
  ['all agents are stopped', () => ada.uses.stopAll(ADA)],
])('a result still counts after %s, and says that it came late', (_about, revoke) => {
  const { handle } = use()
  revoke()
  expect(report(handle, { status: 'failed', errorCode: 'timeout' })).toMatchObject({ afterRevocation: true })
  // In the audit event the lateness takes the place of the error code, so 'timeout' is not found
  // there.
  expect(newestEvent()).toMatchObject({ detail: 'after_revocation', agentUid: bot.principal.agentUid })
  const row = query(ada.store.db, 'SELECT result_status, after_revocation FROM v1_agent_uses').get()
  expect({ ...(row as object | undefined) }).toEqual({ result_status: 'failed', after_revocation: 1 })
})

it('results that an agent has kept back stop no other agent when they all come at once', () => {
  // The clock stands still, so all the uses below fall into one minute. The high rate keeps that
  // limit from ending the loop first.
  ada.store.accountGrantCaps.setLimits('ada', { version: 1, dailySpendLimitCents: 0, agentUsesPerMinute: 10_000 })
  limitGrowth(ada.store.db, 0.1)
  const handles: string[] = []
  const useUp = () => {
    // Only a refusal ends this loop. A handle is kept only once its use has succeeded, so each one
    // can be reported.
    for (;;) handles.push(ada.uses.use(bot.principal, aUseOf(ada.giveGrant())).handle)
  }
  expect(useUp).toThrow('Too much was stored')
  // No report may throw, although the same agent could make no further use.
  for (const handle of handles) report(handle)
  const grant = ada.giveGrant({ agentId: 'other' })
  expect(ada.uses.use(ada.anAgent('other').principal, aUseOf(grant))).toMatchObject({ grant: { usedCount: 1 } })
})
