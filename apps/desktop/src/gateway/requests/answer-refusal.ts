import { type GatewayError, gatewayErrors } from '../gateway-error.ts'
import type { Exchange } from './gateway-listener.ts'
import { discardRest } from './read-body.ts'

/** What an app can show to a person, where the code alone wouldn't help. */
const APP_MESSAGES: ReadonlyMap<string, string> = new Map([
  ['spend_cap_reached', 'This app reached its daily spending cap.'],
  ['spend_unpriced', "Tavra can't price this request yet, so it was stopped to keep your cap safe."],
  ['spend_needs_output_limit', "The app didn't say how long a reply it wants, so Tavra can't cap its cost."],
])

/** Client libraries repeat a call that gets such a status, though the next one would end like this too. */
const FINAL = ['app_unauthorized', 'ticket_unauthorized', 'unsupported_response', 'audit_storage_unavailable']

/** Tells the app's client library not to repeat the call. */
export function forbidRetry(response: Exchange['response']) {
  response.setHeader('x-should-retry', 'false')
}

/** Tells the app to come back once others have their answers. Codex gives up at once when it isn't told how long to wait. */
export function askToWait(response: Exchange['response']) {
  response.setHeader('retry-after', '10')
}

/** Answers a refusal, and returns its status. An answer that has begun is cut off: half of it mustn't look whole. */
export function answerRefusal({ request, response }: Exchange, error: unknown, messages = APP_MESSAGES): number {
  const refusal = gatewayErrors.has(error as object) ? (error as GatewayError) : null
  const { status, code } = refusal ?? { status: 502, code: 'provider_unavailable' }
  if (response.headersSent) {
    response.destroy()
    return status
  }
  if (FINAL.includes(code)) forbidRetry(response)
  if (code === 'gateway_busy') askToWait(response)
  // The app may have the whole refusal before its own request has ended. It mustn't put another one behind that.
  if (!request.complete) response.setHeader('connection', 'close')
  const body = JSON.stringify({ error: code, message: messages.get(code) })
  const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' }
  response.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) })
  response.write(body)
  // An app that is still sending would lose the answer if the connection ended now.
  void discardRest(request).finally(() => response.end())
  return status
}
