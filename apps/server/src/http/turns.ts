/**
 * Lets everybody get their turn while somebody sends requests without end.
 *
 * The server does one thing at a time. In each round of the event loop it reads what has arrived on all connections, and
 * whoever has hundreds of them would fill the whole round. So each caller has a few milliseconds of it. What is left waits
 * for the next round, in which the others come first.
 *
 * Hundreds of callers can fill a round too. But the event loop takes in only one new connection in each round, and people
 * whose browsers have yet to connect would wait for minutes. So a round ends for everybody after a while, and the next one
 * goes on where it ended.
 *
 * All agents and machines of a person have one share, and so have all strangers. Within it, each credential, machine or
 * network gets its turn, however many requests another one has waiting.
 *
 * A request whose client leaves waits no longer and fails. Else clients that come and go could fill the memory.
 */
import type { IncomingMessage } from 'node:http'
import type { Steps } from '../lib/steps.ts'
import { ValidationError } from '../validate/checks.ts'
import { countedAs, type KnownCaller } from './callers.ts'

/** The most that a group of callers has of a round. */
const SHARE_MS = 5
/** After this time no further request goes on in a round. */
const ROUND_MS = 5
/** For so long the waiting requests of a group go on together, such as those that a page sends at once. */
const TOGETHER_MS = 1

interface Share {
  /** When the group's last turn began. For a group that has had none, a moment before the round in which it came. */
  since: number
  queues: Queues
}

/** Of each member of the group who has requests waiting. Whoever is next comes first. */
type Queues = Map<string, Queue>

/** Each entry lets one request go on. */
type Queue = (() => void)[]

/** By groups that have had a turn in this round of the event loop, or wait for one. */
const shares = new Map<string, Share>()
let roundSince = 0

/**
 * To be called before a request is worked on. Returns a promise when the request has to wait. `caller` is for a request
 * that says whose it is, but has yet to prove it.
 */
export function takeTurn(request: IncomingMessage, caller?: KnownCaller): Promise<void> | undefined {
  const { group, member } = countedAs(request, caller)
  const now = performance.now()
  if (shares.size === 0) {
    roundSince = now
    setImmediate(beginRound)
  }
  const share = shares.get(group)
  if (!share) {
    const isRoundOver = now - roundSince >= ROUND_MS
    const queues: Queues = new Map()
    shares.set(group, { since: isRoundOver ? roundSince - 1 : now, queues })
    return isRoundOver ? wait(request, queues, member, 'push') : undefined
  }
  if (share.queues.size === 0 && now - share.since < SHARE_MS) return undefined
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

/** Does long work step by step, and keeps the request's turn between the steps. */
export async function inTurns<Result>(request: IncomingMessage, steps: Steps<Result>): Promise<Result> {
  try {
    for (;;) {
      const step = steps.next()
      if (step.done) return step.value
      await keepTurn(request)
    }
  } finally {
    // The client may have left. What the work has begun is cleared away.
    steps.return(undefined as Result)
  }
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
  roundSince = performance.now()
  for (const [group, { queues }] of shares) if (queues.size === 0) shares.delete(group)
  letGroupsGoOn([...shares.values()].sort((a, b) => a.since - b.since).values())
}

/** Lets one request after another go on until all groups have had their turn or the round is over. */
function letGroupsGoOn(left: Iterator<Share, undefined>, last?: Share) {
  const now = performance.now()
  const goesOn = last && last.queues.size > 0 && now - last.since < TOGETHER_MS
  const share = now - roundSince >= ROUND_MS ? undefined : goesOn ? last : left.next().value
  if (!share) {
    if (shares.size > 0) setImmediate(beginRound)
    return
  }
  if (!goesOn) share.since = now
  letOneGoOn(share.queues)
  // How long the request takes is known once nothing is left to do for it at this moment.
  queueMicrotask(() => process.nextTick(letGroupsGoOn, left, share))
}

function letOneGoOn(queues: Queues) {
  const [next] = queues
  if (!next) return
  const [member, queue] = next
  queue.shift()?.()
  // Removed and added again, so that it moves to the end.
  queues.delete(member)
  if (queue.length > 0) queues.set(member, queue)
}
