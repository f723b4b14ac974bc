/**
 * A request to every row of the route tables, by each caller that it takes, and a call of every tool of the hosted endpoint.
 * What changes something is sent with every body that some route takes, so a new route is in it as soon as it is in its table.
 */
import type { VaultRotationPlan } from '@orvane-tavra/web-core/records'
import type { z } from 'zod'
import { siteRoutes } from '../apps/server/src/accounts-site/authority-v1.ts'
import { csrfTokenOf } from '../apps/server/src/accounts-site/common/same-site.ts'
import { SESSION_COOKIE } from '../apps/server/src/accounts-site/common/session-cookie.ts'
import { MAX_PASSPORT_ROWS } from '../apps/server/src/agents/access/passports/saving/passport-request.ts'
import { aPublicKeyRecord } from '../apps/server/src/agents/machines/test/ada-with-machines.ts'
import { aGrant, anApproval, aReservationRequest } from '../apps/server/src/agents/test/records.ts'
import { apiRoutes } from '../apps/server/src/api/api-routes.ts'
import { sha256Hex } from '../apps/server/src/lib/tokens.ts'
import { aVault } from '../apps/server/src/store/test/records.ts'
import { TOOLS } from '../packages/tavra-mcp/src/tools/tools.ts'
import type { Load } from './load.worker.ts'
import { AGENT, aShortItem, itemIds, type Worst } from './worst-account.ts'

export const ORIGIN = 'http://vault.example'
/**
 * The `x-csrf-token` headers are derived from this key, so they fit a server that is given the
 * same one.
 */
export const CSRF_KEY = Buffer.alloc(32, 3)

/** The tokens with which the account, its agent and its AI app call. */
export interface WorstCallers extends Omit<Worst, 'now'> {
  session: string
  agent: string
  connection: string
}

/**
 * Hides the global `Request` in this module: here it is a plain object that the load worker sends.
 */
type Request = Load['requests'][number]

/** After these, the callers can do less and less. */
const LAST = [/tavra_revoke_access/, /stop-all/, /self-revoke/, /logout/]

/**
 * Send `requests` before `last`: those in `last` take away sessions or access that the others
 * need.
 */
export function everyRequest(account: WorstCallers): { requests: Request[]; last: Request[] } {
  const { one, session, agent, connection } = account
  // The same token goes out as bearer and as cookie, so a caller is sent along in both ways,
  // whichever of them a route reads.
  const headersOf = (token: string) => ({
    authorization: `Bearer ${token}`,
    cookie: `${SESSION_COOKIE}=${token}`,
    origin: ORIGIN,
    'x-csrf-token': csrfTokenOf(CSRF_KEY, sha256Hex(token)),
    'content-type': 'application/json',
  })
  /** Each filter is for some of the lists, and the others ignore it. */
  const filters = `?grantId=${one}&runId=run-1&status=denied&agent=${AGENT}&items=newest&limit=500`
  const bodies = bodiesOf(account).map((body) => JSON.stringify(body))
  // A row that reads gives 4 requests: two callers, with and without filters. Any other row gives
  // 18: two callers with nine bodies.
  const requests = [...apiRoutes, ...siteRoutes].flatMap(({ method, path }) => {
    // Turns the pattern of a route into an address: the anchors at both ends and the backslashes
    // go, and each group becomes the id, so `^\/a\/([^/]+)$` ends up as `/a/` and the id. This
    // needs patterns that are anchored at both ends and have no group within a group, as the match
    // stops at the first closing bracket.
    const address = path.source
      .slice(1, -1)
      .replaceAll('\\', '')
      .replaceAll(/\(.+?\)/g, one)
    const isRead = method === 'GET'
    const targets = isRead ? [address, address + filters] : [address]
    return [session, agent].flatMap((token) =>
      targets.flatMap((target): Request[] =>
        (isRead ? [undefined] : bodies).map((body) => ({ method, path: target, body, headers: headersOf(token) })),
      ),
    )
  })
  const calls = everyToolCall(one).map((params): Request => {
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params })
    const accept = 'application/json, text/event-stream'
    const headers = { authorization: `Bearer ${connection}`, accept, 'content-type': 'application/json' }
    return { method: 'POST', path: '/mcp', body, headers }
  })
  const all = [...requests, ...calls]
  // Goes through the patterns, not the requests, so `last` has the order of `LAST`, whatever the
  // order of the tables. The body is tested as well because a tool call has its name there, while
  // its path is just `/mcp`.
  const last = LAST.flatMap((ending) => all.filter(({ path, body }) => ending.test(path + body)))
  // These go out with the session alone. The passports are posted and the rotation is put.
  const large = largestChanges(account).map(([path, body]): Request => {
    const isPassport = path.includes('passports')
    return { method: isPassport ? 'POST' : 'PUT', path, body: JSON.stringify(body), headers: headersOf(session) }
  })
  // `includes` compares by identity, which works because `last` holds the very objects of `all`.
  return {
    requests: [...all.filter((request) => !last.includes(request)), ...large],
    last,
  }
}

