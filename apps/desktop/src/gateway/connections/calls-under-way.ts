/**
 * The places for calls under way: 4 for each connection, 16 in all.
 *
 * A call keeps its place until it has been charged and recorded, which is a moment after its app has the answer. An app that
 * sends its next call at once would find no place, so a new call waits up to a second for one.
 */
import type { ServerResponse } from 'node:http'
import { setTimeout as pause } from 'node:timers/promises'
import { refusal, refuse } from '../gateway-error.ts'

export interface CallPlace {
  /** Aborted when the call has to end. */
  signal: AbortSignal
  abort(): void
  /** Says that the call has been counted. */
  begin(): void
  leave(): void
}

interface Call {
  connectionId: string
  ending: AbortController
  hasBegun: boolean
}

const MAX_CALLS = 16
const MAX_PER_CONNECTION = 4

export type CallsUnderWay = ReturnType<typeof createCallsUnderWay>

/** A call waits for a place for `placeWaitMs`. */
export function createCallsUnderWay(placeWaitMs: number) {
  const calls = new Set<Call>()
  let placeLeft = Promise.withResolvers<void>()

  function hasPlaceFor(connectionId: string, most: number): boolean {
    return calls.size < MAX_CALLS && callsOf(connectionId).length < most
  }

  function callsOf(connectionId: string): Call[] {
    return [...calls].filter((call) => call.connectionId === connectionId)
  }

  /** `response` shows whether the app still waits. One that calls and leaves, again and again, mustn't fill the queue. */
  async function enter(
    connectionId: string,
    response: Pick<ServerResponse, 'destroyed'>,
    most = MAX_PER_CONNECTION,
  ): Promise<CallPlace> {
    const deadline = performance.now() + placeWaitMs
    for (;;) {
      if (response.destroyed) refuse(423, 'gateway_interrupted')
      if (hasPlaceFor(connectionId, most)) return place(connectionId)
      const waitMs = deadline - performance.now()
      if (waitMs <= 0) refuse(429, 'gateway_busy')
      await Promise.race([placeLeft.promise, pause(waitMs, undefined, { ref: false })])
    }
  }

  function place(connectionId: string): CallPlace {
    const call: Call = { connectionId, ending: new AbortController(), hasBegun: false }
    calls.add(call)
    return {
      signal: call.ending.signal,
      abort: () => call.ending.abort(),
      begin() {
        call.hasBegun = true
      },
      leave() {
        calls.delete(call)
        placeLeft.resolve()
        placeLeft = Promise.withResolvers()
      },
    }
  }

  return {
    enter,
    has: (connectionId: string) => callsOf(connectionId).length > 0,
    count: () => calls.size,
    hasBegun: (connectionId: string) => callsOf(connectionId).some((call) => call.hasBegun),
    /** Ends the calls of one connection, or all of them. Whatever fails by that, the call was ended by its owner. */
    abort(connectionId?: string) {
      const reason = refusal(423, 'gateway_interrupted')
      for (const call of connectionId === undefined ? calls : callsOf(connectionId)) call.ending.abort(reason)
    },
    /** Completes once every call has been charged and recorded. */
    async done(): Promise<void> {
      while (calls.size > 0) await placeLeft.promise
    },
  }
}
