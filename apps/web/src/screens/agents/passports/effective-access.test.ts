/*
 * Checks how grants and the server's access view become rows with one mode each. The cases cover
 * an answer from the server, an agent that isn't connected and the time before an answer, with
 * AGENT as the agent at its provider and "tax-helper" as one that isn't.
 */
import type { AgentAccessRow } from '@orvane-tavra/web-core/records'
import { expect, it } from 'vitest'
import { AGENT, aGrant } from '../test/agent-records.ts'
import { effectiveAccessRows } from './effective-access.ts'

/**
 * The second grant id matches no grant in the tests. The expected rows hold one grant, so an id
 * without a match has to be skipped.
 */
const anAccess = (fields: Partial<AgentAccessRow>): AgentAccessRow => ({
  target: { type: 'item', id: 'rail' },
  vaultId: 'personal',
  grantIds: ['grant-1', 'unknown'],
  decision: 'allow',
  reason: 'allowed',
  source: { kind: 'grant' },
  itemExceptions: [],
  itemExceptionsTruncated: false,
  ...fields,
})

// Only a refusal by the passport reads as never; one for an expired grant gives null, because no
// rule is behind it. The optional last value is the agent, and the same unknown decision becomes
// ask for AGENT.
it.each<[string, Partial<AgentAccessRow>, string | null, string?]>([
  ['a rule that refuses it', { decision: 'deny', reason: 'passport_never' }, 'never'],
  ['another refusal', { decision: 'deny', reason: 'grant_expired' }, null],
  ['a question', { decision: 'ask' }, 'ask'],
  ['a yes', { decision: 'allow' }, 'allowed'],
  ['a yes with exceptions that nobody has counted', { decision: 'allow', itemExceptionsTruncated: true }, null],
  ['an answer that depends on the use', { decision: 'unknown' }, null],
  ['such an answer for an agent at its provider, which always asks', { decision: 'unknown' }, 'ask', AGENT],
])('reads %s', (_about, fields, mode, agentId = 'tax-helper') => {
  const grant = aGrant()
  const rows = effectiveAccessRows(agentId, [grant], [anAccess(fields)])
  expect(rows).toMatchObject([{ key: 'item:rail', grants: [grant], mode }])
})

it('asks for an agent at its provider also before that is connected', () => {
  // Null says that there is no access view, false that there is no passport, so the grant alone
  // decides.
  expect(effectiveAccessRows(AGENT, [aGrant()], null, false)).toMatchObject([{ mode: 'ask' }])
  expect(effectiveAccessRows('tax-helper', [aGrant()], null, false)).toMatchObject([{ mode: null }])
})

it('knows only the targets of the grants until the server has answered', () => {
  // The first two grants share an item and must fall into one row with both; the vault gets its
  // own. Their modes stay null even for AGENT, because a passport is assumed and might refuse.
  const grants = [aGrant(), aGrant({ id: 'grant-2' }), aGrant({ target: { type: 'vault', id: 'personal' } })]
  const rows = effectiveAccessRows(AGENT, grants, null)
  expect(rows.map(({ key, grants, mode }) => [key, grants.length, mode])).toEqual([
    ['item:rail', 2, null],
    ['vault:personal', 1, null],
  ])
})
