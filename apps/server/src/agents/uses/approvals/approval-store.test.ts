/*
 * Runs the approval store against a database with the accounts of ada and bob, from storing a
 * request through the owner's answer to its single use. Before each test, ada gets a grant she can
 * use and a revoked one, and bob gets one of his own. The store reads the same clock as the tests,
 * so they can work out the times it writes. Tests usually ask first, then change one fact or state
 * and look at what is found, refused or listed.
 */
import type { VaultApproval } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { aClock } from '../../../../test/clock.ts'
import type { Database } from '../../../database/open-database.ts'
import { query } from '../../../database/query.ts'
import { createGrantStore } from '../../access/grants/grant-store.ts'
import { adaAndBob } from '../../test/ada-and-bob.ts'
import { aGrant, anApproval } from '../../test/records.ts'
import { createApprovalStore, denyWaitingApprovals, MAX_OF_ACCOUNT, TooManyWaiting } from './approval-store.ts'

let db: Database
let approvals: ReturnType<typeof createApprovalStore>
let clock: ReturnType<typeof aClock>

beforeEach(() => {
  db = adaAndBob().db
  clock = aClock()
  const grants = createGrantStore(db, clock.now)
  grants.put('ada', aGrant())
  grants.put('ada', aGrant({ id: 'revoked', status: 'revoked' }))
  grants.put('bob', aGrant({ id: 'bobs', ownerUserId: 'bob', target: { type: 'item', id: 'bobs-login' } }))
  approvals = createApprovalStore(db, grants, clock.now)
})

const elsewhere = { destination: { type: 'host', value: 'api.example.com' } }
/**
 * Writes the tag straight into its table, since the approval store only reads it. The tag row
 * alone makes find pass the approval over; the approval itself stays as it was. The account is
 * fixed, so this serves ada's approvals only.
 */
const noteThatItEndsPause = (approvalId: string) =>
  query(db, "INSERT INTO tavra_agent_cap_approvals (account_id, agent_id, approval_id) VALUES ('ada', 'bot', ?)").run(
    approvalId,
  )

