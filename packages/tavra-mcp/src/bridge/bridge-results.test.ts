/*
 * Tests what sanitizeTavraBridgeResult lets across from the companion's results. Values that fit
 * come out unchanged, members that no schema lists vanish, and values that do not fit are replaced
 * or left out. Where no substitute exists, as for the id of a record, the whole result is refused
 * with an error. The tests change one good result at a time, built from the shared sample records,
 * and mostly compare strictly, so that even a leftover member set to undefined would fail.
 */
import { describe, expect, it } from 'vitest'
import { approval, auditEvent, grant, receipt } from '../test/tool-service.ts'
import { sanitizeTavraBridgeResult, type TavraBridgeMethod } from './bridge.ts'

/**
 * Put wherever text must not cross: beside known members, as an error, inside an approval's input
 * and in place of an output.
 */
const SECRET = 'correct horse battery staple'
const waiting = { status: 'awaiting_approval', operationHandle: 'op-1', handleExpiresAt: grant.createdAt, approval }
const used = { status: 'succeeded', output: { used: true, kind: 'login', origin: 'https://bank.example' }, receipt }
/**
 * Each result holds only members that may cross, so it is both the source of the polluted input
 * and the expected outcome. A use appears twice because waiting and finished uses have different
 * members.
 */
const RESULTS: [TavraBridgeMethod, object][] = [
  ['profile', { id: 'account-1', name: 'Ana', email: 'ana@example.com', nickname: 'A' }],
  ['listAccess', { grants: [grant] }],
  ['requestAccess', { status: 'pending', requestId: 'request-1' }],
  ['requestAccess', { status: 'already_granted', grantId: 'grant-1' }],
  ['useCredential', waiting],
  ['useCredential', used],
  ['recentActivity', { auditEvents: [auditEvent], executionReceipts: [receipt] }],
  ['revokeAccess', { revoked: true, grant }],
]

// The secrets are added at every depth, so a schema that checks only the outer object would fail
// here.
it.each(RESULTS)('%s passes on what agents may see, and nothing that lies beside it', (method, result) => {
  expect(sanitizeTavraBridgeResult(method, withSecrets(result))).toStrictEqual(result)
})

/** Puts a secret into every object, at every depth. */
function withSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withSecrets)
  // The test for null is needed because typeof null is also 'object', and Object.entries would
  // throw on it.
  if (typeof value !== 'object' || value === null) return value
  const members = Object.entries(value).map(([name, member]) => [name, withSecrets(member)])
  // The additions come last, so they win over members of the same name. JSON.stringify heeds
  // toJSON only when it is a function; as a text it is just another member that has to vanish.
  return { ...Object.fromEntries(members), password: SECRET, toJSON: SECRET }
}

