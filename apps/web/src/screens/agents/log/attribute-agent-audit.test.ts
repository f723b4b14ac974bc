/*
 * Checks which events attributeAgentAudit gives to an install, which it leaves open and which it
 * drops. All cases share the same events and bindings and differ only in the install asked for and
 * the number of installs.
 */
import { expect, it } from 'vitest'
import { AGENT, anEvent, INSTALL } from '../test/agent-records.ts'
import { attributeAgentAudit } from './attribute-agent-audit.ts'

const OTHER_INSTALL = 'agt_other'
const bindings = { ours: INSTALL, theirs: OTHER_INSTALL }

/**
 * The grant "free" has no holder in the bindings. "constructor" has none either, but a plain
 * lookup would find the method that every object inherits.
 */
const events = [
  anEvent({ id: 'names us', grantId: 'theirs', agentUid: INSTALL }),
  anEvent({ id: 'names another install', grantId: 'ours', agentUid: OTHER_INSTALL }),
  anEvent({ id: 'our grant', grantId: 'ours', agentUid: undefined }),
  anEvent({ id: 'grant of another install', grantId: 'theirs', agentUid: undefined }),
  anEvent({ id: 'free grant', grantId: 'free', agentUid: undefined }),
  anEvent({ id: 'grant named like a method', grantId: 'constructor', agentUid: undefined }),
  anEvent({ id: 'refusal of our grant', grantId: 'ours', agentUid: undefined, status: 'denied' }),
  anEvent({ id: 'refusal that names us', grantId: 'theirs', agentUid: INSTALL, status: 'denied' }),
  anEvent({ id: 'another agent', agentId: 'codex-orvane-tavra', agentUid: INSTALL }),
]

function attribute(agentUid: string | undefined, installCount: number) {
  const { attributed, unattributed } = attributeAgentAudit(events, AGENT, agentUid, bindings, installCount)
  return { attributed: attributed.map(({ id }) => id), unattributed: unattributed.map(({ id }) => id) }
}

// Only the event that names the other install and the one under its grant are left out.
it('gives an only install everything that no other install can have done', () => {
  expect(attribute(INSTALL, 1)).toEqual({
    attributed: [
      'names us',
      'our grant',
      'free grant',
      'grant named like a method',
      'refusal of our grant',
      'refusal that names us',
    ],
    unattributed: [],
  })
})

// Holding the grant settles a use but not a refusal. Events of the other install are in neither
// list.
it('leaves open what any of several installs may have done, refusals among it', () => {
  expect(attribute(INSTALL, 2)).toEqual({
    attributed: ['names us', 'our grant', 'refusal that names us'],
    unattributed: ['free grant', 'grant named like a method', 'refusal of our grant'],
  })
})

// Just the last event is missing, which has another agent's id.
it('gives an agent without an install everything under its name', () => {
  expect(attribute(undefined, 0)).toEqual({
    attributed: events.slice(0, -1).map(({ id }) => id),
    unattributed: [],
  })
})
