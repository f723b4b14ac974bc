/*
 * Pins down which agent records the checks accept and the exact refusal for the rest. The tests
 * begin with valid fixtures, spread a change over one of them, and expect the check either to
 * return quietly or to throw a ValidationError with a given message. Small helpers wrap a check in
 * a function, so that it runs inside the expectation and not while the tables are being built. The
 * fixtures are shared by the whole module, so a test must copy them and never write to them. The
 * last tests bound the time spent on huge input and the type that a checked grant has for the
 * compiler.
 */
import { type AccessGrant, inputDigest } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { aGrant, anApproval, anAuditEvent, aReservationRequest } from '../../agents/test/records.ts'
import { ValidationError } from '../checks.ts'
import { assertAgentApprovalRecord } from './approval-record.ts'
import { assertVaultAuditEvent } from './audit-event.ts'
import { assertVaultExecutionReceipt } from './execution-receipt.ts'
import { assertAgentGrantRecord } from './grant-record.ts'
import { assertGrantSpend, assertSpendCents } from './grant-spend.ts'
import { assertAgentUseReservationRequest } from './reservation-request.ts'

/**
 * A full time with a zone. The refusals below are built from it too: in a list it would still read
 * the same once turned into text, and with a remark behind it the start would still be valid. So
 * the check has to look at the type and at the whole text.
 */
const NOON = '2027-01-01T12:00:00.000Z'
/**
 * Well formed, with the prefix and 64 lower-case hex digits. It is used where the form alone is
 * checked, because no input is at hand to compare it with.
 */
const DIGEST = `sha256:${'0'.repeat(64)}`

const grant = aGrant()
/**
 * Depth 3 is the deepest that is accepted; the refusals below try 4. The parent must differ from
 * 'grant-1', the id under which checkGrant checks the record, or the grant would be handed on from
 * itself.
 */
const lineage = { parentGrantId: 'grant-0', taskRunId: 'run-1', delegationDepth: 3, delegationReceiptId: 'receipt-1' }
/**
 * The undefined is needed: spreading it over the fixture replaces whatever that says about
 * unmetered, and a signed grant that is unmetered is refused.
 */
const signed = { unmetered: undefined, signedUse: true, spendPerUseCents: 5, missionBudgetCents: 100 }
/**
 * The longest list of hosts that is accepted; one more name makes the refused list of 21. The
 * names differ because a host listed twice is refused for that reason alone.
 */
const twentyHosts = Array.from({ length: 20 }, (_, index) => `host-${index}.example`)

const reservation = aReservationRequest()
// The digest is that of the two characters "{}".
const approval = anApproval({
  inputDigest: 'sha256:44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a',
})
const event = anAuditEvent()
/**
 * A receipt tells of the same use as an event, so it takes over the event's fields, except for
 * these two.
 */
const { eventType, receiptId, ...aboutUse } = event
/**
 * The event's fields are spread first, so that the kind, id and status written after them win.
 */
const receipt = {
  ...aboutUse,
  kind: 'vaultExecutionReceipt',
  id: 'receipt-1',
  grantRevision: 1,
  status: 'succeeded',
  runtimeAdapterId: null,
  plaintextDisclosed: false,
  error: null,
}

/**
 * Without options this checks a new grant on a server where grants have no categories. Passing
 * `existing` makes it a change to a stored grant, for which some rules are milder: it may lack an
 * amount and may have a category.
 */
function checkGrant(change: object, { existing = null as object | null, categoriesMode = false } = {}) {
  // The spread is shallow, so a changed target replaces the whole target of the fixture. 'ada' and
  // 'grant-1' are the owner and the id that the record has to match; a record that says 'eve' or
  // 'grant-2' is an identity mismatch.
  return () => assertAgentGrantRecord({ ...grant, ...change }, 'ada', 'grant-1', existing, { categoriesMode })
}

/**
 * The digest is computed from the summary unless one is given. A wrong summary thus still has a
 * matching digest, and is refused for its own fault and not for a mismatch.
 */
