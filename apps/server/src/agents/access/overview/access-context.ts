import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { once, remember } from '../../../lib/remember.ts'
import { finish, type Steps } from '../../../lib/steps.ts'
import { vaultOfTarget } from '../../../records/targets.ts'
import type { AgentCredentials } from '../credentials/agent-credentials.ts'
import { type DecisionLookups, liveInstallsOf } from '../decision/decision-lookups.ts'
import type { DecisionSources } from '../decision/use-decision.ts'
import type { AgentGrants, GrantFilter } from '../grants/grant-store.ts'
import { accountSignedOnly } from '../intent-keys/signed-only.ts'
import { grantLineage } from '../lineage/child-grants.ts'
import { type LimitsLeft, readLimitsLeft } from './snapshot/limits-left.ts'
import { createSnapshotPassports, type SnapshotPassports } from './snapshot/snapshot-passports.ts'

/** Looking up to which installs they belong takes a millisecond or two. */
const GRANTS_AT_ONCE = 1000
/** An account can have a hundred thousand items. */
const MAX_PLACES = 20_000

/** What the store knows of the hosted endpoint. */
export interface HostedConnections {
  /** Returns those of the credentials on which connections stand that work. Their own secrets nobody has. */
  hostedCredentials(accountId: string, credentialIds: readonly string[], now: number): ReadonlySet<string>
}

export interface AccessSources extends DecisionSources {
  store: AgentGrants & HostedConnections
  credentials: Pick<
    AgentCredentials,
    'liveAgentUids' | 'liveAgents' | 'isInstallLive' | 'install' | 'installsOf' | 'grantBoundTo' | 'grantBindings'
  > | null
}

/**
 * A snapshot of one account, for answers that show many decisions. It belongs to one request, for which nothing is read
 * twice.
 */
export interface AccessContext extends DecisionLookups {
  readonly accountId: string
  /** The last changed first. */
  readonly grants: readonly AccessGrant[]
  /** Returns the grants under which the install may use something, or could before they ended. The last changed first. */
  grantsOf(agentUid: string): readonly AccessGrant[]
  /** The installs by the ids of the grants that belong to them. */
  readonly bindings: ReadonlyMap<string, string>
  /** Returns the newest install of an agent of this name, whether or not it works. */
  lastInstallOf(agentId: string): string | undefined
  /** The installs that are connected through the hosted endpoint. */
  readonly hostedInstalls: ReadonlySet<string>
  /** The installs with a credential of their own that works. An install can be connected in both ways. */
  readonly nativeInstalls: ReadonlySet<string>
  readonly passports: SnapshotPassports
  /** Every use needs an intent that the agent has signed. */
  readonly signedOnly: boolean
  readonly limits: LimitsLeft
}

interface GivenGrants {
  grants: readonly AccessGrant[]
  bindings: ReadonlyMap<string, string>
}

/** `filter` is for an answer about one agent, which needs only the grants under its name. */
export function* readAccessContext(
  sources: AccessSources,
  accountId: string,
  filter?: GrantFilter,
): Steps<AccessContext> {
  const { store, credentials } = sources
  const grants = yield* store.readAgentGrants(accountId, filter)
  const bindings = new Map<string, string>()
  for (let start = 0; credentials && start < grants.length; start += GRANTS_AT_ONCE) {
    const ids = grants.slice(start, start + GRANTS_AT_ONCE).map(({ id }) => id)
    for (const [id, agentUid] of credentials.grantBindings(accountId, ids)) bindings.set(id, agentUid)
    yield
  }
  return contextOf(sources, accountId, { grants, bindings })
}

/** The same at once. */
export function createAccessContext(sources: AccessSources, accountId: string): AccessContext {
  return finish(readAccessContext(sources, accountId))
}

/** Returns a snapshot in which the account has no other grant. Enough for whoever asks about this one alone. */
export function contextOfGrant(sources: AccessSources, grant: AccessGrant): AccessContext {
  const { ownerUserId, id } = grant
  const bindings = sources.credentials?.grantBindings(ownerUserId, [id]) ?? new Map<string, string>()
  return contextOf(sources, ownerUserId, { grants: [grant], bindings })
}

function contextOf(sources: AccessSources, accountId: string, { grants, bindings }: GivenGrants): AccessContext {
  const { store, credentials } = sources
  const now = sources.now()
  const grantsById = once(() => new Map(grants.map((grant) => [grant.id, grant])))
  // With their places in the list. Worked out once: looking for each install's grants would take the square of the time.
  const grantsByHolder = once(() => {
    const usable = grants.entries().filter(([, { operations }]) => operations.includes('USE'))
    return Map.groupBy(usable, ([, { id, agentId }]) => bindings.get(id) ?? nameKey(agentId))
  })
  const connections = once(() => readConnections(sources, accountId))
  const passports = createSnapshotPassports(sources.passports, accountId)
  const readGrant = {
    // An agent's snapshot lacks the grants of others, from which its own may be handed on.
    getAgentGrant: (_: string, id: string) => grantsById().get(id) ?? store.getAgentGrant(accountId, id),
  }
  const placesOf = remember((type: string) =>
    remember((id: string) => vaultOfTarget(store.db, accountId, type, id), MAX_PLACES),
  )

  return {
    accountId,
    now,
    grants,
    bindings,
    get hostedInstalls() {
      return connections().hostedInstalls
    },
    get nativeInstalls() {
      return connections().nativeInstalls
    },
    passports,
    signedOnly: accountSignedOnly(store.db, accountId),
    limits: readLimitsLeft(store.db, accountId, now),

    grantsOf(agentUid) {
      const agentId = credentials?.install(accountId, agentUid)?.agentId
      const bound = grantsByHolder().get(agentUid) ?? []
      const unbound = (agentId !== undefined && grantsByHolder().get(nameKey(agentId))) || []
      return [...bound, ...unbound].sort(([one], [other]) => one - other).map(([, grant]) => grant)
    },
    lastInstallOf: remember((agentId: string) => credentials?.installsOf(accountId, agentId).at(-1)),
    isLive: remember((agentUid: string) => credentials?.isInstallLive(accountId, agentUid) === true),
    grantBoundTo(grantId) {
      // One that isn't in the snapshot may belong to an install all the same.
      const isListed = grantsById().has(grantId)
      return (isListed ? bindings.get(grantId) : credentials?.grantBoundTo(accountId, grantId)) ?? null
    },
    liveInstallsOf: remember((agentId: string) => liveInstallsOf(credentials, accountId, agentId)),
    lineage: remember((grant: AccessGrant) => grantLineage(readGrant, accountId, grant)),
    vaultOf: (type, id) => placesOf(type)(id),
    passportRule: passports.rule,
  }
}

function readConnections({ store, credentials, now }: AccessSources, accountId: string) {
  const live = credentials?.liveAgents(accountId) ?? []
  const ids = live.map(({ credentialId }) => credentialId)
  const hosted = store.hostedCredentials(accountId, ids, now())
  const agents = Map.groupBy(live, ({ credentialId }) => hosted.has(credentialId))
  const installs = (isHosted: boolean) => new Set(agents.get(isHosted)?.map(({ agentUid }) => agentUid))
  return { hostedInstalls: installs(true), nativeInstalls: installs(false) }
}

/** No install has an id with a space. */
function nameKey(agentId: string): string {
  return `name ${agentId}`
}
