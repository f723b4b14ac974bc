import type { VaultApproval } from '@orvane-tavra/agent-broker'
import { DEV_API_ORIGIN } from '../egress.ts'
import { isObject } from '../is-object.ts'
import { assertFromServer } from './from-server.ts'
import { type HttpTransport, type RequestOptions, sendRequest } from './send-request.ts'

declare const __TAVRA_DEV_TOKEN__: string | null | undefined

export interface ApiOptions {
  baseUrl?: string
  token?: string | null
  userId?: string
  fetchImpl?: HttpTransport
}

export interface ApiRequestOptions extends Omit<RequestOptions, 'token'> {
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
  approval?: VaultApproval
}

/** The server refused a request. */
export class ApiRequestError extends Error {
  override name = 'ApiRequestError'
  readonly status: number
  /** The server's code for the refusal. */
  readonly code?: string
  /** The stored revision that a conflicting write would have replaced. */
  readonly currentRevision?: number
  /** What the owner has to approve before a paused agent may go on. */
  readonly approval?: VaultApproval

  constructor(status: number, answer: ErrorAnswer) {
    super(answer.message || answer.error || `HTTP ${status}`)
    this.status = status
    this.code = answer.error
    this.currentRevision = answer.currentRevision
    this.approval = answer.approval
  }
}

/**
 * What all calls of the vault server's API have in common. Each sends one request and never repeats it. The fields may be
 * changed at any time: a request reads them when it starts.
 */
export class ApiRequests {
  baseUrl: string
  token: string | null
  userId: string
  fetch: HttpTransport
  /** Called whenever the server no longer accepts the token, before the request fails. */
  onUnauthorised?: () => void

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
    const { ok, status, answer } = await sendRequest(this, path, {
      ...init,
      token: this.token,
      headers: { 'x-orvane-tavra-user': this.userId, ...headers },
    })
    if (!ok) {
      if (status === 401) this.onUnauthorised?.()
      throw new ApiRequestError(status, answer ?? {})
    }
    assertFromServer(answer !== null || !needsAnswer)
    return (answer ?? {}) as Answer
  }

  protected send<Answer>(
    method: 'PUT' | 'POST' | 'DELETE',
    path: string,
    body?: object,
    headers?: Record<string, string>,
  ): Promise<Answer> {
    return this.request(path, { method, body: body && JSON.stringify(body), headers, needsAnswer: true })
  }

  protected read<Answer>(path: string): Promise<Answer> {
    return this.request(path, { needsAnswer: true })
  }

  protected async records<Entity>(path: string): Promise<Entity[]> {
    const { records } = await this.read<{ records: Entity[] }>(path)
    assertFromServer(Array.isArray(records))
    return records
  }

  protected async recordOrNull<Entity>(path: string): Promise<Entity | null> {
    try {
      return recordOf(await this.read<{ record: Entity }>(path))
    } catch (error) {
      // A 404 without the server's own code is the page of a proxy.
      if (error instanceof ApiRequestError && error.status === 404 && error.code === 'not_found') return null
      throw error
    }
  }
}

export function recordOf<Entity>({ record }: { record: Entity }): Entity {
  assertFromServer(isObject(record))
  return record
}

/** A path whose inserted parts are percent-encoded. */
export function pathTo(texts: TemplateStringsArray, ...parts: string[]): string {
  return String.raw({ raw: texts }, ...parts.map(encodeURIComponent))
}

/** Returns the token that a build for development defines. Other builds have none. */
function defaultToken(): string | null {
  return typeof __TAVRA_DEV_TOKEN__ === 'undefined' ? null : __TAVRA_DEV_TOKEN__
}