function checkInput(operation: string, inputSummary: unknown, digest = inputDigest(inputSummary)) {
  return () => assertAgentApprovalRecord({ ...approval, operation, inputSummary, inputDigest: digest }, 'ada')
}

// Several rows sit right at a limit whose other side is refused further down. A used count of 5
// equals the fixture's maxUses of 5 and passes, while 6 doesn't. A daily limit of 0 is valid as
// well.
it.each([
  ['a new grant', checkGrant({})],
  ['a grant that is used up', checkGrant({ usedCount: 5 })],
  ['a revoked grant', checkGrant({ status: 'revoked' })],
  ['a grant with every limit and destination', checkGrant({ ...signed, dailySpendLimitCents: 0, expiresAt: NOON })],
  ['a stored grant without any amount', checkGrant({ unmetered: undefined }, { existing: grant })],
  ['a category where grants have them', checkGrant({ category: 'share-secret' }, { categoriesMode: true })],
  ['the category of a stored grant in any case', checkGrant({ category: 'money' }, { existing: grant })],
  ['a grant that was handed on three times', checkGrant(lineage)],
  ['twenty hosts', checkGrant({ allowedHosts: twentyHosts })],
  ['hosts below a domain, and an address', checkGrant({ allowedHosts: ['*.bank.example', '10.0.0.1'] })],
  ['origins', checkGrant({ allowedOrigins: ['https://bank.example', 'http://localhost:8080'] })],
  ['a reservation', () => assertAgentUseReservationRequest(reservation)],
  [
    'a reservation with everything',
    () => assertAgentUseReservationRequest({ ...reservation, targetVaultId: null, inputDigest: DIGEST }),
  ],
  ['an approval', () => assertAgentApprovalRecord(approval, 'ada')],
  ['an audit event', () => assertVaultAuditEvent(event, 'ada')],
  ['a receipt', () => assertVaultExecutionReceipt(receipt, 'ada')],
])('accepts %s', (_case, check) => {
  // The check is handed over without being called. If it were called here, its error would fail
  // the test before the expectation could see it.
  expect(check).not.toThrow()
})

/**
 * The table below adds two outcomes of an execution to these five, which makes seven event types.
 */
const EVENTS = ['grant.denied', 'approval.requested', 'grant.consume_failed', 'execution.started', 'authority.denied']

// Here a row holds a list of values and a function that makes a check for one value. In the last
// row the public values depend on the field: 'title' is public and needs its value, but for
// 'password' the values must be empty, since a secret must not show up there.
it.each<[string, readonly string[], (value: string) => () => void]>([
  [
    'category of a grant',
    ['money', 'login', 'share-secret', 'read', 'unknown'],
    (category) => checkGrant({ category }, { categoriesMode: true }),
  ],
  [
    'status of an approval',
    ['pending', 'approved', 'denied', 'consumed'],
    (status) => () => assertAgentApprovalRecord({ ...approval, status }, 'ada'),
  ],
  [
    'event',
    [...EVENTS, 'execution.succeeded', 'execution.failed'],
    (eventType) => () => assertVaultAuditEvent({ ...event, eventType }, 'ada'),
  ],
  [
    'status of an event',
    ['denied', 'awaiting_approval', 'running', 'succeeded', 'failed'],
    (status) => () => assertVaultAuditEvent({ ...event, status }, 'ada'),
  ],
  [
    'field that can be edited',
    ['title', 'password', 'notes', 'totpSecret', 'secret'],
    (field) => checkInput('EDIT', { fields: [field], publicValues: field === 'title' ? { title: 'Bank' } : {} }),
  ],
])('accepts every %s', (_what, values, check) => {
  // The second argument of expect is a message, so a failure names the value that was refused.
  for (const value of values) expect(check(value), value).not.toThrow()
})

// The same malformed id is given in the record and as the expected id. The two agree, so the
// comparison can't refuse it, and what is left is the check of its form.
it('checks the id of a grant also where no path names it', () => {
  const check = () => assertAgentGrantRecord({ ...grant, id: 'a b' }, 'ada', 'a b', null, { categoriesMode: false })
  expect(check).toThrow(new ValidationError('id must be an opaque id'))
})