describe('what takes the place of a value that does not fit', () => {
  // These two have no substitute, so every record below needs them to be accepted at all.
  const ids = { id: 'x-1', grantId: 'grant-1' }
  // The substitutes are grouped by the records that share them: receipts and log lines take all
  // three groups, while an approval takes this one and only the run from the next.
  const about = { operation: 'USE', targetType: 'item', targetId: 'unknown-target', purpose: '', createdAt: '' }
  const by = { agentId: 'unknown-agent', runId: 'unknown-run', traceId: 'unknown-trace' }
  const authority = { authorityRevision: null, approvalId: null, useOrdinal: null }

  it('in a grant', () => {
    const { id, target } = grant
    // Each value misses its rule in its own way. Operations are judged one by one, so the nested
    // list and the unknown word drop out while USE and SHARE stay in order. A purpose of 501
    // characters is one too long and becomes empty, not shortened, and 1.5 is no whole number, so
    // maxUses becomes 0.
    const odd = {
      status: 'expired',
      operations: ['USE', ['USE'], 'DELETE', 'SHARE'],
      purpose: 'p'.repeat(501),
      maxUses: 1.5,
    }
    expect(sanitizeTavraBridgeResult('listAccess', { grants: [{ id, target, ...odd }] }).grants).toStrictEqual([
      {
        id,
        target,
        operations: ['USE', 'SHARE'],
        purpose: '',
        expiresAt: null,
        maxUses: 0,
        usedCount: 0,
        approvalMode: 'per_use',
        status: 'active',
        revision: 1,
        createdAt: '',
        updatedAt: '',
      },
    ])
  })

  it('in a receipt and in a line of the log', () => {
    // One object serves both schemas, and each picks only its own members: eventType matters to
    // the log, error and plaintextDisclosed to the receipt. The text 'yes' is coerced to true, the
    // error is replaced by a fixed sentence whatever it says, and a useOrdinal of 0 becomes null.
    const odd = { ...ids, useOrdinal: 0, error: SECRET, plaintextDisclosed: 'yes', eventType: 'e'.repeat(101) }
    const activity = { auditEvents: [odd], executionReceipts: [odd] }
    expect(sanitizeTavraBridgeResult('recentActivity', activity)).toStrictEqual({
      auditEvents: [
        { ...ids, ...by, ...about, ...authority, eventType: 'unknown', status: 'unknown', receiptId: null },
      ],
      executionReceipts: [
        {
          ...ids,
          ...by,
          ...about,
          ...authority,
          grantRevision: 1,
          status: 'succeeded',
          runtimeAdapterId: null,
          plaintextDisclosed: true,
          error: 'credential operation failed',
        },
      ],
    })
  })

  it('in an approval, whose input never crosses', () => {
    // The summary is an object and therefore fits its schema, but that schema lists no members, so
    // what lies inside is stripped.
    const odd = { ...ids, operation: 'REVEAL', inputSummary: { password: SECRET } }
    const result = sanitizeTavraBridgeResult('useCredential', { ...waiting, handleExpiresAt: 1, approval: odd })
    const safe = {
      ...ids,
      ...about,
      grantRevision: 1,
      runId: by.runId,
      inputSummary: {},
      status: 'pending',
      decidedAt: null,
    }
    // An end of the handle that is no text becomes empty, while the handle itself and the status
    // stay as they were.
    expect(result).toStrictEqual({ ...waiting, handleExpiresAt: '', approval: safe })
  })

  it('in a profile', () => {
    // An empty name, an address one character over 320 and a nickname that is a number are left
    // out altogether. Unlike the records, a profile gets no substitutes for them.
    const profile = { id: 'account-1', name: '', email: 'e'.repeat(321), nickname: 5 }
    expect(sanitizeTavraBridgeResult('profile', profile)).toStrictEqual({ id: 'account-1' })
  })

  // An output that does not say whether it was used counts as used, and an explicit false is kept.
  // A login may tell only its origin, so /?token=1 is cut off; an API secret may tell its service
  // and status but no origin. An unknown kind, even one named like an inherited member, becomes
  // 'unknown'.
  it.each([
    ['no output', null, { used: true, kind: 'unknown' }],
    ['an output in words', SECRET, { used: true, kind: 'unknown' }],
    [
      'a page of the site',
      { used: false, kind: 'login', origin: 'https://bank.example/?token=1', service: 's' },
      { used: false, kind: 'login', origin: 'https://bank.example' },
    ],
    ['a site that is no address', { kind: 'login', origin: SECRET }, { used: true, kind: 'login' }],
    [
      'an API secret',
      { kind: 'api_secret', service: 'mail', origin: 'https://a.example', status: 'ok' },
      { used: true, kind: 'api_secret', service: 'mail', status: 'ok' },
    ],
    ['a long name of a service', { kind: 'api_secret', service: 's'.repeat(201) }, { used: true, kind: 'api_secret' }],
    ['a status in words', { kind: 'constructor', status: 'It worked' }, { used: true, kind: 'unknown' }],
  ])('in the output of a use: %s', (_what, output, safe) => {
    // This comparison tolerates extra members in the output, so the strict one below is what
    // proves that nothing else came along.
    expect(sanitizeTavraBridgeResult('useCredential', { ...used, output })).toMatchObject({ output: safe })
    const { output: made } = sanitizeTavraBridgeResult('useCredential', { ...used, output }) as { output: object }
    expect(made).toStrictEqual(safe)
  })

  // Sends a text through a whole result and reads it back from the place where it was put.
  type Crossing = (text: string) => unknown
  const grantWith = (over: object) =>
    sanitizeTavraBridgeResult('listAccess', { grants: [{ ...grant, ...over }] }).grants[0]
  // The same change goes into a log line and a receipt. A member that one of them does not know is
  // dropped there, so each row can read the side it is about.
  const activityWith = (over: object) => {
    const activity = { auditEvents: [{ ...auditEvent, ...over }], executionReceipts: [{ ...receipt, ...over }] }
    const { auditEvents, executionReceipts } = sanitizeTavraBridgeResult('recentActivity', activity)
    return { event: auditEvents[0], receipt: executionReceipts[0] }
  }
  const profileWith = (over: object) => sanitizeTavraBridgeResult('profile', { id: 'account-1', ...over })
  const useWith = (over: object) =>
    sanitizeTavraBridgeResult('useCredential', { ...waiting, ...over }) as typeof waiting

  // The number is the longest text that still crosses, and it also fills the title of the test.
  it.each<[string, number, Crossing]>([
    ['purpose of a grant', 500, (purpose) => grantWith({ purpose })?.purpose],
    ['end of a grant', 500, (expiresAt) => grantWith({ expiresAt })?.expiresAt],
    ['adapter of a receipt', 200, (runtimeAdapterId) => activityWith({ runtimeAdapterId }).receipt?.runtimeAdapterId],
    ['type of a log entry', 100, (eventType) => activityWith({ eventType }).event?.eventType],
    ['status of a log entry', 40, (status) => activityWith({ status }).event?.status],
    ['status of an approval', 40, (status) => useWith({ approval: { ...approval, status } }).approval.status],
    ['end of a handle', 500, (handleExpiresAt) => useWith({ handleExpiresAt }).handleExpiresAt],
    ['name in a profile', 200, (name) => profileWith({ name }).name],
    ['address in a profile', 320, (email) => profileWith({ email }).email],
    ['nickname in a profile', 200, (nickname) => profileWith({ nickname }).nickname],
  ])('for the %s when it is longer than %i characters', (_what, maxLength, crossing) => {
    const longest = 't'.repeat(maxLength)
    expect(crossing(longest)).toBe(longest)
    // The substitute differs from row to row: empty for a purpose, null for the end of a grant,
    // 'unknown' for the type of a log entry, nothing at all for a name. The shared check is
    // therefore only that the long text does not come out.
    expect(crossing(`${longest}t`)).not.toBe(`${longest}t`)
  })

  it('for a list that is none', () => {
    // An object with a length resembles a list but is not an array, so it gives an empty list and
    // no error.
    expect(sanitizeTavraBridgeResult('listAccess', { grants: { length: 1 } })).toStrictEqual({ grants: [] })
  })
})