describe('a request', () => {
  it.each<[string, () => void]>([
    ['waits', () => {}],
    ['was denied', () => approvals.decide('ada', 'approval-1', 'deny', 'user:ada')],
    ['was approved', () => approvals.decide('ada', 'approval-1', 'approve', 'user:ada')],
    [
      'was used',
      () => {
        approvals.decide('ada', 'approval-1', 'approve', 'user:ada')
        approvals.consume('ada', 'approval-1')
      },
    ],
  ])('that is made again returns the first one, which %s', (_state, answer) => {
    expect(approvals.request('ada', anApproval())).toEqual({ record: anApproval(), created: true })
    answer()
    const first = approvals.get('ada', 'approval-1')
    // The new id doesn't matter to the match, which goes by owner and binding. It must leave no
    // row behind.
    expect(approvals.request('ada', anApproval({ id: 'approval-2' }))).toEqual({ record: first, created: false })
    expect(approvals.list('ada')).toEqual([first])
  })

  it('with another input, or a fresh one, is stored beside the first', () => {
    approvals.request('ada', anApproval())
    expect(approvals.request('ada', anApproval({ id: 'elsewhere', inputSummary: elsewhere })).created).toBe(true)
    expect(approvals.request('ada', anApproval({ id: 'fresh' }), { fresh: true }).created).toBe(true)
    // Both rows have the same created_at, so the higher rowid decides and the later one is found.
    expect(approvals.find('ada', anApproval())?.id).toBe('fresh')
    expect(approvals.find('ada', anApproval({ inputSummary: elsewhere }))?.id).toBe('elsewhere')
    expect(approvals.find('bob', anApproval())).toBeNull()
  })

  // Each entry changes one column that the lookup compares. It goes to find and not to request,
  // which would refuse several of these for not matching the grant before it looked for anything.
  it.each<[string, Partial<VaultApproval>]>([
    ['grant', { grantId: 'other' }],
    ['revision of the grant', { grantRevision: 2 }],
    ['run', { runId: 'run-2' }],
    ['operation', { operation: 'REVEAL' }],
    ['kind of target', { targetType: 'vault' }],
    ['target', { targetId: 'login-2' }],
    ['purpose', { purpose: 'Something else' }],
  ])('is not found for another %s', (_fact, other) => {
    approvals.request('ada', anApproval())
    expect(approvals.find('ada', anApproval(other))).toBeNull()
  })

  it('never finds an approval that only ends the pause of an agent', () => {
    approvals.request('ada', anApproval())
    noteThatItEndsPause('approval-1')
    expect(approvals.find('ada', anApproval())).toBeNull()
    expect(approvals.request('ada', anApproval({ id: 'approval-2' })).created).toBe(true)
  })

  const noSuchRevision = 'approval does not match an active grant revision'
  // The checks run in this order: owner, grant, earlier approval, id. The last two entries
  // therefore name another run: with the same binding, request would return approval-1 and never
  // come to the id.
  it.each<[string, Partial<VaultApproval>, string]>([
    ['in the name of somebody else', { ownerUserId: 'bob' }, 'access denied'],
    ['under a grant that is missing', { grantId: 'unknown' }, noSuchRevision],
    ["under another account's grant", { grantId: 'bobs' }, noSuchRevision],
    ['under a revoked grant', { grantId: 'revoked' }, noSuchRevision],
    ['under another revision', { grantRevision: 2 }, noSuchRevision],
    ['for another agent', { agentId: 'other' }, noSuchRevision],
    ['for an operation that the grant lacks', { operation: 'REVEAL' }, 'approval does not match the grant'],
    ['for another purpose', { purpose: 'Something else' }, 'approval does not match the grant'],
    ["with the id of another account's approval", { id: 'bobs-approval', runId: 'run-2' }, 'id is unavailable'],
    ['with an id that the owner has used', { id: 'approval-1', runId: 'run-2' }, 'revision conflict'],
  ])('is refused %s', (_case, over, refusal) => {
    approvals.request('ada', anApproval())
    approvals.request('bob', anApproval({ id: 'bobs-approval', ownerUserId: 'bob', grantId: 'bobs' }))
    expect(() => approvals.request('ada', anApproval({ id: 'approval-2', ...over }))).toThrow(refusal)
    expect(approvals.list('ada')).toHaveLength(1)
  })
})

describe('an answer', () => {
  beforeEach(() => {
    approvals.request('ada', anApproval())
  })

  it('is given once, and serves one use', () => {
    expect(() => approvals.consume('ada', 'approval-1')).toThrow('approval not approved')
    const decidedAt = new Date(clock.now()).toISOString()
    const approved = { ...anApproval(), status: 'approved', decidedBy: 'user:ada', decidedAt }
    expect(approvals.decide('ada', 'approval-1', 'approve', 'user:ada')).toEqual({ record: approved })
    expect(() => approvals.decide('ada', 'approval-1', 'deny', 'user:ada')).toThrow('approval already decided')

    clock.advance(1000)
    const consumed = { ...approved, status: 'consumed', consumedAt: new Date(clock.now()).toISOString() }
    expect(approvals.consume('ada', 'approval-1')).toEqual({ record: consumed })
    expect(() => approvals.consume('ada', 'approval-1')).toThrow('approval not approved')
    expect(approvals.list('ada', 'consumed')).toEqual([consumed])
  })

  // The store looks an approval up by id and owner together, so to bob one of ada's is the same as
  // one that doesn't exist.
  it("can't come from another account", () => {
    expect(() => approvals.decide('bob', 'approval-1', 'approve', 'user:bob')).toThrow('approval unavailable')
    expect(() => approvals.consume('bob', 'approval-1')).toThrow('approval unavailable')
    expect(approvals.get('bob', 'approval-1')).toBeNull()
  })

  it('is no for everything that waits when the owner stops all agents', () => {
    approvals.request('ada', anApproval({ id: 'approved', runId: 'run-2' }))
    approvals.decide('ada', 'approved', 'approve', 'user:ada')
    approvals.request('ada', anApproval({ id: 'ends-pause', runId: 'run-3' }))
    noteThatItEndsPause('ends-pause')
    approvals.request('bob', anApproval({ id: 'bobs-approval', ownerUserId: 'bob', grantId: 'bobs' }))

    const at = '2027-01-01T13:00:00.000Z'
    // Counts approval-1 and ends-pause: the statement takes all that is pending, tagged or not.
    // The approved one keeps its answer, and bob's isn't touched.
    expect(denyWaitingApprovals(db, 'ada', 'user:ada', at)).toBe(2)
    const denied = { status: 'denied', decidedBy: 'user:ada', decidedAt: at }
    expect(approvals.get('ada', 'approval-1')).toEqual({ ...anApproval(), ...denied })
    expect(approvals.get('ada', 'ends-pause')).toMatchObject(denied)
    expect(approvals.list('ada', 'approved')).toHaveLength(1)
    expect(approvals.list('bob', 'pending')).toHaveLength(1)
  })
})