it.each([
  ['a grant', (record: unknown) => assertAgentGrantRecord(record, 'ada', 'grant-1', null, { categoriesMode: false })],
  ['an approval', (record: unknown) => assertAgentApprovalRecord(record, 'ada')],
  ['an audit event', (record: unknown) => assertVaultAuditEvent(record, 'ada')],
  ['a receipt', (record: unknown) => assertVaultExecutionReceipt(record, 'ada')],
])('does not take null, a list or a text for %s', (name, check) => {
  // Takes the article off the name to get the message: 'an audit event' becomes 'audit event must
  // be an object'.
  const refusal = `${name.replace(/^an? /, '')} must be an object`
  // For null and for a list, typeof also says 'object', so a check that relied on it alone would
  // let both through.
  for (const record of [undefined, null, [], 'text']) expect(() => check(record)).toThrow(new ValidationError(refusal))
})

// Most rows have one fault, so the message shows which rule caught it. Where there are more, the
// row also fixes the order of the checks: with category 'read' and unmetered 1, the complaint is
// about unmetered. A lone taskRunId is refused for the missing parentGrantId, because a lineage is
// complete or absent.
it.each([
  ['a computed label', { effectiveMode: 'ask' }, 'unexpected record fields: effectiveMode'],
  ['another kind', { kind: 'vaultApproval' }, 'invalid grant format'],
  ['another version', { version: 2 }, 'invalid grant format'],
  ['an agent that is no id', { agentId: 'a bot' }, 'agentId must be an opaque id'],
  ["another grant's id", { id: 'grant-2' }, 'grant identity mismatch'],
  ['the grant of somebody else', { ownerUserId: 'eve' }, 'grant identity mismatch'],
  ['no target', { target: null }, 'target is required'],
  ['a target with a vault', { target: { ...grant.target, vaultId: 'home' } }, 'unexpected record fields: vaultId'],
  ['a whole account as target', { target: { type: 'account', id: 'ada' } }, 'invalid grant target type'],
  ['a target without an id', { target: { type: 'item' } }, 'target.id must be an opaque id'],
  [
    'internal vault material',
    { target: { type: 'vault', id: '__system' } },
    'internal vault material cannot be granted',
  ],
  ['no operation', { operations: [] }, 'grant operations are invalid'],
  ['an operation twice', { operations: ['USE', 'USE'] }, 'grant operations are invalid'],
  ['an unknown operation', { operations: ['USE', 'DELETE'] }, 'invalid vault operation'],
  ['no purpose', { purpose: undefined }, 'purpose must be a short string'],
  ['an empty purpose', { purpose: '' }, 'purpose must be a short string'],
  ['a purpose of 501 characters', { purpose: 'x'.repeat(501) }, 'purpose must be a short string'],
  ['two spaces in a purpose', { purpose: 'Read  invoices' }, 'purpose must be normalized'],
  ['a tab in a purpose', { purpose: 'Read\tinvoices' }, 'purpose must be normalized'],
  ['a space after a purpose', { purpose: 'Read ' }, 'purpose must be normalized'],
  ['an expiry that is no time', { expiresAt: 'never' }, 'expiresAt must be an ISO timestamp'],
  ['a time in a list', { expiresAt: [NOON] }, 'expiresAt must be an ISO timestamp'],
  ['a time without a zone', { expiresAt: '2027-01-01T12:00:00' }, 'expiresAt must be an ISO timestamp'],
  ['a month that there is not', { expiresAt: '2027-13-01' }, 'expiresAt must be an ISO timestamp'],
  ['a time with a remark', { expiresAt: `${NOON} (${'x'.repeat(9)})` }, 'expiresAt must be an ISO timestamp'],
  ['no use at all', { maxUses: 0 }, 'maxUses is invalid'],
  ['more uses than allowed', { usedCount: 6 }, 'usedCount is invalid'],
  ['an unknown category', { category: 'gifts' }, 'category is invalid'],
  ['a category where grants have none', { category: 'read' }, 'new grant categories require category mode'],
  ['a wrong amount before the category', { category: 'read', unmetered: 1 }, 'unmetered must be a boolean'],
  ['an unknown approval mode', { approvalMode: 'ask' }, 'approvalMode is invalid'],
  ['an unknown status', { status: 'paused' }, 'grant status is invalid'],
  ['revision 0', { revision: 0 }, 'revision must be a positive safe integer'],
  ['no time of creation', { createdAt: null }, 'createdAt must be an ISO timestamp'],
  ['no time of its last change', { updatedAt: null }, 'updatedAt must be an ISO timestamp'],
  ['no origin', { allowedOrigins: [] }, 'allowedOrigins is invalid'],
  ['an origin with a slash', { allowedOrigins: ['https://bank.example/'] }, 'allowedOrigins is invalid'],
  ['an origin with a user', { allowedOrigins: ['https://ada@bank.example'] }, 'allowedOrigins is invalid'],
  ['an origin in punycode', { allowedOrigins: ['https://xn--bnk-rla.example'] }, 'allowedOrigins is invalid'],
  ['a host without a list', { allowedHosts: 'a.io' }, 'allowedHosts is invalid'],
  ['a host twice', { allowedHosts: ['a.example', 'a.example'] }, 'allowedHosts is invalid'],
  ['21 hosts', { allowedHosts: [...twentyHosts, 'a.example'] }, 'allowedHosts is invalid'],
  ['a host in capitals', { allowedHosts: ['Bank.example'] }, 'allowedHosts is invalid'],
  ['everything below a top-level domain', { allowedHosts: ['*.com'] }, 'allowedHosts is invalid'],
  ['everything below an address', { allowedHosts: ['*.10.0.0.1'] }, 'allowedHosts is invalid'],
  ['half a lineage', { taskRunId: 'run-1' }, 'parentGrantId must be an opaque id'],
  ['a fourth delegation', { ...lineage, delegationDepth: 4 }, 'invalid child grant lineage'],
  ['a grant handed on from itself', { ...lineage, parentGrantId: 'grant-1' }, 'invalid child grant lineage'],
])('grant: %s', (_case, change, refusal) => {
  // With an error object the whole message has to be equal. A plain string would also match a part
  // of a longer message.
  expect(checkGrant(change)).toThrow(new ValidationError(refusal))
})

