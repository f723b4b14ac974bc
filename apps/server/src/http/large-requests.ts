/**
 * Requests that can be so large that several at once would fill the memory: parsed, a body takes some times what it was. So
 * they are worked on one after the other, in the order in which they have arrived. Those that wait hold only their bodies.
 */
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { ValidationError } from '../validate/checks.ts'
import type { Answer } from './answers.ts'
import type { ApiRequest } from './api-request.ts'
import { isParsedInSteps, parseBody, readBytes } from './bodies.ts'
import { countedAs } from './callers.ts'
import { hold } from './held-memory.ts'

/** Completes when no large request is left. */
let allDone = Promise.resolve()

/** Reads the body of a signed-in caller, checks the caller again, and works on it. */
export async function withLargeJson(
  { request, authenticate }: ApiRequest,
  maxBytes: number,
  work: (body: unknown) => Answer | Promise<Answer>,
): Promise<Answer> {
  const body = await readBytes(request, maxBytes)
  async function goOn() {
    const value = await parseBody(request, body)
    authenticate()
    // The answer repeats records of the body.
    return { ...(await work(value)), keeps: body.length }
  }
  return isParsedInSteps(body) ? afterOthers(request, body, goOn) : goOn()
}

async function afterOthers(request: IncomingMessage, body: Buffer, work: () => Promise<Answer>): Promise<Answer> {
  const { socket } = request
  const { group } = countedAs(request)
  const earlier = allDone
  const { promise: done, resolve: end } = Promise.withResolvers<void>()
  // One that leaves while it waits doesn't let the next one begin.
  allDone = earlier.then(() => done)
  const waiting = new AbortController()
  const left = once(socket, 'close', { signal: waiting.signal }).then(() => {
    throw new ValidationError('the request broke off')
  })
  try {
    hold(socket, body.length, group)
    await Promise.race([earlier, left])
    hold(socket, 0, group)
    waiting.abort()
    return await work()
  } finally {
    end()
  }
}
