import { DEV_API_ORIGIN } from '../egress.ts'
import { isObject } from '../is-object.ts'
import type {
  IncomingVaultShare,
  ItemRecord,
  ItemRotationPlan,
  ItemShare,
  KeyBundle,
  SharingIdentity,
  SiteContinuityEvidence,
  SyncAnswer,
  VaultKeyEnvelope,
  VaultMembership,
  VaultRecord,
  VaultRotationPlan,
  WriteResult,
} from '../records/index.ts'
import { assertFromServer } from './from-server.ts'

declare const __TAVRA_DEV_TOKEN__: string | null | undefined

/** What the client needs of an HTTP client; the platform's `fetch` is one. */
export type HttpTransport = (
  url: string,
  init: { method: string; headers: Record<string, string>; body?: string; signal?: AbortSignal },
) => Promise<{ ok: boolean; status: number; json(): Promise<unknown> }>

export interface ApiOptions {
  baseUrl?: string
  token?: string | null
  userId?: string
  fetchImpl?: HttpTransport
}

export interface ApiRequestOptions {
  method?: string
  body?: string
  headers?: Record<string, string>
  signal?: AbortSignal
  /**
   * Makes the request fail when a success comes without JSON. Such an answer is a proxy's page, and the request may
   * never have reached the vault server.
   */
  needsAnswer?: boolean
}

interface ErrorAnswer {
  error?: string
  message?: string
  currentRevision?: number
}

/** The server refused a request. */
export class ApiRequestError extends Error {
  override name = 'ApiRequestError'
  readonly status: number
  /** The server's code for the refusal. */
  readonly code?: string
  /** The stored revision that a conflicting write would have replaced. */
  readonly currentRevision?: number

  constructor(status: number, answer: ErrorAnswer) {
    super(answer.message || answer.error || `HTTP ${status}`)
    this.status = status
    this.code = answer.error
    this.currentRevision = answer.currentRevision
  }
}

/**
 * A client for the vault server's API. It doesn't look into the records that it carries. Each call sends one request
 * and never repeats it. The fields may be changed at any time: a request reads them when it starts.
 */
export class OrvaneTavraApi {
  baseUrl: string
  token: string | null
  userId: string
  fetch: HttpTransport
  /** Called whenever the server no longer accepts the token, before the request fails. */
  onUnauthorised?: () => void
  /** Called with the body of every accepted write. From then on the server must serve its records, or newer ones. */
  onTaken?: (write: object) => void

  constructor({
    baseUrl = DEV_API_ORIGIN,
    token = defaultToken(),
    userId = 'local-user',
    // `fetch` is looked up at each call, since a page may replace it.
    fetchImpl = (url, init) => globalThis.fetch(url, init),
  }: ApiOptions = {}) {
    this.baseUrl = baseUrl.replace(/\/$/, '')
    this.token = token
    this.userId = userId
    this.fetch = fetchImpl
  }

  async request<Answer>(path: string, options: ApiRequestOptions = {}): Promise<Answer> {
    const { needsAnswer = false, headers, ...init } = options
    // Taken off the client first: a browser's own `fetch` refuses to be called as another object's method.
    const { fetch } = this
    const response = await fetch(this.baseUrl + path, {
      method: 'GET',
      ...init,
      headers: {
        ...(this.token ? { authorization: `Bearer ${this.token}` } : {}),
        'x-orvane-tavra-user': this.userId,
        'content-type': 'application/json',
        ...headers,
      },
    })
    if (!response.ok) {
      const answer = await response.json().catch(() => null)
      if (response.status === 401) this.onUnauthorised?.()
      throw new ApiRequestError(response.status, answer ?? {})
    }
    const answer = await response.json().catch(nullIfNotJson)
    assertFromServer(answer !== null || !needsAnswer)
    return (answer ?? {}) as Answer
  }

  // The vault's records

  getKeyBundle(): Promise<KeyBundle | null> {
    return this.#recordOrNull('/api/key-bundle')
  }

  /** The changes after a cursor; 0 reads the whole feed. */
  async sync(after = 0): Promise<SyncAnswer> {
    const answer = await this.#read<SyncAnswer>(`/api/sync?after=${after}`)
    assertFromServer(Array.isArray(answer.changes))
    return answer
  }

  putKeyBundle(record: KeyBundle, ifRevision: number | null = null): Promise<WriteResult<KeyBundle>> {
    return this.#put('/api/key-bundle', { record, ifRevision })
  }

  putVault(record: VaultRecord, ifRevision: number | null = null): Promise<WriteResult<VaultRecord>> {
    return this.#put(pathTo`/api/vaults/${record.id}`, { record, ifRevision })
  }

  putItem(record: ItemRecord, ifRevision: number | null = null): Promise<WriteResult<ItemRecord>> {
    return this.#put(pathTo`/api/items/${record.id}`, { record, ifRevision })
  }

  // Sharing

  getSharingIdentity(userId = this.userId): Promise<SharingIdentity | null> {
    const own = userId === this.userId
    return this.#recordOrNull(own ? '/api/sharing/identity' : pathTo`/api/sharing/identity/${userId}`)
  }

