/** What the host tells the owner's worker. A message with a member too many or too few is none of these. */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import type { NativeAttestation } from './peer-gate.ts'

/**
 * The agents that the worker is told of at the start, each with the container it runs in.
 */
export interface Initialise {
  ownerSid: string
  agents: { appContainerSid: string; agentId: string }[]
}

/**
 * The kinds that may follow the first message. `request` stays `unknown`, since its check here
 * accepts any value: whoever handles it must check it first.
 */
export type HostMessage =
  | { kind: 'browser'; message: object }
  | { kind: 'verified-request'; callId: string; connectionId: string; peer: NativeAttestation; request: unknown }
  | { kind: 'cancel'; callId: string }
  | { kind: 'close-peer'; connectionId: string }
  | { kind: 'revoke-agent'; agentId: string }

type Check = (value: unknown) => boolean

const isText: Check = (value) => typeof value === 'string'
/**
 * Exactly 32 hexadecimal digits in lower case. The same digits in capitals are refused.
 */
const isHandle: Check = (value) => typeof value === 'string' && /^[0-9a-f]{32}$/.test(value)
const isAgent: Check = (value) => hasExactly(value, { appContainerSid: isText, agentId: isText })
const isPeer: Check = (value) => hasExactly(value, { agentId: isText, appContainerSid: isText, ownerSid: isText })

/** The members of each message, beside its kind. */
const MEMBERS: Readonly<Record<HostMessage['kind'], Record<string, Check>>> = {
  browser: { message: isPlainObject },
  'verified-request': { callId: isHandle, connectionId: isHandle, peer: isPeer, request: () => true },
  cancel: { callId: isText },
  'close-peer': { connectionId: isText },
  'revoke-agent': { agentId: isText },
}

/** Accepts the first message, with 1 to 8 agents. */
export function assertInitialise(message: unknown): asserts message is Initialise {
  // An empty list is refused as well as a ninth agent, and one bad entry refuses the whole list.
  const areAgents: Check = (value) =>
    Array.isArray(value) && value.length >= 1 && value.length <= 8 && value.every(isAgent)
  const isFirst = hasExactly(message, { kind: (kind) => kind === 'initialise', ownerSid: isText, agents: areAgents })
  if (!isFirst) throw new Error('the host must begin with its agents')
}

/** Accepts any later message. */
export function assertHostMessage(message: Record<string, unknown>): asserts message is HostMessage {
  const { kind } = message
  // `hasOwn` keeps a kind such as `constructor` from finding what each object inherits.
  const members = typeof kind === 'string' && Object.hasOwn(MEMBERS, kind) && MEMBERS[kind as HostMessage['kind']]
  // `kind` is added because `hasExactly` counts it too. A `cancel` with `callId` and one more
  // member has three where two are expected, and is refused.
  if (!members || !hasExactly(message, { kind: isText, ...members })) throw new Error('the host sent no known message')
}

/**
 * Equal counts, with each expected name present, leave no room for an unknown member. The count
 * alone wouldn't do, since a wrong name could stand in for a missing one.
 */
function hasExactly(value: unknown, members: Record<string, Check>): boolean {
  const names = Object.keys(members)
  if (!isPlainObject(value) || Object.keys(value).length !== names.length) return false
  return names.every((name) => Object.hasOwn(value, name) && members[name]!(value[name]))
}
