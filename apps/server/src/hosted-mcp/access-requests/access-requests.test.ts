/*
 * Exercises AccessRequests directly on a database, without the routes: asking and its limits, the
 * approval by a grant, and what the owner sees and denies. Each test starts with new stores, one
 * connected agent `bot` and a clock that moves only when the test advances it, so time limits can
 * be checked to the millisecond. `ask` creates a request and `answerWith` approves one as the
 * owner. The last test looks at the query plans instead of the results.
 */
import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { aGrant } from '../../agents/test/records.ts'
import { ADA, adaWithAgents } from '../../agents/uses/test/ada-with-agents.ts'
import { limitGrowth } from '../../database/daily-growth.ts'
import { query } from '../../database/query.ts'
import { AccessRequests, MAX_PENDING_OF_ACCOUNT } from './access-requests.ts'

const MINUTE_MS = 60_000

let ada: ReturnType<typeof adaWithAgents>
let requests: AccessRequests
let bot: ReturnType<typeof ada.anAgent>['principal']
beforeEach(() => {
  ada = adaWithAgents()
  requests = someRequests()
  bot = ada.anAgent().principal
})

const someRequests = () => new AccessRequests({ ...ada, now: ada.clock.now })

/**
 * The default for `from` is evaluated at each call, so it is the `bot` of the running test.
 */
const ask = (site = 'example.com', from = bot) => requests.create(from, { site, purpose: 'Read the invoices' })
/**
 * A new grant id for each answer keeps approvals from overwriting one another. `over` comes last,
 * so a test can still fix the id.
 */
const answerWith = (requestId: string, over: Partial<AccessGrant> = {}) =>
  requests.approve('ada', requestId, aGrant({ id: randomUUID(), ...over }))

describe('an agent', () => {
  it('gets the request back that already waits, until it expires', () => {
    const { requestId } = ask('example.com')
    for (let again = 0; again < 10; again++) {
      expect(ask('https://EXAMPLE.com/login')).toEqual({ status: 'pending', requestId })
    }
    // A request expires once `expires_at <= now`: it still waits at 14 min 59.999 s and is expired
    // at exactly 15 min.
    ada.clock.advance(15 * MINUTE_MS - 1)
    expect(requests.status(bot, requestId)).toEqual({ status: 'pending' })
    ada.clock.advance(1)
    expect(requests.status(bot, requestId)).toEqual({ status: 'expired' })
    expect(ask('example.com').requestId).not.toBe(requestId)
  })

  it('may have five requests waiting', () => {
    for (let site = 1; site <= 5; site++) {
      ask(`site-${site}.example`)
      // A minute between requests keeps the limit per minute out of play, so the refusal below
      // comes from the five that wait. The oldest is then five minutes old and far from expiring.
      ada.clock.advance(MINUTE_MS)
    }
    expect(() => ask()).toThrow('Too many access requests. Wait for the owner to answer the ones already open')
  })

  it('can’t ask while far too much waits for the owner, or was stored within a day', () => {
    // 500 / 5 = 100 connections with five requests each fill the account. `bot` has asked nothing
    // itself, so only the limit of the account can refuse it.
    for (let connection = 0; connection < MAX_PENDING_OF_ACCOUNT / 5; connection++) {
      const { principal } = ada.anAgent()
      for (let site = 1; site <= 5; site++) ask(`site-${site}.example`, principal)
    }
    expect(() => ask()).toThrow('Too many access requests.')
    requests.denyAll('ada')
    expect(ask().status).toBe('pending')
    limitGrowth(ada.store.db, 0)
    // This must name another site: example.com still waits, and asking for it again would return
    // that request before the growth check.
    expect(() => ask('another.example')).toThrow('Too many access requests.')
  })

  it('may ask six times a minute, however fast the owner answers', () => {
    // Denying each one at once keeps the number waiting at zero. The six still count, since the
    // limit per minute counts requests of every status.
    for (let site = 1; site <= 6; site++) requests.deny('ada', ask(`site-${site}.example`).requestId)
    ada.clock.advance(MINUTE_MS - 1)
    expect(() => ask()).toThrow(expect.objectContaining({ code: 'RATE_LIMITED' }))
    ada.clock.advance(1)
    expect(ask().status).toBe('pending')
    // A clock that was ahead is right again.
    ada.clock.advance(-3 * MINUTE_MS)
    // The clock now stands two minutes before the first six requests. Only those made less than a
    // minute ahead of now count as recent. Without that upper bound all seven would, and this one
    // would be refused.
    expect(ask('another.example').status).toBe('pending')
  })

  it('never learns of a request of another connection, not even of its own install', () => {
    const { requestId } = ask()
    const other = ada.anAgent().principal
    expect(other.agentUid).toBe(bot.agentUid)
    const message = 'Orvane Tavra has no such access request for this agent. Call tavra_request_access to ask again.'
    // An unknown or malformed id gets the same answer as a request of another connection, so the
    // answer doesn't tell whether the request exists.
    for (const id of [requestId, 'request-1', '../../agents/']) {
      expect(() => requests.status(other, id)).toThrow(expect.objectContaining({ code: 'ACCESS_DENIED', message }))
    }
  })

  it.each([
    ['a blank purpose', '  '],
    ['a purpose of two lines', 'Read\nthe invoices'],
    ['a purpose of 201 characters', 'a'.repeat(201)],
  ])('asks for nothing with %s', (_what, purpose) => {
    const invalid = { code: 'INVALID_INPUT', message: 'purpose must be 1 to 200 printable characters' }
    expect(() => requests.create(bot, { site: 'example.com', purpose })).toThrow(expect.objectContaining(invalid))
  })
})

