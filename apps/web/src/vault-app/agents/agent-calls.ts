import { isLoopbackName } from '@orvane-tavra/agent-broker/loopback'
import { changesBetween, passportRowKey, widens } from '@orvane-tavra/passport-spec'
import { type AgentCalls, refusalOf } from '../../lib/agent-calls.ts'
import { inTime } from '../../lib/in-time.ts'
import { markPendingStopAll, takePendingStopAll } from '../../lib/pending-stop-all.ts'
import { askToSignInAfresh } from '../account/sign-in-afresh.ts'
import { type App, update } from '../app.ts'
import { answered, codeOf } from '../connection.ts'
import { stepsOf } from '../steps.ts'

const SIGN_IN_TO_STOP = "Sign in again to stop all agents. It finishes as soon as you're back."
const SIGN_IN_TO_REVOKE = 'The token still works. Sign in again, and revoke it within 10 minutes.'
const SIGN_IN_TO_WIDEN = 'Your passport rules were not saved. Sign in again, and save them within 10 minutes.'
/** Of any name on the internet. */
const MAX_HOST_LENGTH = 253

type MachineNamed = Awaited<ReturnType<AgentCalls['listMachines']>>[number]

/** The calls of the pages about agents, for the vault as it is open now. */
export function agentCalls(app: App): AgentCalls {
  const { api } = app
  const step = stepsOf(app)
  const call = <T>(work: Promise<T>) => answered(step(inTime(work)))
  /** The server refuses an older sign-in, and the page would be signed out with everything that is typed in it. */
  const callAfresh = async <T>(work: () => Promise<T>, sentence: string) => {
    await answered(askToSignInAfresh(app, step))
    return call(tellIfSignedOut(app, work(), sentence))
  }
  return {
    userId: api.userId,
    listAgentGrantsWithBindings: () => call(api.listAgentGrantsWithBindings()),
    putAgentGrant: (record, ifRevision) => call(api.putAgentGrant(record, ifRevision)),
    getAgentGrant: (id) => call(api.getAgentGrant(id)),
    revokeAgentGrant: (id) => call(api.revokeAgentGrant(id)),
    listAgentApprovals: (status, limit) => call(api.listAgentApprovals(status, limit)),
    decideAgentApproval: (id, decision) => call(api.decideAgentApproval(id, decision)),
    listAgentAccessRequests: () => call(api.listAgentAccessRequests()),
    getAgentAccessRequest: (id) => call(api.getAgentAccessRequest(id)),
    approveAgentAccessRequest: (id, record) => call(api.approveAgentAccessRequest(id, record)),
    denyAgentAccessRequest: (id) => call(api.denyAgentAccessRequest(id)),
    listAgentAudit: (limit, filters) => call(api.listAgentAudit(limit, filters)),
    getAccountGrantLimits: () => call(api.getAccountGrantLimits()),
    listAgentCredentials: () => call(api.listAgentCredentials()),
    revokeAgentCredential: (id) => callAfresh(() => api.revokeAgentCredential(id), SIGN_IN_TO_REVOKE),
    listMachines: async () => (await call(api.request<{ records: MachineNamed[] }>('/api/machines'))).records,
    listAgentPassportVersions: (agentUid) => call(api.listAgentPassportVersions(agentUid)),
    listAgentPassportAccess: (agentUid) => call(api.listAgentPassportAccess(agentUid)),
    saveAgentPassport(agentUid, rows, latest) {
      const former = new Map(latest?.rows.map((row) => [passportRowKey(row), row]))
      const isWider = changesBetween(former, rows).some(widens)
      const save = () => api.saveAgentPassport(agentUid, rows, latest?.version ?? 0)
      return isWider ? callAfresh(save, SIGN_IN_TO_WIDEN) : call(save())
    },
    stopAllAgents: () => call(stopAllAgents(app)),
    readMcpAddress: () => call(readMcpAddress(app)),
  }
}

/**
 * Somebody with two-step sign-in can't be signed in afresh by their password alone. The refusal of their older sign-in
 * signs them out, so the sign-in page says what wasn't done.
 */
export async function tellIfSignedOut<T>(app: App, work: Promise<T>, sentence: string): Promise<T> {
  try {
    return await work
  } catch (error) {
    // With the development token nobody is signed out, and the page itself tells what failed.
    const isSignedOut = codeOf(error) === 'reauth_required' && app.state.get().mode === 'accounts'
    if (isSignedOut) update(app, { error: sentence })
    throw error
  }
}

/** Doesn't ask for the password first: a stop has to begin at once. It is repeated after the next sign-in. */
async function stopAllAgents(app: App) {
  const { userId } = app.api
  const stop = app.api.stopAllAgents().catch((error) => {
    if (codeOf(error) === 'reauth_required') markPendingStopAll(userId)
    throw error
  })
  const stopped = await tellIfSignedOut(app, stop, SIGN_IN_TO_STOP)
  // One that another tab has left would end what the owner gives agents from now on.
  takePendingStopAll(userId)
  return stopped
}

/** A server that lets AI apps in describes how they sign in (RFC 9728). No other address serves them. */
async function readMcpAddress({ api, desktop }: App): Promise<string | null | undefined> {
  // In the desktop window, the vault server answers only under /api.
  if (desktop) return undefined
  try {
    const { resource } = await api.request<{ resource?: unknown }>('/.well-known/oauth-protected-resource')
    return isMcpAddress(resource) ? resource : null
  } catch (error) {
    if (refusalOf(error).status === 404) return null
    throw error
  }
}

/** People paste it into an AI app. So it holds no words for that, and what the app sends there crosses no open network. */
function isMcpAddress(value: unknown): value is string {
  const url = typeof value === 'string' && URL.parse(value)
  if (!url || value !== `${url.origin}/mcp` || url.hostname.length > MAX_HOST_LENGTH) return false
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackName(url.hostname))
}
