/*
 * Tests how the resources file is turned into lookup tables and which contents stop the start.
 * Most cases call the parser directly with a value, and the last one goes through a real file in a
 * temporary folder. All use the same two introspection clients, and most refusals change a single
 * thing in one valid entry, so the expected message can be put down to that change.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it } from 'vitest'
import type { IntrospectionClient } from '../clients/entries.ts'
import { loadOAuthResources, parseOAuthResources } from './resources-file.ts'

const NOTES = 'https://notes.example/mcp'
const PLANS = 'https://plans.example/'
/**
 * The digests differ so that the test can tell whose digest ended up with which introspector.
 */
const digestOf = { notes: 'a'.repeat(64), plans: 'b'.repeat(64) }
const clientNamed = (id: keyof typeof digestOf): [string, IntrospectionClient] => [
  id,
  { id, kind: 'introspection', clientSecretSha256: digestOf[id] },
]
const clients = new Map([clientNamed('notes'), clientNamed('plans')])
/**
 * Names both clients because a client that no resource uses is an error itself. The entry is
 * therefore valid alone, and a case that changes it fails for its own reason.
 */
const entry = { scopes: ['read', 'write'], introspectors: ['notes', 'plans'] }

it('says who may ask about which resource, and which scopes there are', () => {
  const { resources, scopes, introspectors } = parseOAuthResources(
    { [NOTES]: entry, [PLANS]: { scopes: ['plan', 'read'], introspectors: ['plans'] } },
    clients,
  )
  expect([...resources.keys()]).toEqual([NOTES, PLANS])
  // The scopes of all resources, in the order they first appear: read and write from the notes,
  // then plan. The second read adds nothing.
  expect(scopes).toEqual(['read', 'write', 'plan'])
  // The file lists clients under each resource, and the result turns this round to list resources
  // under each client. Both entries name plans, so it may ask about both, while notes gets one.
  expect([...introspectors]).toEqual([
    ['notes', { clientSecretSha256: digestOf.notes, resources: [NOTES] }],
    ['plans', { clientSecretSha256: digestOf.plans, resources: [NOTES, PLANS] }],
  ])
})

describe('stops the start for', () => {
  const folder = mkdtempSync(join(tmpdir(), 'resources-'))
  afterAll(() => rmSync(folder, { recursive: true }))
  // Gives n0, n1 and so on. 17 resources and 9 introspectors are each one over their limit. The
  // names are neither URLs nor known clients, so these cases also show that the count is checked
  // before the single names.
  const many = (count: number) => Array.from({ length: count }, (_, index) => `n${index}`)
  // Gives the value and the message, to be spread after the title of a case. The message must
  // quote the address just as it was written, not in a normalized form.
  const at = (url: string): [unknown, string] => [{ [url]: entry }, `"${url}" must be a canonical https URL without`]
  const withEntry = (change: object) => ({ [NOTES]: { ...entry, ...change } })

  it.each<[string, unknown, string]>([
    ['a list', [], 'must hold a JSON object of resource URLs'],
    ['no resource', {}, 'must name between 1 and 16 resources'],
    [
      'seventeen resources',
      Object.fromEntries(many(17).map((name) => [name, entry])),
      'must name between 1 and 16 resources',
    ],
    ['an address without encryption', ...at('http://notes.example/mcp')],
    ['an address with capitals', ...at('https://Notes.example/mcp')],
    ['an address with an empty query', ...at('https://notes.example/mcp?')],
    ['an address with an empty fragment', ...at('https://notes.example/mcp#')],
    ['an address with a user', ...at('https://ada@notes.example/mcp')],
    ['an entry that is null', { [NOTES]: null }, `resource ${NOTES} must be an object`],
    ['an unknown member', withEntry({ name: 'Notes' }), `resource ${NOTES}: name is not supported`],
    ['no scope', withEntry({ scopes: [] }), 'scopes must be a non-empty array of unique valid strings (at most 16)'],
    ['a scope with a blank', withEntry({ scopes: ['a b'] }), 'scopes must be a non-empty array'],
    [
      'a scope of relying parties',
      withEntry({ scopes: ['email'] }),
      'scopes must not include openid, email or profile',
    ],
    ['an introspector twice', withEntry({ introspectors: ['notes', 'notes'] }), 'unique valid strings (at most 8)'],
    ['nine introspectors', withEntry({ introspectors: many(9) }), 'unique valid strings (at most 8)'],
    [
      'an unknown introspector',
      withEntry({ introspectors: ['shop'] }),
      `resource ${NOTES}: introspector shop is not an "introspection" client in ORVANE_TAVRA_CLIENTS_FILE`,
    ],
    [
      'a client without a resource',
      withEntry({ introspectors: ['notes'] }),
      'the "introspection" client plans is not used by any resource',
    ],
  ])('%s', (_about, value, message) => {
    // Wrapped in a function because toThrow has to make the call itself. The first check wants the
    // name of the setting at the start of every message, so an operator knows which file to
    // correct.
    const parse = () => parseOAuthResources(value, clients)
    expect(parse).toThrow(/^ORVANE_TAVRA_OAUTH_RESOURCES_FILE /)
    expect(parse).toThrow(message)
  })

  it('a file that is not there, or no JSON', () => {
    // The order matters: the path must not exist for the first check, and the write below then
    // creates it with broken JSON for the second.
    const file = join(folder, 'resources.json')
    expect(() => loadOAuthResources(file, clients)).toThrow("ORVANE_TAVRA_OAUTH_RESOURCES_FILE can't be read")
    writeFileSync(file, '{')
    expect(() => loadOAuthResources(file, clients)).toThrow('ORVANE_TAVRA_OAUTH_RESOURCES_FILE is not valid JSON')
  })
})
