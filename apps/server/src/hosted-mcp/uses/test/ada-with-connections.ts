import { randomUUID } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { UseCredentialInput } from '@orvane-tavra/tavra-mcp/tools'
import type { AgentPassports } from '../../../agents/access/passports/agent-passports.ts'
import { aGrant } from '../../../agents/test/records.ts'
import type { AgentUses } from '../../../agents/uses/agent-uses.ts'
import { adaWithAgents } from '../../../agents/uses/test/ada-with-agents.ts'
import type { AgentPrincipal } from '../../../http/callers.ts'
import { AccessRequests } from '../../access-requests/access-requests.ts'
import { createHostedUses } from '../hosted-uses.ts'

type Ada = ReturnType<typeof adaWithAgents>

/** Ada, whose agents come through the hosted endpoint, and what she and her browser do. */
export function adaWithConnections(options: { path?: string } = {}) {
  const ada = adaWithAgents(options)
  const aConnection = (agentId = 'bot'): AgentPrincipal => ({ ...ada.anAgent(agentId).principal, hosted: true })
  return { ...ada, ...hostedUsesOf(ada), aConnection }
}

/** The same for an Ada who is there already. */
export function hostedUsesOf(
  ada: Pick<Ada, 'store' | 'credentials' | 'clock' | 'uses'> & { passports?: AgentPassports },
) {
  const { store, credentials, clock, passports = null } = ada
  const accessRequests = new AccessRequests({ store, credentials, now: clock.now })

  function ownsGrant({ agentUid, credentialId }: AgentPrincipal, grantId: string) {
    const install = credentials.grantBoundTo('ada', grantId) ?? agentUid
    return install === agentUid && (accessRequests.credentialFor('ada', grantId) ?? credentialId) === credentialId
  }

  const usesWith = (agentUses: AgentUses) =>
    createHostedUses({
      store,
      credentials,
      agentUses,
      accessRequests,
      decisionSources: { store, credentials, passports, now: clock.now },
      ownsGrant,
      now: clock.now,
    })
  const hosted = usesWith(ada.uses)
  const { fills } = hosted

  /** Calls the tool as an agent does. Returns what the agent sees of a refusal as "CODE: text". */
  async function call(connection: AgentPrincipal, input: UseCredentialInput, uses = hosted) {
    try {
      const { operationHandle } = input
      if (operationHandle) return await uses.resume(connection, operationHandle)
      return await uses.start(connection, uses.resolveStart(connection, input))
    } catch (error) {
      const { code, message } = uses.errorFor(connection, input, error) as { code?: string; message: string }
      return `${code}: ${message}`
    }
  }

  /** Begins a use. Returns its handle with the request to the owner. */
  async function begin(connection: AgentPrincipal, input: UseCredentialInput) {
    const answer = await call(connection, input)
    if (typeof answer === 'string' || answer.status !== 'awaiting_approval') throw new Error(JSON.stringify(answer))
    const { operationHandle, approval } = answer
    return { operationHandle, approvalId: approval.id }
  }

  const decide = (approvalId: string, decision: 'approve' | 'deny' = 'approve') =>
    store.decideAgentApproval('ada', approvalId, decision, 'user:ada')

  /** Gives the connection access to a login at the site that it has asked for. */
  function giveAccess(connection: AgentPrincipal, over: Partial<AccessGrant> = {}, site = 'https://example.com') {
    const { requestId } = accessRequests.create(connection, { site, purpose: 'Read the invoices' })
    const grant = aGrant({ id: randomUUID(), agentId: connection.agentId, ...over })
    accessRequests.approve('ada', requestId, grant)
    return { requestId, grantId: grant.id }
  }

  /** Lets an agent hand a part of its grant to another. Returns the id of the new grant. */
  function handOn(by: AgentPrincipal, parentGrantId: string, to: AgentPrincipal, over: object = {}) {
    const asked = {
      version: 1,
      parentGrantId,
      expectedRevision: 1,
      childAgentUid: to.agentUid,
      runId: 'run-1',
      ...over,
    }
    return ada.uses.delegation.delegate(by, asked).grant.id
  }

  /** Ada's browser fills in everything that waits, and reports. */
  function fillAll(result: object = { status: 'succeeded' }) {
    const waiting = fills.take('ada')
    for (const { handle } of waiting) fills.report('ada', handle, { version: 1, ...result })
    return waiting
  }

  return { accessRequests, fills, usesWith, call, begin, decide, giveAccess, handOn, fillAll }
}
