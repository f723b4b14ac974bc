/*
 * Drives a worker process through framed messages on its standard input and output. All that the
 * worker sends lands in one queue, from which tests take the first message of a kind, whatever
 * else came before it. The worker has to be initialised first, then the extension's greeting can
 * follow; connecting does both. Building an agent's request doesn't send it: the test passes it on
 * itself.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { createNativeIpcReader, encodeNativeIpcFrame } from '../src/agent-shield/native-ipc-frame.ts'

const PROGRAM = join(import.meta.dirname, '../bin/isolated-owner-worker.ts')
export const OWNER_SID = 'S-1-5-21-1-2-3-1001'
const sidOf = (index: number) => `S-1-15-2-1-2-3-4-5-6-${index + 1}`

type Message = Record<string, unknown>

/** Starts the owner's worker as the signed host does, and stands in for that host and for the browser extension. */
export function anOwnerWorker(replayStore: string, agentIds = ['codex', 'claude']) {
  // This replaces the environment of the test, so the worker doesn't inherit HOME or other
  // settings from it.
  const worker = spawn(process.execPath, [PROGRAM], { env: { ORVANE_TAVRA_REPLAY_STORE: replayStore } })
  onTestFinished(() => void worker.kill('SIGKILL'))
  // The worker may have ended before everything was written to it.
  worker.stdin.on('error', () => {})
  // The close event comes after the output streams have ended, so the log and the queue are
  // complete by then. The status is null if a signal ended the worker.
  const ended = once(worker, 'close').then(([status]) => status as number | null)
  const received: Message[] = []
  const frames = createNativeIpcReader('response')
  worker.stdout.on('data', (chunk) => received.push(...frames.read(chunk)))
  let log = ''
  worker.stderr.on('data', (chunk) => {
    log += chunk
  })

  // Several messages go out in a single write, in the order given.
  const says = (...messages: object[]) =>
    worker.stdin.write(Buffer.concat(messages.map((message) => encodeNativeIpcFrame(message, 'response'))))
  /** Waits for what the worker sends next of this kind. */
  async function receives(kind: string) {
    const next = () => received.findIndex((message) => message.kind === kind)
    await expect.poll(next, { message: `${kind} among what the worker has sent` }).not.toBe(-1)
    // Taking the message out lets the next wait for the same kind find a later one. Messages of
    // other kinds stay queued.
    return received.splice(next(), 1)[0]!
  }

  const agents = agentIds.map((agentId, index) => ({ appContainerSid: sidOf(index), agentId }))
  async function begins() {
    // The agents must be the same objects that requests take their SIDs from, or peer and worker
    // would disagree.
    says({ kind: 'initialise', ownerSid: OWNER_SID, agents })
    await receives('ready')
  }

  const browserSays = (message: object) => says({ kind: 'browser', message: { version: 1, ...message } })
  const browserReceives = async () => (await receives('browser')).message as Message
  // Includes the initialisation, so a test calls either this or begins. It doesn't wait for a
  // reply to the last message.
  async function connects() {
    await begins()
    browserSays({ kind: 'orvane-tavra-mcp-extension-ready', allowedAgentIds: agentIds })
    expect(await browserReceives()).toMatchObject({ kind: 'orvane-tavra-mcp-host-hello' })
    browserSays({ kind: 'orvane-tavra-mcp-hello', agentIds, unlocked: true })
  }
  // A result with a code is sent as an error, anything else as a success.
  const browserAnswers = ({ id }: Message, result: object) =>
    browserSays({
      kind: 'orvane-tavra-mcp-response',
      id,
      ...('code' in result ? { ok: false, error: result } : { ok: true, result }),
    })

  let calls = 0
  /** Returns what the host says of an agent's request, each on a connection of its own. */
  function asks(agentId: string, method: string, params: object = {}, over: object = {}) {
    // The first call gets 31 zeros and a 1, and request-1 as its request id. The count goes up
    // with each call, so no two share an id.
    const callId = `${++calls}`.padStart(32, '0')
    // Comes last, so a test can replace any field, even the version.
    const request = { version: 1, requestId: `request-${calls}`, method, params, ...over }
    // Throws for an agent that the worker wasn't started with.
    const { appContainerSid } = agents.find((agent) => agent.agentId === agentId)!
    const peer = { agentId, appContainerSid, ownerSid: OWNER_SID }
    return { kind: 'verified-request', callId, connectionId: callId, peer, request }
  }

  return {
    ...{ worker, ended, log: () => log, received, says, receives, begins, connects, agents },
    ...{ browserSays, browserReceives, browserAnswers, asks },
  }
}
