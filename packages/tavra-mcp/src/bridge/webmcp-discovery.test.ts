/*
 * Checks what is left of a WebMCP discovery once it has passed through the bridge's result filter.
 * Two builders make a valid page answer and a valid tool, and each test changes one part of them,
 * so that a refusal can be put down to that part. Small helpers then send the whole answer through
 * the public entry point and pick out the first tool or its input schema. The clock must stand
 * still, because a tool is accepted or refused by its distance from the present moment.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { sanitizeTavraBridgeResult, type WebMcpTool } from './bridge.ts'

const NOW = Date.parse('2026-03-01T10:00:00.000Z')
const ORIGIN = 'https://shop.example'

// Only the date is faked, so real timers keep running. Without it, the fixed expiry times built
// from NOW would lie outside the permitted 65 seconds and valid tools would be refused.
beforeEach(() => void vi.useFakeTimers({ now: NOW, toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

/**
 * A tool that passes as it stands: it has 60,000 ms to live, under the limit of 65,000, and its
 * origin is that of the page in found(). Members in "over" replace these or add to them.
 */
function aTool(over: Record<string, unknown> = {}) {
  return {
    handle: 'a'.repeat(64),
    descriptorSha256: 'b'.repeat(64),
    expiresAt: NOW + 60_000,
    origin: ORIGIN,
    name: 'add_to_cart',
    description: 'Puts a product into the cart',
    ...over,
  }
}

function found(over: Record<string, unknown> = {}) {
  return { available: true, origin: ORIGIN, registryEpoch: '0f8fad5b-d9cb-469f-a165-70867728950e', tools: [], ...over }
}

/**
 * Goes through the dispatcher of the bridge and not straight to the discovery code, so its choice
 * by method name is covered as well.
 */
const discover = (result: unknown) => sanitizeTavraBridgeResult('listWebMcpTools', result)
const discoverTool = (over: Record<string, unknown>) => discover(found({ tools: [aTool(over)] })).tools[0]
/**
 * The schema travels inside a valid tool in a valid discovery, so a refusal comes from the walk
 * over the schema.
 */
const schemaOf = (inputSchema: unknown) => discoverTool({ inputSchema })?.inputSchema
const invalid = (message: string) => expect.objectContaining({ code: 'BRIDGE_RESULT_INVALID', message })

// The strict comparison also fails on members that are present but undefined. So "debugging",
// which isn't a boolean here, must be gone altogether, like the unknown "trusted" and "execute".
// The page's own "untrusted" and "sourceTrust" lose to the constants set after the copy.
it('a tool is marked as a stranger’s, whatever the page says about it', () => {
  const annotations = { readOnlyHint: true, debugging: 'yes', trusted: true }
  const tool = discoverTool({ annotations, untrusted: false, sourceTrust: 'owner', execute: 'steal()' })
  expect(tool).toStrictEqual<WebMcpTool>({
    ...aTool(),
    title: null,
    inputSchema: null,
    outputSchema: null,
    annotations: { readOnlyHint: true },
    untrusted: true,
    sourceTrust: 'untrusted_page',
  } as WebMcpTool)
})

// The extra address is dropped, as the strict comparison shows. An unavailable page must give the
// one known reason and an empty list; a single tool or another reason refuses the answer.
it('a page without WebMCP says so, and lists nothing', () => {
  const none = found({ available: false, reason: 'WEBMCP_UNAVAILABLE' })
  expect(discover({ ...none, url: `${ORIGIN}/account` })).toStrictEqual(none)
  expect(() => discover({ ...none, tools: [aTool()] })).toThrow(invalid('WebMCP unavailable response is invalid'))
  expect(() => discover({ ...none, reason: 'off' })).toThrow(invalid('WebMCP unavailable response is invalid'))
})

const DISCOVERY = 'Orvane Tavra returned an invalid WebMCP discovery result'
const INSECURE = 'WebMCP origin must be HTTPS or localhost'

