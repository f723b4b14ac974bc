/** Requests to the account authority over mutual TLS: each side checks the other's certificate. */
import type { IncomingMessage } from 'node:http'
import { request as requestHttps } from 'node:https'
import { isObject } from './protocol.ts'
import { OrvaneAccountServerError } from './server-error.ts'

export interface BackChannel {
  /** The back channel's base address. */
  issuer: string
  /** The backend's certificate and key, and the only certificate authority that may have signed the server's. */
  tls: { cert: string | Buffer; key: string | Buffer; ca: string | Buffer }
}

const MAX_ANSWER_CHARACTERS = 65_536
const DEADLINE_MS = 10_000

export async function postToAuthority(path: string, body: object, { issuer, tls }: BackChannel): Promise<unknown> {
  const address = new URL(path, issuer)
  if (address.protocol !== 'https:') throw new TypeError('the Orvane Account back channel must use HTTPS')
  if (!tls?.cert || !tls.key || !tls.ca) throw new TypeError('mTLS cert, key and CA are required')

  const { status, text } = await send(address, JSON.stringify(body), tls)
  const answer = parsed(text)
  if (status >= 200 && status <= 299) return answer
  const refusal = isObject(answer) && typeof answer.error === 'string' ? answer.error : 'account_request_failed'
  throw new OrvaneAccountServerError(refusal, status)
}

function send(address: URL, body: string, { cert, key, ca }: BackChannel['tls']) {
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const request = requestHttps(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) },
      cert,
      key,
      ca,
      rejectUnauthorized: true,
      // An authority that doesn't answer in time counts as one that can't be reached.
      signal: AbortSignal.timeout(DEADLINE_MS),
    })
    request.on('response', (response) => {
      textOf(response).then((text) => resolve({ status: response.statusCode!, text }), reject)
    })
    request.on('error', reject)
    request.end(body)
  })
}

/** Reads the answer as text. The error about its size leaves the loop early, which ends the connection. */
async function textOf(response: IncomingMessage): Promise<string> {
  let text = ''
  for await (const chunk of response.setEncoding('utf8')) {
    text += chunk
    if (text.length > MAX_ANSWER_CHARACTERS) throw new Error('account response is too large')
  }
  return text
}

function parsed(text: string): unknown {
  if (text === '') return null
  try {
    return JSON.parse(text)
  } catch {
    throw new OrvaneAccountServerError('invalid_account_response', 502)
  }
}
