import { fork } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { request } from 'node:https'
import { text } from 'node:stream/consumers'
import { connect, type TLSSocket } from 'node:tls'
import { fileURLToPath } from 'node:url'
import { WebSocket } from 'ws'
import { aCertificateAuthority } from '../apps/server/test/certificates.ts'
import { createAgentProxy } from '../packages/tavra-agent/src/proxy/agent-proxy.ts'
import { type Figure, ratio } from './compare.ts'

const { cert, key, ca } = await (await aCertificateAuthority()).issue({ type: 'ip', value: '127.0.0.1' })

/** A relay and a bare forwarder, in a process of their own. */
async function aRelayProcess() {
  const file = fileURLToPath(new URL('./relay.process.ts', import.meta.url))
  const child = fork(file, [cert, key], { execArgv: ['--expose-gc'] })
  const [ports] = (await once(child, 'message')) as [{ relay: number; forwarder: number }]

  async function memory(): Promise<number> {
    child.send('memory')
    const [bytes] = await once(child, 'message')
    return bytes
  }
  return { ports, memory, end: () => child.kill() }
}

async function connectTo(port: number): Promise<TLSSocket> {
  const socket = connect({ port, host: '127.0.0.1', ca })
  await once(socket, 'secureConnect')
  return socket
}

/** Opens a line of the relay, and leaves its frames to the caller: masking them again would take time of its own. */
async function openLine(port: number, path: string, token = ''): Promise<TLSSocket> {
  const socket = await connectTo(port)
  const key = randomBytes(16).toString('base64')
  socket.write(
    `GET ${path} HTTP/1.1\r\nHost: relay\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n` +
      `Sec-WebSocket-Key: ${key}\r\nAuthorization: Bearer ${token}\r\n\r\n`,
  )
  const [answer] = await once(socket, 'data')
  if (!String(answer).startsWith('HTTP/1.1 101 ')) throw new Error(String(answer))
  return socket
}

function openPcLine(port: number, routeId = randomBytes(16).toString('hex')) {
  return openLine(port, `/v1/pc/${routeId}`, routeId.padEnd(43, 'x'))
}

/** As much as a TLS record of the PC takes. */
const PAYLOAD = randomBytes(16_384)
const MASK = randomBytes(4)
const FRAMES = 8000

/** What a client sends: the frame's header, its mask, and the payload under the mask. */
function frameOf(payload: Buffer): Buffer {
  const header = [0x82, 0xfe, payload.length >> 8, payload.length & 0xff]
  return Buffer.concat([Buffer.from(header), MASK, payload.map((byte, at) => byte ^ MASK[at % 4]!)])
}

/** Sends 130 MB from one socket and waits until the other has them. */
async function transfer(from: TLSSocket, to: TLSSocket, piece: Buffer, arrivingBytes: number) {
  let missing = arrivingBytes * FRAMES
  const arrived = new Promise<void>((resolve) => {
    to.on('data', function count(bytes: Buffer) {
      missing -= bytes.length
      if (missing > 0) return
      to.off('data', count)
      resolve()
    })
  })
  for (let sent = 0; sent < FRAMES; sent++) if (!from.write(piece)) await once(from, 'drain')
  await arrived
}

/** An agent and a PC, each at its end. */
type Pair = readonly [agent: TLSSocket, pc: TLSSocket]

async function joinedLines(port: number): Promise<Pair> {
  const routeId = randomBytes(16).toString('hex')
  const pc = await openPcLine(port, routeId)
  const agent = await openLine(port, `/v1/agent/${routeId}`)
  // One empty frame takes the line.
  agent.write(Buffer.from([0x82, 0x80, 0, 0, 0, 0]))
  await once(pc, 'data')
  return [agent, pc]
}

async function timeToForward(): Promise<number> {
  const { ports, end } = await aRelayProcess()
  const [agent, pc] = await joinedLines(ports.relay)
  const bare = [await connectTo(ports.forwarder), await connectTo(ports.forwarder)] as const

  const value = await ratio(
    () => transfer(pc, agent, frameOf(PAYLOAD), PAYLOAD.length + 4),
    () => transfer(...bare, PAYLOAD, PAYLOAD.length),
  )
  for (const socket of [pc, agent, ...bare]) socket.destroy()
  end()
  return value
}

