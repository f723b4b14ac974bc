/**
 * Lines in which requests wait.
 *
 * Each caller has a line, and the lines take turns. A request whose client leaves waits no longer and fails. Else clients
 * that come and go could fill the memory.
 */
import type { IncomingMessage } from 'node:http'
import { ValidationError } from '../validate/checks.ts'

interface Waiting {
  request: IncomingMessage
  /** What it will keep in memory. */
  bytes: number
  goOn: () => void
}

/** By callers. Whoever is next comes first, and so does each one's next request. */
export type Lines = Map<string, Waiting[]>

interface Place {
  caller: string
  bytes?: number
  /** Before the caller's other requests. */
  isFirst?: boolean
}

/** Completes when the request may go on. */
export function waitInLine(
  lines: Lines,
  request: IncomingMessage,
  { caller, bytes = 0, isFirst = false }: Place,
): Promise<void> {
  const { socket } = request
  return new Promise((resolve, reject) => {
    // If the client has gone already, nothing would tell of it any more.
    if (socket.destroyed) return reject(brokenOff())
    const line = lines.get(caller) ?? []
    const waiting = { request, bytes, goOn }
    lines.set(caller, line)
    if (isFirst) line.unshift(waiting)
    else line.push(waiting)
    socket.once('close', leave)

    function goOn() {
      socket.off('close', leave)
      resolve()
    }

    function leave() {
      line.splice(line.indexOf(waiting), 1)
      if (line.length === 0) lines.delete(caller)
      reject(brokenOff())
    }
  })
}

export function nextInLine(lines: Lines): Waiting | undefined {
  return lines.values().next().value?.[0]
}

/** Lets the next request go on. After it, the other callers have their turn. */
export function letNextGoOn(lines: Lines) {
  const [next] = lines
  if (!next) return
  const [caller, line] = next
  line.shift()?.goOn()
  // Removed and added again, so that it moves to the end.
  lines.delete(caller)
  if (line.length > 0) lines.set(caller, line)
}

function brokenOff() {
  return new ValidationError('the request broke off')
}
