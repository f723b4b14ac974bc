import { expect, it, onTestFinished } from 'vitest'
import { aProvider, upstreamTo } from './a-provider.ts'
import { AI_CLIENTS } from './ai-clients.ts'
import { sendPieces } from './provider-answers.ts'

const KEY = 'key-of-the-owner'
const MESSAGES = 'https://api.anthropic.com/v1/messages'
const POST = { method: 'POST', headers: {}, redirect: 'manual', signal: new AbortController().signal } as const

async function aStandIn() {
  const provider = await aProvider()
  onTestFinished(provider.stop)
  return { provider, upstream: upstreamTo(provider) }
}

// The embedding can be compared exactly, since 0.25, -0.5 and 1 keep their value as 32-bit floats.
it.each(AI_CLIENTS)('answers in a form that %s can read', async (_what, ask, answer) => {
  const { provider } = await aStandIn()
  expect(await ask({ url: provider.url, token: KEY })).toEqual(answer)
  expect(provider.requests).toMatchObject([{ method: 'POST', headers: { authorization: `Bearer ${KEY}` } }])
})

it('gets what is meant for a provider, and answers as the test says, piece by piece', async () => {
  const { provider, upstream } = await aStandIn()
  provider.answer = ({ headers }, response) => {
    const key = String(headers['x-api-key'])
    return sendPieces(response, [key.slice(0, 5), key.slice(5)])
  }
  const body = '{ "model": "claude" }'
  const response = await upstream(MESSAGES, { ...POST, headers: { 'x-api-key': KEY }, body: Buffer.from(body) })
  const pieces: string[] = []
  for await (const piece of response.body!) pieces.push(Buffer.from(piece).toString())
  expect(pieces).toEqual(['key-o', 'f-the-owner'])
  expect(provider.requests).toMatchObject([{ path: '/anthropic/messages', headers: { 'x-api-key': KEY }, body }])
  // The path above shows that the provider's base ends in `v1/`, so a `v2` address matches none
  // and is refused before anything is sent.
  await expect(upstream('https://api.anthropic.com/v2/messages', POST)).rejects.toThrow('belongs to no provider')
})

it('stops an answer without end when the caller leaves', async () => {
  const { provider, upstream } = await aStandIn()
  const stopped = Promise.withResolvers<void>()
  function* endless() {
    try {
      // Once the caller is gone a write fails and `sendPieces` throws out of its loop, which
      // closes this generator and runs `finally`. Otherwise the test would wait until its time
      // limit.
      for (;;) yield Buffer.alloc(2 ** 16)
    } finally {
      stopped.resolve()
    }
  }
  provider.answer = (_request, response) => sendPieces(response, endless())
  const { body } = await upstream(MESSAGES, POST)
  await body!.cancel()
  await stopped.promise
})
