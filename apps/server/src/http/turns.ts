/**
 * Lets everybody get their turn while somebody sends requests without end.
 *
 * The server does one thing at a time. In each round of the event loop it reads what has arrived on all connections, and
 * whoever has hundreds of them would fill the whole round. So each caller has a few milliseconds of it. What is left waits
 * for the next round, in which those who have had the least time come first.
 *
 * Hundreds of callers can fill a round too. But the event loop takes in only one new connection in each round, and people
 * whose browsers have yet to connect would wait for minutes. So a round ends for everybody after a while, and while
 * connections come in, they come before the next one.
 *
 * All agents and machines of a person have one share, and so have all strangers. Within it, each credential, machine or
 * network gets its turn, however many requests another one has waiting.
 */
import type { IncomingMessage } from 'node:http'
import { countedAs, type KnownCaller } from './callers.ts'
import { type Lines, letNextGoOn, waitInLine } from './lines.ts'

/** The most that a group of callers has of a round. */
const SHARE_MS = 5
/** After this time no further request goes on in a round. */
const ROUND_MS = 5
/** For so long the waiting requests of a group go on together, such as those that a page sends at once. */
const TOGETHER_MS = 1
/** For so long new connections come before the next round. */
const CONNECTING_MS = 20
/**
 * Whoever comes anew counts as if they had had so much less time than the others. Most people want little, and needn't wait
 * behind the longest changes of many.
 */
const HEAD_START_MS = 100

interface Share {
  /** When the group's last turn began. */
  since: number
  /** How much time the group has had. Whoever has had the least comes first. */
  had: number
  /** The requests of each member of the group. */
  lines: Lines
}

/** By groups that wait for a turn, had one in this round of the event loop, or have yet to get their head start back. */
const shares = new Map<string, Share>()
let roundSince = 0
/** How much time each group that waits has had at least. */
let least = 0
/** When the last round ended, and whether a connection has come in since then. */
let roundEndedAt = 0
let hasConnected = false
/** Whose time is running, and since when. */
let running: Share | undefined
let runningSince = 0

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
  const share = shares.get(group) ?? { since: 0, had: least - HEAD_START_MS, lines: new Map() }
  shares.set(group, share)
  const hadNone = share.since < roundSince
  const mayGoOn = hadNone ? now - roundSince < ROUND_MS : now - share.since < SHARE_MS
  if (share.lines.size > 0 || !mayGoOn) return waitInLine(share.lines, request, { caller: member })
  if (hadNone) share.since = now
  countTime(now, share)
}

/**
 * To be called between the parts of long work. Returns a promise when the next part has to wait.
 *
 * Work that has begun comes before the same member's other requests. If all went on side by side, none would be done soon.
 */
export function keepTurn(request: IncomingMessage): Promise<void> | undefined {
  const { group, member } = countedAs(request)
  const share = shares.get(group)
  if (!share) return takeTurn(request)
  if (performance.now() - share.since < SHARE_MS) return undefined
  return waitInLine(share.lines, request, { caller: member, isFirst: true })
}

/** Ends the time that is running, and begins that of the group whose turn it is. */
function countTime(now: number, next?: Share) {
  if (running) running.had += now - runningSince
  running = next
  runningSince = now
}

/** To be called for each new connection. There are probably more: the event loop takes in only one of them at a time. */
export function noteConnection() {
  hasConnected = true
}

function beginRound() {
  const now = performance.now()
  countTime(now)
  if (hasConnected && now - roundEndedAt < CONNECTING_MS) {
    hasConnected = false
    setImmediate(beginRound)
    return
  }
  roundSince = now
  const waiting = [...shares.values()].filter(({ lines }) => lines.size > 0).sort((a, b) => a.had - b.had)
  if (waiting[0]) least = Math.max(least, waiting[0].had)
  for (const [group, { lines, had }] of shares) {
    if (lines.size === 0 && (had <= least - HEAD_START_MS || waiting.length === 0)) shares.delete(group)
  }
  letGroupsGoOn(waiting.values())
}

/** Lets one request after another go on until all groups have had their turn or the round is over. */
function letGroupsGoOn(left: Iterator<Share, undefined>, last?: Share) {
  const now = performance.now()
  const goesOn = last && last.lines.size > 0 && now - last.since < TOGETHER_MS
  const share = now - roundSince >= ROUND_MS ? undefined : goesOn ? last : left.next().value
  countTime(now, share)
  if (!share) {
    roundEndedAt = now
    if (shares.size > 0) setImmediate(beginRound)
    return
  }
  if (!goesOn) share.since = now
  letNextGoOn(share.lines)
  // How long the request takes is known once nothing is left to do for it at this moment.
  queueMicrotask(() => process.nextTick(letGroupsGoOn, left, share))
}
