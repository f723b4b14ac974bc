/*
 * Seeds a store for one account and compares the rows that describeAccess returns for an install
 * with what its grants, passport and connections add up to. Each test first writes its grants,
 * passport rows, items or raw SQL, and then calls rowsOf, which reads a new context from the store
 * unless the test passes one. That order matters: a context that a test passes has to be created
 * after the writes that it should show. Times, days and expected limits are all relative to NOON.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { anItem } from '../../../store/test/records.ts'
import { agentsOfAda, NOON } from '../../test/agents-of-ada.ts'
import { createAccessContext } from './access-context.ts'
import { type DescribedInstall, describeAccess } from './access-rows.ts'

/**
 * Replaced before each test, so no grant, passport or counter leaks into the next one. The helpers
 * below read the variable when they are called, not when they are defined.
 */
let ada: ReturnType<typeof agentsOfAda>
beforeEach(() => {
  ada = agentsOfAda()
})
afterEach(() => ada.store.close())

const home = { type: 'vault', id: 'home' } as const
/**
 * What a test passes is spread last, so it can replace the install or add a connection, a context
 * or the decisions of each grant.
 */
const rowsOf = (asked: Partial<DescribedInstall> = {}) => [
  ...describeAccess(ada.sources, { accountId: 'ada', agentUid: 'one', ...asked }),
]

it('lists what the grants name, then what only the passport names', () => {
  ada.addGrant({ id: 'for-login-1' }, 'one')
  ada.addGrant({ id: 'for-home', target: home })
  // None of the three grants for the vault "work" may lead to a row: this one has no operation
  // that is a use, the next has another agentId, and the last is added for install "two". The
  // comparison covers the whole list, so an extra row fails it.
  ada.addGrant({ id: 'only-reveals', operations: ['REVEAL'], target: { type: 'vault', id: 'work' } })
  ada.addGrant({ id: 'of-another-agent', agentId: 'other', target: { type: 'vault', id: 'work' } })
  ada.addInstall('two')
  ada.addGrant({ id: 'of-another-install', target: { type: 'vault', id: 'work' } }, 'two')
  ada.setPassport('one', 'item login-1 allowed', 'item login-2 never')

  const nothingElse = { itemExceptions: [], itemExceptionsTruncated: false }
  // The source names the type of the passport row and the version, but not the item, so both item
  // rows share it. The row of login-1 takes over only the source and gives its own reason.
  const never = { reason: 'passport_never', source: { kind: 'passport', agentUid: 'one', rowType: 'item', version: 1 } }
  expect(rowsOf()).toEqual([
    {
      target: home,
      vaultId: 'home',
      grantIds: ['for-home'],
      decision: 'allow',
      reason: 'grant',
      source: { kind: 'grant', grantId: 'for-home' },
      itemExceptions: [
        { itemId: 'login-1', decision: 'allow', reason: 'passport_allowed' },
        { itemId: 'login-2', decision: 'deny', reason: 'passport_never' },
      ],
      itemExceptionsTruncated: false,
    },
    {
      target: { type: 'item', id: 'login-1' },
      vaultId: 'home',
      grantIds: ['for-login-1', 'for-home'],
      decision: 'allow',
      reason: 'passport_allowed',
      source: { ...never.source },
      ...nothingElse,
    },
    {
      target: { type: 'item', id: 'login-2' },
      vaultId: 'home',
      grantIds: ['for-home'],
      decision: 'deny',
      ...never,
      ...nothingElse,
    },
  ])
})

