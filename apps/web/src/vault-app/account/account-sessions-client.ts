import { type HttpTransport, refusalIn, sendRequest } from '@orvane-tavra/web-core'
import type { Done, SignedInDevices } from '@orvane-tavra/web-core/records'

interface ErrorDetails {
  status?: number
  code?: string
}

export class AccountSessionsError extends Error {
  override name = 'AccountSessionsError'
  /** The HTTP status, or 0 when there was no answer. */
  readonly status: number
  readonly code: string

  constructor(message: string, { status = 0, code = '' }: ErrorDetails = {}) {
    super(message)
    this.status = status
    this.code = code
  }
}

/** Lists and ends the sessions of an account. The client keeps no token: the caller passes it with each call. */
export class AccountSessionsClient {
  readonly baseUrl: string
  readonly fetch: HttpTransport

  constructor({
    baseUrl,
    // `fetch` is looked up at each call, since a page may replace it.
    fetchImpl = (url, init) => globalThis.fetch(url, init),
  }: { baseUrl: string; fetchImpl?: HttpTransport }) {
    this.baseUrl = baseUrl.replace(/\/$/, '')
    this.fetch = fetchImpl
  }

  /** The session that asks comes first. */
  list(token: string): Promise<SignedInDevices> {
    return this.#call('/api/auth/sessions', token)
  }

  revoke(token: string, id: string): Promise<Done> {
    return this.#call('/api/auth/sessions/revoke', token, { id })
  }

  async #call<Answer>(path: string, token: string, body?: object): Promise<Answer> {
    const reply = await sendRequest(this, path, { token, body: body && JSON.stringify(body) })
    if (!reply.ok) {
      const { message, ...details } = refusalIn(reply)
      throw new AccountSessionsError(message, details)
    }
    // Something in between has answered, such as the sign-in page of a wifi. The server may never have got the request.
    if (!reply.answer) throw new AccountSessionsError("The server's answer could not be read.", reply)
    return reply.answer as Answer
  }
}
