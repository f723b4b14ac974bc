/**
 * Lets everybody get their turn while somebody sends requests without end.
 *
 * The server does one thing at a time. In each round of the event loop it reads what has arrived on all connections, and
 * whoever has hundreds of them would fill the whole round. So each caller has a few milliseconds of it. What is left waits
 * for the next round, in which the others come first.
 *
 * All agents and machines of a person have one share, and so have all strangers. Within it, each credential, machine or
 * network gets its turn, however many requests another one has waiting.
 *
 * A request whose client leaves waits no longer and fails. Else clients that come and go could fill the memory.
 */
import type { IncomingMessage } from 'node:http'
import { ValidationError } from '../validate/checks.ts'
import { countedAs, type KnownCaller } from './callers.ts'

const SHARE_MS = 5

interface Share {
  since: number
  queues: Queues
}

/** Of each member of the group who has requests waiting. Whoever is next comes first. */
type Queues = Map<string, Queue>

/** Each entry lets one request go on. */
type Queue = (() => void)[]

/** By groups of callers, for this round of the event loop. */
const shares = new Map<string, Share>()

/**
 * To be called before a request is worked on. Returns a promise when the request has to wait. `caller` is for a request
 * that says whose it is, but has yet to prove it.
 */
export function takeTurn(request: IncomingMessage, caller?: KnownCaller): Promise<void> | undefined {
  const { group, member } = countedAs(request, caller)
  const share = shares.get(group)
  if (!share) {
    if (shares.size === 0) setImmediate(beginRound)
    shares.set(group, { since: performance.now(), queues: new Map() })
    return undefined
  }
  if (share.queues.size === 0 && performance.now() - share.since < SHARE_MS) return undefined
  return wait(request, share.queues, member, 'push')
}

/**
 * To be called between the parts of long work. Completes when the next part may begin.
 *
 * Work that has begun comes before the same member's other requests. If all went on side by side, what each of them holds
 * would fill the memory.
 */
export async function keepTurn(request: IncomingMessage): Promise<void> {
  const { group, member } = countedAs(request)
  const share = shares.get(group)
  if (!share) await takeTurn(request)
  else if (performance.now() - share.since >= SHARE_MS) await wait(request, share.queues, member, 'unshift')
}

function wait({ socket }: IncomingMessage, queues: Queues, member: string, enter: 'push' | 'unshift'): Promise<void> {
  const queue = queues.get(member) ?? []
  queues.set(member, queue)
  return new Promise((resolve, reject) => {
    queue[enter](goOn)
    socket.once('close', leave)

    function goOn() {
      socket.off('close', leave)
      resolve()
    }

    function leave() {
      queue.splice(queue.indexOf(goOn), 1)
      if (queue.length === 0) queues.delete(member)
      reject(new ValidationError('the request broke off'))
    }
  })
}

function beginRound() {
  const since = performance.now()
  for (const [group, share] of shares) {
    const [next] = share.queues
    if (next) letOneGoOn(share.queues, next)
    else shares.delete(group)
    // How long the request takes is only known afterwards, so the others behind it wait for the next round.
    share.since = since
  }
  if (shares.size > 0) setImmediate(beginRound)
}

function letOneGoOn(queues: Queues, [member, queue]: [string, Queue]) {
  queue.shift()?.()
  // Removed and added again, so that it moves to the end.
  queues.delete(member)
  if (queue.length > 0) queues.set(member, queue)
}
