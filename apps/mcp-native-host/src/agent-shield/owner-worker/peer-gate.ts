/**
 * Which agent a request comes from.
 *
 * Windows says who is at the other end of the pipe: the account, and the container in which the AI app's adapter runs. Nothing
 * that the agent sends has a say in it.
 */
import { MCP_CLIENT_ID } from '@orvane-tavra/local-agents/agent-ids'

/** What the host has learned from Windows about the other end of a connection. */
export interface NativeAttestation {
  appContainerSid: string
  ownerSid: string
  agentId: string
}

export interface PeerGateOptions<Peer extends object> {
  attestPeer: (peer: Peer) => unknown
  /** The registered agents, by their containers. */
  agentByAppContainerSid: ReadonlyMap<string, string>
  expectedOwnerSid: string
}

const OWNER_SID = /^S-1-5-21-\d+(?:-\d+)*$/i
/** One container: 7 or 11 numbers. The id that all containers share has a single one. */
const APP_CONTAINER_SID = /^S-1-15-2(?:-\d+){7}(?:(?:-\d+){4})?$/i
const MAX_SID_NUMBER = 0xffff_ffff

export type PeerGate<Peer extends object> = ReturnType<typeof createIsolatedPeerGate<Peer>>

export function createIsolatedPeerGate<Peer extends object>({
  attestPeer,
  agentByAppContainerSid,
  expectedOwnerSid,
}: PeerGateOptions<Peer>) {
  if (!OWNER_SID.test(expectedOwnerSid)) throw new Error('broker-owned Windows user SID is required')
  const agents = new Map<string, string>()
  for (const [sid, agentId] of agentByAppContainerSid) {
    const isTaken = agents.has(sid.toLowerCase()) || [...agents.values()].includes(agentId)
    if (!isAppContainerSid(sid) || !MCP_CLIENT_ID.test(agentId) || isTaken) {
      throw new Error('invalid or duplicate protected agent registration')
    }
    agents.set(sid.toLowerCase(), agentId)
  }
  if (agents.size === 0) throw new Error('a nonempty broker-owned AppContainer-to-agent map is required')

  /** Asks anew for every request. */
  async function identityFor(peer: Peer): Promise<{ readonly agentId: string }> {
    const { appContainerSid, ownerSid, agentId } = Object(await attestPeer(peer)) as Partial<NativeAttestation>
    const isOwner = typeof ownerSid === 'string' && ownerSid.toLowerCase() === expectedOwnerSid.toLowerCase()
    if (!isOwner || !isAppContainerSid(appContainerSid)) throw new Error('native OS peer attestation failed')
    const registered = agents.get(appContainerSid.toLowerCase())
    if (registered === undefined || registered !== agentId) {
      throw new Error('native OS peer identity is not registered')
    }
    return Object.freeze({ agentId })
  }

  return Object.freeze({ identityFor })
}

function isAppContainerSid(value: unknown): value is string {
  if (typeof value !== 'string' || !APP_CONTAINER_SID.test(value)) return false
  return value
    .split('-')
    .slice(4)
    .every((number) => Number(number) <= MAX_SID_NUMBER)
}
