/*
 * Checks on plain records how an agent's tokens become install rows, which grants count for an
 * install, and how many items those grants name.
 */
import { expect, it } from 'vitest'
import { AGENT, aGrant, aToken, INSTALL } from '../test/agent-records.ts'
import { agentInstallRows, grantScopeSummary, grantsForAgent } from './installs.ts'

const other = aToken({ agentUid: 'agt_laptop2w8r5c', label: 'Laptop' })

it.each([
  ['no install', [], [{ key: AGENT, agent: AGENT }]],
  [
    'one install with two tokens',
    [aToken(), aToken({ label: 'New' })],
    [{ key: AGENT, agent: AGENT, agentUid: INSTALL }],
  ],
  [
    'two installs',
    [aToken(), other],
    [
      { key: `${AGENT}:${INSTALL}`, agent: AGENT, agentUid: INSTALL, label: 'Pixel (7F3K2QD)' },
      { key: `${AGENT}:${other.agentUid}`, agent: AGENT, agentUid: other.agentUid, label: 'Laptop (P2W8R5C)' },
    ],
  ],
])('lists an agent with %s', (_about, tokens, rows) => {
  // For no install the row does carry an agentUid of undefined, which toEqual treats like a
  // missing key; toStrictEqual would fail here.
  expect(agentInstallRows([AGENT], tokens)).toEqual(rows)
})

it('gives an install its own grants and those that nobody else holds', () => {
  const grants = [aGrant({ id: 'own' }), aGrant({ id: 'free' }), aGrant({ id: 'theirs' }), aGrant({ agentId: 'codex' })]
  // No binding names "free", so it counts for whichever install is asked about. The codex grant
  // drops out by its agentId before bindings matter.
  const bindings = { own: INSTALL, theirs: 'agt_other' }
  const idsFor = (agentUid: string | null) => grantsForAgent(grants, AGENT, agentUid, bindings).map(({ id }) => id)
  expect(idsFor(INSTALL)).toEqual(['own', 'free'])
  // Without an install to compare with, no grant counts as held elsewhere, so "theirs" stays in.
  expect(idsFor(null)).toEqual(['own', 'free', 'theirs'])
})

it('counts each item once, and nothing where a whole vault is named', () => {
  const vault = aGrant({ target: { type: 'vault', id: 'personal' } })
  expect(grantScopeSummary([aGrant(), aGrant()])).toBe(1)
  expect(grantScopeSummary([aGrant(), vault])).toBeNull()
})
