import type { IncomingMessage } from 'node:http'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { keepTurn } from '../../../http/turns.ts'
import { once, remember } from '../../../lib/remember.ts'
import { vaultOfTarget } from '../../../records/targets.ts'
import type { AgentCredentials } from '../credentials/agent-credentials.ts'
import type { DecisionLookups } from '../decision/decision-lookups.ts'
import type { DecisionSources } from '../decision/use-decision.ts'
import type { AgentGrants } from '../grants/grant-store.ts'
import { accountSignedOnly } from '../intent-keys/signed-only.ts'
import { grantLineage } from '../lineage/child-grants.ts'
import { type LimitsLeft, readLimitsLeft } from './snapshot/limits-left.ts'
import { createSnapshotPassports, type SnapshotPassports } from './snapshot/snapshot-passports.ts'
import { targetKey } from './snapshot/target-key.ts'

/** They take some ten milliseconds. */
const GRANTS_AT_ONCE = 2000
/** They take a millisecond or two. */
const GRANTS_IN_A_PART = 200

/** What the store knows of the hosted endpoint. */
export interface HostedConnections {
  /** Returns the credentials of the connections that work. Their own secrets nobody has. */
  hostedCredentials(accountId: string, now: number): ReadonlySet<string>
}

export interface AccessSources extends DecisionSources {
  store: AgentGrants & HostedConnections
  credentials: Pick<
    AgentCredentials,
    'liveAgentUids' | 'liveAgents' | 'installsOf' | 'installNames' | 'grantBoundTo' | 'grantBindings'
  > | null
}

/**
 * A snapshot of one account, for answers that show many decisions. It belongs to one request, for which nothing is read
 * twice.
 */
export interface AccessContext extends DecisionLookups {
  readonly accountId: string
  /** The last changed first. */
  grants(): readonly AccessGrant[]
  /** Returns the installs by the ids of the grants that belong to them. */
  bindings(): ReadonlyMap<string, string>
  /** The agents' names by their installs, the oldest install first. */
  readonly installNames: ReadonlyMap<string, string>
  /** The installs that are connected through the hosted endpoint. */
  readonly hostedInstalls: ReadonlySet<string>
  /** The installs with a credential of their own that works. An install can be connected in both ways. */
  readonly nativeInstalls: ReadonlySet<string>
  readonly passports: SnapshotPassports
  /** Every use needs an intent that the agent has signed. */
  readonly signedOnly: boolean
  readonly limits: LimitsLeft
}

/** Without `given`, the grants are read when they are first needed. */
export function createAccessContext(
  sources: AccessSources,
  accountId: string,
  given?: readonly AccessGrant[],
): AccessContext {
  const { store, credentials } = sources
  const now = sources.now()
  const grants = once(() => given ?? store.listAgentGrants(accountId))
  const grantsById = once(() => new Map(grants().map((grant) => [grant.id, grant])))
  const bindings = once(() => {
    const ids = grants().map(({ id }) => id)
    return credentials?.grantBindings(accountId, ids) ?? new Map<string, string>()
  })
  const installNames = credentials?.installNames(accountId) ?? new Map<string, string>()
  const installs = Map.groupBy(installNames.keys(), (agentUid) => installNames.get(agentUid))
  const connections = readConnections(sources, accountId)
  const passports = createSnapshotPassports(sources.passports, accountId)
  // Only what the grants and passports name is looked up: an account can have a hundred thousand items.
  const places = new Map<string, string | null>()
  const readGrant = { getAgentGrant: (_: string, id: string) => grantsById().get(id) ?? null }

  return {
    accountId,
    now,
    grants,
    bindings,
    installNames,
    ...connections,
    passports,
    signedOnly: accountSignedOnly(store.db, accountId),
    limits: readLimitsLeft(store.db, accountId, now),

    isLive: (agentUid) => connections.hostedInstalls.has(agentUid) || connections.nativeInstalls.has(agentUid),
    grantBoundTo(grantId) {
      // One that isn't in the snapshot may belong to an install all the same.
      const isListed = grantsById().has(grantId)
      return (isListed ? bindings().get(grantId) : credentials?.grantBoundTo(accountId, grantId)) ?? null
    },
    installsOf: (agentId) => installs.get(agentId) ?? [],
    lineage: remember((grant: AccessGrant) => grantLineage(readGrant, accountId, grant)),
    vaultOf(type, id) {
      const key = targetKey({ type, id })
      if (!places.has(key)) places.set(key, vaultOfTarget(store.db, accountId, type, id))
      return places.get(key)!
    },
    passportRule: passports.rule,
  }
}

/**
 * Returns the same, but reads the grants in parts, with a turn for other requests after each: an account can have tens of
 * thousands.
 */
export async function readAccessContext(
  sources: AccessSources,
  accountId: string,
  request: IncomingMessage,
): Promise<AccessContext> {
  const { store } = sources
  const ids = store.listAllAgentGrantIds(accountId)
  // Reading them all at once takes half as long.
  if (ids.length <= GRANTS_AT_ONCE) return createAccessContext(sources, accountId)
  const grants: AccessGrant[] = []
  const context = createAccessContext(sources, accountId, grants)
  for (const [index, id] of ids.entries()) {
    if (index % GRANTS_IN_A_PART === GRANTS_IN_A_PART - 1) await keepTurn(request)
    const grant = store.getAgentGrant(accountId, id)
    if (!grant) continue
    grants.push(grant)
    context.vaultOf(grant.target.type, grant.target.id)
  }
  return context
}

function readConnections({ store, credentials, now }: AccessSources, accountId: string) {
  const hosted = store.hostedCredentials(accountId, now())
  const agents = Map.groupBy(credentials?.liveAgents(accountId) ?? [], ({ credentialId }) => hosted.has(credentialId))
  const installs = (isHosted: boolean) => new Set(agents.get(isHosted)?.map(({ agentUid }) => agentUid))
  return { hostedInstalls: installs(true), nativeInstalls: installs(false) }
}
