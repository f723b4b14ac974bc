/**
 * A request to every row of the route tables, by each caller that it takes. What changes something is sent with every body
 * that some route takes, so a new route is in it as soon as it is in its table.
 */
import type { VaultRotationPlan } from '@orvane-tavra/web-core/records'
import { siteRoutes } from '../apps/server/src/accounts-site/authority-v1.ts'
import { csrfTokenOf } from '../apps/server/src/accounts-site/common/same-site.ts'
import { SESSION_COOKIE } from '../apps/server/src/accounts-site/common/session-cookie.ts'
import { MAX_PASSPORT_ROWS } from '../apps/server/src/agents/access/passports/saving/passport-request.ts'
import { aPublicKeyRecord } from '../apps/server/src/agents/machines/test/ada-with-machines.ts'
import { aGrant, anApproval, aReservationRequest } from '../apps/server/src/agents/test/records.ts'
import { apiRoutes } from '../apps/server/src/api/api-routes.ts'
import { sha256Hex } from '../apps/server/src/lib/tokens.ts'
import { aVault } from '../apps/server/src/store/test/records.ts'
import type { Load } from './load.worker.ts'
import { AGENT, aShortItem, itemIds, ONE } from './worst-account.ts'

export const ORIGIN = 'http://vault.example'
export const CSRF_KEY = Buffer.alloc(32, 3)

export interface Callers {
  userId: string
  session: string
  agent: string
}

type Request = Load['requests'][number]

/** After these, the callers could do nothing any more. */
const LAST = /logout|self-revoke|stop-all/

/** Each filter is for some of the lists, and the others ignore it. */
const FILTERS = `?grantId=${ONE}&runId=run-1&status=denied&agent=${AGENT}&items=newest&limit=500`

export function everyRequest({ userId, session, agent }: Callers): { requests: Request[]; last: Request[] } {
  const headersOf = (token: string) => ({
    authorization: `Bearer ${token}`,
    cookie: `${SESSION_COOKIE}=${token}`,
    origin: ORIGIN,
    'x-csrf-token': csrfTokenOf(CSRF_KEY, sha256Hex(token)),
    'content-type': 'application/json',
  })
  const bodies = bodiesOf(userId).map((body) => JSON.stringify(body))
  const requests = [...apiRoutes, ...siteRoutes].flatMap(({ method, path }) => {
    const address = path.source
      .slice(1, -1)
      .replaceAll('\\', '')
      .replaceAll(/\(.+?\)/g, ONE)
    const isRead = method === 'GET'
    const targets = isRead ? [address, address + FILTERS] : [address]
    return [session, agent].flatMap((token) =>
      targets.flatMap((target): Request[] =>
        (isRead ? [undefined] : bodies).map((body) => ({ method, path: target, body, headers: headersOf(token) })),
      ),
    )
  })
  const isLast = ({ path }: Request) => LAST.test(path)
  const large = largestChanges(userId).map(([path, body]): Request => {
    const isPassport = path.includes('passports')
    return { method: isPassport ? 'POST' : 'PUT', path, body: JSON.stringify(body), headers: headersOf(session) }
  })
  return { requests: [...requests.filter((request) => !isLast(request)), ...large], last: requests.filter(isLast) }
}

function bodiesOf(userId: string): object[] {
  const target = { type: 'vault', id: ONE } as const
  const publicKeyRecord = aPublicKeyRecord({ ownerUserId: userId })
  const about = { ownerUserId: userId, agentId: AGENT, grantId: ONE, targetType: 'item', targetId: ONE } as const
  const records = [
    aVault({ id: ONE, userId, revision: 2 }),
    aShortItem(userId, ONE, 2),
    aGrant({ id: ONE, ownerUserId: userId, agentId: AGENT, target, revision: 2 }),
    anApproval({ ...about, id: crypto.randomUUID() }),
  ]
  return [
    {},
    { version: 1, agentId: AGENT, label: 'Laptop', channel: 'cli' },
    { environment: 'build', label: 'Build', publicKeyRecord },
    { version: 1, ...aReservationRequest(about), grantId: ONE, traceId: 'trace' },
    { version: 1, parentGrantId: ONE, expectedRevision: 1, childAgentUid: 'agent-1000000', runId: 'run-1' },
    ...records.map((record) => ({ record, ifRevision: record.kind === 'vaultApproval' ? null : 1 })),
  ]
}

/** No other route takes such large bodies. */
function largestChanges(userId: string): [path: string, body: object][] {
  const rows = itemIds(MAX_PASSPORT_ROWS).map((targetId) => ({ targetType: 'item', targetId, operation: 'USE' }))
  const passport = (baseVersion: number, mode: string) => ({
    ...{ version: 1, baseVersion, rows: rows.map((row) => ({ ...row, mode })) },
  })
  const items = itemIds().map((id) => aShortItem(userId, id, 2))
  const vault = aVault({ id: ONE, userId, revision: 2 })
  const plan: VaultRotationPlan = { vault, items, memberships: [], envelopes: [] }
  return [
    [`/api/agent/v1/passports/${ONE}`, passport(1, 'never')],
    ['/api/agent/v1/passports/agent-1000200', passport(0, 'ask')],
    [`/api/sharing/vaults/${ONE}/rotate`, { plan }],
  ]
}
