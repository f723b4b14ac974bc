import type { HttpTransport } from '../api/index.ts'
import { isObject } from '../is-object.ts'
import { AccountError } from './account-error.ts'

export interface Server {
  baseUrl: string
  fetch: HttpTransport
}

interface RequestOptions {
  /** JSON text. With a body the request is a POST, without one a GET. */
  body?: string
  /** The session's bearer token. */
  token?: string
}

export interface Reply {
  ok: boolean
  status: number
  /** Null when the body could not be read as a JSON object. */
  answer: Record<string, unknown> | null
}

/** Sends one request. Throws only when the transport fails, and not for a refusal. */
export async function request({ baseUrl, fetch }: Server, path: string, options: RequestOptions): Promise<Reply> {
  const { body, token } = options
  const headers: Record<string, string> = { 'content-type': 'application/json' }
  if (token) headers.authorization = `Bearer ${token}`

  const response = await fetch(baseUrl + path, { method: body === undefined ? 'GET' : 'POST', headers, body })
  const answer: unknown = await response.json().catch(() => null)
  return { ok: response.ok, status: response.status, answer: isObject(answer) ? answer : null }
}

/** Returns the server's refusal as an error, with the server's own message if it sent one. */
export function refusalOf({ status, answer }: Reply): AccountError {
  const code = textOf(answer?.error)
  return new AccountError(textOf(answer?.message) || code || `HTTP ${status}`, { status, code })
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
