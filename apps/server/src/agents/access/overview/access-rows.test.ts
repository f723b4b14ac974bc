import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { anItem } from '../../../store/test/records.ts'
import { agentsOfAda, NOON } from '../../test/agents-of-ada.ts'
import { createAccessContext } from './access-context.ts'
import { type DescribedInstall, describeAccess } from './access-rows.ts'

let ada: ReturnType<typeof agentsOfAda>
beforeEach(() => {
  ada = agentsOfAda()
})
afterEach(() => ada.store.close())

const home = { type: 'vault', id: 'home' } as const
const rowsOf = (asked: Partial<DescribedInstall> = {}) => [
  ...describeAccess(ada.sources, { accountId: 'ada', agentUid: 'one', ...asked }),
]

it('lists what the grants name, then what only the passport names', () => {
  ada.addGrant({ id: 'for-login-1' }, 'one')
  ada.addGrant({ id: 'for-home', target: home })
  ada.addGrant({ id: 'only-reveals', operations: ['REVEAL'], target: { type: 'vault', id: 'work' } })
  ada.addGrant({ id: 'of-another-agent', agentId: 'other', target: { type: 'vault', id: 'work' } })
  ada.addInstall('two')
  ada.addGrant({ id: 'of-another-install', target: { type: 'vault', id: 'work' } }, 'two')
  ada.setPassport('one', 'item login-1 allowed', 'item login-2 never')

  const nothingElse = { itemExceptions: [], itemExceptionsTruncated: false }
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

it('takes the best of several grants and lists what each decides', () => {
  ada.addGrant({ id: 'asks', approvalMode: 'per_use' })
  ada.addGrant({ id: 'allows' })
  ada.addGrant({ id: 'ended', status: 'revoked' })
  const [row] = rowsOf({ includeGrantDecisions: true })
  expect(row).toMatchObject({ decision: 'allow', source: { grantId: 'allows' } })
  const reasons = row!.grantDecisions!.map(({ grantId, reason }) => [grantId, reason])
  expect(Object.fromEntries(reasons)).toEqual({ allows: 'grant', asks: 'grant_per_use', ended: 'target_unavailable' })
})

describe('what only the use itself can tell', () => {
  const MINUTE_AGO = NOON - 60_000
  const uses = (count: number, at: number) => `
    INSERT INTO tavra_agent_cap_uses SELECT 'ada', 'bot', ${at} FROM
      (WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count}) SELECT i FROM n)`
  const spent = (day: string, cents: number) =>
    `INSERT INTO tavra_account_grant_meter VALUES ('ada', '${day}', ${cents}, 0)`
  const spentByGrant = (cents: number) =>
    `INSERT INTO tavra_grant_daily_meter VALUES ('ada', 'grant-1', '2027-01-01', ${cents})`
  const costs40 = { spendPerUseCents: 40, unmetered: undefined }

  it.each<[string, Partial<AccessGrant>, string, 'allow' | 'unknown']>([
    ['a plain grant', {}, '', 'allow'],
    ['a grant for some hosts', { allowedHosts: ['api.example.com'] }, '', 'unknown'],
    ['a grant for some sites', { allowedOrigins: ['https://example.com'] }, '', 'unknown'],
    ['a grant for signed uses', { ...costs40, signedUse: true, missionBudgetCents: 100 }, '', 'unknown'],
    ['an account for signed uses', {}, "INSERT INTO tavra_use_intent_settings VALUES ('ada', 1)", 'unknown'],
    ['a paused agent', {}, "INSERT INTO tavra_agent_cap_pauses VALUES ('ada', 'bot', 1)", 'unknown'],
    ["another agent's pause", {}, "INSERT INTO tavra_agent_cap_pauses VALUES ('ada', 'other', 1)", 'allow'],
    ['30 uses in the last minute', {}, uses(30, MINUTE_AGO + 1), 'unknown'],
    ['29 uses in the last minute', {}, uses(29, MINUTE_AGO + 1), 'allow'],
    ['30 uses a minute ago', {}, uses(30, MINUTE_AGO), 'allow'],
    ['a use that costs what is left of the day', costs40, spent('2027-01-01', 4960), 'allow'],
    ['a use that costs a cent more', costs40, spent('2027-01-01', 4961), 'unknown'],
    ['a use on the day after', costs40, spent('2026-12-31', 5000), 'allow'],
    ["what is left of the grant's own day", { ...costs40, dailySpendLimitCents: 50 }, spentByGrant(10), 'allow'],
    ["more than is left of the grant's day", { ...costs40, dailySpendLimitCents: 50 }, spentByGrant(11), 'unknown'],
  ])('%s', (_about, grant, sql, decision) => {
    ada.store.db.exec(sql)
    ada.addGrant(grant)
    const reason = decision === 'allow' ? 'grant' : 'execution_context_required'
    expect(rowsOf()).toMatchObject([{ decision, reason, source: { kind: 'grant', grantId: 'grant-1' } }])
  })
})

describe('an install that is connected in two ways', () => {
  /** Connects the install through the hosted endpoint too, with a token that ends at this time. */
  function connectHosted(expiresAt = NOON + 1) {
    ada.store.db.exec(`
      INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, agent_uid, label, secret_hash, created_at,
        expires_at, stop_epoch_at_issue, channel)
      VALUES ('hosted', 'ada', 'bot', 'one', '', x'', 0, ${NOON + 1}, 0, 'mcp');
      INSERT INTO remote_mcp_tokens (token_hash, kind, client_id, account_id, credential_id, expires_at)
      VALUES ('', 'refresh', 'client', 'ada', 'hosted', ${expiresAt})`)
    return createAccessContext(ada.sources, 'ada')
  }

  it('is seen by its tokens, as long as they work', () => {
    const { hostedInstalls, nativeInstalls } = connectHosted()
    expect([hostedInstalls, nativeInstalls]).toEqual([new Set(['one']), new Set(['one'])])
    ada.store.db.exec("UPDATE v1_agent_credentials SET revoked_at = 1 WHERE credential_id = 'hosted'")
    expect(createAccessContext(ada.sources, 'ada').hostedInstalls).toEqual(new Set())
  })

  it('has no hosted connection once its tokens have ended, and no other one without another credential', () => {
    expect(connectHosted(NOON).hostedInstalls).toEqual(new Set())
    ada.store.db.exec(`UPDATE remote_mcp_tokens SET expires_at = ${NOON + 1}, credential_id = 'one'`)
    ada.store.db.exec("DELETE FROM v1_agent_credentials WHERE credential_id = 'hosted'")
    const { hostedInstalls, nativeInstalls } = createAccessContext(ada.sources, 'ada')
    expect([hostedInstalls, nativeInstalls]).toEqual([new Set(['one']), new Set()])
  })

  it('shows what both may do, and "unknown" where they differ', () => {
    ada.addGrant({ id: 'for-home', target: home })
    ada.setPassport('one', 'item login-1 ask', 'item login-2 never', 'vault work never')
    const unknown = { decision: 'unknown', reason: 'credential_context_required' }
    const context = connectHosted()
    const rows = rowsOf({ context, includeGrantDecisions: true })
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
    expect(rowsOf({ context, hosted: true })[0]).toMatchObject({ decision: 'ask', reason: 'hosted' })
    expect(rowsOf({ context, hosted: false })[0]).toMatchObject({ decision: 'allow', reason: 'grant' })
  })
})

describe('items that are decided otherwise than their vault', () => {
  function addItems(count: number) {
    const ids = Array.from({ length: count }, (_, n) => `item-${n}`)
    for (const id of ids) ada.store.putItem('ada', id, anItem({ id, vaultId: 'home' }))
    return ids
  }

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
    const vaultOf: typeof context.vaultOf = (type, id) => {
      looked++
      return context.vaultOf(type, id)
    }
    expect(rowsOf({ context: { ...context, vaultOf } })).toHaveLength(301)
    expect(looked).toBeLessThan(300 * 20)
  })
})
