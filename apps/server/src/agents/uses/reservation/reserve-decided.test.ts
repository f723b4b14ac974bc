/*
 * Hands ready-made decisions to `reserveDecided` over a real `CiphertextStore` and checks which
 * approvals let a use through, which refusal the others get, and what is left in the store.
 * `beforeEach` stores a vault, an item and a grant of Ada's. A test then calls `answered` to bring
 * an approval into the wanted status, and `reserve` or `refusalOf` to try the use. `refusalOf`
 * also checks that the grant still counts no use, so it has to come before a successful use in the
 * same test.
 */
import type { VaultApproval } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { anItem, aVault } from '../../../store/test/records.ts'
import type { UseDecision } from '../../access/decision/use-decision.ts'
import { aGrant, anApproval, aReservationRequest } from '../../test/records.ts'
import { type ApprovalRequiredError, type DecidedUse, reserveDecided, type UseRefusal } from './reserve-decided.ts'

const source = { kind: 'grant', grantId: 'grant-1' } as const
/**
 * The decisions are written out here, so no access rule is evaluated. An `ask` makes the code look
 * for an approval, and its reason comes back in the `ApprovalRequiredError`.
 */
const ask: UseDecision = { decision: 'ask', reason: 'grant_per_use', source }
const allow: UseDecision = { decision: 'allow', reason: 'grant', source }
const deny: UseDecision = { decision: 'deny', reason: 'passport_never', source }

let store: CiphertextStore
beforeEach(() => {
  store = new CiphertextStore()
  store.putVault('ada', 'home', aVault({ id: 'home' }))
  store.putItem('ada', 'login-1', anItem({ id: 'login-1', vaultId: 'home' }))
  store.putAgentGrant('ada', aGrant({ operations: ['USE', 'SHARE'] }))
})
afterEach(() => store.close())

/** Stores what the agent asked and lets Ada answer. */
function answered(status: VaultApproval['status'], over: Partial<VaultApproval> = {}) {
  store.requestAgentApproval('ada', anApproval(over))
  if (status !== 'pending') {
    // A consumed approval is approved first and consumed in the next step, so it passes through
    // the same states as one that has served a use.
    store.decideAgentApproval('ada', 'approval-1', status === 'denied' ? 'deny' : 'approve', 'user:ada')
  }
  if (status === 'consumed') store.consumeAgentApproval('ada', 'approval-1')
}

function reserve(decided: UseDecision, over: Partial<DecidedUse> = {}) {
  // The grant is read anew for each call, so a second use in one test sees the raised revision.
  // The request does not follow by itself and has to be given the new `expectedRevision`.
  const grant = store.getAgentGrant('ada', 'grant-1')!
  return reserveDecided({ store }, decided, { accountId: 'ada', grant, request: aReservationRequest(), ...over })
}

/** Returns why the use was refused, and makes sure that it wasn't counted. */
function refusalOf(...use: Parameters<typeof reserve>) {
  let refusal: ApprovalRequiredError | UseRefusal | undefined
  try {
    reserve(...use)
  } catch (error) {
    refusal = error as typeof refusal
  }
  // This runs also when nothing was thrown. A use that went through by mistake fails here, because
  // its count is then 1.
  expect(store.getAgentGrant('ada', 'grant-1')).toMatchObject({ usedCount: 0 })
  return `${refusal?.name}: ${refusal?.reason}`
}

const cited = { id: 'approval-1' }
const intent = { inputSummary: { intentHash: 'hash-1', maxSpendCents: 10 } }
const shop = { type: 'host', value: 'shop.example' } as const
const toShop = { inputSummary: { destination: shop } }
const required = 'ApprovalRequiredError: grant_per_use'
const mismatch = 'UseRefusal: approval_mismatch'