describe('an approval', () => {
  it('gives the grant to the connection that asked', () => {
    const { requestId } = ask('https://example.com/login')
    const { request, grant } = answerWith(requestId)
    const grantId = grant.record.id
    expect(request).toEqual({
      id: requestId,
      agentId: 'bot',
      site: 'https://example.com',
      host: 'example.com',
      purpose: 'Read the invoices',
      operation: 'USE',
      status: 'approved',
      grantId,
      createdAt: '2027-01-01T12:00:00.000Z',
      expiresAt: '2027-01-01T12:15:00.000Z',
      decidedAt: '2027-01-01T12:00:00.000Z',
    })
    expect(requests.status(bot, requestId)).toEqual({ status: 'approved', grantId })
    expect(requests.credentialFor('ada', grantId)).toBe(bot.credentialId)
    expect(requests.credentialFor('ben', grantId)).toBeNull()
    // The grant is bound to the install, while the request remembers the single connection. Both
    // records are needed to tell who may use it.
    expect(ada.credentials.grantBoundTo('ada', grantId)).toBe(bot.agentUid)
  })

  it.each([
    ['for another agent', { agentId: 'other' }],
    ['for a vault', { target: { type: 'vault', id: 'home' } }],
    ['of another owner', { ownerUserId: 'bob' }],
    ['to change the login too', { operations: ['USE', 'EDIT'] }],
    ['only to change the login', { operations: ['EDIT'] }],
  ] satisfies [string, Partial<AccessGrant>][])('is refused with a grant %s', (_what, over) => {
    const { requestId } = ask()
    const message = 'the grant must be USE-only access for the agent that asked, to one login'
    expect(() => answerWith(requestId, over)).toThrow(message)
    expect(requests.status(bot, requestId)).toEqual({ status: 'pending' })
  })

  it('leaves nothing behind when the grant belongs to another install', () => {
    const { requestId } = ask()
    // `approve` stores the grant and decides the request before it tries the binding, which fails
    // here. Only the rollback of the transaction can undo those two writes.
    ada.credentials.bindGrant('ada', 'taken', 'another-install')
    const refusal = { code: 'grant_unavailable', status: 409 }
    expect(() => answerWith(requestId, { id: 'taken' })).toThrow(expect.objectContaining(refusal))
    expect(ada.store.getAgentGrant('ada', 'taken')).toBeNull()
    expect(requests.get('ada', requestId)).toMatchObject({ status: 'pending', grantId: null })
  })

  it('comes too late once the request is decided or expired', () => {
    const [denied, expired] = [ask('one.example').requestId, ask('two.example').requestId]
    requests.deny('ada', denied)
    // This expires only the second request, because expiry touches nothing but pending rows. The
    // first stays denied.
    ada.clock.advance(15 * MINUTE_MS)
    const refusal = (status: string) =>
      expect.objectContaining({ status: 409, code: `request_${status}`, message: `this request is ${status}` })
    expect(() => answerWith(denied)).toThrow(refusal('denied'))
    expect(() => answerWith(expired)).toThrow(refusal('expired'))
    expect(() => requests.deny('ada', expired)).toThrow(refusal('expired'))
    expect(ada.store.listAgentGrants('ada')).toEqual([])
  })
})

