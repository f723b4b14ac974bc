import type { IncomingMessage } from 'node:http'
import { expect, it } from 'vitest'
import { noteCaller, type Principal } from './callers.ts'
import { takeTurn } from './turns.ts'

function aRequestOf(userId: string, kind: Principal['kind'] = 'user'): IncomingMessage {
  const request = {} as IncomingMessage
  noteCaller(request, { kind, userId })
  return request
}

/** Does what a slow write to the disk does to the server. */
function workFor(ms: number) {
  const end = performance.now() + ms
  while (performance.now() < end);
}

it('whoever has had their share of a round waits, and the others come first', async () => {
  const done: string[] = []
  async function handle(who: string, request: IncomingMessage) {
    await takeTurn(request)
    workFor(6)
    done.push(who)
  }
  const requests = [...Array.from({ length: 4 }, () => ['agent', 'agent'] as const), ['bob'], ['ada']] as const
  const handled: Promise<void>[] = []
  for (const [who, kind] of requests) {
    handled.push(handle(who, aRequestOf(who === 'agent' ? 'ada' : who, kind)))
    // What has arrived on one connection is handled before the next connection is read, all in the same round.
    for (let i = 0; i < 3; i++) await null
  }
  await Promise.all(handled)
  expect(done).toEqual(['agent', 'bob', 'ada', 'agent', 'agent', 'agent'])
})

it('short requests of one caller need not wait, and strangers never do', () => {
  const requests = Array.from({ length: 16 }, () => aRequestOf('eve'))
  expect(requests.map(takeTurn)).toEqual(requests.map(() => undefined))
  expect(takeTurn({} as IncomingMessage)).toBeUndefined()
})