it('a passport refuses what no grant covers, even when it is deleted', () => {
  // The tombstone still says vault "home", yet its row is expected with vaultId null: a deleted
  // item no longer resolves to a vault. The passport's "never" has to hold without that.
  const tombstone = { kind: 'item', id: 'login-2', vaultId: 'home', userId: 'ada', revision: 2, deleted: true } as const
  ada.store.putItem('ada', 'login-2', tombstone, 1)
  ada.setPassport('one', 'item login-1 never', 'item login-2 never')
  const refused = { decision: 'deny', reason: 'passport_never', grantIds: [] }
  expect(rowsOf()).toMatchObject([
    { ...refused, vaultId: 'home' },
    { ...refused, vaultId: null },
  ])
  expect(rowsOf({ agentUid: 'unknown' })).toEqual([])
})

it('a passport says nothing about other operations than uses', () => {
  ada.setPassport('one', 'item login-1 never')
  const { passportRule } = createAccessContext(ada.sources, 'ada')
  const login = { type: 'item', id: 'login-1', vaultId: 'home' } as const
  expect(passportRule('one', 'USE', login)).toMatchObject({ mode: 'never' })
  // Null means that the passport has no rule for this operation, which is not a refusal. Item and
  // install are the same as in the line before, so only the operation makes the difference.
  expect(passportRule('one', 'EDIT', login)).toBeNull()
})

it('takes the best of several grants and lists what each decides', () => {
  ada.addGrant({ id: '1-ended', status: 'revoked' })
  ada.addGrant({ id: '2-asks', approvalMode: 'per_use' })
  ada.addGrant({ id: '3-allows' })
  // The grant that allows wins although it comes last, because an "allow" is looked for in the
  // whole list before an "ask" is. The other two still show up in grantDecisions, each with its
  // own reason.
  const [row] = rowsOf({ includeGrantDecisions: true })
  expect(row).toMatchObject({ decision: 'allow', source: { grantId: '3-allows' } })
  expect(row!.grantDecisions).toMatchObject([
    { grantId: '1-ended', reason: 'target_unavailable' },
    { grantId: '2-asks', reason: 'grant_per_use' },
    { grantId: '3-allows', reason: 'grant' },
  ])
})

it.each<[string, Partial<AccessGrant>, string]>([
  ['asks for an approval', { approvalMode: 'per_use' }, 'ask'],
  ['depends on the use', { allowedHosts: ['api.example.com'] }, 'unknown'],
])('a grant that %s is better than one that has ended', (_what, over, decision) => {
  // The ended grant comes first in the list. If the order of preference broke and the first
  // decision were taken, the source would name 1-ended.
  ada.addGrant({ id: '1-ended', status: 'revoked' })
  ada.addGrant({ id: '2-better', ...over })
  expect(rowsOf()).toMatchObject([{ decision, source: { grantId: '2-better' } }])
})

