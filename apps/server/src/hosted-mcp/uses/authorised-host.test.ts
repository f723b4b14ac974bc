/*
 * Checks at which host the owner's browser may fill in a login, by running uses through to the
 * fill and reading its authorisedHost. The first cases compare the site that an agent names with
 * the origin of a grant. The others follow grants that are handed from agent to agent, where the
 * site that the owner approved stays in force down the whole lineage. Every case gets its own
 * account and connections from beforeEach.
 */
import { hostedRefusal } from '@orvane-tavra/tavra-mcp/hosted-refusals'
import type { UseCredentialInput } from '@orvane-tavra/tavra-mcp/tools'
import { beforeEach, describe, expect, it } from 'vitest'
import { aSigner } from '../../agents/evidence/receipts/test/sample-receipts.ts'
import { AgentUses } from '../../agents/uses/agent-uses.ts'
import type { AgentPrincipal } from '../../http/callers.ts'
import { adaWithConnections } from './test/ada-with-connections.ts'

let ada: ReturnType<typeof adaWithConnections>
let claude: AgentPrincipal
let helper: AgentPrincipal
beforeEach(() => {
  ada = adaWithConnections()
  claude = ada.aConnection()
  helper = ada.aConnection('helper')
})

const ELSEWHERE = `HOST_NOT_ALLOWED: ${hostedRefusal('HOST_NOT_ALLOWED').message}`
const DENIED = `ACCESS_DENIED: ${hostedRefusal('ACCESS_DENIED').message}`

/** Ada approves a use. Returns where her browser may fill in the login, or the refusal that came before she was asked. */
async function hostOf(by: AgentPrincipal, input: UseCredentialInput) {
  const answer = await ada.call(by, input)
  if (typeof answer === 'string' || answer.status === 'succeeded') {
    // A refusal has to come before the owner is bothered, so nothing may be pending here.
    expect(ada.store.listAgentApprovals('ada', 'pending')).toEqual([])
    return answer
  }
  ada.decide(answer.approval.id)
  // The approval alone creates no fill. The agent has to call again with its handle first.
  await ada.call(by, answer)
  return ada.fillAll()[0]?.authorisedHost
}

it.each([
  ['https://example.com:8443', 'https://example.com:8443', 'example.com'],
  ['http://localhost:3000', 'http://localhost:3000', 'localhost'],
  ['https://example.com:8443', 'https://example.com', ELSEWHERE],
  ['example.com', 'https://example.com:8443', ELSEWHERE],
  ['http://localhost:3000', 'https://localhost', ELSEWHERE],
])('an agent that names %s under a grant for %s gets: %s', async (site, origin, expected) => {
  // The hostname leaves out the port, so the first grant allows the host example.com but only the
  // origin with port 8443. A site with the right host and another port therefore fails on the
  // origins alone.
  const { id: grantId } = ada.giveGrant({ allowedHosts: [new URL(origin).hostname], allowedOrigins: [origin] })
  expect(await hostOf(claude, { grantId, site })).toBe(expected)
})

describe('access that an agent has handed on', () => {
  it('is for the site for which the owner gave it', async () => {
    const { grantId } = ada.giveAccess(claude)
    const third = ada.aConnection('third')
    // Two uses are enough for the helper's own and for the one that goes on to the third agent.
    const child = ada.handOn(claude, grantId, helper, { maxUses: 2 })
    const grandchild = ada.handOn(helper, child, third)
    expect(await hostOf(helper, { grantId: child })).toBe('example.com')
    expect(await hostOf(third, { grantId: grandchild })).toBe('example.com')
  })

  it('is for no other site, whichever hosts the agent chose', async () => {
    const { grantId } = ada.giveAccess(claude, { allowedHosts: ['example.com', '*.example.com'] })
    const handOn = (allowedHosts: string[]) => ada.handOn(claude, grantId, helper, { allowedHosts })
    // The access was asked for example.com. A child for a.example.com doesn't cover that site, so
    // authorisedHost gives null although the owner's grant has a matching wildcard.
    expect(await hostOf(helper, { grantId: handOn(['a.example.com']), site: 'a.example.com' })).toBe(ELSEWHERE)
    expect(await hostOf(helper, { grantId: handOn(['example.com']) })).toBe('example.com')
  })

  it('is for the one host that the agent chose where the owner gave several unasked', async () => {
    const lead = ada.anAgent('lead').principal
    // Without a request there is no approved site, so the single host left in the child decides.
    const { id } = ada.giveGrant({ agentId: 'lead', allowedHosts: ['a.example', 'b.example'] })
    const grantId = ada.handOn(lead, id, helper, { allowedHosts: ['b.example'] })
    expect(await hostOf(helper, { grantId, site: 'b.example' })).toBe('b.example')
  })

  it('ends before the owner is asked once the server signs receipts with another key', async () => {
    const grantId = ada.handOn(claude, ada.giveAccess(claude).grantId, helper)
    const { store, credentials, clock } = ada
    // Store, credentials and clock stay the same, so the signer is the only difference.
    const restarted = ada.usesWith(new AgentUses({ store, credentials, now: clock.now, signer: aSigner() }))
    expect(await ada.call(helper, { grantId }, restarted)).toBe(DENIED)
    expect(store.listAgentApprovals('ada', 'pending')).toEqual([])
  })
})
