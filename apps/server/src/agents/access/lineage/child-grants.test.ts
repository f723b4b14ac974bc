/*
 * Checks the rules for handing a grant from one agent to another: the form of the request, the
 * child built from it, the comparison of two scopes, and the chain of ancestors that has to hold
 * at each use. The children come from the real builder at a fixed time, and the lineage cases then
 * feed such children back into the reading and liveness checks. No database is needed: an array
 * stands in for the grant store, and one small function answers which item lies in which vault.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { describe, expect, it } from 'vitest'
import { aGrant } from '../../test/records.ts'
import {
  assertDelegationRequest,
  assertLineageLive,
  buildChildGrant,
  grantLineage,
  grantScope,
  scopeOnlyNarrows,
} from './child-grants.ts'

const NOW = Date.parse('2027-01-01T12:00:00.000Z')
/**
 * Exactly `NOW` plus `CHILD_GRANT_TTL_MS`, so the latest end a child may have. The limit is
 * inclusive: this time is accepted below, and one millisecond more is refused.
 */
const AN_HOUR_ON = '2027-01-01T13:00:00.000Z'

/**
 * The vault `home` holds `login-1` and nothing else, so `login-2` serves as an item from
 * elsewhere.
 */
const itemInVault = (itemId: string, vaultId: string) => itemId === 'login-1' && vaultId === 'home'
/**
 * Holds just the required fields, so whatever else a child gets comes from its parent or from a
 * default. An override of `undefined` takes a required value away, though the key stays.
 */
const aRequest = (over: object = {}) => ({
  version: 1,
  parentGrantId: 'grant-1',
  expectedRevision: 1,
  childAgentUid: 'sub-install',
  runId: 'run-1',
  ...over,
})

/**
 * The request names `grant-1` whatever the parent is. That does no harm in a chain, since
 * `buildChildGrant` takes `parentGrantId` from the parent it is given. Chained grants do need
 * different ids, or their lineage couldn't be looked up.
 */
function handOn(parent: AccessGrant, over: object = {}, id = 'child') {
  const names = { id, receiptId: `receipt-${id}`, agentId: 'sub' }
  return buildChildGrant(parent, aRequest(over), { ...names, now: NOW, itemInVault })
}

const homeGrant = aGrant({ target: { type: 'vault', id: 'home' } })
const hostGrant = aGrant({ allowedHosts: ['*.example.org'] })

describe('a request to hand on a grant', () => {
  // Each row spoils one thing in a sound request, so the message shows which check refused it.
  // Null has to be refused for the scope fields because `??` in `buildChildGrant` would silently
  // turn it into the parent's value. A null `expiresAt` passes this check and is refused later, as
  // an end at Infinity.
  it.each<[string, unknown, string]>([
    ['null', null, 'invalid delegation request'],
    ['a list', [], 'invalid delegation request'],
    ['another version', aRequest({ version: 2 }), 'invalid delegation request'],
    ['a field too many', aRequest({ purpose: 'Pay' }), 'invalid delegation request'],
    ['a grant that is no id', aRequest({ parentGrantId: '' }), 'parentGrantId must be an opaque id'],
    ['a run that is no id', aRequest({ runId: 'a b' }), 'runId must be an opaque id'],
    ['an install that is no id', aRequest({ childAgentUid: 'a b' }), 'childAgentUid must be an opaque id'],
    ['no revision', aRequest({ expectedRevision: undefined }), 'expectedRevision is invalid'],
    ['no uses', aRequest({ maxUses: 0 }), 'maxUses is invalid'],
    ...['target', 'operations', 'allowedOrigins', 'allowedHosts', 'approvalMode'].map(
      (name): [string, unknown, string] => [
        `null for ${name}`,
        aRequest({ [name]: null }),
        'delegation scope cannot be null',
      ],
    ),
  ])('is refused with %s', (_case, request, refusal) => {
    expect(() => assertDelegationRequest(request)).toThrow(refusal)
  })
})