/**
 * A new grant has to say what a use costs. Leaving the amount out and setting it to 0 both end
 * here, unless unmetered is true.
 */
const AMOUNT_NEEDED = 'spendPerUseCents must be positive for a new grant, or explicitly set unmetered: true'
/**
 * Signed uses are stricter: unmetered doesn't excuse them from an amount, and they need a budget
 * as well.
 */
const SIGNED_NEEDS = 'a signed-USE grant needs missionBudgetCents and a positive spendPerUseCents'

// These rows give just the fields about money, not a whole grant. The lower bounds differ: a daily
// limit may be 0, but a budget starts at 1. A grant without signed uses leaves signedUse out, as
// false is refused.
it.each([
  ['no amount', {}, AMOUNT_NEEDED],
  ['nothing for a use', { unmetered: false, spendPerUseCents: 0 }, AMOUNT_NEEDED],
  ['half a cent', { spendPerUseCents: 0.5 }, 'spendPerUseCents is invalid'],
  ['an amount written as text', { spendPerUseCents: '5' }, 'spendPerUseCents is invalid'],
  [
    'too high a daily limit',
    { unmetered: true, dailySpendLimitCents: 1_000_000_001 },
    'dailySpendLimitCents must be whole AUD cents between 0 and 1000000000',
  ],
  ['uses that are not signed', { ...signed, signedUse: false }, 'signedUse must be true when present'],
  [
    'a budget without signed uses',
    { ...signed, signedUse: undefined },
    'missionBudgetCents is only for signed-USE grants',
  ],
  [
    'an empty budget',
    { ...signed, missionBudgetCents: 0 },
    'missionBudgetCents must be whole AUD cents between 1 and 1000000000',
  ],
  ['signed uses without a budget', { ...signed, missionBudgetCents: undefined }, SIGNED_NEEDS],
  ['signed uses that cost nothing', { ...signed, spendPerUseCents: 0, unmetered: true }, SIGNED_NEEDS],
  ['signed uses without a meter', { ...signed, unmetered: true }, SIGNED_NEEDS],
])('what a new grant may cost: %s', (_case, spend, refusal) => {
  // The null stands for no stored grant, so the rules for a new one apply.
  expect(() => assertGrantSpend(spend, null)).toThrow(new ValidationError(refusal))
})