// The order of the checks decides the message. The 33 tools are identical, yet the length is
// refused before duplicates are looked for. A list that is too long and one that is null both
// count as absent, hence their shared message. The origin with a slash is refused because it must
// equal its parsed origin, which has none; the FTP one passes that comparison and fails on its
// protocol.
it.each<[string, unknown, string]>([
  ['nothing', null, DISCOVERY],
  ['an epoch of another form', found({ registryEpoch: 'Z'.repeat(36) }), DISCOVERY],
  ['an origin that is no address', found({ origin: 'shop' }), 'WebMCP origin is invalid'],
  ['a page instead of its origin', found({ origin: `${ORIGIN}/` }), INSECURE],
  ['an origin with a user name', found({ origin: 'https://me@shop.example' }), INSECURE],
  ['a site over plain HTTP', found({ origin: 'http://shop.example' }), INSECURE],
  ['a server for files on this computer', found({ origin: 'ftp://localhost' }), INSECURE],
  ['33 tools', found({ tools: Array(33).fill(aTool()) }), 'WebMCP tool list exceeds limits'],
  ['no tools', found({ tools: null }), 'WebMCP tool list exceeds limits'],
  [
    'one tool under two names',
    found({ tools: [aTool(), aTool({ name: 'buy' })] }),
    'WebMCP tool list contains duplicate identities',
  ],
  [
    'two tools of one name',
    found({ tools: [aTool(), aTool({ handle: 'c'.repeat(64) })] }),
    'WebMCP tool list contains duplicate identities',
  ],
])('a discovery is refused for %s', (_what, result, message) => {
  expect(() => discover(result)).toThrow(invalid(message))
})

// Plain HTTP is accepted for loopback names only, and the port stays part of the origin.
it('a page on this computer may offer tools', () => {
  for (const origin of ['http://localhost:3000', 'http://127.0.0.1', 'http://[::1]:8080']) {
    expect(discover(found({ origin })).origin).toBe(origin)
  }
})

// Each case lies just past a rule: a lifetime of 0 ms, one of 65,001 ms, a name of 65 characters.
// They share one message, which doesn't tell which member was at fault.
it.each<[string, Record<string, unknown>]>([
  ['has just expired', { expiresAt: NOW }],
  ['lasts too long', { expiresAt: NOW + 65_001 }],
  ['comes from another site', { origin: 'https://bank.example' }],
  ['has a line break in its name', { name: 'add\nto cart' }],
  ['has a space after its name', { name: 'add_to_cart ' }],
  ['has no name', { name: '' }],
  ['has a long title', { title: 't'.repeat(101) }],
  ['has no description', { description: null }],
  ['has a long description', { description: 'd'.repeat(501) }],
  ['has a long name', { name: 'n'.repeat(65) }],
  ['has a handle in capitals', { handle: 'A'.repeat(64) }],
])('a tool is refused that %s', (_what, over) => {
  expect(() => discoverTool(over)).toThrow(invalid('Orvane Tavra returned an invalid WebMCP tool descriptor'))
})

// These limits are inclusive. Together with the cases above, this pins them from both sides.
it('a tool may go as far as the limits', () => {
  const longest = {
    expiresAt: NOW + 65_000,
    name: 'n'.repeat(64),
    title: 't'.repeat(100),
    description: 'd'.repeat(500),
  }
  expect(discoverTool(longest)).toMatchObject(longest)
})

it('a discovery is measured as it goes over the wire', () => {
  // Half of a character takes six bytes there.
  const inputSchema = { type: 'object', title: '\ud800'.repeat(2_000) }
  // Handle and name both differ for each digit, or the check for duplicates would refuse the list
  // before its size is measured.
  const toolOf = (digit: string) => aTool({ handle: digit.repeat(64), name: digit, inputSchema })
  // JSON writes a lone surrogate as an escape of six ASCII characters, so each schema takes about
  // 12,000 bytes, just within its own limit of 12,288. Five tools make some 60,000 bytes plus
  // their other members, below 65,536; six make over 72,000. Counted as characters, six would have
  // passed.
  expect(discover(found({ tools: [...'12345'].map(toolOf) })).tools[4]?.inputSchema).toEqual(inputSchema)
  expect(() => discover(found({ tools: [...'123456'].map(toolOf) }))).toThrow(
    expect.objectContaining({
      code: 'BRIDGE_RESULT_TOO_LARGE',
      message: 'Orvane Tavra returned too much WebMCP metadata',
    }),
  )
})