describe('a child grant', () => {
  it('has one use, an hour and the scope of its parent, unless the request says otherwise', () => {
    // `signedUse` and `missionBudgetCents` are set here because a child must not inherit them. A
    // price of 25 cents per use also keeps `unmetered` off the child; without a price it would be
    // true.
    const parent = aGrant({
      category: 'read',
      unmetered: undefined,
      spendPerUseCents: 25,
      dailySpendLimitCents: 100,
      signedUse: true,
      missionBudgetCents: 500,
    })
    // The strict comparison also fails on a key whose value is undefined, so it proves that absent
    // fields are dropped and not just left empty.
    expect(handOn(parent)).toStrictEqual({
      kind: 'vaultAccessGrant',
      version: 1,
      id: 'child',
      ownerUserId: 'ada',
      agentId: 'sub',
      target: parent.target,
      operations: ['USE'],
      purpose: parent.purpose,
      expiresAt: AN_HOUR_ON,
      maxUses: 1,
      usedCount: 0,
      approvalMode: 'none',
      status: 'active',
      revision: 1,
      createdAt: '2027-01-01T12:00:00.000Z',
      updatedAt: '2027-01-01T12:00:00.000Z',
      category: 'read',
      spendPerUseCents: 25,
      dailySpendLimitCents: 100,
      parentGrantId: 'grant-1',
      taskRunId: 'run-1',
      delegationDepth: 1,
      delegationReceiptId: 'receipt-child',
    })
  })

  // The builder checks the request itself and doesn't rely on its caller. A purpose can't be asked
  // for at all: the child has that of its parent.
  it('is made of a sound request only', () => {
    expect(() => handOn(aGrant(), { purpose: 'Pay' })).toThrow('invalid delegation request')
  })

  it('ends with its parent when that is sooner', () => {
    // The default end is the earlier of 13:00, an hour from now, and the parent's 12:20.
    const expiresAt = '2027-01-01T12:20:00.000Z'
    expect(handOn(aGrant({ expiresAt })).expiresAt).toBe(expiresAt)
  })

  // These sit on the permitted side of each limit. With 2 of 5 uses spent, 3 are left, and all 3
  // may be handed on.
  it.each<[string, AccessGrant, object]>([
    ['a whole hour', aGrant(), { expiresAt: AN_HOUR_ON }],
    ['all uses that are left', aGrant({ usedCount: 2 }), { maxUses: 3 }],
    ['one item of the vault', homeGrant, { target: { type: 'item', id: 'login-1' } }],
    ['one host of a domain', hostGrant, { allowedHosts: ['api.example.org'] }],
    ['a part of a domain', hostGrant, { allowedHosts: ['*.api.example.org'] }],
    ['uses that must ask', aGrant(), { approvalMode: 'per_use' }],
  ])('may be given %s', (_what, parent, request) => {
    expect(handOn(parent, request)).toMatchObject(request)
  })

  // With 3 of 5 uses spent, a request for 3 is refused although the parent's `maxUses` is 5: what
  // counts is the 2 that are left. The last two rows fail before the scopes are compared, hence
  // the other messages. The empty list breaks the shape of a grant, and the run id is changed by
  // redaction, so the redacted copy no longer equals the child.
  it.each<[string, AccessGrant, object, string]>([
    ['more than an hour', aGrant(), { expiresAt: '2027-01-01T13:00:00.001Z' }, 'consent_required'],
    ['no end', aGrant(), { expiresAt: null }, 'consent_required'],
    ['an end that has passed', aGrant(), { expiresAt: '2027-01-01T12:00:00.000Z' }, 'consent_required'],
    ['more uses than are left', aGrant({ usedCount: 3 }), { maxUses: 3 }, 'consent_required'],
    ['another operation', aGrant(), { operations: ['USE', 'REVEAL'] }, 'consent_required'],
    ['an item of another vault', homeGrant, { target: { type: 'item', id: 'login-2' } }, 'consent_required'],
    ['the vault of its item', aGrant(), { target: { type: 'vault', id: 'home' } }, 'consent_required'],
    ['hosts that the parent has not', aGrant(), { allowedHosts: ['example.org'] }, 'consent_required'],
    ['the domain itself', hostGrant, { allowedHosts: ['example.org'] }, 'consent_required'],
    ['uses without asking', aGrant({ approvalMode: 'per_use' }), { approvalMode: 'none' }, 'consent_required'],
    ['an empty list of hosts', hostGrant, { allowedHosts: [] }, 'allowedHosts is invalid'],
    [
      'a run that looks like a credential',
      aGrant(),
      { runId: 'ota_abcdefgh_12345678' },
      'delegation metadata is unsafe',
    ],
  ])("can't be given %s", (_what, parent, request, refusal) => {
    expect(() => handOn(parent, request)).toThrow(refusal)
  })

  // The owner's grant names no run, so the first child may choose one, and it binds all below. The
  // last request breaks both rules, since it would have depth 4 and another run; the depth is
  // checked first and decides the error.
  it('stays in its run, three steps below the owner’s grant at most', () => {
    const first = handOn(aGrant())
    expect(() => handOn(first, { runId: 'run-2' })).toThrow('consent_required')
    const third = handOn(handOn(first, {}, 'second'), {}, 'third')
    expect(third.delegationDepth).toBe(3)
    expect(() => handOn(third, { runId: 'run-2' })).toThrow('delegation_depth_exceeded')
  })
})

