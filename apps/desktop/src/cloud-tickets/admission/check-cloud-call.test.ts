/*
 * Sends six large requests through the check together and compares the moments at which they were
 * parsed and priced. Both functions are spied on but still do their work, and all six share one
 * queue.
 */
import { Readable } from 'node:stream'
import { createTurns } from '@orvane-tavra/durable-rows'
import { expect, it, vi } from 'vitest'
import { pinnedTarget } from '../../gateway/guards/pinned-target.ts'
import { parseStrictJsonBody } from '../../gateway/guards/strict-json.ts'
import { quoteCloudRequest } from '../../gateway/prices/openrouter-costs.ts'
import { type CloudCall, checkCloudCall } from './check-cloud-call.ts'

vi.mock(import('../../gateway/guards/strict-json.ts'), { spy: true })
vi.mock(import('../../gateway/prices/openrouter-costs.ts'), { spy: true })

it('reads through one large request after the other, however many come at once', async () => {
  const body = Buffer.from(JSON.stringify({ model: 'gpt-5', max_tokens: 5, messages: Array(80_000).fill({}) }))
  const ticket = { routes: ['openai/chat/completions'], models: ['gpt-5'] }
  const inTurn = createTurns()
  const checks = Array.from({ length: 6 }, () => {
    const request = Object.assign(Readable.from([body]), { headers: { 'content-type': 'application/json' } })
    const call = { ticket, target: pinnedTarget('/openai/chat/completions'), request, usage: {} }
    return checkCloudCall(call as unknown as CloudCall, inTurn)
  })
  await Promise.all(checks)
  const read = vi.mocked(parseStrictJsonBody).mock.invocationCallOrder
  const priced = vi.mocked(quoteCloudRequest).mock.invocationCallOrder
  expect(priced).toHaveLength(6)
  // The check gives way between its steps, so without the queue several bodies could be parsed
  // before the first is priced. Entry 0 here is the second parse, which has to come after the
  // first pricing, and so on.
  for (const [nth, moment] of read.slice(1).entries()) expect(moment).toBeGreaterThan(priced[nth]!)
})
