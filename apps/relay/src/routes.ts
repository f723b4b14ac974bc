/**
 * Which PC line an agent gets.
 *
 * - A PC keeps one free line for each of its routes, and opens another as soon as an agent has taken that one. If a
 *   second free one comes, the first is most likely dead, and ends.
 * - An agent takes a line with its first bytes, so one that says nothing takes none. While the PC's lines are busy, or
 *   between two, it waits.
 * - A route is there for as long as its PC has a line, and some seconds longer. So agents that ask for other routes leave
 *   nothing behind, and hear at once that nobody serves them.
 */
import { RELAY_REFUSAL_CODE } from '@orvane-tavra/tavra-agent/relay-stream'
import type { Line } from './line.ts'

/** Tells an agent that it has said nothing. */
const SILENT = 4408
/** Tells one end that the other has gone without taking leave. */
const OTHER_END_GONE = 1001

const AGENT_WAIT_MS = 10_000
/** A PC whose agents fail their handshakes waits up to 5 s before it opens the next line. */
const PC_AWAY_MS = 8000
const MAX_WAITING_AGENTS = 64
/** More than a PC has lines. Another program could open them without end. */
const MAX_PAIRS = 8
/** An agent's TLS client says less than this before it has heard anything. */
const MAX_FIRST_BYTES = 64 * 1024
const MAX_FIRST_FRAMES = 16

interface Route {
  free: Line | undefined
  /** All lines of the PC that are open. */
  pcLines: Set<Line>
  /** How many agents have a line, or had one and either end isn't closed yet. */
  pairs: number
  /** The agents without a line, with the frames that they have sent so far. Who came first is first. */
  waiting: Map<Line, Buffer[]>
  removal: NodeJS.Timeout | undefined
}

export function createRoutes() {
  const routes = new Map<string, Route>()

  /** Whether an agent may come and wait for a line of this route. */
  function hasRoomFor(routeId: string): boolean {
    const route = routes.get(routeId)
    return route !== undefined && route.waiting.size < MAX_WAITING_AGENTS
  }

  function addPc(routeId: string, line: Line) {
    const route = routes.get(routeId) ?? newRoute()
    routes.set(routeId, route)
    clearTimeout(route.removal)
    route.free?.ws.terminate()
    route.free = line
    route.pcLines.add(line)
    // A TLS server never speaks first.
    line.receive = () => line.ws.terminate()
    line.ws.once('close', () => {
      if (route.free === line) route.free = undefined
      route.pcLines.delete(line)
      if (route.pcLines.size === 0) route.removal = setTimeout(() => remove(routeId, route), PC_AWAY_MS).unref()
    })
    serveNext(route)
  }

  function remove(routeId: string, route: Route) {
    routes.delete(routeId)
    for (const agent of route.waiting.keys()) agent.ws.close(RELAY_REFUSAL_CODE)
  }

  function addAgent(routeId: string, line: Line) {
    const route = routes.get(routeId)
    if (!route) return line.ws.close(RELAY_REFUSAL_CODE)
    const frames: Buffer[] = []
    route.waiting.set(line, frames)
    const patience = setTimeout(() => {
      if (route.waiting.has(line)) line.ws.close(frames.length > 0 ? RELAY_REFUSAL_CODE : SILENT)
    }, AGENT_WAIT_MS)
    line.ws.once('close', () => {
      clearTimeout(patience)
      route.waiting.delete(line)
    })
    line.receive = (frame) => {
      // The line isn't paused instead: the relay has to hear when an agent leaves, which must not take a PC's line then.
      if (frames.length === MAX_FIRST_FRAMES || line.arrivedBytes > MAX_FIRST_BYTES) return line.ws.terminate()
      frames.push(frame)
      serveNext(route)
    }
  }

  /** Gives the free line to the first agent that has something to say. */
  function serveNext(route: Route) {
    const { free, waiting } = route
    if (!free || !isOpen(free) || route.pairs === MAX_PAIRS) return
    const next = waiting.entries().find(([agent, frames]) => frames.length > 0 && isOpen(agent))
    if (!next) return
    const [agent, frames] = next
    waiting.delete(agent)
    route.free = undefined
    route.pairs++
    let openEnds = 2
    for (const { ws } of [agent, free]) {
      ws.once('close', () => {
        openEnds--
        if (openEnds > 0) return
        route.pairs--
        serveNext(route)
      })
    }
    join(agent, free, frames)
  }

  /** Ends every line that isn't in use. */
  function endIdleLines() {
    for (const { free, waiting } of routes.values()) {
      free?.ws.close(OTHER_END_GONE)
      for (const agent of waiting.keys()) agent.ws.close(OTHER_END_GONE)
    }
  }

  return { hasRoomFor, addPc, addAgent, endIdleLines }
}

function newRoute(): Route {
  return { free: undefined, pcLines: new Set(), pairs: 0, waiting: new Map(), removal: undefined }
}

function isOpen({ ws }: Line): boolean {
  return ws.readyState === ws.OPEN
}

/** From now on, either end gets what the other sends. */
function join(agent: Line, pc: Line, firstFrames: Buffer[]) {
  passOn(agent, pc)
  passOn(pc, agent)
  for (const frame of firstFrames) agent.receive(frame)
}

function passOn(from: Line, to: Line) {
  from.receive = (frame) => {
    from.arrivedBytes = 0
    to.send(frame)
    if (!from.ws.isPaused && to.isBehind(() => from.ws.resume())) from.ws.pause()
  }
  from.ws.once('close', (code) => {
    // A paused line would never read the answer to its close.
    to.ws.resume()
    to.ws.close(code === 1000 ? 1000 : OTHER_END_GONE)
  })
}