  putSharingIdentity(record: SharingIdentity, ifRevision: number | null = null): Promise<{ record: SharingIdentity }> {
    return this.#put('/api/sharing/identity', { record, ifRevision })
  }

  commitVaultShare(
    vaultId: string,
    membership: VaultMembership,
    envelope: VaultKeyEnvelope,
    ifRevision: number | null = null,
  ): Promise<IncomingVaultShare> {
    return this.#put(pathTo`/api/sharing/vaults/${vaultId}/shares`, { membership, envelope, ifRevision })
  }

  listVaultMemberships(vaultId: string): Promise<VaultMembership[]> {
    return this.#records(pathTo`/api/sharing/vaults/${vaultId}/members`)
  }

  commitVaultRotation(
    vaultId: string,
    plan: VaultRotationPlan,
  ): Promise<{ generation: number; vault: VaultRecord; items: ItemRecord[]; itemShares: ItemShare[] }> {
    return this.#put(pathTo`/api/sharing/vaults/${vaultId}/rotate`, { plan })
  }

  getSharedVaultSnapshot(vaultId: string): Promise<IncomingVaultShare & { vault: VaultRecord; items: ItemRecord[] }> {
    return this.#read(pathTo`/api/sharing/vaults/${vaultId}/snapshot`)
  }

  listIncomingVaultShares(): Promise<IncomingVaultShare[]> {
    return this.#records('/api/sharing/incoming/vaults')
  }

  listIncomingItemShares(): Promise<ItemShare[]> {
    return this.#records('/api/sharing/incoming/items')
  }

  putItemShare(
    itemId: string,
    recipientUserId: string,
    record: ItemShare,
    ifRevision: number | null = null,
  ): Promise<{ record: ItemShare }> {
    return this.#put(pathTo`/api/sharing/items/${itemId}/recipients/${recipientUserId}`, { record, ifRevision })
  }

  listItemShares(itemId: string): Promise<ItemShare[]> {
    return this.#records(pathTo`/api/sharing/items/${itemId}/recipients`)
  }

  commitItemShareRotation(
    itemId: string,
    plan: ItemRotationPlan,
  ): Promise<{ generation: number; item: ItemRecord; shares: ItemShare[] }> {
    return this.#put(pathTo`/api/sharing/items/${itemId}/rotate`, { plan })
  }

  getSharedItem(itemId: string): Promise<{ share: ItemShare; item: ItemRecord }> {
    return this.#read(pathTo`/api/sharing/items/${itemId}`)
  }

  // Registration records

  /** What the public record says about a registered domain. */
  checkSiteContinuity(domain: string): Promise<{ version: 1; evidence: SiteContinuityEvidence }> {
    return this.#send('POST', '/api/site-continuity/check', { domain })
  }

  // The account's deletion. Between the two requests the caller makes the OPAQUE proof of the password.

  startAccountDeletion(startLoginRequest: string): Promise<{ loginId: string; loginResponse: string }> {
    return this.#send('POST', '/api/auth/account/delete/start', { startLoginRequest })
  }

  finishAccountDeletion(loginId: string, finishLoginRequest: string): Promise<{ ok: true }> {
    return this.#send('POST', '/api/auth/account/delete/finish', { loginId, finishLoginRequest })
  }

  // What the calls above have in common

  async #put<Answer>(path: string, body: object): Promise<Answer> {
    const answer = await this.#send<Answer>('PUT', path, body)
    this.onTaken?.(body)
    return answer
  }

  #send<Answer>(method: 'PUT' | 'POST', path: string, body: object): Promise<Answer> {
    return this.request(path, { method, body: JSON.stringify(body), needsAnswer: true })
  }

  #read<Answer>(path: string): Promise<Answer> {
    return this.request(path, { needsAnswer: true })
  }

  async #records<Entity>(path: string): Promise<Entity[]> {
    const { records } = await this.#read<{ records: Entity[] }>(path)
    assertFromServer(Array.isArray(records))
    return records
  }

  async #recordOrNull<Entity>(path: string): Promise<Entity | null> {
    try {
      const { record } = await this.#read<{ record: Entity }>(path)
      assertFromServer(isObject(record))
      return record
    } catch (error) {
      // A 404 without the server's own code is the page of a proxy.
      if (error instanceof ApiRequestError && error.status === 404 && error.code === 'not_found') return null
      throw error
    }
  }
}

/** Returns the token that a build for development defines. Other builds have none. */
function defaultToken(): string | null {
  return typeof __TAVRA_DEV_TOKEN__ === 'undefined' ? null : __TAVRA_DEV_TOKEN__
}

/** A path whose inserted parts are percent-encoded. */
function pathTo(texts: TemplateStringsArray, ...parts: string[]): string {
  return String.raw({ raw: texts }, ...parts.map(encodeURIComponent))
}

/** A body that isn't JSON reads as null. A body that didn't arrive completely is a failure of the transport. */
function nullIfNotJson(error: unknown): null {
  if (error instanceof SyntaxError) return null
  throw error
}
