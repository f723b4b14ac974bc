/*
 * Answers the agent tools from an injected host and broker. Each call checks its arguments, reads
 * the connection's identity from the host and passes on only records that belong to that
 * connection, cut down by the projections. Credential use takes a longer path: a request key first
 * goes through RequestKeys, then a new use has its grant looked up and goes to CredentialUses,
 * while an operation handle goes straight to its resume. One clock serves both helpers, and their
 * state lives as long as the service object.
 */
import { type AccessGrant, COMPANION_WAIT_MS } from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError } from '../errors.ts'
import {
  assertOpaqueId,
  assertPurpose,
  assertUse,
  invalidInput,
  requestedLimit,
  requestedOrigin,
} from '../input-rules.ts'
import { assertFunctions } from '../required-functions.ts'
import { secureRandomUuid } from '../secure-random-uuid.ts'
import type {
  ListAccessInput,
  RecentActivityInput,
  RequestAccessInput,
  RevokeAccessInput,
  UseCredentialInput,
} from '../tools/tool-inputs.ts'
import type {
  ListAccessResult,
  Profile,
  RecentActivityResult,
  RequestAccessResult,
  RevokeAccessResult,
  UseCredentialResult,
} from '../tools/tool-results.ts'
import type { ToolService } from '../tools/tool-service.ts'
import { type ConnectionIdentity, isOfConnection, readConnectionIdentity } from './connection-identity.ts'
import { CredentialUses, type UseBroker } from './credential-uses.ts'
import type { McpHost } from './mcp-host.ts'
import { safeAuditEvent, safeGrant, safeProfile, safeReceipt } from './projections.ts'
import { RequestKeys } from './request-keys.ts'

/**
 * Checked when the service is built, so an incomplete host fails there and not in the middle of a
 * tool call. getWebMcpTools and requestAccess are left out because a host may lack them; their
 * methods test for them at each call.
 */
const REQUIRED_OF_HOST = [
  'getProfile',
  'getTrustedContextSeed',
  'listGrants',
  'getGrant',
  'revokeGrant',
  'listAudit',
  'listReceipts',
]

export interface McpServiceOptions {
  broker: UseBroker
  host: McpHost
  clock?: () => Date
  idFactory?: () => string
  /** How long an agent can resume a use that waits for the owner. The server asks them for ten minutes at most. */
  handleTtlMs?: number
  /** How long a repeated call gets the first call's answer. */
  effectTtlMs?: number
}

/**
 * What answers an agent's tool calls beside the owner's unlocked vault.
 *
 * Each call first asks the host whose connection it is, and never relies on the agent for it. An agent sees and uses only
 * what the owner gave to it.
 *
 * The methods read their arguments themselves: any program may call them, also without a protocol that has held the agent to
 * the tools' schemas.
 */
export class OrvaneTavraMcpService implements ToolService {
  readonly #host
  readonly #uses
  readonly #requestKeys

  /**
   * By default a repeated call finds the first answer for 2 * 60_000 = 120,000 ms, which is two
   * minutes.
   */
  constructor({
    broker,
    host,
    clock = () => new Date(),
    idFactory = secureRandomUuid,
    handleTtlMs = COMPANION_WAIT_MS,
    effectTtlMs = 2 * 60_000,
  }: McpServiceOptions) {
    // The empty object lets a missing broker or host reach the same check as one without the
    // needed functions.
    assertFunctions(broker ?? {}, ['execute'], 'broker.')
    assertFunctions(host ?? {}, REQUIRED_OF_HOST, 'host.')
    assertPositive(handleTtlMs, 'handleTtlMs')
    assertPositive(effectTtlMs, 'effectTtlMs')
    this.#host = host
    this.#uses = new CredentialUses({ broker, host, clock, idFactory, handleTtlMs })
    this.#requestKeys = new RequestKeys<UseCredentialResult>(clock, effectTtlMs)
  }

