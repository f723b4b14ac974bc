import type { IncomingMessage } from 'node:http'
import { expect, it } from 'vitest'
import { noteCaller, type Principal } from './callers.ts'
import { keepTurn, takeTurn } from './turns.ts'

function aRequestOf(userId: string, kind: Principal['kind'] = 'user'): IncomingMessage {
  const request = {} as IncomingMessage
  noteCaller(request, { kind, userId })
  return request
}

const strangersRequest = () => ({}) as IncomingMessage

/** Does what a slow write to the disk does to the server. */
function workFor(ms: number) {
  const end = performance.now() + ms
  while (performance.now() < end);
}

/** Lets requests arrive in one round of the event loop. Returns when all are handled. */
async function arriveTogether(requests: readonly (() => Promise<void>)[]) {
  const handled: Promise<void>[] = []
  for (const handle of requests) {
    handled.push(handle())
    // What has arrived on one connection is handled before the next connection is read, all in the same round.
    for (let i = 0; i < 3; i++) await null
  }
  await Promise.all(handled)
}

it.each([
  ['an agent', () => aRequestOf('ada', 'agent')],
  ['strangers, who count as one', strangersRequest],
])('whoever has had their share of a round waits, and the others come first: %s', async (_who, aFloodingRequest) => {
  const done: string[] = []
  const handle = (who: string, request: IncomingMessage) => async () => {
    await takeTurn(request)
    workFor(6)
    done.push(who)
  }
  const flood = Array.from({ length: 4 }, () => handle('flood', aFloodingRequest()))
  await arriveTogether([...flood, handle('bob', aRequestOf('bob')), handle('ada', aRequestOf('ada'))])
  expect(done).toEqual(['flood', 'bob', 'ada', 'flood', 'flood', 'flood'])
})

it('short requests of one caller need not wait', () => {
  const requests = Array.from({ length: 16 }, () => aRequestOf('eve'))
  expect(requests.map((request) => takeTurn(request))).toEqual(requests.map(() => undefined))
})

it('long work lets others come first after each part, and is finished before the same caller’s next begins', async () => {
  const done: string[] = []
  const handle = (who: string, parts: number) => async () => {
    const request = aRequestOf(who, 'agent')
    await takeTurn(request)
    for (let part = 1; part <= parts; part++) {
      workFor(6)
      done.push(`${who} ${part}`)
      if (part < parts) await keepTurn(request)
    }
  }
  await arriveTogether([handle('eve', 3), handle('eve', 2), handle('bob', 1)])
  expect(done).toEqual(['eve 1', 'bob 1', 'eve 2', 'eve 3', 'eve 1', 'eve 2'])
})
