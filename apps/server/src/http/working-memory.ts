/**
 * The memory for what requests are working on, such as a large body that was parsed or all grants of an account. It counts
 * until the answer is made. What the answer takes until its client has all of it counts in `held-memory.ts`.
 *
 * Dozens of such requests at once would fill the memory. So each group of callers can have a little at any time, which is all
 * that most people ever need. Beyond that, all groups together have only so much, and whoever needs more than is left waits.
 * Nobody comes before them then, or smaller requests would always be faster.
 */
import type { IncomingMessage } from 'node:http'
import { countedAs } from './callers.ts'
import { type Lines, letNextGoOn, nextInLine, waitInLine } from './lines.ts'

/** Enough for a thousand grants. */
const LITTLE_BYTES = 5_000_000
const MOST_BYTES = 250_000_000

export const { takeMemory, giveMemoryBack } = createWorkingMemory(LITTLE_BYTES, MOST_BYTES)

export function createWorkingMemory(little: number, most: number) {
  const taken = new WeakMap<IncomingMessage, number>()
  const takenByGroup = new Map<string, number>()
  const lines: Lines = new Map()
  /** What groups have beyond their little. */
  let beyond = 0

  /** To be called before a request begins to keep so many bytes. Completes when it may. */
  async function takeMemory(request: IncomingMessage, bytes: number) {
    const more = countBeyond(request, bytes)
    // Whoever has some already never waits: two such requests could wait for each other.
    const mayHaveIt = more === 0 || taken.has(request) || (lines.size === 0 && isLeft(more))
    if (mayHaveIt) count(request, bytes)
    else await waitInLine(lines, request, { caller: countedAs(request).group, bytes })
  }

  /** To be called once the request's answer is made. */
  function giveMemoryBack(request: IncomingMessage) {
    const bytes = taken.get(request)
    if (bytes === undefined) return
    count(request, -bytes)
    taken.delete(request)
    for (;;) {
      const next = nextInLine(lines)
      if (!next || !isLeft(countBeyond(next.request, next.bytes))) return
      count(next.request, next.bytes)
      letNextGoOn(lines)
    }
  }

  /** Whoever needs more than there is has all of it alone. */
  function isLeft(bytes: number) {
    return beyond === 0 || beyond + bytes <= most
  }

  /** Returns how much of it goes beyond the group's little. */
  function countBeyond(request: IncomingMessage, bytes: number) {
    const ofGroup = takenByGroup.get(countedAs(request).group) ?? 0
    return Math.max(0, ofGroup + bytes - little) - Math.max(0, ofGroup - little)
  }

  function count(request: IncomingMessage, bytes: number) {
    const { group } = countedAs(request)
    beyond += countBeyond(request, bytes)
    taken.set(request, (taken.get(request) ?? 0) + bytes)
    const ofGroup = (takenByGroup.get(group) ?? 0) + bytes
    if (ofGroup > 0) takenByGroup.set(group, ofGroup)
    else takenByGroup.delete(group)
  }

  return { takeMemory, giveMemoryBack }
}
