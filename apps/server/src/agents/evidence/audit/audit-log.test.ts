/*
 * The audit log runs here on a new store for each test, so ids can be used again from one test to
 * the next. Events are written as 'ada', or as 'bob' to show that owners stay apart, and come back
 * in the reverse of that order, since the log sorts by `seq` and not by time. Besides results, the
 * tests count the parts in which a long log is gone through and check by which index SQLite finds
 * rows.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { Database } from '../../../database/open-database.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { anAuditEvent } from '../../test/records.ts'
import { approvalRequesters, isRequestToldOften } from './approval-requesters.ts'
import { type AuditFilter, createAuditLog } from './audit-log.ts'

let db: Database
let log: ReturnType<typeof createAuditLog>

beforeEach(() => {
  db = new CiphertextStore().db
  log = createAuditLog(db)
})

const append = (...events: Partial<VaultAuditEvent>[]) => {
  for (const event of events) log.append('ada', anAuditEvent(event))
}
const listed = (filter: number | AuditFilter) => log.list('ada', filter).map(({ id }) => id)
/**
 * Spreading the generator keeps what it yields and drops what it returns, so this counts parts,
 * not events.
 */
const partsOf = (filter: AuditFilter) => [...log.read('ada', filter)].length

it("takes each event once, and only the owner's", () => {
  append({})
  expect(log.list('ada')).toEqual([{ ...anAuditEvent(), channel: null }])
  expect(() => append({})).toThrow('revision conflict')
  // This record still names 'ada', which is refused before its id is looked up. Once it names
  // 'bob', the id is in the way, since another owner has it.
  expect(() => log.append('bob', anAuditEvent())).toThrow('access denied')
  expect(() => log.append('bob', anAuditEvent({ ownerUserId: 'bob' }))).toThrow('id is unavailable')
  expect(log.list('bob')).toEqual([])
})

it.each<[string, number | AuditFilter, string[]]>([
  ['agent', { agent: 'other' }, ['3']],
  ['install', { agentUid: 'agt_1' }, ['4', '2']],
  ['channel', { channel: 'mcp' }, ['4']],
  ['result', { result: 'failed' }, ['4', '1']],
  ['all of these', { agent: 'bot', agentUid: 'agt_1', channel: 'cli', result: 'running' }, ['2']],
  // The second event was written in another time zone, and its text sorts after the third one's.
  ['beginning', { from: '2027-01-01T11:00:00.000Z' }, ['4', '3', '2']],
  ['end', { to: '2027-01-01T11:00:00Z' }, ['2', '1']],
  ['moment', { from: '2027-01-01T13:00:00+01:00', to: '2027-01-01T12:00:00Z' }, ['3']],
  ['limit', { limit: 2 }, ['4', '3']],
  ['limit alone', 1, ['4']],
])('lists the newest events first, filtered by %s', (_name, filter, expected) => {
  // Event 2 is at 11:00 UTC, right on the bounds of 'beginning' and 'end', and both include it.
  // Event 1 is a millisecond earlier, so of these two only 'end' has it.
  append(
    { id: '1', status: 'failed', createdAt: '2027-01-01T10:59:59.999Z' },
    { id: '2', agentUid: 'agt_1', channel: 'cli', createdAt: '2027-01-01T21:00:00+10:00' },
    { id: '3', agentId: 'other' },
    { id: '4', agentUid: 'agt_1', channel: 'mcp', status: 'failed', createdAt: '2027-01-02T00:00:00.000Z' },
  )
  expect(listed(filter)).toEqual(expected)
})

it.each([
  ['no limit', {}, 100],
  ['a limit of 0', { limit: 0 }, 100],
  ['a limit that is no number', { limit: Number.NaN }, 100],
  ['a limit below 1', -5, 1],
  ['a limit above 500', 1000, 500],
])('returns, for %s, as many events as allowed', (_name, filter, count) => {
  // One event more than the highest limit shows that 1000 is cut to 500. Both 0 and NaN are falsy
  // and give the default, while -5 is raised to 1.
  append(...Array.from({ length: 501 }, (_, index) => ({ id: `event-${index}` })))
  expect(log.list('ada', filter)).toHaveLength(count)
})

