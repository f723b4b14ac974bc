import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { once, remember } from '../../../lib/remember.ts'
import { placedTargets } from '../../../records/targets.ts'
import type { AgentCredentials } from '../credentials/agent-credentials.ts'
import type { DecisionLookups } from '../decision/decision-lookups.ts'
import type { DecisionSources } from '../decision/use-decision.ts'
import type { AgentGrants } from '../grants/grant-store.ts'
import { accountSignedOnly } from '../intent-keys/signed-only.ts'
import { grantLineage } from '../lineage/child-grants.ts'
import { type LimitsLeft, readLimitsLeft } from './snapshot/limits-left.ts'
import { createSnapshotPassports, type SnapshotPassports } from './snapshot/snapshot-passports.ts'
import { targetKey } from './snapshot/target-key.ts'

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
 * A snapshot of one account, for answers that show many decisions. It belongs to one request.
 *
 * Each table is read whole, and once at most: when it is first needed.
 */
export interface AccessContext extends DecisionLookups {
  readonly accountId: string
  /** The last changed first. */
  grants(): readonly AccessGrant[]
  /** Returns the installs by the ids of the grants that belong to them. */
  bindings(): Readonly<Record<string, string>>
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

export function createAccessContext(sources: AccessSources, accountId: string): AccessContext {
  const { store, credentials } = sources
  const now = sources.now()
  const grants = once(() => store.listAgentGrants(accountId))
  const grantsById = once(() => new Map(grants().map((grant) => [grant.id, grant])))
  // Without a prototype, since "constructor" is a possible id of a grant.
  const bindings = once((): Record<string, string> => credentials?.grantBindings(accountId) ?? Object.create(null))
  const installNames = credentials?.installNames(accountId) ?? new Map<string, string>()
  const installs = Map.groupBy(installNames.keys(), (agentUid) => installNames.get(agentUid))
  const connections = readConnections(sources, accountId)
  const passports = createSnapshotPassports(sources.passports, accountId)
  const places = once(
    () => new Map(placedTargets(store.db, accountId).map((target) => [targetKey(target), target.vaultId])),
  )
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
    grantBoundTo: (grantId) => bindings()[grantId] ?? null,
    installsOf: (agentId) => installs.get(agentId) ?? [],
    lineage: remember((grant: AccessGrant) => grantLineage(readGrant, accountId, grant)),
    vaultOf: (type, id) => places().get(targetKey({ type, id })) ?? null,
    passportRule: passports.rule,
  }
}

function readConnections({ store, credentials, now }: AccessSources, accountId: string) {
  const hosted = store.hostedCredentials(accountId, now())
  const agents = Map.groupBy(credentials?.liveAgents(accountId) ?? [], ({ credentialId }) => hosted.has(credentialId))
  const installs = (isHosted: boolean) => new Set(agents.get(isHosted)?.map(({ agentUid }) => agentUid))
  return { hostedInstalls: installs(true), nativeInstalls: installs(false) }
}
