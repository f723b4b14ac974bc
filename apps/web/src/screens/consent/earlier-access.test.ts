/*
 * Checks how tokens, grants, bindings and passport versions combine into the three answers about
 * an agent's earlier access. The table varies the first three against one passport with a Never
 * rule, and the last test varies the passport. All times are relative to a fixed `NOW`.
 */
import { expect, it } from 'vitest'
import { AGENT, aGrant, agentCalls, aToken, INSTALL, inHours, NOW } from '../agents/test/agent-records.ts'
import { readEarlierAccess } from './earlier-access.ts'

const ended = aToken({ status: 'revoked' })
const never = { targetType: 'item', targetId: 'rail', operation: 'USE', mode: 'never' } as const
/**
 * Version 1 forbids the use of an item and version 2 asks for the same one, oldest first, as the
 * code under test expects.
 */
const versions = [[never], [{ ...never, mode: 'ask' } as const]].map((rows, index) => ({
  version: index + 1,
  rows,
  createdAt: inHours(index),
}))

// biome-ignore format: a table reads by its columns
it.each([
  ['was never connected',                   [],                                       [],                    {}, [false, false, false]],
  ['has a token that works',                [aToken()],                               [],                    {}, [true,  true,  false]],
  ['has a token that has run out',          [aToken({ expiresAt: inHours(-1) })],     [],                    {}, [false, false, true]],
  ['has lost its last token',               [ended],                                  [],                    {}, [false, false, true]],
  ['holds a grant that nobody has used',    [ended],                                  [aGrant()],            {}, [true,  true,  true]],
  ['held a grant in its last install',      [ended],                                  [aGrant()],            { 'grant-1': INSTALL }, [true, false, true]],
  ['had a grant that has run out',          [],                                       [aGrant({ expiresAt: inHours(-1) })], {}, [false, false, false]],
  ['is another one than the agent that has access', [aToken({ agentId: 'cursor-orvane-tavra' })], [aGrant({ agentId: 'cursor-orvane-tavra' })], {}, [false, false, false]],
])('says what a new connection shares with an agent that %s', async (_who, tokens, records, bindings, expected) => {
  const calls = agentCalls({
    listAgentCredentials: async () => tokens,
    listAgentGrantsWithBindings: async () => ({ records, bindings }),
    listAgentPassportVersions: async () => versions.slice(0, 1),
  })
  // The order of the columns in the table: has access, is shared, loses Never rules.
  const [hasAccess, isShared, losesNeverRules] = expected
  const access = await readEarlierAccess(calls, [AGENT], NOW)
  // The passport always has its Never rule here, so the third value shows whether the agent has a
  // token, but none that works.
  expect(access.get(AGENT)).toEqual({ hasAccess, isShared, losesNeverRules })
})

it('knows only the newest version of the last passport', async () => {
  const calls = agentCalls({
    listAgentCredentials: async () => [ended],
    listAgentPassportVersions: async () => versions,
  })
  // The newest version only asks, so the Never rule of the first one no longer counts as lost.
  expect((await readEarlierAccess(calls, [AGENT], NOW)).get(AGENT)?.losesNeverRules).toBe(false)
})
