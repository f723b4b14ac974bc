/*
 * Checks the decision about a flow and the frozen copy that it is made on. The decision tests
 * start from one snapshot that is allowed and spoil a single thing in it, so the reason returned
 * can come only from that. The copy tests change the original afterwards, go up to the limits of
 * depth and length and one step beyond, and hand in values that could change or run code when
 * read.
 */
import { expect, it } from 'vitest'
import { buildFrozenFlowSnapshot, decideFlowPolicy, type FlowSnapshot } from './flow-policy.ts'

const openai = ['provider:openai']
/**
 * `provider:openai` is the one label on every list. `provider:anthropic` is permitted by the
 * second source only, so a hop with that label is denied.
 */
const snapshot: FlowSnapshot = {
  sources: [openai, ['provider:anthropic', ...openai]],
  ownerAllowed: openai,
  passportAllowed: openai,
  route: { verifiedComplete: true, hops: openai },
  current: true,
  knownSecretHit: false,
}

it('allows a flow where everybody permits every hop', () => {
  expect(decideFlowPolicy(snapshot)).toEqual({ allow: true, reason: 'all_hops_permitted' })
})

/**
 * Gives a route to spread over the snapshot. Called with nothing, it gives a complete route with
 * an empty list.
 */
const hops = (...labels: unknown[]) => ({ route: { verifiedComplete: true, hops: labels } })

// The reason also fixes the order of the checks: permissions, secrets, labels, route, and the hops
// last. A label may have 1 + 127 characters, so 129 is one too many. `Array(1)` has a hole, which
// `every` alone would skip and so accept.
it.each<[string, string, unknown]>([
  ['invalid_snapshot', 'no snapshot', null],
  ['invalid_snapshot', 'a list', [snapshot]],
  ['stale_or_revoked', 'permissions that hold in words only', { ...snapshot, current: 'true' }],
  ['secret_or_unclassified', 'data that nobody has looked at', { ...snapshot, knownSecretHit: undefined }],
  ['unknown_labels', 'data without a source', { ...snapshot, sources: [] }],
  ['unknown_labels', 'a source left out', { ...snapshot, sources: Array(1) }],
  ['unknown_labels', 'a label that begins with "_"', { ...snapshot, sources: [['_openai']] }],
  ['unknown_labels', 'too many labels', { ...snapshot, ownerAllowed: Array(4097).fill('a') }],
  ['unknown_labels', 'a passport without a list', { ...snapshot, passportAllowed: undefined }],
  ['unknown_route', 'no route', { ...snapshot, route: undefined }],
  ['unknown_route', 'a route that may go on', { ...snapshot, route: { verifiedComplete: false, hops: openai } }],
  ['unknown_route', 'a route without hops', { ...snapshot, ...hops() }],
  ['unknown_route', 'a hop left out', { ...snapshot, ...hops(...openai, undefined) }],
  ['unknown_route', 'a label of 129 characters', { ...snapshot, ...hops('a'.repeat(129)) }],
  ['destination_denied', 'a source that permits nothing', { ...snapshot, sources: [openai, []] }],
  ['destination_denied', 'a passport that permits nothing', { ...snapshot, passportAllowed: [] }],
  ['destination_denied', 'an owner who permits another', { ...snapshot, ownerAllowed: ['provider:anthropic'] }],
  ['destination_denied', 'one hop of two', { ...snapshot, ...hops(...openai, 'provider:anthropic') }],
])('denies by %s: %s', (reason, _what, denied) => {
  expect(decideFlowPolicy(denied as FlowSnapshot)).toEqual({ allow: false, reason })
})

it('copies a snapshot so that nobody can change it', () => {
  const allowed = ['provider:openai']
  const copy = buildFrozenFlowSnapshot({ ...snapshot, ownerAllowed: allowed })
  // If the copy still shared this list, the owner would now permit another provider only, and the
  // flow would be denied.
  allowed[0] = 'provider:anthropic'
  expect(decideFlowPolicy(copy).allow).toBe(true)
  for (const part of [copy, copy.sources, copy.sources[0], copy.route]) expect(Object.isFrozen(part)).toBe(true)
})

it('copies a member named "__proto__" like any other', () => {
  // `JSON.parse` makes `__proto__` a member of its own. Assigned to an ordinary object it would
  // become the prototype, and `copy.current` would be true by inheritance.
  const copy = buildFrozenFlowSnapshot(JSON.parse('{"__proto__":{"current":true}}'))
  expect(Object.entries(copy)).toEqual([['__proto__', { current: true }]])
  expect(copy.current).toBeUndefined()
})

/**
 * `nested(8)` puts the 1 inside 8 lists, at depth 8, the last that is copied. In `nested(9)` it
 * lies one deeper and is refused.
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)])

it('copies data of 8 levels and lists of 4096 entries', () => {
  expect(buildFrozenFlowSnapshot(nested(8))).toEqual(nested(8))
  expect(buildFrozenFlowSnapshot(Array(4096).fill(undefined))).toHaveLength(4096)
})

it.each<[string, unknown]>([
  ['9 levels', nested(9)],
  ['more than 4096 entries', Array(4097).fill('a')],
  ['a list with a hole', Array(1)],
  ['a date', new Date(0)],
  ['a function', { current: () => true }],
  ['a symbol as a name', { [Symbol('current')]: true }],
  ['an accessor', Object.defineProperty({}, 'current', { get: () => true, enumerable: true })],
  ['an accessor in a list', Object.defineProperty(['a'], 0, { get: () => 'a' })],
])('refuses to copy %s', (_what, data) => {
  expect(() => buildFrozenFlowSnapshot(data)).toThrow(new TypeError('invalid flow snapshot'))
})