  async profile(): Promise<Profile> {
    // The identity itself isn't used here. The read stands first so that the profile isn't asked
    // for when it fails.
    await readConnectionIdentity(this.#host)
    const profile = safeProfile(await this.#host.getProfile())
    if (!profile) throw new OrvaneTavraMcpError('PROFILE_UNAVAILABLE', 'Orvane Tavra profile identity is unavailable')
    return profile
  }

  /** Returns what the host says of the page that is open in the owner's browser. */
  async listWebMcpTools(): Promise<unknown> {
    const { agentId } = await readConnectionIdentity(this.#host)
    // Tested on each call because a host may leave this method out.
    if (!this.#host.getWebMcpTools) {
      throw new OrvaneTavraMcpError(
        'WEBMCP_UNAVAILABLE',
        'Local browser WebMCP discovery is unavailable on this connection',
      )
    }
    return this.#host.getWebMcpTools({ agentId })
  }

  async listAccess({ includeInactive = false }: ListAccessInput = {}): Promise<ListAccessResult> {
    const connection = await readConnectionIdentity(this.#host)
    // filter makes a new array, so the sort never reorders a list that the host may still hold.
    const grants = listOf(await this.#host.listGrants())
      .filter((grant) => isOfConnection(grant, connection))
      .filter(({ status }) => includeInactive || status === 'active')
      .sort(newestFirst)
    return { grants: grants.map(safeGrant) }
  }

  async requestAccess({ site, purpose, operation }: RequestAccessInput): Promise<RequestAccessResult> {
    // The host gets the origin that this returns, not the site as the agent wrote it. All three
    // checks run before the host is asked anything.
    const origin = requestedOrigin(site)
    assertPurpose(purpose)
    assertUse(operation)
    if (!this.#host.requestAccess) {
      throw new OrvaneTavraMcpError('REQUEST_ACCESS_UNAVAILABLE', 'Orvane Tavra access requests are unavailable')
    }
    const { agentId } = await readConnectionIdentity(this.#host)
    const answer = await this.#host.requestAccess({ agentId, site: origin, purpose, operation })
    // Only the two known statuses get through, each with a checked id and without other members of
    // the answer. A missing answer or any other status ends in REQUEST_INVALID.
    if (answer?.status === 'pending') {
      assertOpaqueId(answer.requestId, 'requestId')
      return { status: 'pending', requestId: answer.requestId }
    }
    if (answer?.status === 'already_granted') {
      assertOpaqueId(answer.grantId, 'grantId')
      return { status: 'already_granted', grantId: answer.grantId }
    }
    throw new OrvaneTavraMcpError('REQUEST_INVALID', 'Orvane Tavra returned an invalid access-request result')
  }

  async useCredential({
    requestKey,
    ...input
  }: UseCredentialInput & { requestKey?: string }): Promise<UseCredentialResult> {
    // Without a key there is nothing to recognise a repeat by, so each such call runs as a use of
    // its own.
    if (requestKey == null) return this.#useOnce(input)
    assertOpaqueId(requestKey, 'requestKey')
    // Null stands in for what is left out, so a missing member and a null one give the same
    // fingerprint. For grantId g1 and itemId i1 it is
    // {"grantId":"g1","itemId":"i1","operationHandle":null}, whatever order the caller wrote them
    // in.
    const { grantId = null, itemId = null, operationHandle = null } = input
    const fingerprint = JSON.stringify({ grantId, itemId, operationHandle })
    // The argument checks of #useOnce run inside the keyed call, so their failure frees the key
    // again. A key that comes back with other arguments throws at once, which this async method
    // turns into a rejection.
    return this.#requestKeys.once(requestKey, fingerprint, () => this.#useOnce(input))
  }

  async #useOnce({ grantId, itemId, operationHandle }: UseCredentialInput): Promise<UseCredentialResult> {
    // A handle must come alone: it already stands for a stored use, and a grant or item beside it
    // could contradict that. Null counts as not given, as it does in the fingerprint.
    if (operationHandle != null) {
      if (grantId != null || itemId != null) {
        throw invalidInput('Use either operationHandle or grantId + itemId, never both')
      }
      assertOpaqueId(operationHandle, 'operationHandle')
      return this.#uses.resume(operationHandle)
    }
    if (grantId == null || itemId == null) {
      throw invalidInput('grantId and itemId are required to start credential use')
    }
    assertOpaqueId(grantId, 'grantId')
    assertOpaqueId(itemId, 'itemId')
    const connection = await readConnectionIdentity(this.#host)
    // Looked up before the start, so an agent can't name a grant of another connection.
    const grant = await this.#grantOf(connection, grantId)
    if (!grant.operations.includes('USE')) {
      throw new OrvaneTavraMcpError('USE_NOT_GRANTED', 'That grant does not permit credential use')
    }
    return this.#uses.start(grant, itemId, connection)
  }

  async recentActivity({ limit: asked }: RecentActivityInput = {}): Promise<RecentActivityResult> {
    // An absent limit becomes 20.
    const limit = requestedLimit(asked) ?? 20
    const connection = await readConnectionIdentity(this.#host)
    // Both lists are asked for together, and if either fails the whole call fails.
    const [events, receipts] = await Promise.all([this.#host.listAudit(limit), this.#host.listReceipts(limit)])
    const isOwn = (record: { ownerUserId: string; agentId: string }) => isOfConnection(record, connection)
    // Records of other connections go first, then those whose projection is null. The cut comes
    // last, so it counts only records that are shown, even if the host answers with more than it
    // was asked for.
    return {
      auditEvents: listOf(events)
        .filter(isOwn)
        .flatMap((event) => safeAuditEvent(event) ?? [])
        .slice(0, limit),
      executionReceipts: listOf(receipts)
        .filter(isOwn)
        .flatMap((receipt) => safeReceipt(receipt) ?? [])
        .slice(0, limit),
    }
  }

  async revokeAccess({ grantId }: RevokeAccessInput): Promise<RevokeAccessResult> {
    assertOpaqueId(grantId, 'grantId')
    const connection = await readConnectionIdentity(this.#host)
    const grant = await this.#grantOf(connection, grantId)
    // Revoking twice succeeds both times, and the second call doesn't reach the host's
    // revokeGrant.
    if (grant.status === 'revoked') return { revoked: true, grant: safeGrant(grant) }
    // A host may answer with nothing. The grant read above is then shown with its status replaced.
    const answer = (await this.#host.revokeGrant(grantId)) ?? { ...grant, status: 'revoked' }
    // The answer is either the grant itself or an object that holds it as its record.
    return { revoked: true, grant: safeGrant('record' in answer ? answer.record : answer) }
  }

  /**
   * An unknown grant and one of another connection give the same error, so an agent can't find out
   * which ids exist elsewhere.
   */
  async #grantOf(connection: ConnectionIdentity, grantId: string): Promise<AccessGrant> {
    const grant = await this.#host.getGrant(grantId)
    if (grant && isOfConnection(grant, connection)) return grant
    throw new OrvaneTavraMcpError(
      'GRANT_UNAVAILABLE',
      'That Orvane Tavra access grant is unavailable for this connection',
    )
  }
}

function assertPositive(value: number, name: string): void {
  // Zero, negative numbers, NaN and Infinity all fail, so entries always get a finite expiry after
  // the present.
  if (!(Number.isFinite(value) && value > 0)) throw new RangeError(`${name} must be positive`)
}

/** Times are in one form, so their texts sort like the times. */
function newestFirst({ updatedAt: one = '' }: AccessGrant, { updatedAt: other = '' }: AccessGrant): number {
  // For 2026-03-02 against 2026-03-01 this gives -1, which puts the later one first.
  return one === other ? 0 : one < other ? 1 : -1
}

/** Anything else that a host answers counts as an empty list. */
function listOf<Entry>(value: Entry[]): Entry[] {
  return Array.isArray(value) ? value : []
}