describe('what only the use itself can tell', () => {
  // Uses at exactly this time have left the window of a minute, and uses at MINUTE_AGO + 1 still
  // count. Those at NOON + 1 lie ahead of the clock and don't count. Within the window, 29 uses
  // leave the answer at "allow" and 30 make it "unknown".
  const MINUTE_AGO = NOON - 60_000
  // Inserts all uses in one statement. The recursion starts at 1 and goes on while i < count, so
  // 30 yields the numbers 1 to 30, one row for each.
  const uses = (count: number, at: number, account = 'ada') => `
    INSERT INTO tavra_agent_cap_uses SELECT '${account}', 'bot', ${at} FROM
      (WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count}) SELECT i FROM n)`
  // The account's day reaches up to 5000 cents: 4960 + 40 = 5000 still fits, and 4961 + 40 = 5001
  // doesn't. A use without a cost is not held to it, even when 5001 are spent.
  const spent = (day: string, cents: number) =>
    `INSERT INTO tavra_account_grant_meter VALUES ('ada', '${day}', ${cents}, 0)`
  // Counts against the limit of the grant itself, which the cases set to 50: 10 + 40 = 50 is
  // allowed, 11 + 40 = 51 is not certain. The row has to name grant-1, the id of a grant that is
  // added without one.
  const spentByGrant = (cents: number) =>
    `INSERT INTO tavra_grant_daily_meter VALUES ('ada', 'grant-1', '2027-01-01', ${cents})`
  const costs40 = { spendPerUseCents: 40, unmetered: undefined }

  // Many cases have a counterpart that differs only in the agent, the account or the day, and that
  // has to stay at "allow". It fails as soon as a lookup leaves out one of these keys.
  it.each<[string, Partial<AccessGrant>, string, 'allow' | 'unknown']>([
    ['a plain grant', {}, '', 'allow'],
    ['a grant for some hosts', { allowedHosts: ['api.example.com'] }, '', 'unknown'],
    ['a grant for some sites', { allowedOrigins: ['https://example.com'] }, '', 'unknown'],
    ['a grant for signed uses', { ...costs40, signedUse: true, missionBudgetCents: 100 }, '', 'unknown'],
    ['an account for signed uses', {}, "INSERT INTO tavra_use_intent_settings VALUES ('ada', 1)", 'unknown'],
    ['a paused agent', {}, "INSERT INTO tavra_agent_cap_pauses VALUES ('ada', 'bot', 1)", 'unknown'],
    ["another agent's pause", {}, "INSERT INTO tavra_agent_cap_pauses VALUES ('ada', 'other', 1)", 'allow'],
    ['30 uses in the last minute', {}, uses(30, MINUTE_AGO + 1), 'unknown'],
    ['30 uses by an agent of somebody else', {}, uses(30, MINUTE_AGO + 1, 'bob'), 'allow'],
    ["the pause of somebody else's agent", {}, "INSERT INTO tavra_agent_cap_pauses VALUES ('bob', 'bot', 1)", 'allow'],
    ['30 uses while the clock was ahead', {}, uses(30, NOON + 1), 'allow'],
    ['29 uses in the last minute', {}, uses(29, MINUTE_AGO + 1), 'allow'],
    ['30 uses a minute ago', {}, uses(30, MINUTE_AGO), 'allow'],
    ['a use that costs what is left of the day', costs40, spent('2027-01-01', 4960), 'allow'],
    [
      'what somebody else has spent',
      costs40,
      "INSERT INTO tavra_account_grant_meter VALUES ('bob', '2027-01-01', 5000, 0)",
      'allow',
    ],
    ['a use that costs a cent more', costs40, spent('2027-01-01', 4961), 'unknown'],
    ['a use that costs nothing, when too much is spent', {}, spent('2027-01-01', 5001), 'allow'],
    ['a use on the day after', costs40, spent('2026-12-31', 5000), 'allow'],
    ["what is left of the grant's own day", { ...costs40, dailySpendLimitCents: 50 }, spentByGrant(10), 'allow'],
    [
      'what the grant has cost the day before',
      { ...costs40, dailySpendLimitCents: 50 },
      "INSERT INTO tavra_grant_daily_meter VALUES ('ada', 'grant-1', '2026-12-31', 50)",
      'allow',
    ],
    ["more than is left of the grant's day", { ...costs40, dailySpendLimitCents: 50 }, spentByGrant(11), 'unknown'],
  ])('%s', (_about, grant, sql, decision) => {
    ada.store.db.exec(sql)
    ada.addGrant(grant)
    const reason = decision === 'allow' ? 'grant' : 'execution_context_required'
    expect(rowsOf()).toMatchObject([{ decision, reason, source: { kind: 'grant', grantId: 'grant-1' } }])
  })
})

