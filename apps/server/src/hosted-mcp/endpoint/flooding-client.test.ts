import type { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { Readable } from 'node:stream'
import { setImmediate } from 'node:timers/promises'
import type { ToolService } from '@orvane-tavra/tavra-mcp/tools'
import { beforeEach, expect, it } from 'vitest'
import { createMcpEndpoint } from './mcp-endpoint.ts'

const ORIGIN = 'https://vault.example'
const RESOURCE = `${ORIGIN}/mcp`

/** What the endpoint has worked on, and for whom. */
let done: string[] = []

// Otherwise the requests could arrive in a round that the test before has used up.
beforeEach(async () => {
  for (let round = 0; round < 2; round++) await setImmediate()
})

/** Takes more than a caller's share of a round. */
function workFor(who: string) {
  const end = performance.now() + 6
  while (performance.now() < end);
  done.push(who)
  return who
}

/** An endpoint that takes long for each proof and for each call. An account's id is its token, which `isLive` can end. */
function aSlowEndpoint(isLive = () => true) {
  const agent = { agentId: 'bot', agentUid: 'one', credentialId: 'one', channel: 'mcp' } as const
  return createMcpEndpoint({
    publicOrigin: ORIGIN,
    webOrigin: ORIGIN,
    resourceUrl: RESOURCE,
    lookUpAccess(token) {
      const jkt = token.startsWith('proven') ? 'key' : null
      return isLive() ? { clientId: 'client', agent: { accountId: token, ...agent }, audience: RESOURCE, jkt } : null
    },
    dpop: { verify: (_proof, { accessToken = '' }) => workFor(accessToken) },
    noteUse() {},
    toolsFor: ({ userId }) => ({ profile: () => ({ id: workFor(userId) }) }) as ToolService,
    stepUpProtocolVersion: null,
  })
}

function aRequest(method: string, authorization: string, body: unknown = {}): IncomingMessage {
  const headers = {
    authorization,
    dpop: 'a proof',
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  }
  const stream = Readable.from([Buffer.from(JSON.stringify(body))])
  const connection = { socket: new Socket(), signal: new AbortController().signal }
  return Object.assign(stream, { method, headers, ...connection }) as unknown as IncomingMessage
}

/** Lets requests arrive in one round of the event loop. Returns in which order they were worked on. */
async function orderOf(requests: readonly IncomingMessage[]): Promise<string[]> {
  const endpoint = aSlowEndpoint()
  done = []
  const answers = requests.map(async (request, place) => {
    // What has arrived on one connection is handled before the next connection is read.
    for (let i = 0; i < 20 * place; i++) await null
    return endpoint.answer({ request, query: new URLSearchParams(), address: '' })
  })
  await Promise.all(answers)
  return done
}

it.each(['GET', 'DELETE', 'POST'])('proofs of one client keep nobody else waiting (%s)', async (method) => {
  const [eve, bob] = [`proven-access-token-of-eve-${method}`, `proven-access-token-of-bob-${method}`]
  const requests = [eve, eve, eve, bob].map((token) => aRequest(method, `DPoP ${token}`))
  expect(await orderOf(requests)).toEqual([eve, bob, eve, eve])
})

const call = (id: number) => ({ jsonrpc: '2.0', id, method: 'tools/call', params: { name: 'tavra_profile' } })

it('calls that come in one body keep nobody else waiting', async () => {
  const [eve, bob] = ['simple-access-token-of-eve', 'simple-access-token-of-bob']
  const requests = [aRequest('POST', `Bearer ${eve}`, [1, 2, 3].map(call)), aRequest('POST', `Bearer ${bob}`, call(1))]
  expect(await orderOf(requests)).toEqual([eve, bob, eve, eve])
})

it('no more calls of a body are made once the owner has ended the connection', async () => {
  done = []
  const endpoint = aSlowEndpoint(() => done.length < 2)
  const request = aRequest('POST', 'Bearer simple-access-token-of-eve', [1, 2, 3].map(call))
  const { body } = await endpoint.answer({ request, query: new URLSearchParams(), address: '' })
  expect(done).toHaveLength(2)
  // The agent learns what the first two have done.
  const refused = { code: -32000, message: 'This message came too late in its batch. Send it again.' }
  expect(JSON.parse(String(body))).toMatchObject([{ result: {} }, { result: {} }, { id: 3, error: refused }])
})
