/**
 * The process that decides the requests of local agents.
 *
 * The signed Windows host starts it, and alone can reach its standard input and output. The host says which agent a request
 * comes from, and carries messages to and from the browser extension, which has the vault open.
 *
 * A host that breaks the rules of that link ends the worker. An agent that breaks its own is refused, and the worker serves on.
 * Nobody learns from it why.
 */
import { Console } from 'node:console'
import { PassThrough } from 'node:stream'
import { encodeFrame, NativeMessagingChannel } from '@orvane-tavra/local-agents/native-messaging'
import { type AgentReply, type AgentRequest, denied } from '../agent-requests.ts'
import { createNativeIpcReader, decodeNativeIpcFrame, encodeNativeIpcFrame } from '../native-ipc-frame.ts'
import { assertHostMessage, assertInitialise, type HostMessage, type Initialise } from './host-messages.ts'
import { createIsolatedPeerGate, type NativeAttestation } from './peer-gate.ts'
import { openWorkerReplayLedger } from './replay-ledger.ts'
import { createIsolatedRequestBroker } from './request-broker.ts'
import { revokeAgent } from './revoke-agent.ts'

/** What the worker does with the host's messages. `close` gives up everything that waits for the browser. */
interface OwnerService {
  take(message: HostMessage): void
  close(): void
}

const MAX_CONNECTIONS = 128
/** Requests of agents, and removals of agents. */
const MAX_WAITING = 16

/** Serves until the host closes the input. After a breach of the link, the exit status is 1. */
export function runIsolatedOwnerWorker(env: NodeJS.ProcessEnv): void {
  const { stdin: input, stdout: output } = process
  // The host reads standard output, where a library's warning would break the link.
  globalThis.console = new Console(process.stderr)
  const frames = createNativeIpcReader('response')
  let service: OwnerService | undefined
  let hasEnded = false

  function send(message: object) {
    if (!hasEnded) output.write(encodeNativeIpcFrame(message, 'response'))
  }

  function end() {
    hasEnded = true
    service?.close()
  }

  function terminate() {
    if (hasEnded) return
    process.exitCode = 1
    end()
    input.destroy()
    output.end()
  }

  function take(message: Record<string, unknown>) {
    if (service) {
      assertHostMessage(message)
      service.take(message)
    } else {
      assertInitialise(message)
      service = createOwnerService(message, { env, send, terminate })
      send({ kind: 'ready', version: 1 })
    }
  }

  input.on('data', (chunk: Buffer) => {
    try {
      for (const message of frames.read(chunk)) {
        if (hasEnded) return
        take(message)
      }
    } catch {
      terminate()
    }
  })
  input.on('end', () => {
    if (frames.isWithinFrame) terminate()
    else end()
  })
  input.on('error', terminate)
  output.on('error', terminate)
}

interface ServiceOptions {
  env: NodeJS.ProcessEnv
  send: (message: object) => void
  terminate: () => void
}

function createOwnerService({ ownerSid, agents }: Initialise, { env, send, terminate }: ServiceOptions): OwnerService {
  const registrations = new Map(agents.map(({ appContainerSid, agentId }) => [appContainerSid, agentId]))
  if (registrations.size < agents.length) throw new Error('two agents have one container')
  const agentIds = agents.map(({ agentId }) => agentId)
  // The connections of agents, each with what the host first said of it.
  const peers = new Map<string, NativeAttestation>()
  const calls = new Map<string, AbortController>()
  let removals = 0

  const peerGate = createIsolatedPeerGate({
    attestPeer: (peer: NativeAttestation) => peer,
    agentByAppContainerSid: registrations,
    expectedOwnerSid: ownerSid,
  })
  const replayLedger = openWorkerReplayLedger(env)
  const fromBrowser = new PassThrough()
  const channel = new NativeMessagingChannel({
    input: fromBrowser,
    // Both links have the same frames, since Windows runs on little-endian machines alone.
    output: { write: (frame) => send({ kind: 'browser', message: decodeNativeIpcFrame(frame, 'response') }) },
    expectedAgentIds: agentIds,
  })
  // A closed channel never opens again. The host can only begin anew with another worker.
  channel.onRefusal = terminate
  const broker = createIsolatedRequestBroker({ peerGate, channel, replayLedger })

  /** Returns the connection's record. The host can't change its mind about who is at the other end. */
  function peerOf(connectionId: string, attested: NativeAttestation): NativeAttestation {
    const peer = peers.get(connectionId) ?? attested
    const isRegistered =
      attested.ownerSid === ownerSid && registrations.get(attested.appContainerSid) === attested.agentId
    if (!isRegistered || peer.appContainerSid !== attested.appContainerSid) throw new Error('not the attested agent')
    peers.set(connectionId, peer)
    if (peers.size > MAX_CONNECTIONS) throw new Error('too many connections')
    return peer
  }

  async function answer({ callId, connectionId, peer, request }: Extract<HostMessage, { kind: 'verified-request' }>) {
    const knownPeer = peerOf(connectionId, peer)
    if (calls.has(callId)) throw new Error('a call with this id is under way')
    assertRoom()
    const call = new AbortController()
    calls.set(callId, call)
    const response = await decide(knownPeer, request, call.signal)
    calls.delete(callId)
    // The host has told the agent already.
    if (call.signal.aborted) return
    const isUse = Object(request).method === 'useCredential'
    const uncertainUse = isUse && broker.requiresActivity(peer.agentId)
    send({ kind: 'response', callId, response, uncertainUse })
  }

  /** Never fails: the agent wrote the request, which may even be nested too deeply to be written again. */
  async function decide(peer: NativeAttestation, request: unknown, signal: AbortSignal): Promise<AgentReply> {
    try {
      return await broker.handle(peer, JSON.stringify(request), { signal })
    } catch {
      const { requestId } = Object(request) as Partial<AgentRequest>
      return denied(typeof requestId === 'string' ? requestId : '')
    }
  }

  async function remove(agentId: string) {
    assertRoom()
    removals++
    const isRevoked =
      agentIds.includes(agentId) &&
      (await revokeAgent(agentId, channel).then(
        () => true,
        () => false,
      ))
    removals--
    send({ kind: 'revoked', agentId, ok: isRevoked })
  }

  function assertRoom() {
    if (calls.size + removals >= MAX_WAITING) throw new Error('too many messages at once')
  }

  return {
    take(message) {
      if (message.kind === 'browser') fromBrowser.write(encodeFrame(message.message))
      else if (message.kind === 'cancel') calls.get(message.callId)?.abort()
      else if (message.kind === 'close-peer') peers.delete(message.connectionId)
      else if (message.kind === 'revoke-agent') remove(message.agentId).catch(terminate)
      else answer(message).catch(terminate)
    },
    close: () => channel.close(),
  }
}
