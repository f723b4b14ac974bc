/** Works in a browser on the owner's PC, through the local address of `tavra-agent`. */

import { type BROWSER_OPS, BROWSER_PATH } from '../ticket/ticket-string.ts'

type BrowserOp = (typeof BROWSER_OPS)[number]

/** What the PC answers. A refusal has a code; `ended` says that the session is over. */
export interface BrowserAnswer {
  ok: boolean
  code?: string
  ended?: boolean
  message?: string
  retryAfterMs?: number
  [field: string]: unknown
}

export interface BrowserClientOptions {
  /** The address that `tavra-agent` prints when it starts. */
  baseUrl: string
  fetchImpl?: typeof fetch
}

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']

/** A refusal is an answer too, and its code says what to do. Calls fail only when the PC can't be reached. */
export function createBrowserClient({ baseUrl, fetchImpl = fetch }: BrowserClientOptions) {
  if (!URL.canParse(baseUrl)) throw new TypeError('baseUrl must be the tavra-agent address')
  const { protocol, hostname } = new URL(baseUrl)
  if (protocol !== 'http:' || !LOOPBACK_HOSTS.includes(hostname)) {
    throw new TypeError('tavra-agent only listens on this machine')
  }

  async function call(operation: BrowserOp, input: object): Promise<BrowserAnswer> {
    const response = await fetchImpl(new URL(BROWSER_PATH + operation, baseUrl), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(input),
      redirect: 'manual',
    })
    const answer: unknown = await response.json().catch(() => null)
    if (!isBrowserAnswer(answer)) {
      // `tavra-agent` itself has answered, since the PC sleeps for example.
      const { type, message } = Object(Object(answer).error)
      if (type === 'tavra_agent_error') throw new Error(message)
      throw new Error("tavra-agent: the owner's PC sent something that isn't a Tavra browser answer")
    }
    return answer
  }

  return Object.freeze({
    open: (url: string) => call('open', { url }),
    read: () => call('read', {}),
    click: (id: string) => call('click', { id }),
    type: (id: string, text: string) => call('type', { id, text }),
    close: () => call('close', {}),
  })
}

function isBrowserAnswer(value: unknown): value is BrowserAnswer {
  return typeof value === 'object' && value !== null && 'ok' in value && typeof value.ok === 'boolean'
}

/** Repeats the action while the owner is being asked, and returns the last answer. */
export async function waitForOwner(
  action: () => Promise<BrowserAnswer>,
  { timeoutMs = 120_000, sleep = defaultSleep, now = Date.now } = {},
): Promise<BrowserAnswer> {
  const deadline = now() + timeoutMs
  while (true) {
    const answer = await action()
    if (answer.code !== 'NEEDS_OWNER' || now() >= deadline) return answer
    await sleep(Math.min(Math.max(Number(answer.retryAfterMs) || 2000, 500), 10_000))
  }
}

const defaultSleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