// An id that matches no approval of this use gives a mismatch, while a digest that finds nothing
// gives "approval required". The match is checked before the status: a pending approval for
// `run-2` is a mismatch, but a pending one for this run is still required.
it.each<[string, VaultApproval['status'], Partial<VaultApproval>, DecidedUse['approval'], string]>([
  ['none is cited', 'approved', {}, null, required],
  ['Ada has not answered', 'pending', {}, cited, required],
  ['Ada has denied it', 'denied', {}, cited, 'UseRefusal: approval_denied'],
  ['it has served another use', 'consumed', {}, cited, mismatch],
  ['it does not exist', 'approved', {}, { id: 'approval-2' }, mismatch],
  ['it is for another run', 'approved', { runId: 'run-2' }, cited, mismatch],
  ['it is for another run and still waits', 'pending', { runId: 'run-2' }, cited, mismatch],
  ['it is for another item', 'approved', { targetId: 'login-2' }, cited, mismatch],
  ['it is for another operation', 'approved', { operation: 'SHARE' }, cited, mismatch],
  ['it is for a signed intent, and the use has none', 'approved', intent, cited, mismatch],
  ['it is for another signed intent', 'approved', intent, { ...cited, intentHash: 'hash-2' }, mismatch],
  ['it is for no signed intent, and the use has one', 'approved', {}, { ...cited, intentHash: 'hash-1' }, mismatch],
  [
    'it is for another host',
    'approved',
    toShop,
    { ...cited, destination: { type: 'host', value: 'evil.example' } },
    mismatch,
  ],
  ['it is for a host, and the use names none', 'approved', toShop, cited, mismatch],
  ['none is for this use', 'approved', { runId: 'run-2' }, { inputDigest: anApproval().inputDigest }, required],
  [
    'the one with this input is for a signed intent',
    'approved',
    intent,
    { inputDigest: anApproval(intent).inputDigest },
    mismatch,
  ],
])('a use that needs an approval is refused when %s', (_about, status, over, approval, refusal) => {
  answered(status, over)
  expect(refusalOf(ask, { approval })).toBe(refusal)
})

it('an approval that ends a pause of the agent approves no use', () => {
  answered('approved')
  // This row marks the approval as one that ends a pause. Cited by id it is treated as absent,
  // which is a mismatch. The search by digest does not return it either, which counts as never
  // asked.
  store.db.exec("INSERT INTO tavra_agent_cap_approvals VALUES ('ada', 'bot', 'approval-1')")
  expect(refusalOf(ask, { approval: cited })).toBe(mismatch)
  expect(refusalOf(ask, { approval: { inputDigest: anApproval().inputDigest } })).toBe(required)
})

it('an approval for an earlier revision of the grant no longer counts', () => {
  answered('approved')
  // This use raises the grant from revision 1 to 2, while the approval still belongs to revision
  // 1. The next request expects revision 2, so the approval is what is out of date.
  reserve(allow)
  const next = { approval: cited, request: aReservationRequest({ expectedRevision: 2 }) }
  expect(() => reserve(ask, next)).toThrow('approval_mismatch')
})

it.each([
  ['by its id', {}, cited],
  ['by its input', {}, { inputDigest: anApproval().inputDigest }],
  ['by its id, for the host that Ada has read', toShop, { ...cited, destination: shop }],
  ['by its id and its signed intent', intent, { ...cited, intentHash: 'hash-1' }],
])('an approval cited %s serves one use', (_about, over, approval) => {
  answered('approved', over)
  expect(reserve(ask, { approval })).toMatchObject({
    useOrdinal: 1,
    approvalConsumed: true,
    approvalId: 'approval-1',
    capApprovalConsumed: false,
    capApprovalId: null,
  })
  expect(store.getAgentApproval('ada', 'approval-1')).toMatchObject({ status: 'consumed' })
})

it('tells of an approval that has let a paused agent go on, also when the use needed none', () => {
  answered('approved')
  // The first row ties the approval to the agent's pause, and the second pauses the agent. The
  // account's limits then report the approval as `stepUpApprovalId`, which sets `approvalConsumed`
  // although `approvalId` stays null.
  store.db.exec(`
    INSERT INTO tavra_agent_cap_approvals VALUES ('ada', 'bot', 'approval-1');
    INSERT INTO tavra_agent_cap_pauses VALUES ('ada', 'bot', 1)`)
  expect(reserve(allow)).toMatchObject({
    approvalConsumed: true,
    approvalId: null,
    capApprovalConsumed: true,
    capApprovalId: 'approval-1',
  })
})

it('leaves the approval to a caller that consumes it by itself', () => {
  answered('approved')
  const reserved = reserve(ask, { approval: cited, consumeApproval: false })
  // The id is still returned, so that the caller knows which approval it has to consume.
  expect(reserved).toMatchObject({ approvalConsumed: false, approvalId: 'approval-1' })
  expect(store.getAgentApproval('ada', 'approval-1')).toMatchObject({ status: 'approved' })
})

it('looks at no approval when the use is allowed, and reserves nothing when it is refused', () => {
  answered('approved')
  // The denial is thrown before the approval is looked up. It is tried before the allowed use,
  // which raises the count that `refusalOf` expects to be 0.
  expect(refusalOf(deny, { approval: cited })).toBe('UseRefusal: passport_never')
  expect(reserve(allow, { approval: cited })).toMatchObject({ approvalConsumed: false, approvalId: null })
  expect(store.getAgentApproval('ada', 'approval-1')).toMatchObject({ status: 'approved' })
})