it('reads nothing behind a bad entry of a list, which could be very long', () => {
  // Reading this id throws an error of its own. The expected message can only appear if the empty
  // record before it ends the work first.
  const unread = Object.defineProperty({}, 'id', { get: () => expect.unreachable() })
  const result = { executionReceipts: [{}, unread] }
  expect(() => sanitizeTavraBridgeResult('recentActivity', result)).toThrow('Orvane Tavra returned an invalid receipt')
})

// These are the parts without a substitute: the shape of the result, the ids, the status of a use,
// the handle to go on with, and the record that a use must bring. One bad line also sinks the good
// ones beside it, so a list never comes back silently shortened.
it.each<[string, string, unknown, string]>([
  ['a text', 'profile', 'account-1', 'Orvane Tavra returned an invalid bridge result'],
  ['an unknown method', 'constructor', {}, 'Orvane Tavra returned an invalid bridge result'],
  ['a profile with a long id', 'profile', { id: 'i'.repeat(201) }, 'Orvane Tavra profile is invalid'],
  ['a request without an id', 'requestAccess', { status: 'pending' }, 'Orvane Tavra access-request result is invalid'],
  ['a use without a status', 'useCredential', { receipt }, 'Orvane Tavra credential-use result is invalid'],
  [
    'a wait without a handle',
    'useCredential',
    { ...waiting, operationHandle: '' },
    'Orvane Tavra approval handle is invalid',
  ],
  [
    'a wait without an approval',
    'useCredential',
    { ...waiting, approval: 1 },
    'Orvane Tavra returned an invalid approval',
  ],
  ['a use without a receipt', 'useCredential', { ...used, receipt: null }, 'Orvane Tavra returned an invalid receipt'],
  ['a grant for nothing', 'revokeAccess', { grant: { id: 'g', target: {} } }, 'Orvane Tavra returned an invalid grant'],
  [
    'one bad line among good ones',
    'recentActivity',
    { auditEvents: [auditEvent, { ...auditEvent, grantId: undefined }] },
    'Orvane Tavra returned an invalid audit event',
  ],
])('the whole result is refused for %s', (_what, method, result, message) => {
  const refusal = expect.objectContaining({ code: 'BRIDGE_RESULT_INVALID', message })
  // The cast is needed because one row passes a name that is no method, which the types would rule
  // out.
  expect(() => sanitizeTavraBridgeResult(method as TavraBridgeMethod, result)).toThrow(refusal)
})