it('lists the newest request first, however its client writes times', () => {
  // In UTC these are 11:00, 12:00 and 10:59:59.999. Sorted as text, the one with the offset would
  // come out on top, and by order of storing the last one would. So the result holds only if
  // created_at is brought into one form before it is stored.
  const times = {
    second: '2027-01-01T13:00:00+02:00',
    third: '2027-01-01T12:00:00Z',
    first: '2027-01-01T10:59:59.999Z',
  }
  for (const [id, createdAt] of Object.entries(times))
    approvals.request('ada', anApproval({ id, runId: id, createdAt }))
  expect(approvals.list('ada').map(({ id }) => id)).toEqual(['third', 'second', 'first'])
})

// Pages hold 200, so 450 come as 200, 200 and 50. With one time for all, a cursor of the time
// alone would skip or repeat the rest; the rowid carries it on within the moment.
it('lists every approval once, however many there are at the same moment', () => {
  const ids = Array.from({ length: 450 }, (_, number) => `approval-${number}`)
  for (const id of ids) approvals.request('ada', anApproval({ id, runId: id }))
  expect(approvals.list('ada').map(({ id }) => id)).toEqual(ids.toReversed())
  expect(approvals.list('ada', 'approved')).toEqual([])
})

it('finds the approval of a use by its index, however many the account has', () => {
  const prepare = vi.spyOn(db, 'prepare')
  createApprovalStore(db, createGrantStore(db, clock.now), clock.now)
  const [[sql = ''] = []] = prepare.mock.calls.filter(([text]) => text.includes('inputDigest'))
  prepare.mockRestore()
  const [step] = query<{ detail: string }>(db, `EXPLAIN QUERY PLAN ${sql}`).all()
  // The statement names its index, so the name alone proves little. The <expr>= shows that the
  // digest inside the JSON narrows the search too, instead of being compared row by row.
  expect(step?.detail).toMatch(/^SEARCH \w+ USING INDEX idx_vault_approvals_binding .*<expr>=/)
})

it('takes no more requests while thousands of an account wait, whoever asks', () => {
  // Calls request alone, without makeRoom, so the far lower limit for a single agent doesn't step
  // in. Each run makes its own binding; otherwise the second request would only return the first.
  const ask = (id: string) => approvals.request('ada', anApproval({ id, runId: id }))
  for (let run = 0; run < MAX_OF_ACCOUNT; run++) ask(`${run}`)
  expect(() => ask('new')).toThrow(TooManyWaiting)
  // Frees two places, not three: an id that matches no row is passed over. Then two more fit and
  // the third is refused.
  approvals.withdraw('ada', ['7', '8', 'unknown'], 'system:stale')
  for (const id of ['new', 'newer']) ask(id)
  expect(() => ask('newest')).toThrow(TooManyWaiting)
  expect(approvals.list('ada', 'pending')).toHaveLength(MAX_OF_ACCOUNT)
})
