/** Refusals of the hosted MCP endpoint's authorisation server, in the form that OAuth gives them. */
import type { OutgoingHttpHeaders } from 'node:http'
import { json } from '../../http/answers.ts'
import { type FailureRow, failure } from '../../http/failures.ts'

/** Both the code and the description reach the client as they are. */
export class HostedOAuthError extends Error {
  override name = 'HostedOAuthError'
  readonly code: string
  readonly status: number
  readonly headers: OutgoingHttpHeaders
  constructor(code: string, description: string, status = 400, headers: OutgoingHttpHeaders = {}) {
    super(description)
    this.code = code
    this.status = status
    this.headers = headers
  }
}

export const hostedOAuthFailures: readonly FailureRow[] = [
  failure(HostedOAuthError, ({ status, code, message, headers }) =>
    json(status, { error: code, error_description: message }, headers),
  ),
]
