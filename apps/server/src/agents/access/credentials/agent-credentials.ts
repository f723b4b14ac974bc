import { randomBytes } from 'node:crypto'
import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { countGrowth } from '../../../database/daily-growth.ts'
import type { Database } from '../../../database/open-database.ts'
import { AuthError } from '../../../http/auth-error.ts'
import type { AccountSession, AgentPrincipal } from '../../../http/callers.ts'
import { requireFresh } from '../../../http/fresh.ts'
import { type PlainObject, ValidationError } from '../../../validate/checks.ts'
import { assertMayStoreMore, OWNER } from '../growth-refusal.ts'
import { type AgentIdentity, createBearerMatch, identityOf } from './bearer-match.ts'
import { createCredentialRows, recordOf } from './credential-rows.ts'
import { isCredentialId } from './credential-text.ts'
import { createGrantBindings } from './grant-bindings.ts'
import { createInstalls, type Install } from './installs.ts'
import { createIssuing, type IssuedCredential } from './issuing/issue-credential.ts'
import { readIssueRequest } from './issuing/issue-request.ts'
import { assertLive, isLive } from './liveness.ts'
import { createRevocation } from './revocation.ts'

export type { AgentIdentity } from './bearer-match.ts'
export { AGENT_CHANNELS, AGENT_CREDENTIAL_LIMITS } from './credential-limits.ts'
export { isAgentBearer, parseAgentCredential } from './credential-text.ts'

interface AgentCredentialsOptions {
  now?: () => number
  /** Returns secure random bytes. */
  random?: (size: number) => Uint8Array
  /** Lets owners create credentials. Those that exist work without it too. */
  issueEnabled?: boolean
}

/** What a credential takes on the disk, with its install. */
const CREDENTIAL_BYTES = 1200

type OwnerSession = Pick<AccountSession, 'accountId' | 'fresh'>

/**
 * The credentials by which the server knows agents, and the installs that they belong to.
 *
 * A credential can be revoked while its agent's request is under way. What must not happen after that asks `assertLive`
 * inside its own transaction.
 */
export class AgentCredentials {
  readonly db: Database
  readonly #now
  readonly #issueEnabled
  readonly #rows
  readonly #bearers
  readonly #installs
  readonly #issue
  readonly #revocation
  readonly #bindings

  constructor(
    db: Database,
    { now = Date.now, random = randomBytes, issueEnabled = true }: AgentCredentialsOptions = {},
  ) {
    this.db = db
    this.#now = now
    this.#issueEnabled = issueEnabled
    this.#rows = createCredentialRows(db)
    this.#bearers = createBearerMatch(db, this.#rows.find)
    this.#installs = createInstalls(db, random)
    this.#issue = createIssuing(db, random, this.#installs, this.#rows.find)
    this.#revocation = createRevocation(db)
    this.#bindings = createGrantBindings(db)
  }

  // For the owner

  /** Creates a credential for an agent. Its secret leaves the server this once. */
  issue(session: OwnerSession, input: PlainObject): IssuedCredential {
    if (!this.#issueEnabled) {
      throw new AuthError("agent credentials aren't available yet", 403, 'agent_credentials_unavailable')
    }
    requireFresh(session, 'sign in again to create an agent credential')
    const request = readIssueRequest(input)
    assertMayStoreMore(this.db, session.accountId, OWNER)
    countGrowth(this.db, session.accountId, OWNER, CREDENTIAL_BYTES)
    return this.#issue(session.accountId, request, this.#now())
  }

  /** Returns every credential of the account, newest first. Those that no longer work are included. */
  list(session: Pick<OwnerSession, 'accountId'>): AgentCredentialRecord[] {
    return [...this.records(session)]
  }

  /** The same, one after the other. */
  records({ accountId }: Pick<OwnerSession, 'accountId'>): IteratorObject<AgentCredentialRecord> {
    const now = this.#now()
    return this.#rows.all(accountId).map((row) => recordOf(row, now))
  }