describe('a scope', () => {
  const origins = ['https://a.example.org', 'https://b.example.org']
  const parent = aGrant({
    target: { type: 'vault', id: 'home' },
    operations: ['USE', 'EDIT'],
    category: 'read',
    allowedOrigins: origins,
    allowedHosts: ['*.example.org'],
    expiresAt: AN_HOUR_ON,
  })
  // Both sides start from the same grant, so a row differs only in what it names. The first object
  // changes the child, the second the parent.
  const isWithin = (child: object, outer: object = {}) =>
    scopeOnlyNarrows({ ...parent, ...outer }, { ...parent, ...child }, itemInVault)

  it.each<[string, object, object?]>([
    ['the same', {}],
    ['an item of the vault', { target: { type: 'item', id: 'login-1' } }],
    ['one of two operations', { operations: ['EDIT'] }],
    ['one of two sites', { allowedOrigins: origins.slice(1) }],
    ['one host of a domain', { allowedHosts: ['a.example.org'] }],
    ['uses that must ask', { approvalMode: 'per_use' }],
    ['an earlier end', { expiresAt: '2027-01-01T12:30:00.000Z' }],
    ['its first end', {}, { expiresAt: null }],
    ['fewer uses', { maxUses: 1 }],
  ])('takes in %s', (_what, child, outer) => {
    expect(isWithin(child, outer)).toBe(true)
  })

  // For the vault in place of an item, the lookup would say yes to `login-1` in `home`, so only
  // the comparison of the types can refuse it. In the last row the child's 5 uses are below 5.5,
  // and it is the check for whole numbers that refuses the parent.
  it.each<[string, object, object?]>([
    ['the grant of somebody else', { ownerUserId: 'bob' }],
    ['another purpose', { purpose: 'Pay the invoices' }],
    ['another category', { category: 'money' }],
    ['no category any more', { category: undefined }],
    ['another vault', { target: { type: 'vault', id: 'work' } }],
    ['the item of another vault', { target: { type: 'item', id: 'login-2' } }],
    // An item may have the id of a vault.
    ['a vault for an item', { target: { type: 'vault', id: 'login-1' } }, { target: { type: 'item', id: 'home' } }],
    ['one more operation', { operations: ['USE', 'REVEAL'] }],
    ['no operation', { operations: [] }],
    ['one more site', { allowedOrigins: [...origins, 'https://example.com'] }],
    ['no site', { allowedOrigins: [] }],
    ['no list of sites any more', { allowedOrigins: undefined }],
    ['a list of sites where there was none', {}, { allowedOrigins: undefined }],
    ['one more host', { allowedHosts: ['a.example.org', 'example.com'] }],
    ['no list of hosts any more', { allowedHosts: undefined }],
    ['a list of hosts where there was none', {}, { allowedHosts: undefined }],
    ['uses without asking', {}, { approvalMode: 'per_use' }],
    ['another way of asking', { approvalMode: 'sometimes' }],
    ['a later end', { expiresAt: '2027-01-01T13:00:00.001Z' }],
    ['no end', { expiresAt: null }],
    ['an end that nobody can read', { expiresAt: 'soon' }],
    ['one more use', { maxUses: 6 }],
    ['no use', { maxUses: 0 }],
    ['half a use', { maxUses: 1.5 }],
    ['a number of uses below a damaged one', {}, { maxUses: 5.5 }],
  ])('leaves out %s', (_what, child, outer) => {
    expect(isWithin(child, outer)).toBe(false)
  })

  it('takes in nothing where a grant is missing or damaged', () => {
    expect(scopeOnlyNarrows(null, parent)).toBe(false)
    expect(scopeOnlyNarrows(parent, undefined)).toBe(false)
    // A string has `includes` too, so without the check for an array this text would pass as a
    // list that contains both operations.
    expect(isWithin({}, { operations: 'USE,EDIT' })).toBe(false)
    expect(isWithin({ operations: 'USE' })).toBe(false)
  })
})