// A stored grant may otherwise lack an amount, as the first table shows. This keeps that exception
// from reaching signed uses.
it('a stored grant for signed uses still needs its amount', () => {
  expect(() => assertGrantSpend({ ...signed, spendPerUseCents: 0 }, grant)).toThrow(new ValidationError(SIGNED_NEEDS))
})

// The limit is in cents: 1,000,000,000 / 100 = 10,000,000 dollars. Both ends are included.
it('takes whole cents up to ten million dollars', () => {
  for (const cents of [0, 1_000_000_000]) expect(() => assertSpendCents(cents)).not.toThrow()
  // Just below, between and just above the whole cents allowed, and then values of other types.
  // The text '5' is refused and not converted.
  for (const value of [-1, 0.5, 1_000_000_001, '5', null, undefined]) {
    const refusal = new ValidationError('spend must be whole AUD cents between 0 and 1000000000')
    expect(() => assertSpendCents(value)).toThrow(refusal)
  }
})

// Null and a list get a message of their own here, unlike the other records. A targetVaultId may
// be null, which the first table accepts, but an empty text is no id. Hex digits of a digest must
// be in lower case.
it.each([
  ['null', null, 'reservation request is required'],
  ['a list', [], 'reservation request is required'],
  ['an unknown field', { ...reservation, approvalId: 'a' }, 'unexpected record fields: approvalId'],
  ['a digest in capitals', { ...reservation, inputDigest: `sha256:${'A'.repeat(64)}` }, 'inputDigest is invalid'],
  ['no revision', { ...reservation, expectedRevision: undefined }, 'expectedRevision is invalid'],
  ['no run', { ...reservation, runId: '' }, 'runId must be an opaque id'],
  ['an unknown operation', { ...reservation, operation: 'use' }, 'invalid vault operation'],
  ['an unknown target', { ...reservation, targetType: 'account' }, 'targetType is invalid'],
  ['an agent that is no id', { ...reservation, agentId: '' }, 'agentId must be an opaque id'],
  ['a target that is no id', { ...reservation, targetId: '' }, 'targetId must be an opaque id'],
  ['a purpose in two lines', { ...reservation, purpose: 'Read\ninvoices' }, 'purpose must be normalized'],
  ['a vault that is no id', { ...reservation, targetVaultId: '' }, 'targetVaultId must be an opaque id'],
])('reservation: %s', (_case, body, refusal) => {
  // This check is given no owner, so unlike the others it can't compare one.
  expect(() => assertAgentUseReservationRequest(body)).toThrow(new ValidationError(refusal))
})

// The last two rows show that the search for credentials ignores case and allows spaces: 'BEARER'
// may be followed by a space and a tab, and 'Password' may have a space before its colon.
it.each([
  ['a version', { version: 1 }, 'unexpected record fields: version'],
  ['another kind', { kind: 'approval' }, 'invalid approval kind'],
  ['the approval of somebody else', { ownerUserId: 'eve' }, 'approval owner mismatch'],
  ['revision 0', { grantRevision: 0 }, 'grantRevision is invalid'],
  ['an agent that is no id', { agentId: 'a bot' }, 'agentId must be an opaque id'],
  ['an unknown operation', { operation: 'DELETE' }, 'invalid vault operation'],
  ['an unknown target', { targetType: 'account' }, 'targetType is invalid'],
  ['two spaces in a purpose', { purpose: 'Read  invoices' }, 'purpose must be normalized'],
  ['no time of creation', { createdAt: null }, 'createdAt must be an ISO timestamp'],
  ['no summary', { inputSummary: null }, 'inputSummary is required'],
  ['an unknown status', { status: 'open' }, 'approval status is invalid'],
  ['a decision at no time', { decidedAt: 'now' }, 'decidedAt must be an ISO timestamp'],
  ['a use at no time', { consumedAt: 'now' }, 'consumedAt must be an ISO timestamp'],
  ['a decider of 1001 characters', { decidedBy: 'x'.repeat(1001) }, 'decidedBy is invalid'],
  ['a credential as the decider', { decidedBy: 'BEARER \tabc' }, 'decidedBy appears to contain credential material'],
  ['a password as the decider', { decidedBy: 'Password : x' }, 'decidedBy appears to contain credential material'],
])('approval: %s', (_case, change, refusal) => {
  expect(() => assertAgentApprovalRecord({ ...approval, ...change }, 'ada')).toThrow(new ValidationError(refusal))
})

