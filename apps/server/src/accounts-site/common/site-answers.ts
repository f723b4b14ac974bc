/** Answers of the accounts site. Pages of the web vault can't read them. */
import type { OutgoingHttpHeaders } from 'node:http'
import { type Answer, json } from '../../http/answers.ts'

export function siteJson(status: number, value: unknown, headers?: OutgoingHttpHeaders): Answer {
  return { ...json(status, value, headers), cors: false }
}

export function noContent(headers?: OutgoingHttpHeaders): Answer {
  return { status: 204, headers: { 'cache-control': 'no-store', ...headers }, cors: false }
}

/** Sends the browser elsewhere, without telling the next page where it came from. */
export function redirect(location: string): Answer {
  const headers = { location, 'referrer-policy': 'no-referrer', 'cache-control': 'no-store' }
  return { status: 302, headers, cors: false }
}
