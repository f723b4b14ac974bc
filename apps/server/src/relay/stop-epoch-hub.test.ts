/*
 * Tests StopEpochHub with fake timers, a clock moved by hand and a plain object that holds the
 * epochs. Requests start through `read`, and their promises are kept while a test changes an
 * epoch, wakes an account, lets time pass or closes a connection. `answerOf` then tells an
 * answered request from a waiting one. Each test has to end the waits it began, because no timer
 * may be left afterwards.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { aClock } from '../../test/clock.ts'
import { refusal } from '../accounts/test/an-account-service.ts'
import { StopEpochHub } from './stop-epoch-hub.ts'

let epochs: Record<string, number>
let clock: ReturnType<typeof aClock>
let hub: StopEpochHub
beforeEach(() => {
  // Only the waits run on these timers. The count of reads in a minute uses `clock`, so moving one
  // doesn't move the other.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  epochs = { ada: 4, bob: 4 }
  clock = aClock()
  hub = new StopEpochHub({ readEpoch: (accountId) => epochs[accountId] ?? 0, now: clock.now })
})
afterEach(() => {
  // Has to come before the real timers return, as it counts fake ones. A wait that ended without
  // clearing its timer would show up here.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

const aClient = () => Object.assign(new EventEmitter(), { destroyed: false })
const read = (accountId = 'ada', since = 4, client = aClient()) => hub.read(accountId, { wait: 25_000, since }, client)

/** Returns the answer, or "waits" while there is none. */
const answerOf = (asked: Promise<number>) => Promise.race([asked, Promise.resolve().then(() => 'waits')])

// A string is the expected error, an object the expected result. In the fifth-last valid form,
// "wait=01" becomes 1 second, thus 1000 ms, and of two `since` values the first counts. Sixteen
// digits are refused because 15 is the most that `parse` takes, which keeps the number exact.
it.each([
  ['', { wait: 0, since: 0 }],
  ['other=1', { wait: 0, since: 0 }],
  ['wait=25&since=3', { wait: 25_000, since: 3 }],
  ['wait=01&since=0&since=x', { wait: 1000, since: 0 }],
  ['wait=5', 'wait and since must be given together as whole numbers'],
  ['since=5', 'wait and since must be given together as whole numbers'],
  ['wait=1.5&since=0', 'wait and since must be given together as whole numbers'],
  [`wait=1&since=${'9'.repeat(16)}`, 'wait and since must be given together as whole numbers'],
  ['wait=0&since=0', 'wait must be 1 to 25 seconds'],
  ['wait=26&since=0', 'wait must be 1 to 25 seconds'],
])('reads the question "%s"', (parameters, question) => {
  const parse = () => StopEpochHub.parse(new URLSearchParams(parameters))
  if (typeof question === 'string') expect(parse).toThrow(question)
  else expect(parse()).toEqual(question)
})

it('answers at once where the client has missed a stop, and else with the next one of its own account', async () => {
  expect(await answerOf(read('ada', 3))).toBe(4)
  const [ada, bob] = [read('ada'), read('bob')]
  // `wake` passes no number on: `read` looks the epoch up again after its wait, so the new value
  // has to be in place by then.
  epochs.ada = 5
  hub.wake('ada')
  expect(await ada).toBe(5)
  expect(await answerOf(bob)).toBe('waits')
  // Bob's wait runs out here, and he gets the unchanged 4.
  vi.advanceTimersByTime(25_000)
  expect(await bob).toBe(4)
})

it('lets eight requests of an account wait, and a client that leaves makes room', async () => {
  const client = aClient()
  // One and seven make eight, the default limit. Each `read` runs up to its wait before it returns
  // a promise, so all eight places are taken when the ninth asks.
  const waits = [read('ada', 4, client), ...Array.from({ length: 7 }, () => read())]
  await expect(read()).rejects.toMatchObject({ statusCode: 429, code: 'too_many_waiters' })
  client.emit('close')
  expect(await waits[0]).toBe(4)
  waits.push(read())
  // One that has left before its wait began takes no room.
  expect(await read('ada', 4, Object.assign(aClient(), { destroyed: true }))).toBe(4)
  // The places are full again: seven were left after the close, and the `read` pushed above took
  // the eighth.
  await expect(read()).rejects.toThrow('too many open stop-epoch waits')

  hub.closeAll()
  expect(await Promise.all(waits)).toEqual(waits.map(() => 4))
  expect(client.listenerCount('close')).toBe(0)
  // A closing server lets nobody begin to wait either.
  expect(await answerOf(read())).toBe(4)
})

it('lets an account read 600 times in a minute', () => {
  for (let count = 0; count < 600; count++) hub.hit('ada')
  const tooMany = '429 rate_limited: too many stop-epoch reads, try again shortly'
  // The 601st read within the minute is refused, while Bob's first passes because each account has
  // its own count.
  expect([refusal(() => hub.hit('ada')), refusal(() => hub.hit('bob'))]).toEqual([tooMany, 'accepted'])
  clock.advance(60_000)
  expect(refusal(() => hub.hit('ada'))).toBe('accepted')
})