it('finds the few events that stand behind thousands of others in parts, none of them long', () => {
  const others = { status: 'denied' } as const
  append(
    { id: 'first' },
    { id: 'second' },
    ...Array.from({ length: 25_000 }, (_, n) => ({ ...others, id: `other-${n}` })),
  )
  append({ id: 'last' })
  for (const filter of [{ result: 'running' }, { result: 'running', agent: 'bot' }]) {
    expect(listed(filter)).toEqual(['last', 'second', 'first'])
    // The 25,003 events are gone through as 10,000, 10,000 and 5,003, since three finds never fill
    // the default limit of 100. A limit of 1 is filled by 'last' in the newest part.
    expect(partsOf(filter)).toBe(3)
    expect(partsOf({ ...filter, limit: 1 })).toBe(1)
  }
  // Whoever sees only some of the events has each of them read, so these parts are shorter.
  const isOwn = ({ status }: VaultAuditEvent) => status === 'running'
  const own = { agent: 'bot', limit: 2, isOwn }
  // In parts of 1000, the newest 25 hold 'last' and 24,999 others. The 26th has the remaining
  // three, where 'second' fills the limit before 'first' is reached.
  expect([partsOf(own), listed(own)]).toEqual([26, ['last', 'second']])
})

describe('who asked for an approval', () => {
  const asked = { eventType: 'approval.requested', status: 'awaiting_approval' } as const

  it('is the install in the first event about it, whoever asks again', () => {
    append(
      { ...asked, id: '1', approvalId: 'named', agentUid: 'agt_1' },
      { ...asked, id: '2', approvalId: 'named', agentUid: 'agt_2' },
      { ...asked, id: '3', approvalId: 'unnamed' },
      { ...asked, id: '4', approvalId: 'unnamed', agentUid: 'agt_2' },
      { id: '5', approvalId: 'only-used', agentUid: 'agt_2' },
    )
    const ids = ['named', 'named', 'unnamed', 'only-used', 'unknown']
    // 'unnamed' is left out although its second event names an install, and 'only-used' because
    // its event isn't a request.
    expect([...approvalRequesters(db, 'ada', ids)]).toEqual([['named', 'agt_1']])
    expect(approvalRequesters(db, 'bob', ids).size).toBe(0)
  })
})

it('an account is told ten times that an agent asks for the same approval', () => {
  const ask = { approvalId: 'one', eventType: 'approval.requested', status: 'awaiting_approval' } as const
  log.append('bob', anAuditEvent({ ...ask, id: 'bobs', ownerUserId: 'bob' }))
  append({ ...ask, id: 'other', approvalId: 'two' }, { id: 'used', approvalId: 'one' })
  for (let count = 1; count <= 9; count++) append({ ...ask, id: `event-${count}` })
  expect(isRequestToldOften(db, 'ada', 'one')).toBe(false)
  append({ ...ask, id: 'event-10' })
  expect(isRequestToldOften(db, 'ada', 'one')).toBe(true)
})

it.each<[string, () => void, string]>([
  ['every event', () => log.list('ada'), 'idx_vault_agent_audit_owner_seq (owner_user_id=? AND seq>? AND seq<?)'],
  [
    'the events of an agent',
    () => log.list('ada', { agent: 'bot', result: 'failed', from: '2027-01-01' }),
    'idx_vault_agent_audit_owner_agent (owner_user_id=? AND <expr>=? AND seq>? AND seq<?)',
  ],
  [
    'who asked for approvals',
    () => approvalRequesters(db, 'ada', ['approval-1']),
    'idx_vault_agent_audit_owner_event_approval (owner_user_id=? AND event_type=? AND <expr>=?)',
  ],
])('finds %s by an index, already in order', (_name, read, index) => {
  const prepare = vi.spyOn(db, 'prepare')
  read()
  // To list events, the log prepares the search for them before the one for a part's start, so the
  // first statement caught is the one to explain.
  const [[sql = ''] = []] = prepare.mock.calls
  prepare.mockRestore()
  const plan = db
    .prepare(`EXPLAIN QUERY PLAN ${sql}`)
    .all()
    .map(({ detail }) => String(detail))
  expect(plan.join()).toContain(index)
  // SQLite names a temporary B-tree when it has to sort. Without one, rows leave the index in
  // order and reading can stop at the limit.
  expect(plan.join()).not.toContain('TEMP B-TREE')
})