describe('an install that is connected in two ways', () => {
  // Connects first and creates the context afterwards, so that the context knows the hosted
  // connection. An expiry that is left out leaves the tokens working.
  function connectHosted(expiresAt?: number) {
    ada.connectHosted('one', expiresAt)
    return createAccessContext(ada.sources, 'ada')
  }

  it('is seen by its tokens, as long as they work', () => {
    const { hostedInstalls, nativeInstalls } = connectHosted()
    expect([hostedInstalls, nativeInstalls]).toEqual([new Set(['one']), new Set(['one'])])
    // Only the credential is revoked, and the token stays as it is. The install still loses its
    // hosted connection, so a token counts only as long as its credential works.
    ada.store.db.exec("UPDATE v1_agent_credentials SET revoked_at = 1 WHERE credential_id = 'hosted'")
    expect(createAccessContext(ada.sources, 'ada').hostedInstalls).toEqual(new Set())
  })

  it('has no hosted connection once its tokens have ended, and no other one without another credential', () => {
    // A token that expires at NOON has ended at NOON. The update below gives it one more
    // millisecond, so that only revoked_at can still rule it out.
    expect(connectHosted(NOON).hostedInstalls).toEqual(new Set())
    ada.store.db.exec(`UPDATE remote_mcp_tokens SET expires_at = ${NOON + 1}, revoked_at = 1`)
    expect(createAccessContext(ada.sources, 'ada').hostedInstalls).toEqual(new Set())
    // The token moves to credential "one" before "hosted" is deleted, so it doesn't point to a
    // deleted row. A credential that serves hosted tokens is not counted as a native one as well,
    // which leaves the install hosted only.
    ada.store.db.exec("UPDATE remote_mcp_tokens SET revoked_at = NULL, credential_id = 'one'")
    ada.store.db.exec("DELETE FROM v1_agent_credentials WHERE credential_id = 'hosted'")
    const { hostedInstalls, nativeInstalls } = createAccessContext(ada.sources, 'ada')
    expect([hostedInstalls, nativeInstalls]).toEqual([new Set(['one']), new Set()])
  })

  it('needs no other one to be shown', () => {
    ada.connectHosted()
    // With its own credential revoked the install is hosted only, so accessOf returns that one
    // connection and merges nothing. A plain grant then asks, with the reason "hosted".
    ada.store.db.exec("UPDATE v1_agent_credentials SET revoked_at = 1 WHERE credential_id = 'one'")
    ada.addGrant()
    expect(rowsOf()).toMatchObject([{ decision: 'ask', reason: 'hosted' }])
  })

  it('shows what both may do, and "unknown" where they differ', () => {
    ada.addGrant({ id: 'for-home', target: home })
    ada.setPassport('one', 'item login-1 ask', 'item login-2 never', 'vault work never')
    const unknown = { decision: 'unknown', reason: 'credential_context_required' }
    // Called after the grant and the passport are written, because the context it returns serves
    // all three calls below.
    const context = connectHosted()
    const rows = rowsOf({ context, includeGrantDecisions: true })
    // For the vault, one connection says "hosted" and the other "grant", so the merged answer is
    // "unknown" and has no source. Where the passport asks or refuses, both give the same reason
    // and the answer stays.
    expect(rows).toMatchObject([
      {
        target: home,
        ...unknown,
        source: { kind: 'none' },
        grantDecisions: [{ grantId: 'for-home', ...unknown }],
        itemExceptions: [
          { itemId: 'login-1', decision: 'ask', reason: 'passport_ask' },
          { itemId: 'login-2', decision: 'deny', reason: 'passport_never' },
        ],
      },
      { target: { id: 'login-1' }, decision: 'ask', reason: 'passport_ask' },
      { target: { id: 'login-2' }, decision: 'deny', reason: 'passport_never' },
      { target: { id: 'work' }, decision: 'deny', reason: 'passport_never' },
    ])
    // Naming one connection skips the merge, and the two answers behind the "unknown" above come
    // out.
    expect(rowsOf({ context, hosted: true })[0]).toMatchObject({ decision: 'ask', reason: 'hosted' })
    expect(rowsOf({ context, hosted: false })[0]).toMatchObject({ decision: 'allow', reason: 'grant' })
  })
})

