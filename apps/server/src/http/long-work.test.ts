import type { IncomingMessage } from 'node:http'
import { Socket } from 'node:net'
import { Readable } from 'node:stream'
import { setTimeout as pause, setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { readBytes } from './bodies.ts'
import { noteCaller } from './callers.ts'

vi.mock('node:timers/promises', async (original) => {
  const timers = await original<typeof import('node:timers/promises')>()
  const pause: typeof timers.setTimeout = async (ms = 0, value, options) => {
    const passed = await timers.setTimeout(ms, value, options)
    passedMs += ms
    return passed as NonNullable<typeof value>
  }
  return { ...timers, setTimeout: vi.fn(pause) }
})

/** No other time passes. */
let passedMs = 0

beforeEach(() => {
  passedMs = 0
  vi.spyOn(performance, 'now').mockImplementation(() => passedMs)
  vi.spyOn(process, 'threadCpuUsage').mockImplementation((before) => ({ user: before ? workMs * 1000 : 0, system: 0 }))
})

afterEach(() => void vi.restoreAllMocks())

let workMs = 0

/** Sends a body, and works on it for as long. Returns for how long it had to rest before. */
async function work(userId: string, size: number, ms: number, socket = new Socket()) {
  const arriving = Object.assign(Readable.from([Buffer.alloc(size)]), { headers: {}, socket })
  const request = arriving as unknown as IncomingMessage
  noteCaller(request, { kind: 'user', userId })
  vi.mocked(pause).mockClear()
  await readBytes(request, 2_000_000)
  workMs = ms
  await setImmediate()
  return vi.mocked(pause).mock.calls[0]?.[0] ?? 0
}

it('whoever has held everybody up for a second waits with their next large request, and nobody else', async () => {
  for (let times = 1; times <= 2; times++) expect(await work('ada', 200_000, 505)).toBe(0)
  const refusal = 'There were too many large changes. Try again in'
  passedMs = -20_000
  await expect(work('ada', 200_000, 0)).rejects.toThrow(refusal)
  expect(await work('ada', 1000, 0)).toBe(0)
  expect(await work('bob', 200_000, 0)).toBe(0)

  const socket = new Socket()
  passedMs = 500
  const waiting = work('ada', 200_000, 0, socket)
  setTimeout(() => socket.destroy(), 20)
  await expect(waiting).rejects.toThrow('the request broke off')

  expect(await work('ada', 200_000, 0)).toBe(500)
})

it('quick work never has to wait, however much of it there is', async () => {
  for (let times = 1; times <= 200; times++) await work('cleo', 200_000, 79)
  expect(await work('cleo', 200_000, 0)).toBe(0)
})

it('what others do just afterwards isn’t counted for the one who sent the request', async () => {
  for (let times = 1; times <= 11; times++) {
    const others = setImmediate().then(() => {
      workMs = 501
    })
    const sent = work('dan', 200_000, 0)
    await others
    expect(await sent).toBe(0)
  }
})