  /** Returns the revoked credential, or null when the account has none with this id. */
  revoke(session: OwnerSession, credentialId: unknown): AgentCredentialRecord | null {
    requireFresh(session, 'sign in again to revoke an agent credential')
    if (!isCredentialId(credentialId)) throw new ValidationError('credential id is malformed')
    const now = this.#now()
    this.#revocation.revoke(session.accountId, credentialId, now)
    const row = this.#rows.find(credentialId)
    return row?.account_id === session.accountId ? recordOf(row, now) : null
  }

  // For the agent

  /** Returns the agent behind a credential that works, or refuses. */
  authenticate(bearer: unknown): AgentIdentity {
    const row = this.#bearers.match(bearer)
    const now = this.#now()
    assertLive(row, now)
    this.#bearers.noteUse(row, now)
    return identityOf(row)
  }

  /** Also knows credentials that no longer work: their agents may still report how a use went. */
  identify(bearer: unknown): AgentIdentity & { live: boolean } {
    const row = this.#bearers.match(bearer)
    return { ...identityOf(row), live: isLive(row, this.#now()) }
  }

  /** An agent can only give up access, so nobody has to sign in for this. */
  revokeSelf({ userId, credentialId }: Pick<AgentPrincipal, 'userId' | 'credentialId'>) {
    this.#revocation.revoke(userId, credentialId, this.#now())
  }

  assertLive(credentialId: string) {
    const row = this.#rows.find(credentialId)
    if (!row) throw new AuthError()
    assertLive(row, this.#now())
  }

  isLive(credentialId: string): boolean {
    const row = this.#rows.find(credentialId)
    return row !== undefined && isLive(row, this.#now())
  }

  /** Returns the agent of a credential, or null when the credential doesn't work. For agents that prove it otherwise. */
  find(credentialId: string): AgentIdentity | null {
    const row = this.#rows.find(credentialId)
    return row && isLive(row, this.#now()) ? identityOf(row) : null
  }

  /** Like `find`, but also knows credentials that no longer work. */
  findAny(credentialId: string): AgentIdentity | null {
    const row = this.#rows.find(credentialId)
    return row ? identityOf(row) : null
  }

  /** Notes that the agent was here. For agents that prove it otherwise; `authenticate` notes it by itself. */
  noteUse(credentialId: string) {
    const row = this.#rows.find(credentialId)
    if (row) this.#bearers.noteUse(row, this.#now())
  }

  // Installs, and the grants that belong to them

  /** Returns the installs with a credential that works, of one name or of all names. */
  liveAgentUids(accountId: string, agentId?: string): string[] {
    return this.#installs.live(accountId, agentId, this.#now())
  }

  /** Returns whether the install has a credential that works. */
  isInstallLive(accountId: string, agentUid: string): boolean {
    return this.#installs.isInstallLive(accountId, agentUid, this.#now())
  }

  /** Returns the agents of all credentials that work. An install can be there several times. */
  liveAgents(accountId: string): AgentIdentity[] {
    return this.#installs.liveCredentials(accountId, undefined, this.#now()).map(identityOf)
  }

  /** Returns the install, or null when the account never had one with this id. */
  install(accountId: string, agentUid: string): Install | null {
    return this.#installs.find(accountId, agentUid)
  }

  /** Returns every install that ever had the name, oldest first. */
  installsOf(accountId: string, agentId: string): string[] {
    return this.#installs.all(accountId, agentId)
  }

  /** Returns the agents' names by their installs, retired ones included, the oldest install first. */
  installNames(accountId: string): Map<string, string> {
    return this.#installs.names(accountId)
  }

  /** Returns the install to which the grant belongs, or null while it belongs to none. */
  grantBoundTo(accountId: string, grantId: string): string | null {
    return this.#bindings.boundTo(accountId, grantId)
  }

  /** Returns the installs by the ids of those grants that belong to one. */
  grantBindings(accountId: string, grantIds: readonly string[]): ReadonlyMap<string, string> {
    return this.#bindings.ofGrants(accountId, grantIds)
  }

  /** Gives the grant to the install unless it belongs to one already. Returns whether it is this install's now. */
  bindGrant(accountId: string, grantId: string, agentUid: string | null): boolean {
    return this.#bindings.bind(accountId, grantId, agentUid, this.#now())
  }
}
