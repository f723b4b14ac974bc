/**
 * Lets everybody get their turn while somebody sends requests without end.
 *
 * The server does one thing at a time. In each round of the event loop it reads what has arrived on all connections, and
 * whoever has hundreds of them would fill the whole round. So each caller has a few milliseconds of it. What is left waits
 * for a later round, in which the others come first.
 *
 * Hundreds of callers can fill a round too, with one request each. The event loop takes in one new connection in each
 * round, so people whose browsers have yet to connect would then wait for minutes. So a round ends for everybody after a
 * while, and while several groups wait, each round lets one request of one group go on.
 *
 * All agents and machines of a person have one share, and so have all strangers. Within it, each credential, machine or
 * network gets its turn, however many requests another one has waiting.
 *
 * A request whose client leaves waits no longer and fails. Else clients that come and go could fill the memory.
 */
import type { IncomingMessage } from 'node:http'
import { ValidationError } from '../validate/checks.ts'
import { countedAs, type KnownCaller } from './callers.ts'

/** What a group of callers has of a round. */
const SHARE_MS = 5
const ROUND_MS = 20

/** Of each member of the group who has requests waiting. Whoever is next comes first. */
type Queues = Map<string, Queue>

/** Each entry lets one request go on. */
type Queue = (() => void)[]

let roundSince = 0
/** The groups that have had a turn in this round, and since when. They come last in the next one. */
const begun = new Map<string, number>()
/** Of each group that has requests waiting. Whoever is next comes first. */
const waiting = new Map<string, Queues>()
/** The group whose waiting requests go on now, and since when. It stays the next one until it has had its share. */
let served = { group: '', since: 0 }

/**
 * To be called before a request is worked on. Returns a promise when the request has to wait. `caller` is for a request
 * that says whose it is, but has yet to prove it.
 */
export function takeTurn(request: IncomingMessage, caller?: KnownCaller): Promise<void> | undefined {
  const { group, member } = countedAs(request, caller)
  const now = performance.now()
  if (begun.size === 0 && waiting.size === 0) {
    roundSince = now
    setImmediate(beginRound)
  }
  if (waiting.has(group) || !hasTimeLeft(group, now)) return wait(request, group, member, 'push')
  if (!begun.has(group)) begun.set(group, now)
  return undefined
}

function hasTimeLeft(group: string, now: number): boolean {
  const since = begun.get(group)
  if (since !== undefined) return now - since < SHARE_MS
  return waiting.size < 2 && now - roundSince < ROUND_MS
}

/**
 * To be called between the parts of long work. Completes when the next part may begin.
 *
 * Work that has begun comes before the same member's other requests. If all went on side by side, what each of them holds
 * would fill the memory.
 */
export async function keepTurn(request: IncomingMessage): Promise<void> {
  const { group, member } = countedAs(request)
  const isKnown = begun.has(group) || waiting.has(group)
  if (!isKnown) await takeTurn(request)
  else if (performance.now() - (begun.get(group) ?? roundSince) >= SHARE_MS) {
    await wait(request, group, member, 'unshift')
  }
}

function wait({ socket }: IncomingMessage, group: string, member: string, enter: 'push' | 'unshift'): Promise<void> {
  const queues: Queues = waiting.get(group) ?? new Map()
  const queue = queues.get(member) ?? []
  waiting.set(group, queues.set(member, queue))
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
      if (queues.size === 0) waiting.delete(group)
      reject(new ValidationError('the request broke off'))
    }
  })
}

function beginRound() {
  roundSince = performance.now()
  for (const group of begun.keys()) {
    const hasShareLeft = group === served.group && roundSince - served.since < SHARE_MS
    if (!hasShareLeft) moveToEnd(waiting, group)
  }
  begun.clear()
  const [next] = waiting
  if (!next) return
  // How long the request takes is only known afterwards, so all others wait for the next round.
  letOneGoOn(...next)
  setImmediate(beginRound)
}

function letOneGoOn(group: string, queues: Queues) {
  const [[member, queue] = ['', []]] = queues
  queue.shift()?.()
  if (queue.length > 0) moveToEnd(queues, member)
  else queues.delete(member)
  if (queues.size === 0) waiting.delete(group)
  begun.set(group, roundSince)
  if (group !== served.group) served = { group, since: roundSince }
}

function moveToEnd<Key, Value>(entries: Map<Key, Value>, key: Key) {
  const value = entries.get(key)
  if (value === undefined) return
  entries.delete(key)
  entries.set(key, value)
}