// The counterpart to the refusals above: the word alone is harmless. It is refused where a value
// seems to follow, as in 'Password : x'.
it('lets texts speak of a password', () => {
  expect(() => assertAgentApprovalRecord({ ...approval, decidedBy: 'forgot the password again' }, 'ada')).not.toThrow()
})

const share = { recipientUserId: 'ben', expectedRecipientKeyId: DIGEST }
/**
 * The fields have to be in sorted order, 'password' before 'title'. The title's new value is shown
 * to the owner, while for the password just the name of the field appears.
 */
const edit = { fields: ['password', 'title'], publicValues: { title: 'Bank' } }
/**
 * The hash is 64 hex digits without the 'sha256:' prefix that digests have. A limit of 0 is valid,
 * but it can't be left out.
 */
const intent = { intentHash: '0'.repeat(64), maxSpendCents: 0 }
/**
 * One exact host. A wildcard such as '*.bank.example' is fine in a grant's allowedHosts but is
 * refused as the destination of a use.
 */
const destination = { type: 'host', value: 'api.bank.example' }

// The %j puts the summary into the test's name as JSON, which tells the rows for the same
// operation apart. A use may name a destination, an intent or both.
it.each([
  ['SHARE', share],
  ['EDIT', edit],
  ['EDIT', { fields: ['notes'], publicValues: {} }],
  ['REVEAL', {}],
  ['USE', { destination }],
  ['USE', { destination: { type: 'origin', value: 'https://bank.example' } }],
  ['USE', intent],
  ['USE', { ...intent, destination }],
])('accepts what the owner reads about %s: %j', (operation, summary) => {
  expect(checkInput(operation, summary)).not.toThrow()
})

/**
 * Serves both directions: a secret field among the values, and a public field whose value is
 * missing.
 */
const WRONG_VALUES = 'inputSummary.publicValues must list exactly the public edited fields'