/** Each tool gets what it needs, alone and with one or two of the other arguments that it takes. */
function everyToolCall(one: string): object[] {
  // An argument that isn't listed here becomes `undefined`, which JSON leaves out. A tool that
  // needs a new argument therefore needs a value for it here, or its calls lack it.
  const values: Record<string, unknown> = {
    ...{ includeInactive: true, site: 'https://example.com', purpose: 'Pay', operation: 'use', requestId: one },
    ...{ parentGrantId: one, expectedRevision: 1, childAgentUid: 'agent-1000000', runId: 'run', maxUses: 1 },
    ...{ grantId: one, itemId: one, operationHandle: one, limit: 100, routeId: one },
  }
  return TOOLS.flatMap(({ name, input }) => {
    const names = Object.entries((input as z.ZodObject).shape)
    // An argument is needed when its type refuses `undefined`. Optional ones and those with a
    // default accept it.
    const needed = names.filter(([, type]) => !type.safeParse(undefined).success).map(([argument]) => argument)
    const others = names.map(([argument]) => argument).filter((argument) => !needed.includes(argument))
    const argumentsOf = (given: string[]) => Object.fromEntries(given.map((argument) => [argument, values[argument]]))
    // The slice starts at the argument itself, and a pair of the same name collapses into one key,
    // so single arguments are covered too. Three others a, b and c give aa, ab, ac, bb, bc and cc:
    // six calls, and a seventh with just what is needed.
    const pairs = others.flatMap((one, n) => others.slice(n).map((other) => [...needed, one, other]))
    return [needed, ...pairs].map((given) => ({
      name,
      arguments: argumentsOf(given),
    }))
  })
}

/**
 * Each route that changes something gets all of these, including those that are meant for other
 * routes.
 */
function bodiesOf(account: WorstCallers): object[] {
  const { userId, one } = account
  const target = { type: 'vault', id: one } as const
  const publicKeyRecord = aPublicKeyRecord({ ownerUserId: userId })
  const about = { ownerUserId: userId, agentId: AGENT, grantId: one, targetType: 'item', targetId: one } as const
  const records = [
    aVault({ id: one, userId, revision: 2 }),
    aShortItem(account, one, 2),
    aGrant({ id: one, ownerUserId: userId, agentId: AGENT, target, revision: 2 }),
    anApproval({ ...about, id: crypto.randomUUID() }),
  ]
  // The records have revision 2 and so name revision 1 as the one they replace. The approval has a
  // fresh id and replaces nothing, hence `null`.
  return [
    {},
    { version: 1, agentId: AGENT, label: 'Laptop', channel: 'cli' },
    { environment: 'build', label: 'Build', publicKeyRecord },
    { version: 1, ...aReservationRequest(about), grantId: one, traceId: 'trace' },
    { version: 1, parentGrantId: one, expectedRevision: 1, childAgentUid: 'agent-1000000', runId: 'run-1' },
    ...records.map((record) => ({ record, ifRevision: record.kind === 'vaultApproval' ? null : 1 })),
  ]
}

/** No other route takes such large bodies. */
function largestChanges(account: WorstCallers): [path: string, body: object][] {
  const { userId, one } = account
  const rows = itemIds(account, MAX_PASSPORT_ROWS).map((targetId) => ({
    targetType: 'item',
    targetId,
    operation: 'USE',
  }))
  // The rows are shared, and the mode is laid over a copy of each, so two passports can't change
  // each other.
  const passport = (baseVersion: number, mode: string) => ({
    ...{ version: 1, baseVersion, rows: rows.map((row) => ({ ...row, mode })) },
  })
  // Vault and items move to revision 2 together, within one plan.
  const items = itemIds(account).map((id) => aShortItem(account, id, 2))
  const vault = aVault({ id: one, userId, revision: 2 })
  const plan: VaultRotationPlan = { vault, items, memberships: [], envelopes: [] }
  return [
    [`/api/agent/v1/passports/${one}`, passport(1, 'ask')],
    [`/api/agent/v1/passports/agent-1000200-${one}`, passport(0, 'ask')],
    [`/api/sharing/vaults/${one}/rotate`, { plan }],
  ]
}
