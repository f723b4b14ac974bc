/** Whoever uses the owner's computer, in a thread of its own: AI apps there, an agent elsewhere, and the relay between. */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { WebSocket } from 'ws'
import { createRegistrations } from '../apps/relay/src/registrations.ts'
import { createRelay } from '../apps/relay/src/relay.ts'
import type { VaultAddress } from '../apps/relay/src/settings.ts'
import { createBrowserClient } from '../packages/tavra-agent/src/browser/browser-client.ts'
import { createAgentProxy } from '../packages/tavra-agent/src/proxy/agent-proxy.ts'
import { parseTicket } from '../packages/tavra-agent/src/ticket/ticket-string.ts'

export interface Callers {
  /** By what each AI app calls its provider. */
  apps: { baseUrl: string; token: string }[]
  /** The tickets of an agent elsewhere: for the owner's key, and for the browser. */
  keyTicket: string
  browserTicket: string
  /** What the agent looks at in the browser. */
  page: string
}

const vault = workerData as VaultAddress
const relay = createRelay({ tls: vault, registrations: createRegistrations(vault) })
await once(relay.server.listen(0, '127.0.0.1'), 'listening')

class TrustingSocket extends WebSocket {
  constructor(url: string, options?: object) {
    super(url, { ...options, ca: vault.ca, family: 4 })
  }
}

async function proxyFor(ticket: string): Promise<string> {
  const proxy = createAgentProxy({ ticket: parseTicket(ticket), WebSocketImpl: TrustingSocket as typeof WebSocket })
  return `http://127.0.0.1:${await proxy.listen()}`
}

/** With the files that a coding agent has read so far. */
const messages = Array.from({ length: 100 }, (_, n) => ({ role: 'user', content: `${n} `.repeat(600) }))
const question = { model: 'gpt-5', stream: true, messages, max_tokens: 100 }

/** Asks one question after another, and reads each answer as it comes. */
async function ask(url: string, token = '') {
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  for (;;) {
    const answer = await fetch(url, { method: 'POST', headers, body: JSON.stringify(question) })
    if (!answer.ok) throw new Error(await answer.text())
    for await (const _ of answer.body!);
  }
}

async function browse(baseUrl: string, page: string) {
  const browser = createBrowserClient({ baseUrl })
  for (;;) {
    for (const answer of [await browser.open(page), await browser.read()]) {
      if (!answer.ok) throw new Error(JSON.stringify(answer))
    }
    await wait(500)
  }
}

parentPort!.once('message', async ({ apps, keyTicket, browserTicket, page }: Callers) => {
  const work = apps.map(({ baseUrl, token }) => ask(`${baseUrl}/chat/completions`, token))
  work.push(ask(`${await proxyFor(keyTicket)}/openai/chat/completions`), browse(await proxyFor(browserTicket), page))
  await Promise.all(work)
})
parentPort!.postMessage((relay.server.address() as AddressInfo).port)
