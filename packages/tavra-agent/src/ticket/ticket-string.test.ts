/*
 * Checks that building and parsing a ticket follow the same rules. One valid ticket is made from
 * fixed parts, and the broken cases come from it: either a part is swapped before building, or the
 * finished string is edited, as building would refuse the part. Refusals are compared by their
 * exact words where those matter.
 */
import { expect, it } from 'vitest'
import { buildTicketString, isRelayAuthority, parseTicket, TicketError } from './ticket-string.ts'

/**
 * Each part has just the length that the ticket's pattern asks for: 32 hex digits, 64 hex digits,
 * and 43 characters with both signs that base64url adds to letters and digits.
 */
const PARTS = {
  authority: 'relay.example:8443',
  routeId: '0123456789abcdef'.repeat(2),
  spki: '0f'.repeat(32),
  bearer: `-_${'a'.repeat(41)}`,
}
const TICKET = buildTicketString(PARTS)
const LABEL = 'a'.repeat(63)
/**
 * Three labels of 63, one of 61 and three dots make 253 characters, the most a host name may have.
 * With ":443" it has 257, above the 255 that a ticket holds.
 */
const LONGEST_NAME = [LABEL, LABEL, LABEL, 'a'.repeat(61)].join('.')

it('an agent reads what the PC has built, also from a file with a last line break', () => {
  expect(parseTicket(`${TICKET}\n`)).toEqual({
    version: 1,
    relayAuthority: PARTS.authority,
    routeId: PARTS.routeId,
    pin: Buffer.alloc(32, 0x0f),
    bearer: PARTS.bearer,
  })
})

it.each(['relay.example', 'relay.example:443', '192.0.2.1:8443', '[::1]:443', '[2001:db8::1]', LONGEST_NAME])(
  'PC and agent both take the relay %s',
  (authority) => {
    expect(isRelayAuthority(authority)).toBe(true)
    expect(parseTicket(buildTicketString({ ...PARTS, authority })).relayAuthority).toBe(authority)
  },
)

it.each([
  ['no host', ':443'],
  ['a port with a leading zero', 'relay.example:0443'],
  ['no port after the colon', 'relay.example:'],
  ['a port above 65535', 'relay.example:70000'],
  ['brackets around something else', '[relay]:443'],
  ['an IPv6 address with a zone', '[fe80::1%eth0]'],
  ['a label that ends with a hyphen', 'relay-.example'],
  ['a label of 64 characters', `${LABEL}a.example`],
  ['numbers that are no IPv4 address', '192.0.2.300'],
  ['a path', 'relay.example/v1'],
  ['a name before the host', 'me@relay.example'],
  ['more than a ticket can hold', `${LONGEST_NAME}:443`],
  ['a line break at the end', 'relay.example\n'],
])('neither PC nor agent takes a relay with %s', (_what, authority) => {
  expect(isRelayAuthority(authority)).toBe(false)
  expect(() => buildTicketString({ ...PARTS, authority })).toThrow(TicketError)
  // Puts the bad relay into a finished ticket, properly encoded, so that the refusal is not about
  // its base64url.
  const ticket = TICKET.replace(/(?<=v1:)[^:]+/, Buffer.from(authority).toString('base64url'))
  expect(() => parseTicket(ticket)).toThrow('malformed ticket')
})

it.each([
  ['another version', TICKET.replace('v1', 'v2'), 'unsupported ticket version'],
  ['a route id in upper case', TICKET.replace('abcdef', 'ABCDEF'), 'malformed ticket'],
  ['a padded relay', TICKET.replace(/(?<=v1:[^:]+):/, '=:'), 'malformed ticket'],
  ['a relay with bits to spare', TICKET.replace(/(?<=v1:)[^:]+/, 'YR'), 'malformed ticket'],
  ['a relay that is no UTF-8', TICKET.replace(/(?<=v1:)[^:]+/, '_w'), 'malformed ticket'],
  ['a short bearer', TICKET.slice(0, -1), 'malformed ticket'],
  ['another line behind it', `${TICKET}\n${TICKET}`, 'malformed ticket'],
  ['no text', 1, 'malformed ticket'],
])('a ticket with %s is refused in words that repeat nothing of it', (_what, ticket, message) => {
  expect(() => parseTicket(ticket)).toThrow(new TicketError(message))
})

it.each(['routeId', 'spki', 'bearer'] as const)('the PC builds no ticket with a broken %s', (field) => {
  // An "a" is a valid character in all three fields, so only the length is wrong. The builder
  // notices because it parses its own result.
  expect(() => buildTicketString({ ...PARTS, [field]: `${PARTS[field]}a` })).toThrow(TicketError)
})
