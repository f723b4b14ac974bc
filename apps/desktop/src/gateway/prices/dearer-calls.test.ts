/*
 * Checks when `enter` lets a call go, makes it wait or refuses it, given fixed holds and a
 * callback for what is left. Calls under way and learnt prices live in `createDearerCalls`, so
 * each test makes its own.
 */
import { expect, it } from 'vitest'
import { createDearerCalls } from './dearer-calls.ts'
import { quoteRequest } from './request-bound.ts'

const HELD = 30_000_000
const COUNTS = { prompt_tokens: 1000, completion_tokens: 10 }

function aCall(changes: { limitId?: string; tier?: string } = {}) {
  const { limitId = 'ada codex', tier } = changes
  const request = { model: 'gpt-5', max_tokens: 1000, messages: [], service_tier: tier }
  const quoted = quoteRequest({ provider: 'openai', route: 'chat/completions', bytes: 1000, request })
  if (!quoted.ok) throw new Error(quoted.code)
  const ending = new AbortController()
  return { quote: quoted.quote, limitId, reserveNanos: HELD, signal: ending.signal, abort: () => ending.abort() }
}

/** Says whether a call may go already. */
async function goesNow(entered: Promise<void>): Promise<boolean> {
  // An `enter` that needn't wait settles in microtasks, which run before `setImmediate`. One that
  // waits yields false here but stays pending.
  return Promise.race([entered.then(() => true), new Promise<false>((done) => setImmediate(done, false))])
}

// What is left beside all holds, in holds, and how many of four calls go at once.
it.each<[string, { asked?: string; told?: string; tier?: string }, number, number]>([
  ['before any answer', {}, 0, 1],
  ['before any answer, with room for the dearest price', {}, 15, 4],
  ['after an answer at the listed price', { told: 'default' }, 0, 1],
  ['after one, with room for a dearer tier', { told: 'default' }, 4.5, 4],
  ['after one that had asked for that price', { asked: 'default', told: 'default' }, 4.5, 1],
  ['after one in a tier that nobody knows', { told: 'next' }, 4.5, 1],
  ['when each asks for the listed price', { tier: 'default' }, 0, 4],
])('lets calls go side by side if the limit holds whatever they cost: %s', async (_what, how, left, most) => {
  const { enter, charge, leave } = createDearerCalls()
  const first = aCall({ tier: how.asked })
  await enter(first, () => 0)
  // A call that names its tier teaches nothing, so after one that asked for `default` the next are
  // still reckoned at the dearest price.
  if (how.told) charge(first, COUNTS, { service_tier: how.told })
  leave(first)
  const calls = Array.from({ length: 4 }, () => aCall({ tier: how.tier }))
  // Each call enters before the next is tried. The sum leaves one out: at 1.5 holds beyond each,
  // four need 6 - 1.5 = 4.5, and a lone call needs 0.
  const going = await Promise.all(calls.map((call) => goesNow(enter(call, () => left * HELD))))
  expect(going.filter(Boolean)).toHaveLength(most)
})

it('lets a call wait for another one of its limit alone, until that has ended or the app has left', async () => {
  const { enter, charge, leave } = createDearerCalls()
  const first = aCall()
  await enter(first, () => 0)
  expect(await goesNow(enter(aCall({ limitId: 'ada orvane-code' }), () => 0))).toBe(true)

  const [next, given] = [aCall(), aCall()]
  const [entered, left] = [enter(next, () => 0), enter(given, () => 0)]
  // Wakes both waiters: this one is refused, while the other checks again and finds `first` still
  // under way.
  given.abort()
  await expect(left).rejects.toMatchObject({ code: 'gateway_interrupted' })
  expect(await goesNow(entered)).toBe(false)
  charge(first, COUNTS)
  leave(first)
  expect(await goesNow(entered)).toBe(true)
})

it('sends no call whose limit another one has used up in the meantime', async () => {
  const { enter } = createDearerCalls()
  // A lone call needs 0, which is more than -1, and with no other to wait for it is refused at
  // once.
  await expect(enter(aCall(), () => -1)).rejects.toMatchObject({ status: 429, code: 'gateway_busy' })
})