// biome-ignore format: a table reads by its columns
it.each<[string, string, object, string]>([
  ['a secret to reveal', 'REVEAL', { password: 'x' }, 'unexpected record fields: password'],
  ['a share with a role', 'SHARE', { ...share, role: 'viewer' }, 'unexpected record fields: role'],
  ['a share with nobody', 'SHARE', { ...share, recipientUserId: '' }, 'inputSummary.recipientUserId must be an opaque id'],
  ['a share with any key', 'SHARE', { ...share, expectedRecipientKeyId: '' }, 'inputSummary.expectedRecipientKeyId must be a sharing key id'],
  ['an edit of nothing', 'EDIT', { ...edit, fields: [] }, 'inputSummary.fields is invalid'],
  ['an edit of a field without a list', 'EDIT', { ...edit, fields: 'title' }, 'inputSummary.fields is invalid'],
  ['an edit of an unknown field', 'EDIT', { ...edit, fields: ['passkeys'] }, 'inputSummary.fields is invalid'],
  ['fields out of order', 'EDIT', { ...edit, fields: ['title', 'password'] }, 'inputSummary.fields must be sorted and unique'],
  ['a field twice', 'EDIT', { ...edit, fields: ['title', 'title'] }, 'inputSummary.fields must be sorted and unique'],
  ['no values', 'EDIT', { fields: ['notes'] }, 'inputSummary.publicValues is invalid'],
  ['the new password', 'EDIT', { ...edit, publicValues: { password: 'x' } }, WRONG_VALUES],
  ['a title that is not shown', 'EDIT', { ...edit, publicValues: {} }, WRONG_VALUES],
  ['a title without text', 'EDIT', { ...edit, publicValues: { title: null } }, 'inputSummary.publicValues.title is invalid'],
  ['a token as title', 'EDIT', { ...edit, publicValues: { title: 'token=x' } }, 'inputSummary.publicValues.title appears to contain credential material'],
  ['a use with a limit alone', 'USE', { maxSpendCents: 5 }, 'unexpected record fields: maxSpendCents'],
  ['a short intent hash', 'USE', { ...intent, intentHash: '0' }, 'inputSummary.intentHash is invalid'],
  ['an intent hash in a list', 'USE', { ...intent, intentHash: [intent.intentHash] }, 'inputSummary.intentHash is invalid'],
  ['an intent without a limit', 'USE', { intentHash: intent.intentHash }, 'inputSummary.maxSpendCents is invalid'],
  ['a wildcard as destination', 'USE', { destination: { type: 'host', value: '*.bank.example' } }, 'inputSummary.destination is invalid'],
  ['a path as destination', 'USE', { destination: { type: 'origin', value: 'https://bank.example/pay' } }, 'inputSummary.destination is invalid'],
  ['no destination', 'USE', { destination: null }, 'inputSummary.destination is invalid'],
])('what the owner reads: %s', (_case, operation, summary, refusal) => {
  // The hash and the limit of an intent belong together. A limit alone counts as an unexpected
  // field, and a hash alone is refused for its missing limit.
  expect(checkInput(operation, summary)).toThrow(new ValidationError(refusal))
})

// The approval's own digest is well formed but belongs to an empty summary, while this summary has
// a destination. Nothing but the comparison of the two can fail. Without it, an owner could
// approve one thing while the digest stood for another.
it('refuses a digest of anything but the summary that the owner reads', () => {
  const refusal = new ValidationError('inputDigest does not match inputSummary')
  expect(checkInput('USE', { destination }, approval.inputDigest)).toThrow(refusal)
})

// Fields that the server adds itself are refused as unexpected when they come in with a record.
// Free text such as authorityRevision is searched for credentials, so that none end up in the log.
it.each([
  ['the install, which only the server knows', { agentUid: 'uid-1' }, 'unexpected record fields: agentUid'],
  ['another kind', { kind: 'vaultExecutionReceipt' }, 'invalid audit event'],
  ['another version', { version: 2 }, 'invalid audit event'],
  ['an agent that is no id', { agentId: 'a bot' }, 'agentId must be an opaque id'],
  ['an unknown operation', { operation: 'DELETE' }, 'invalid vault operation'],
  ['an unknown target', { targetType: 'account' }, 'targetType is invalid'],
  ['two spaces in a purpose', { purpose: 'Read  invoices' }, 'purpose must be normalized'],
  ['no trace', { traceId: null }, 'traceId must be an opaque id'],
  ['the event of somebody else', { ownerUserId: 'eve' }, 'audit owner mismatch'],
  ['an unknown event', { eventType: 'grant.created' }, 'audit event type is invalid'],
  ['an unknown status', { status: 'done' }, 'audit status is invalid'],
  ['a cookie', { authorityRevision: 'cookie: x' }, 'authorityRevision appears to contain credential material'],
  ['an approval that is no id', { approvalId: '' }, 'approvalId must be an opaque id'],
  ['use number 0', { useOrdinal: 0 }, 'useOrdinal is invalid'],
  ['a receipt that is no id', { receiptId: 7 }, 'receiptId must be an opaque id'],
  ['no time', { createdAt: undefined }, 'createdAt must be an ISO timestamp'],
])('audit event: %s', (_case, change, refusal) => {
  // A change to undefined leaves the key in the record without a value, and the check treats that
  // as missing.
  expect(() => assertVaultAuditEvent({ ...event, ...change }, 'ada')).toThrow(new ValidationError(refusal))
})

