/**
 * Plays the signed Windows host of Agent Shield as the browser starts it: between the extension, the owner's worker and the
 * pipe of the agents.
 *
 * Each agent has a folder that stands for its container. A socket in there stands for the pipe, so the folder says who asks,
 * as Windows does.
 */
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readdirSync, rmSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { createTurns } from '@orvane-tavra/durable-rows'
import { createFrameReader, encodeFrame } from '../../../packages/local-agents/src/native-messaging/frames.ts'
import { createNativeIpcReader, encodeNativeIpcFrame, type FrameBody } from '../src/agent-shield/native-ipc-frame.ts'

const [folder = '', worker = join(import.meta.dirname, '../bin/isolated-owner-worker.ts'), limitMs = '35000'] =
  process.argv.slice(2)
const PIPE = '\\\\.\\pipe\\OrvaneTavra.Played'
const OWNER_SID = 'S-1-5-21-1-2-3-1001'

const owner = spawn(process.execPath, [worker], {
  env: { ORVANE_TAVRA_REPLAY_STORE: join(folder, 'replays.json') },
  stdio: ['pipe', 'pipe', 'inherit'],
})
owner.stdin.on('error', () => {})
owner.on('exit', () => process.exit(1))
process.stdin.on('end', () => process.exit(0))
console.error(`worker ${owner.pid}`)

const agents = readdirSync(folder)
  .filter((name) => name.startsWith('agent-'))
  .map((agentId, index) => ({ appContainerSid: `S-1-15-2-1-2-3-4-5-6-${index}`, agentId }))
type Peer = (typeof agents)[number] & { ownerSid: string }
const calls = new Map<string, (message: FrameBody) => void>()
/** The agents with a request in the worker. One each is all that it takes: others would add up when apps hang up. */
const underWay = new Set<string>()
const tellWorker = (message: object) => owner.stdin.write(encodeNativeIpcFrame(message, 'response'))

const fromWorker = createNativeIpcReader('response')
owner.stdout.on('data', (chunk) => {
  for (const message of fromWorker.read(chunk)) {
    if (message.kind === 'ready') serve()
    else if (message.kind === 'browser') process.stdout.write(encodeFrame(message.message))
    else if (message.kind === 'response') calls.get(String(message.callId))?.(message)
  }
})
tellWorker({ kind: 'initialise', ownerSid: OWNER_SID, agents })

function serve() {
  const messagesIn = createFrameReader()
  process.stdin.on('data', (chunk: Buffer) => {
    for (const message of messagesIn(chunk)) tellWorker({ kind: 'browser', message })
  })
  const inTurn = createTurns()
  for (const agent of agents) {
    const path = join(folder, agent.agentId, PIPE)
    // A host that was killed has left it behind.
    rmSync(path, { force: true })
    createServer((socket) => void inTurn(() => serveConnection(socket, { ...agent, ownerSid: OWNER_SID }))).listen(path)
  }
}

async function serveConnection(socket: Socket, peer: Peer) {
  socket.on('error', () => {})
  const hasClosed = new Promise<void>((resolve) => socket.on('close', () => resolve()))
  const request = await requestOn(socket)
  if (!request) return void socket.destroy()
  // An app can hang up before its answer is there, and the next one is served then. Or nobody can write its request again.
  await Promise.race([answer(socket, peer, request), hasClosed]).catch(() => socket.destroy())
}

/** Returns null for what isn't a request, or isn't complete in time. */
function requestOn(socket: Socket) {
  const frames = createNativeIpcReader('request')
  return new Promise<FrameBody | null>((resolve) => {
    setTimeout(resolve, 5000, null).unref()
    socket.on('close', () => resolve(null))
    socket.on('data', (chunk) => {
      try {
        for (const request of frames.read(chunk)) resolve(request)
      } catch {
        resolve(null)
      }
    })
  })
}

async function answer(socket: Socket, peer: Peer, request: FrameBody) {
  const denied = { version: 1, requestId: request.requestId, ok: false, error: 'denied' }
  const reply = (response: unknown) => socket.end(encodeNativeIpcFrame(response, 'response'))
  if (underWay.has(peer.agentId)) return reply(denied)
  const callId = randomBytes(16).toString('hex')
  const connectionId = randomBytes(16).toString('hex')
  tellWorker({ kind: 'verified-request', callId, connectionId, peer, request })
  underWay.add(peer.agentId)
  const message = await new Promise<FrameBody | null>((resolve) => {
    calls.set(callId, resolve)
    setTimeout(resolve, Number(limitMs), null).unref()
  })
  calls.delete(callId)
  underWay.delete(peer.agentId)
  reply(message ? message.response : denied)
  if (!message) tellWorker({ kind: 'cancel', callId })
  tellWorker({ kind: 'close-peer', connectionId })
}