describe('a lineage', () => {
  const root = aGrant({ maxUses: 5 })
  const first = handOn(root, { maxUses: 3 }, 'first')
  const second = handOn(first, { maxUses: 2 }, 'second')
  // The copy keeps depth 2, which is out of place. The case of five grants doesn't get as far as
  // that check, because the length stops it first.
  const fourth = { ...second, id: 'fourth', parentGrantId: 'second' }

  // The grant to start from needn't be among the stored ones: only its ancestors are looked up.
  const lineageOf = (grant: AccessGrant, stored: AccessGrant[]) =>
    grantLineage(
      { getAgentGrant: (owner, id) => stored.find((one) => one.id === id && owner === 'ada') ?? null },
      'ada',
      grant,
    )

  it('runs from the grant up to the one that the owner gave', () => {
    expect(lineageOf(second, [root, first])).toEqual([second, first, root])
    expect(lineageOf(root, [])).toEqual([root])
  })

  // The loop is cut off by length, not by remembering ids: once four grants are collected, another
  // parent is refused. A depth of 2 is out of place directly below the root, where it has to be 1.
  it.each<[string, AccessGrant, AccessGrant[]]>([
    ['without one of its grants', second, [root]],
    ['that leads back to itself', first, [first, { ...first, id: 'grant-1', parentGrantId: 'first' }]],
    ['with a depth out of place', { ...first, delegationDepth: 2 }, [root]],
    ['of five grants', { ...second, id: 'fifth', parentGrantId: 'fourth' }, [root, first, second, fourth]],
  ])('%s is refused', (_case, grant, stored) => {
    expect(() => lineageOf(grant, stored)).toThrow('grant_unavailable')
  })

  it('with a damaged grant is refused', () => {
    // The type allows version 1 only, hence the cast. Both the grant passed in and those read from
    // the store are checked.
    const damaged = { version: 2 as never }
    expect(() => lineageOf({ ...first, ...damaged }, [root])).toThrow('invalid grant format')
    expect(() => lineageOf(first, [{ ...root, ...damaged }])).toThrow('invalid grant format')
  })

  // Only the root is changed, and the children stay as they were stored. In the last two rows the
  // root could still be used by itself; the lineage fails because `first` has 3 uses against 2, or
  // ends at 13:00 against 12:59:59.
  it.each<[string, Partial<AccessGrant>]>([
    ['revoked', { status: 'revoked' }],
    ['expired', { expiresAt: '2027-01-01T12:00:00.000Z' }],
    ['used up', { usedCount: 5 }],
    ['damaged, so that nobody knows its uses', { usedCount: 0.5 }],
    ['narrowed to fewer uses than the child has', { maxUses: 2 }],
    ['given an earlier end than the child has', { expiresAt: '2027-01-01T12:59:59.000Z' }],
  ])('is dead when an ancestor is %s', (_case, change) => {
    // The unchanged lineage has to pass first, so that the refusal after it can only come from the
    // change.
    expect(() => assertLineageLive([second, first, root], NOW, itemInVault)).not.toThrow()
    expect(() => assertLineageLive([second, first, { ...root, ...change }], NOW, itemInVault)).toThrow(
      'grant_unavailable',
    )
  })

  it('is dead once the item has left the vault that was granted', () => {
    const child = handOn(homeGrant, { target: { type: 'item', id: 'login-1' } })

    expect(() => assertLineageLive([child, homeGrant], NOW, itemInVault)).not.toThrow()
    expect(() => assertLineageLive([child, homeGrant], NOW, () => false)).toThrow('grant_unavailable')
    // Without a lookup nobody can tell that the item lies in the vault, and the answer is no.
    expect(scopeOnlyNarrows(homeGrant, child)).toBe(false)
  })
})

it('the copy for the receipt leaves out what is missing and everything about signed uses', () => {
  const signed = aGrant({ signedUse: true, missionBudgetCents: 500, category: undefined })
  // `category` is dropped for being undefined, the other two for not being in
  // `GRANT_SCOPE_FIELDS`. Everything else that `aGrant` sets has to be in that list, or the
  // comparison fails.
  const { signedUse: _signedUse, missionBudgetCents: _budget, category: _category, ...rest } = signed
  expect(grantScope(signed)).toStrictEqual(rest)
})
