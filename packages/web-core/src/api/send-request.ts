/** The one way in which the clients ask the vault server. */
import { type AnswerBody, readAnswer } from './read-answer.ts'

/** What the clients need of an HTTP client; the platform's `fetch` is one. */
export type HttpTransport = (
  url: string,
  init: { method: string; headers: Record<string, string>; body?: string; signal?: AbortSignal; keepalive?: boolean },
) => Promise<AnswerBody & { ok: boolean; status: number }>

export interface ServerConnection {
  baseUrl: string
  fetch: HttpTransport
}

export interface RequestOptions {
  /** Sent as the bearer of the request, unless it is empty. */
  token?: string | null
  /** With a body a request is a POST, without one a GET, unless this says otherwise. */
  method?: string
  /** JSON text. */
  body?: string
  headers?: Record<string, string>
  signal?: AbortSignal
  /** Whether the request goes on when its page is closed. */
  keepalive?: boolean
}

export interface Reply {
  ok: boolean
  status: number
  /**
   * Null when the body isn't JSON that the server could have sent. Something in between may have answered, such as a
   * proxy with a page of its own.
   */
  answer: unknown
}

/** Sends one request, and never repeats it. Fails only when the transport fails: a refusal is a reply too. */
export async function sendRequest(
  // `fetch` is taken off the client first: a browser's own refuses to be called as another object's method.
  { baseUrl, fetch }: ServerConnection,
  path: string,
  { token, headers, ...init }: RequestOptions = {},
): Promise<Reply> {
  const response = await fetch(baseUrl + path, {
    method: init.body === undefined ? 'GET' : 'POST',
    ...init,
    headers: {
      ...(token ? { authorization: `Bearer ${token}` } : {}),
      'content-type': 'application/json',
      ...headers,
    },
  })
  const { ok, status } = response
  const answer = await readAnswer(response).catch((error) => {
    // The status of a refusal is enough. A success that didn't arrive completely is a failure of the transport.
    if (ok && !(error instanceof SyntaxError)) throw error
    return null
  })
  return { ok, status, answer }
}

/** What a refusal says: the server's own message if it sent one, and its code or an empty text. */
export function refusalIn({ status, answer }: Reply): { message: string; status: number; code: string } {
  const { message, error } = Object(answer)
  const code = typeof error === 'string' ? error : ''
  return { message: (typeof message === 'string' && message) || code || `HTTP ${status}`, status, code }
}
