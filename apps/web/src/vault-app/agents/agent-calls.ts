import { changesBetween, passportRowKey, widens } from '@orvane-tavra/passport-spec'
import { type AgentCalls, refusalOf } from '../../lib/agent-calls.ts'
import { markPendingStopAll } from '../../lib/pending-stop-all.ts'
import { askToSignInAfresh } from '../account/sign-in-afresh.ts'
import { type App, update } from '../app.ts'
import { codeOf, isUnreachable, ServerUnreachable } from '../connection.ts'
import { stepsOf } from '../steps.ts'

const SIGN_IN_TO_STOP = "Sign in again to stop all agents. It finishes as soon as you're back."

/** The calls of the pages about agents, for the vault as it is open now. */
export function agentCalls(app: App): AgentCalls {
  const { api } = app
  const step = stepsOf(app)
  const call = <T>(work: Promise<T>) => answered(step(work))
  /** The server would refuse an older sign-in, and the page would be signed out with everything that is typed in it. */
  const callAfresh = async <T>(work: () => Promise<T>) => {
    await answered(askToSignInAfresh(app, step))
    return call(work())
  }
  return {
    userId: api.userId,
    listAgentGrantsWithBindings: () => call(api.listAgentGrantsWithBindings()),
    putAgentGrant: (record, ifRevision) => call(api.putAgentGrant(record, ifRevision)),
    revokeAgentGrant: (id) => call(api.revokeAgentGrant(id)),
    listAgentApprovals: (status) => call(api.listAgentApprovals(status)),
    decideAgentApproval: (id, decision) => call(api.decideAgentApproval(id, decision)),
    listAgentAccessRequests: () => call(api.listAgentAccessRequests()),
    getAgentAccessRequest: (id) => call(api.getAgentAccessRequest(id)),
    approveAgentAccessRequest: (id, record) => call(api.approveAgentAccessRequest(id, record)),
    denyAgentAccessRequest: (id) => call(api.denyAgentAccessRequest(id)),
    listAgentAudit: (limit, filters) => call(api.listAgentAudit(limit, filters)),
    getAccountGrantLimits: () => call(api.getAccountGrantLimits()),
    listAgentCredentials: () => call(api.listAgentCredentials()),
    revokeAgentCredential: (id) => callAfresh(() => api.revokeAgentCredential(id)),
    listAgentPassportVersions: (agentUid) => call(api.listAgentPassportVersions(agentUid)),
    listAgentPassportAccess: (agentUid) => call(api.listAgentPassportAccess(agentUid)),
    saveAgentPassport(agentUid, rows, latest) {
      const former = new Map(latest?.rows.map((row) => [passportRowKey(row), row]))
      const isWider = changesBetween(former, rows).some(widens)
      const save = () => api.saveAgentPassport(agentUid, rows, latest?.version ?? 0)
      return isWider ? callAfresh(save) : call(save())
    },
    stopAllAgents: () => call(stopAllAgents(app)),
    letsAiAppsIn: () => call(letsAiAppsIn(app)),
  }
}

/** Every kind of lost connection fails as `ServerUnreachable`, whose message is for the person. */
export async function answered<T>(work: Promise<T>): Promise<T> {
  try {
    return await work
  } catch (error) {
    throw isUnreachable(error) ? new ServerUnreachable(error) : error
  }
}

/** Only a fresh sign-in may stop all agents. The refusal of an older one signs the owner out, so it is noted here. */
async function stopAllAgents(app: App) {
  try {
    return await app.api.stopAllAgents()
  } catch (error) {
    if (codeOf(error) === 'reauth_required') {
      markPendingStopAll()
      update(app, { error: SIGN_IN_TO_STOP })
    }
    throw error
  }
}

/** Only a server that lets them in describes how they sign in (RFC 9728). */
async function letsAiAppsIn({ api }: App): Promise<boolean> {
  try {
    await api.request('/.well-known/oauth-protected-resource')
    return true
  } catch (error) {
    if (refusalOf(error).status === 404) return false
    throw error
  }
}