const PAIRS = 1000
const QUESTIONS = 10
/** As much as a model writes at a time. */
const WORDS = PAYLOAD.subarray(0, 300)

/** Each agent asks its PC one question after another, all at the same time. */
async function talk(pairs: readonly Pair[], piece: Buffer, arrivingBytes: number) {
  await Promise.all(
    pairs.map(async ([agent, pc]) => {
      for (let asked = 0; asked < QUESTIONS; asked++) {
        for (const [from, to] of [
          [agent, pc],
          [pc, agent],
        ] as const) {
          from.write(piece)
          for (let arrived = 0; arrived < arrivingBytes; ) arrived += (await once(to, 'data'))[0].length
        }
      }
    }),
  )
}

async function timeToTalk(): Promise<number> {
  const { ports, end } = await aRelayProcess()
  const relayed: Pair[] = []
  const bare: Pair[] = []
  while (bare.length < PAIRS) {
    relayed.push(await joinedLines(ports.relay))
    bare.push([await connectTo(ports.forwarder), await connectTo(ports.forwarder)])
  }
  const value = await ratio(
    () => talk(relayed, frameOf(WORDS), WORDS.length + 4),
    () => talk(bare, WORDS, WORDS.length),
  )
  for (const socket of [...relayed, ...bare].flat()) socket.destroy()
  end()
  return value
}

async function memoryOfWaitingPcs(): Promise<number> {
  const { ports, memory, end } = await aRelayProcess()
  await openPcLine(ports.relay)
  const before = await memory()
  const pcs: TLSSocket[] = []
  while (pcs.length < 1000) pcs.push(...(await Promise.all(Array.from({ length: 50 }, () => openPcLine(ports.relay)))))
  const taken = (await memory()) - before
  for (const pc of pcs) pc.destroy()
  end()
  return taken / 2 ** 20
}

/** One call after the other, as an agent makes them: with the command, a new way to the PC for each. */
async function timeOfRoad(): Promise<number> {
  const { ports, end } = await aRelayProcess()
  const routeId = randomBytes(16).toString('hex')
  const file = fileURLToPath(new URL('./pc.process.ts', import.meta.url))
  const pc = fork(file, [cert, key, ca, String(ports.relay), routeId])
  const [{ spki, plain }] = await once(pc, 'message')
  const agent = createAgentProxy({
    ticket: {
      version: 1,
      relayAuthority: `127.0.0.1:${ports.relay}`,
      routeId,
      pin: Buffer.from(spki, 'hex'),
      bearer: 'b'.repeat(43),
    },
    WebSocketImpl: class extends WebSocket {
      constructor(address: string | URL, options?: object) {
        super(address, { ...options, ca })
      }
    } as typeof WebSocket,
  })
  const url = `http://127.0.0.1:${await agent.listen()}/`

  async function throughRoad() {
    const answer = await fetch(url)
    if ((await answer.text()) !== 'hello') throw new Error(`HTTP ${answer.status}`)
  }
  async function direct() {
    const asked = request({ port: plain, host: '127.0.0.1', ca, agent: false }).end()
    const [answer] = await once(asked, 'response')
    await text(answer)
  }
  const value = await ratio(throughRoad, direct, { turns: 101 })
  await agent.close()
  pc.kill()
  end()
  return value
}

export const figures: Figure[] = [
  {
    name: 'relay: passing on 130 MB, to a bare TLS forwarder',
    // Each frame is unmasked and gets another header.
    limit: 3,
    measure: timeToForward,
  },
  {
    name: 'relay: 1,000 agents that talk with their PCs at once, to a bare TLS forwarder',
    limit: 2,
    measure: timeToTalk,
  },
  {
    name: 'relay: megabytes that 1,000 waiting PCs take',
    // Nearly all of it is what TLS takes for a connection.
    limit: 100,
    measure: memoryOfWaitingPcs,
  },
  {
    name: 'relay: the road of a call without its provider, to one HTTPS request on a new connection',
    // 8 ms. The agent connects to the relay, and through it to the PC, which opens its next line meanwhile.
    limit: 6,
    measure: timeOfRoad,
  },
]