describe('the owner', () => {
  it('sees the newest requests first, but none of a connection that has ended', () => {
    const gone = ada.anAgent('gone').principal
    ask('gone.example', gone)
    ask('first.example')
    ada.clock.advance(1)
    ask('second.example')
    // The ended connection's request is left out because `listPending` asks the credentials
    // whether each connection is still live.
    ada.credentials.revoke(ADA, gone.credentialId)
    expect(requests.listPending('ada').map(({ host }) => host)).toEqual(['second.example', 'first.example'])
    expect(requests.listPending('ben')).toEqual([])
  })

  it('sees what waits, and nothing that has expired, also when the disk takes no more', () => {
    ask('first.example')
    ada.clock.advance(MINUTE_MS)
    ask('second.example')
    ada.clock.advance(14 * MINUTE_MS)
    // SQLite now refuses writes, so the list can't mark old requests as expired first. It compares
    // `expires_at` with the clock instead: the first request ends at minute 15, which is now, and
    // the second at minute 16.
    ada.store.db.exec('PRAGMA query_only = true')
    expect(requests.listPending('ada').map(({ host }) => host)).toEqual(['second.example'])
  })

  it('has no request of another account', () => {
    const { requestId } = ask()
    const notFound = expect.objectContaining({ status: 404, code: 'not_found' })
    expect(() => requests.get('ben', requestId)).toThrow(notFound)
    expect(() => requests.deny('ben', requestId)).toThrow(notFound)
  })

  it('denies all at once', () => {
    const ids = [ask('one.example').requestId, ask('two.example').requestId]
    expect(requests.denyAll('ben')).toBe(0)
    expect(requests.denyAll('ada')).toBe(2)
    expect(ids.map((id) => requests.status(bot, id))).toEqual([{ status: 'denied' }, { status: 'denied' }])
  })
})

it('never reads through all that an account was ever asked', () => {
  const { db } = ada.store
  const prepare = vi.spyOn(db, 'prepare')
  // Constructing the object prepares its statements, which lets the spy collect their SQL without
  // running them.
  someRequests()
  const statements = prepare.mock.calls.map(([sql]) => sql).filter((sql) => !sql.includes('INSERT'))
  prepare.mockRestore()
  for (const sql of statements) {
    const [read] = query<{ detail: string }>(db, `EXPLAIN QUERY PLAN ${sql}`).all()
    // The plan must name an index search by id, or by account with status or grant. A scan of the
    // table, or a search by account alone, doesn't match.
    expect(read?.detail).toMatch(/\((id=\?|account_id=\? AND (status|grant_id)=\?)/)
  }
  // Without this the loop would pass with nothing to check.
  expect(statements).not.toEqual([])
})