describe('items that are decided otherwise than their vault', () => {
  function addItems(count: number, name = 'item') {
    const ids = Array.from({ length: count }, (_, n) => `${name}-${n}`)
    for (const id of ids) ada.store.putItem('ada', id, anItem({ id, vaultId: 'home' }))
    return ids
  }

  it('are none that a passport names but decides alike', () => {
    ada.addGrant({ target: home })
    // Vault and item both end in passport_ask, and equal reasons make no exception. The item keeps
    // a row of its own, since the passport names it.
    ada.setPassport('one', 'vault home ask', 'item login-1 ask')
    expect(rowsOf()).toMatchObject([{ decision: 'ask', itemExceptions: [] }, { target: { id: 'login-1' } }])
  })

  // The hosted connection asks for every use: for the vault on its own account, and for an item because of its grant.
  // What a passport allows makes no difference to it.
  it.each([
    [50, 50, false],
    [101, 0, true],
    [0, 101, true],
    [60, 60, true],
  ])('are %i through one connection and %i through the other', (hosted, native, itemExceptionsTruncated) => {
    ada.connectHosted()
    ada.addGrant({ target: home })
    for (const id of addItems(hosted, 'asks'))
      ada.addGrant({ id, target: { type: 'item', id }, approvalMode: 'per_use' })
    // These items differ from the vault only natively, those above only through the hosted
    // connection. No item is in both lists, so 50 + 50 gives 100 and fits, while 60 + 60 gives 120
    // and is cut. With 101 and 0 the merged list has just 100, and the mark comes from the list
    // that was already cut.
    ada.setPassport('one', ...addItems(native, 'allowed').map((id) => `item ${id} allowed`))
    const row = rowsOf().find(({ target }) => target.type === 'vault')!
    expect(row.itemExceptionsTruncated).toBe(itemExceptionsTruncated)
    expect(row.itemExceptions).toHaveLength(100)
    for (const { reason } of row.itemExceptions) expect(reason).toBe('credential_context_required')
  })

  it('are unknown where both connections ask or allow for reasons of their own', () => {
    ada.connectHosted()
    ada.addGrant({ id: 'for-home', target: home, approvalMode: 'per_use' })
    // The vault asks with grant_per_use through both connections. This plain grant makes the item
    // an exception in both, but with the reason "hosted" in one and "grant" in the other, so the
    // merge can't keep either.
    ada.addGrant({ id: 'for-login-1' })
    const unknown = { decision: 'unknown', reason: 'credential_context_required' }
    expect(rowsOf()[0]).toMatchObject({ reason: 'grant_per_use', itemExceptions: [{ itemId: 'login-1', ...unknown }] })
  })

  it.each([
    [100, false],
    [101, true],
  ])('of %i, the first 100 are listed', (count, itemExceptionsTruncated) => {
    ada.addGrant({ target: home })
    ada.setPassport('one', ...addItems(count).map((id) => `item ${id} never`))
    const [row] = rowsOf()
    expect(row).toMatchObject({ decision: 'allow', itemExceptionsTruncated })
    expect(row!.itemExceptions).toHaveLength(100)
  })

  it('are found without comparing each grant with each item', () => {
    const ids = addItems(300)
    for (let n = 0; n < 300; n++) ada.addGrant({ id: `home-${n}`, target: home })
    ada.setPassport('one', ...ids.map((id) => `item ${id} allowed`))
    const context = createAccessContext(ada.sources, 'ada')
    let looked = 0
    // Counts the lookups and passes them on, so the rows stay the same as with the context itself.
    const vaultOf: typeof context.vaultOf = (type, id) => {
      looked++
      return context.vaultOf(type, id)
    }
    expect(rowsOf({ context: { ...context, vaultOf } })).toHaveLength(301)
    // Comparing 300 grants with 300 items would take 90,000 lookups. The bound of 6,000 leaves
    // about 20 for each item, so it catches growth by the product without fixing an exact number.
    expect(looked).toBeLessThan(300 * 20)
  })
})
