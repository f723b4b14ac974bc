/** Who calls the vault API, and which kinds of caller a route takes. */

import type { IncomingMessage } from 'node:http'
import type { SessionMethod } from '@orvane-tavra/web-core/records'
import { isPlainObject } from '../validate/checks.ts'
import { AuthError } from './auth-error.ts'

export type Principal = UserPrincipal | AgentPrincipal | MachinePrincipal

export interface UserPrincipal {
  kind: 'user'
  userId: string
  /** Null with the development token. */
  session: AccountSession | null
}

export interface AgentPrincipal {
  kind: 'agent'
  /** The account that the agent works for. */
  userId: string
  agentId: string
  agentUid: string
  credentialId: string
  channel: 'cli' | 'mcp' | 'extension'
  /** The agent came through the hosted MCP endpoint. */
  hosted?: true
  session: null
}

export interface MachinePrincipal {
  kind: 'machine'
  /** The account that enrolled the machine. */
  userId: string
  machineUid: string
  environment: string
  tokenId: string
  session: null
}

/** The session behind a person's request. */
export interface AccountSession {
  tokenHash: string
  accountId: string
  method: SessionMethod
  createdAt: number
  /** The person signed in so recently that this session may change what protects the account. */
  fresh: boolean
}

export interface Callers {
  /** "legacy": only while people's sessions may still make the older calls on behalf of an agent. */
  user: 'yes' | 'legacy' | 'no'
  /** "own": the handler shows and takes only what is the agent's own. */
  agent: 'yes' | 'own' | 'no'
  machine: 'yes' | 'no'
}

/** For every route that says nothing else. */
export const USER_ONLY: Callers = Object.freeze({ user: 'yes', agent: 'no', machine: 'no' })
export const USER_AND_OWN_AGENT: Callers = Object.freeze({ user: 'yes', agent: 'own', machine: 'no' })
export const AGENT_ONLY: Callers = Object.freeze({ user: 'no', agent: 'yes', machine: 'no' })
export const MACHINE_ONLY: Callers = Object.freeze({ user: 'no', agent: 'no', machine: 'yes' })
export const LEGACY_USER: Callers = Object.freeze({ user: 'legacy', agent: 'no', machine: 'no' })

/** With `strictApproval` the owner approves every use by an agent, so a person's session can't call on its behalf. */
export function assertRouteAllowed(
  principal: Principal,
  callers: Callers,
  auth: { agentLegacyUserReserve?: boolean },
  strictApproval: boolean,
): void {
  const allowed = callers[principal.kind]
  if (allowed === 'no') throw wrongCaller()
  if (allowed === 'legacy' && !legacyAgentReservePermitted(auth, strictApproval)) throw wrongCaller()
}

/** Whether people's sessions may still make the older calls on behalf of an agent. */
export function legacyAgentReservePermitted(
  auth: { agentLegacyUserReserve?: boolean },
  strictApproval: boolean,
): boolean {
  if (!isPlainObject(auth) || typeof strictApproval !== 'boolean') {
    throw new TypeError('trusted authorisation policy and strict mode are required')
  }
  return !strictApproval && auth.agentLegacyUserReserve !== false
}

/** Fields of the request itself: every request gets them, and a map beside them would cost more. */
const NETWORK = Symbol('network')
const CALLER = Symbol('caller')
const PROVE_AGAIN = Symbol('prove again')

export type KnownCaller =
  | Pick<UserPrincipal, 'kind' | 'userId'>
  | Pick<AgentPrincipal, 'kind' | 'userId' | 'credentialId'>
  | Pick<MachinePrincipal, 'kind' | 'userId' | 'machineUid'>
type NotedRequest = IncomingMessage & { [NETWORK]?: string; [CALLER]?: KnownCaller; [PROVE_AGAIN]?: () => unknown }

/** Notes from which network the request came. */
export function noteNetwork(request: NotedRequest, network: string): void {
  request[NETWORK] = network
}

/**
 * Notes whose request it is, once that is proven. Until then it may send and hold only little. `proveAgain` throws once the
 * proof no longer holds.
 */
export function noteCaller(request: NotedRequest, caller: KnownCaller, proveAgain?: () => unknown): void {
  request[CALLER] = caller
  request[PROVE_AGAIN] = proveAgain
}

/** To be called when the request goes on after others had their turn. Its caller may have lost their access meanwhile. */
export function assertStillCalls(request: NotedRequest): void {
  request[PROVE_AGAIN]?.()
}

export function isStranger(request: NotedRequest): boolean {
  return request[CALLER] === undefined
}

/** For whom a request counts where callers share the server's time and memory. */
export interface CountedAs {
  /** These count as one: the requests of a person, those of all their agents and machines, and those of all strangers. */
  group: string
  /** The credential, machine or network. Within a group, these take turns. */
  member: string
}

/** `caller` is for a request that says whose it is, but has yet to prove it. */
export function countedAs(request: NotedRequest, caller = request[CALLER]): CountedAs {
  if (!caller) return { group: 'strangers', member: request[NETWORK] ?? '' }
  // A person's requests never give way to those of their agents: one of them may be the order to stop them.
  if (caller.kind === 'user') return { group: `user ${caller.userId}`, member: '' }
  const member = caller.kind === 'agent' ? caller.credentialId : caller.machineUid
  return { group: `agents ${caller.userId}`, member }
}

export function wrongCaller(): AuthError {
  return new AuthError("this credential can't use this route", 403, 'forbidden_principal')
}
