/**
 * Lets everybody get their turn while somebody sends requests without end.
 *
 * The server does one thing at a time. In each round of the event loop it reads what has arrived on all connections, and
 * whoever has hundreds of them would fill the whole round. So each caller has a few milliseconds of it. What is left waits
 * for the next round, in which the others come first.
 *
 * Callers who haven't proven who they are count as one.
 */
import type { IncomingMessage } from 'node:http'
import { type KnownCaller, knownCaller } from './callers.ts'

const SHARE_MS = 5

interface Share {
  since: number
  /** Each entry lets one request go on. */
  waiting: (() => void)[]
}

/** By callers, for this round of the event loop. */
const shares = new Map<string, Share>()

/**
 * To be called before a request is worked on. Returns a promise when the request has to wait. `caller` is for a request
 * that says whose it is, but has yet to prove it.
 */
export function takeTurn(request: IncomingMessage, caller = knownCaller(request)): Promise<void> | undefined {
  const key = keyOf(caller)
  const share = shares.get(key)
  if (!share) {
    if (shares.size === 0) setImmediate(beginRound)
    shares.set(key, { since: performance.now(), waiting: [] })
    return undefined
  }
  if (share.waiting.length === 0 && performance.now() - share.since < SHARE_MS) return undefined
  return new Promise((resolve) => share.waiting.push(resolve))
}

/**
 * To be called between the parts of long work. Completes when the next part may begin.
 *
 * Work that has begun comes before the caller's other requests. If all went on side by side, what each of them holds would
 * fill the memory.
 */
export async function keepTurn(request: IncomingMessage): Promise<void> {
  const share = shares.get(keyOf(knownCaller(request)))
  if (!share) await takeTurn(request)
  else if (performance.now() - share.since >= SHARE_MS) {
    await new Promise<void>((resolve) => share.waiting.unshift(resolve))
  }
}

function keyOf(caller: KnownCaller | undefined): string {
  if (!caller) return 'strangers'
  // A person's requests never wait for those of their agents: one of them may be the order to stop them.
  return `${caller.kind === 'user' ? 'user' : 'agents'} ${caller.userId}`
}

function beginRound() {
  const since = performance.now()
  for (const [key, share] of shares) {
    const goOn = share.waiting.shift()
    if (goOn) goOn()
    else shares.delete(key)
    // How long the request takes is only known afterwards, so the others behind it wait for the next round.
    share.since = since
  }
  if (shares.size > 0) setImmediate(beginRound)
}