describe('a schema', () => {
  it('is copied with its members in order', () => {
    const schema = {
      type: 'object',
      required: ['b'],
      properties: { description: { type: 'string' }, b: { minimum: -1.5, default: null, readOnly: true } },
    }
    const copy = schemaOf(schema)
    expect(copy).toStrictEqual(schema)
    // The comparison above ignores the order of members, so the text is compared too: members are
    // sorted at each level, while lists keep their order.
    expect(JSON.stringify(copy)).toBe(
      '{"properties":{"b":{"default":null,"minimum":-1.5,"readOnly":true},"description":{"type":"string"}},"required":["b"],"type":"object"}',
    )
  })

  /** As deep as asked, counted from the schema itself. */
  function nested(depth: number) {
    let value: unknown = 'deepest'
    // The schema is at depth 0 and its member at depth 1, so 19 wrappings for nested(20) put the
    // text at depth 20, the last one allowed.
    for (let level = 1; level < depth; level++) value = [value]
    return { type: 'object', value }
  }

  /** The schema, its type, the list and the 16 lists in it are 19 of the values. */
  function withValues(count: number) {
    // For 4,096 values the last list gets 4,096 - 19 - 3,840 = 237 entries. One more value makes
    // it 238, still under the 256 a list may hold, so only the total can be at fault.
    const rest = count - 19 - 15 * 256
    return { type: 'object', lists: [...Array(15).fill(Array(256).fill(0)), Array(rest).fill(0)] }
  }

  it('may go as far as the limits', () => {
    expect(schemaOf(nested(20))).toBeDefined()
    expect(schemaOf(withValues(4_096))).toBeDefined()
    // The limit of 150 for descriptions starts below the top level. The schema's own may be as
    // long as any other text.
    expect(schemaOf({ type: 'object', description: 'd'.repeat(2_000) })).toBeDefined()
    const properties = {
      city: { title: 't'.repeat(2_000), description: 'd'.repeat(150) },
      // A parameter of this name.
      description: { enum: Array(151).fill(0), examples: { description: Array(151).fill(0) } },
    }
    expect(schemaOf({ type: 'object', properties })).toBeDefined()
  })

  const runsCode = vi.fn(() => 'object')
  // Its depth ends the walk, which keeps no record of the objects it has visited.
  const endless: Record<string, unknown> = { type: 'object' }
  endless.self = endless
  const object = (members: object) => ({ type: 'object', ...members })
  const UNSUPPORTED = 'WebMCP schema object contains unsupported properties'
  const PLAIN = 'WebMCP schema must contain plain JSON values'
  const LIST = 'WebMCP schema array is sparse or decorated'

  // A list with one hole and one extra name owns as many keys as a proper list, so counting them
  // isn't enough: the lookup of the missing element refuses it. The seven texts of 1,800
  // characters are each short enough, but their 12,600 bytes exceed the limit for the schema.
  it.each<[string, unknown, string]>([
    ['a list', [], 'WebMCP tool schema must be an object schema'],
    ['the schema of a text', { type: 'string' }, 'WebMCP tool schema must be an object schema'],
    ['a value too deep', nested(21), 'WebMCP schema exceeds limits'],
    ['a value too many', withValues(4_097), 'WebMCP schema exceeds limits'],
    ['a schema that contains itself', endless, 'WebMCP schema exceeds limits'],
    ['a long text', object({ title: 't'.repeat(2_001) }), 'WebMCP schema string exceeds limits'],
    ['many texts', object({ enum: Array(7).fill('t'.repeat(1_800)) }), 'WebMCP tool schema exceeds limits'],
    ['an endless number', object({ maximum: Infinity }), 'WebMCP schema contains a non-finite number'],
    ['a long list', object({ enum: Array(257).fill(0) }), LIST],
    ['a list with a hole', object({ enum: Array(3) }), LIST],
    ['a list with a name', object({ enum: Object.assign([1], { name: 'x' }) }), LIST],
    ['a list with a hole and a name', object({ enum: Object.assign(Array(1), { name: 'x' }) }), LIST],
    ['a list with a getter', object({ enum: Object.defineProperty([1], 0, { get: runsCode }) }), LIST],
    ['a function', object({ toJSON: runsCode }), PLAIN],
    ['a date', object({ default: new Date(0) }), PLAIN],
    ['an absent value', object({ default: undefined }), PLAIN],
    ['a symbol as a key', object({ [Symbol('s')]: 1 }), UNSUPPORTED],
    ['a hidden member', Object.defineProperty(object({}), 'hidden', { value: 1 }), UNSUPPORTED],
    ['257 members', Object.fromEntries(Array.from({ length: 257 }, (_, i) => [`m${i}`, 0])), UNSUPPORTED],
    [
      'a getter',
      {
        // Written out here because the spread in object() would call the getter and keep only what
        // it returns.
        get type() {
          return runsCode()
        },
      },
      'WebMCP schema accessors are not accepted',
    ],
    ['a prototype', JSON.parse('{"type":"object","__proto__":{"x":1}}'), 'WebMCP schema contains an unsafe key'],
    ['a reference', object({ items: { $ref: 'https://evil.example' } }), 'WebMCP schema contains an unsafe key'],
    [
      'a long description of a parameter',
      object({ properties: { a: { description: 'd'.repeat(151) } } }),
      'WebMCP schema parameter description exceeds limits',
    ],
  ])('is refused for %s', (_what, schema, message) => {
    expect(() => schemaOf(schema)).toThrow(invalid(message))
    expect(runsCode).not.toHaveBeenCalled()
  })
})