// Events and receipts share many fields, so their kind is what keeps one from passing as the
// other; both tables try the swap. A status of 'denied' is valid for an event but not for a
// receipt. Whether plaintext was disclosed has to be said outright: null is refused.
it.each([
  ['a signature, which only the server makes', { signed: true }, 'unexpected record fields: signed'],
  ['another kind', { kind: 'vaultAuditEvent' }, 'invalid receipt'],
  ['another version', { version: 2 }, 'invalid receipt'],
  ['the receipt of somebody else', { ownerUserId: 'eve' }, 'receipt owner mismatch'],
  ['revision 0', { grantRevision: 0 }, 'grantRevision is invalid'],
  ['an agent that is no id', { agentId: 'a bot' }, 'agentId must be an opaque id'],
  ['an unknown operation', { operation: 'DELETE' }, 'invalid vault operation'],
  ['an unknown target', { targetType: 'account' }, 'targetType is invalid'],
  ['two spaces in a purpose', { purpose: 'Read  invoices' }, 'purpose must be normalized'],
  ['no time of creation', { createdAt: null }, 'createdAt must be an ISO timestamp'],
  ['a denied use', { status: 'denied' }, 'receipt status is invalid'],
  ['use number 0', { useOrdinal: 0 }, 'useOrdinal is invalid'],
  ['a token', { authorityRevision: 'token=x' }, 'authorityRevision appears to contain credential material'],
  ['an approval that is no id', { approvalId: '' }, 'approvalId must be an opaque id'],
  ['an adapter that is no text', { runtimeAdapterId: 7 }, 'runtimeAdapterId is invalid'],
  ['no word about the secret', { plaintextDisclosed: null }, 'plaintextDisclosed must be boolean'],
  ['a secret in the error', { error: 'secret=x' }, 'error appears to contain credential material'],
])('receipt: %s', (_case, change, refusal) => {
  expect(() => assertVaultExecutionReceipt({ ...receipt, ...change }, 'ada')).toThrow(new ValidationError(refusal))
})

// Guards against checks whose work grows with the square of the input. For a million spaces, a
// pattern that starts again at each one takes about 500 billion steps, where a single pass takes a
// million.
it('looks through a hostile record of a megabyte once, and not once for each character', () => {
  const spaces = ' '.repeat(1_000_000)
  const started = performance.now()
  // Each row aims at a different check. The letter after the spaces keeps trimming from shortening
  // the purpose. The 300,000 operations are all different, so comparing each with all the others
  // would mean about 45 billion pairs. The host and the origin have 500,000 labels each.
  for (const change of [
    { purpose: `a${spaces}a` },
    { expiresAt: `2027-01-01${spaces}` },
    { operations: Array.from({ length: 300_000 }, (_, index) => index) },
    { allowedHosts: [`a${'.a'.repeat(500_000)}`] },
    { allowedOrigins: [`https://${'a.'.repeat(500_000)}`] },
  ]) {
    // The class is enough here. Which rule refuses the record first doesn't matter, as long as one
    // does.
    expect(checkGrant(change)).toThrow(ValidationError)
  }
  expect(() => assertAgentApprovalRecord({ ...approval, decidedBy: `bearer${spaces}` }, 'ada')).toThrow(ValidationError)
  // One clock runs for all six records together. Five seconds leave a slow machine plenty of room
  // for single passes, but not for quadratic work.
  expect(performance.now() - started).toBeLessThan(5000)
})

it('tells the compiler what a checked grant is', () => {
  // Declared as unknown, so that the compiler forgets the fixture's type and can learn it again
  // from the check alone.
  const record: unknown = grant
  assertAgentGrantRecord(record, 'ada', 'grant-1', null, { categoriesMode: false })
  // This line is the real test, and it is the type checker that runs it: the assignment compiles
  // only if the check narrows unknown to a grant. Vitest strips types without checking them, so a
  // failure wouldn't show in its run.
  const checked: AccessGrant = record
  // Also holds the fixture to 5 uses, on which the rows with a used count of 5 and 6 depend.
  expect(checked.maxUses).toBe(5)
})
