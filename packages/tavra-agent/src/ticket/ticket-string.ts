/**
 * The ticket string: all that an agent needs to reach its owner's PC, in one line.
 *
 *     tavra-cloud:v1:<relay, in base64url>:<route>:<SHA-256 of the PC's public key>:<bearer>
 *
 * The PC builds it and the agent reads it by the same rules, so the PC never hands out one that an agent refuses. The
 * bearer is a secret: no message here repeats any part of what was read.
 */
import { isIPv6 } from 'node:net'

/** What an agent can call with the ticket of a browser session, each below the path. */
export const BROWSER_OPS = ['open', 'read', 'click', 'type', 'close'] as const
export const BROWSER_PATH = '/tavra-browser/v1/'

export interface Ticket {
  readonly version: 1
  /** The relay's host, with its port if it isn't 443. */
  readonly relayAuthority: string
  readonly routeId: string
  /** The SHA-256 of the public key that the owner's PC has to show. */
  readonly pin: Uint8Array
  readonly bearer: string
}

export interface TicketParts {
  authority: string
  routeId: string
  /** The pin, in lowercase hex. */
  spki: string
  bearer: string
}

/** A ticket or an argument that can't be used. */
export class TicketError extends Error {
  override name = 'TicketError'
}

const TICKET =
  /^tavra-cloud:v1:(?<relay>[\w-]{1,340}):(?<routeId>[0-9a-f]{32}):(?<pin>[0-9a-f]{64}):(?<bearer>[\w-]{43})$/
const ANY_VERSION = /^tavra-cloud:v[^:]+:/
const AUTHORITY = /^(?<host>\[[0-9a-f:.]+\]|[a-z0-9.-]+)(?::(?<port>[1-9][0-9]{0,4}))?$/
const HOST_NAME = /^(?=.{1,253}$)[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?(\.[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?)*$/
/** As many bytes as fit into the ticket's field. */
const LONGEST_AUTHORITY = 255

/** Says whether this is a relay's address as tickets carry it: a host in lower case, and a port if it isn't 443. */
export function isRelayAuthority(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > LONGEST_AUTHORITY) return false
  const { host = '', port = '443' } = AUTHORITY.exec(value)?.groups ?? {}
  if (!(host.startsWith('[') ? isIPv6(host.slice(1, -1)) : HOST_NAME.test(host))) return false
  // A name such as "relay.300" looks like an IPv4 address to a URL, and can't be dialled.
  return Number(port) <= 65_535 && URL.canParse(`wss://${value}`)
}

export function parseTicket(text: unknown): Ticket {
  if (typeof text !== 'string') throw new TicketError('malformed ticket')
  const ticket = text.trim()
  const fields = TICKET.exec(ticket)?.groups
  if (!fields) {
    const isOther = ANY_VERSION.test(ticket) && !ticket.startsWith('tavra-cloud:v1:')
    throw new TicketError(isOther ? 'unsupported ticket version' : 'malformed ticket')
  }

  const relay = Buffer.from(fields.relay!, 'base64url')
  const relayAuthority = relay.toString()
  const isCanonical = relay.toString('base64url') === fields.relay
  // Host names mean the same in either case.
  if (!isCanonical || !isRelayAuthority(relayAuthority.toLowerCase())) throw new TicketError('malformed ticket')

  const pin = Buffer.from(fields.pin!, 'hex')
  return Object.freeze({ version: 1, relayAuthority, routeId: fields.routeId!, pin, bearer: fields.bearer! })
}

/** Returns the string for these parts. Throws a `TicketError` if an agent would refuse it. */
export function buildTicketString({ authority, routeId, spki, bearer }: TicketParts): string {
  if (!isRelayAuthority(authority)) throw new TicketError('malformed ticket')
  const ticket = ['tavra-cloud', 'v1', Buffer.from(authority).toString('base64url'), routeId, spki, bearer].join(':')
  parseTicket(ticket)
  return ticket
}
