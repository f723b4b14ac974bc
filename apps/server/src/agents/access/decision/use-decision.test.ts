/*
 * Checks decideUse against a table of situations, each with the decision, reason and source that
 * it must give. The table runs twice, once with lookups from the stores and once with a snapshot
 * of the account, so a difference between the two shows up as a failure in one of them. For each
 * case, decide writes the situation into a fresh store, builds the passports from short rule texts
 * and asks for one use. A situation names only what differs from the plain case, in which install
 * "one" uses login-1 under a default grant.
 */
import type { AccessGrant, TargetType } from '@orvane-tavra/agent-broker'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { vaultOfTarget } from '../../../records/targets.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { anItem, aVault } from '../../../store/test/records.ts'
import { aGrant } from '../../test/records.ts'
import { AgentCredentials } from '../credentials/agent-credentials.ts'
import { createAccessContext } from '../overview/access-context.ts'
import type { PassportMode, PassportRow, PassportRules } from './decision-lookups.ts'
import {
  type AskedUse,
  type DecisionSource,
  type DecisionSources,
  decideUse,
  type UseActor,
  type UseDecision,
} from './use-decision.ts'

/**
 * The clock stands still here, which lets cases test the exact edge of an expiry: a grant that
 * ends at 12:00:00.000 is already refused, and one that ends at 12:00:00.001 still works.
 */
const NOW = Date.parse('2027-01-01T12:00:00.000Z')
const now = () => NOW

/**
 * Written as target type, target id and mode, such as "item login-1 never". passportsWith splits
 * it at the spaces, so an id must not contain one.
 */
type Rule = `${TargetType} ${string} ${PassportMode}`

/**
 * Everything is optional, and an empty object is the plain case. Leaving out grant gives a default
 * grant, while null means that the use has none.
 */
interface Situation {
  /** What is special about the grant; null for a use without one. */
  grant?: Partial<AccessGrant> | null
  actor?: UseActor
  item?: string
  /**
   * Wins over item when both are given, and also turns the target type into a vault.
   */
  vault?: string
  runId?: string
  /** The installs to which grants belong. */
  boundTo?: Record<string, string>
  /** The passports of the installs. */
  rules?: Record<string, Rule[]>
  /** The installs whose credentials are revoked. */
  retired?: string[]
  /** The grants from which this one was handed on. */
  above?: Partial<AccessGrant>[]
  /**
   * Goes into the sources, from which both the snapshot and the decision are made, so both ways of
   * looking up get the same settings.
   */
  posture?: Pick<DecisionSources, 'strictMode' | 'categoriesMode'>
}

/**
 * Each install gets one credential, whose id is the install's own. It expires one millisecond
 * after NOW and is therefore live during the decision, until a case lists the install under
 * retired.
 */
const ADAS_AGENTS = `
  INSERT INTO accounts (id, email, password_record, created_at, credentials_updated_at)
    VALUES ('ada', 'ada@example.org', '', 0, 0);
  INSERT INTO v1_agents (agent_uid, account_id, agent_id, created_at)
    VALUES ('one', 'ada', 'bot', 1), ('two', 'ada', 'bot', 2);
  INSERT INTO v1_agent_credentials (credential_id, account_id, agent_id, agent_uid, label, secret_hash, created_at,
      expires_at, stop_epoch_at_issue, channel)
    SELECT agent_uid, account_id, agent_id, agent_uid, '', x'', 0, ${NOW + 1}, 0, 'cli' FROM v1_agents;
`

/** Ada has the logins 1 and 2 at home and login 3 at work. Her agent "bot" has the installs "one" and "two". */
let store: CiphertextStore
beforeEach(() => {
  store = new CiphertextStore()
  // The vault "__keys" stands for an internal one. The item "private" lies in it, and the cases
  // expect both to be unavailable, even to a grant that names the item.
  for (const id of ['home', 'work', '__keys']) store.putVault('ada', id, aVault({ id }))
  const items = { 'login-1': 'home', 'login-2': 'home', 'login-3': 'work', gone: 'home', private: '__keys' }
  for (const [id, vaultId] of Object.entries(items)) store.putItem('ada', id, anItem({ id, vaultId }))
  // The item is stored normally first and then replaced by this tombstone. It still names the
  // vault "home", so the case with a grant for that vault shows that deletion counts for more than
  // coverage.
  const tombstone = { kind: 'item', id: 'gone', vaultId: 'home', userId: 'ada', revision: 2, deleted: true } as const
  store.putItem('ada', 'gone', tombstone, 1)
  store.db.exec(ADAS_AGENTS)
})
afterEach(() => store.close())

/**
 * Writes the situation into the store and asks for one decision. The grant in question is handed
 * to decideUse directly and never stored. Its parents do have to be stored, because the lineage is
 * read from there.
 */
function decide(
  {
    grant = {},
    actor = bot,
    item,
    vault,
    runId,
    boundTo = {},
    rules = {},
    retired = [],
    above = [],
    posture,
  }: Situation,
  lookups: 'stores' | 'snapshot',
) {
  const credentials = new AgentCredentials(store.db, { now })
  for (const record of above) store.putAgentGrant('ada', aGrant(record))
  for (const [grantId, install] of Object.entries(boundTo)) credentials.bindGrant('ada', grantId, install)
  for (const install of retired) {
    // Any time other than null counts as revoked, whatever the clock says, so 1 will do.
    store.db.prepare('UPDATE v1_agent_credentials SET revoked_at = 1 WHERE agent_uid = ?').run(install)
  }
  const sources = { store, credentials, passports: passportsWith(rules), now, ...posture }
  // Has to come after the writes above. A snapshot taken earlier would lack the parents, bindings
  // and revocations of the case, and would answer differently from the stores.
  const context = lookups === 'snapshot' ? createAccessContext(sources, 'ada') : null
  // A null grant stays null here, while an empty object is truthy and becomes the default grant.
  return decideUse(
    { ...sources, context },
    {
      accountId: 'ada',
      grant: grant && aGrant(grant),
      actor,
      operation: 'USE',
      targetType: vault ? 'vault' : 'item',
      targetId: vault ?? item ?? 'login-1',
      runId,
    },
  )
}

/** Passports in which the strictest rule for a target holds. */
function passportsWith(rules: Record<string, Rule[]>): PassportRules {
  const rowsOf = (install: string): PassportRow[] =>
    (rules[install] ?? []).map((rule) => {
      const [targetType, targetId, mode] = rule.split(' ') as [TargetType, string, PassportMode]
      return { targetType, targetId, operation: 'USE', mode }
    })
  return {
    // An install without rules has no passport at all. With rules the version is 2, the number
    // that byPassport expects, so a decision that reported the fallback version 0 would fail.
    latest: (_, install) => (rules[install] ? { version: 2, rows: rowsOf(install) } : null),
    effectiveMode(accountId, install, _, type, id) {
      // A rule applies when it names the target or the vault that holds it. For login-1 that gives
      // "item:login-1" and "vault:home". For a vault both entries are the same.
      const named = [`${type}:${id}`, `vault:${vaultOfTarget(store.db, accountId, type, id)}`]
      const modes = rowsOf(install)
        .filter(({ targetType, targetId }) => named.includes(`${targetType}:${targetId}`))
        .map(({ mode }) => mode)
      // The order of this list is what makes the strictest rule win. With "item login-1 allowed"
      // and "vault home never", both modes are found, and never comes first. Without a matching
      // rule the result is null, which is not the same as allowed.
      return (['never', 'ask', 'allowed'] as const).find((mode) => modes.includes(mode)) ?? null
    },
  }
}

const bot: UseActor = { kind: 'agent', agentUid: 'one', hosted: false }
const hostedBot: UseActor = { ...bot, hosted: true }
/**
 * Machines have passports too: their rules are listed under this uid, in the place where an
 * agent's install would stand.
 */
const machine: UseActor = { kind: 'machine', machineUid: 'mach_ci' }
/** Ada's own session, acting for an agent by its name. */
const forBot: UseActor = { kind: 'legacy_user', agentId: 'bot' }
/**
 * No install of this name exists, so liveInstallsOf returns null and the grant alone decides. For
 * "bot" with both installs retired it returns an empty list instead, and the use is refused with
 * no_live_install.
 */
const forStranger: UseActor = { kind: 'legacy_user', agentId: 'never-enrolled' }

/**
 * Covers login-1 and login-2, but not login-3, which lies in "work".
 */
const onHome = { target: { type: 'vault', id: 'home' } } as const
/** What the grant has when another agent handed it on, with "above" as its parent. */
const child = { parentGrantId: 'above', taskRunId: 'run-1', delegationDepth: 1, delegationReceiptId: 'receipt-1' }
/**
 * The parent belongs to install "two" while install "one" acts. Rules or a retirement set for
 * "two" therefore reach the decision only through the lineage. The grant itself is bound to no
 * install.
 */
const handedOn: Situation = { grant: child, above: [{ id: 'above' }], boundTo: { above: 'two' } }

const shield = { kind: 'shield' } as const
const byGrant = { kind: 'grant', grantId: 'grant-1' } as const
const byParent = { kind: 'lineage', grantId: 'above' } as const
/**
 * The row type tells whether the rule named the item or its vault, so it can be "vault" although
 * an item was asked for.
 */
const byPassport = (agentUid: string, rowType: 'item' | 'vault') =>
  ({ kind: 'passport', agentUid, rowType, version: 2 }) as const

/**
 * The outcome joins decision and reason with a space, as in "ask passport_ask". The type checks
 * only the first word, so a misspelt reason shows up when the test runs, not before.
 */
type Case = [
  about: string,
  situation: Situation,
  outcome: `${UseDecision['decision']} ${string}`,
  /** Absent for a decision that no rule has made. */
  source?: DecisionSource,
]

/**
 * Where several rules apply, the expected reason fixes their order. Being hosted is reported
 * before strict mode, and even when the passport allows the item. A passport that asks is reported
 * before a grant that asks, but a passport that allows doesn't lift the grant's need to ask. A
 * machine gets a refusal where an agent would have to ask. When a person acts for a name with two
 * live installs, both passports count: one "never" is enough to refuse. A refusal with
 * target_unavailable names no source.
 */
const cases: Record<string, Case[]> = {
  'what the grant covers': [
    ['a use of its item', {}, 'allow grant', byGrant],
    ['an item of its vault', { grant: onHome }, 'allow grant', byGrant],
    ['its vault itself', { grant: onHome, vault: 'home' }, 'allow grant', byGrant],
    ['another item', { item: 'login-2' }, 'deny target_unavailable'],
    ['an item that does not exist', { grant: onHome, item: 'nothing' }, 'deny target_unavailable'],
    ['a deleted item', { grant: onHome, item: 'gone' }, 'deny target_unavailable'],
    [
      'its item, which is deleted',
      { grant: { target: { type: 'item', id: 'gone' } }, item: 'gone' },
      'deny target_unavailable',
    ],
    ['an item of another vault', { grant: onHome, item: 'login-3' }, 'deny target_unavailable'],
    ['another vault', { grant: onHome, vault: 'work' }, 'deny target_unavailable'],
    ['the vault of its item', { vault: 'home' }, 'deny target_unavailable'],
    [
      'an item of an internal vault',
      { grant: { target: { type: 'item', id: 'private' } }, item: 'private' },
      'deny target_unavailable',
    ],
    ['an internal vault', { grant: null, vault: '__keys' }, 'deny target_unavailable'],
    ["another owner's grant", { grant: { ownerUserId: 'bob' } }, 'deny target_unavailable'],
    ['another operation', { grant: { operations: ['SHARE'] } }, 'deny target_unavailable'],
    ['a use after it was revoked', { grant: { status: 'revoked' } }, 'deny target_unavailable'],
    ['a use at the moment it expires', { grant: { expiresAt: '2027-01-01T12:00:00.000Z' } }, 'deny target_unavailable'],
    ['a use just before it expires', { grant: { expiresAt: '2027-01-01T12:00:00.001Z' } }, 'allow grant', byGrant],
    ['one use too many', { grant: { usedCount: 5 } }, 'deny target_unavailable'],
  ],
  'who acts': [
    ['an install whose credentials are revoked', { retired: ['one'] }, 'deny install_retired'],
    ['the install that the grant belongs to', { boundTo: { 'grant-1': 'one' } }, 'allow grant', byGrant],
    ['another install of the same name', { boundTo: { 'grant-1': 'two' } }, 'deny grant_unavailable', byGrant],
    [
      'an agent whose access is only shown',
      { actor: { ...bot, kind: 'view' }, retired: ['one'] },
      'deny install_retired',
    ],
    [
      "a person for the grant's install",
      { actor: forBot, boundTo: { 'grant-1': 'one' }, rules: { two: ['item login-1 never'] } },
      'allow grant',
      byGrant,
    ],
    [
      "a person for the grant's install, which may not",
      { actor: forBot, boundTo: { 'grant-1': 'one' }, rules: { one: ['item login-1 never'] } },
      'deny passport_never',
      byPassport('one', 'item'),
    ],
    [
      "a person for the grant's install, which is retired",
      { actor: forBot, boundTo: { 'grant-1': 'one' }, retired: ['one'] },
      'deny install_retired',
    ],
    ['a person for a name with a live install', { actor: forBot, retired: ['one'] }, 'allow grant', byGrant],
    [
      'a person for a name of which one install may not',
      { actor: forBot, rules: { two: ['item login-1 never'] } },
      'deny passport_never',
      byPassport('two', 'item'),
    ],
    [
      'a person for a name whose installs are all retired',
      { actor: forBot, retired: ['one', 'two'] },
      'deny no_live_install',
    ],
    ['a person for a name that never had an install', { actor: forStranger }, 'allow grant', byGrant],
    ['a machine', { actor: machine, grant: null }, 'allow grant'],
  ],
  passports: [
    [
      'an allowed item',
      { rules: { one: ['item login-1 allowed'] } },
      'allow passport_allowed',
      byPassport('one', 'item'),
    ],
    [
      'an item of an allowed vault',
      { rules: { one: ['vault home allowed'] } },
      'allow passport_allowed',
      byPassport('one', 'vault'),
    ],
    [
      'a refused item of a granted vault',
      { grant: onHome, rules: { one: ['item login-1 never'] } },
      'deny passport_never',
      byPassport('one', 'item'),
    ],
    [
      'the other items of that vault',
      { grant: onHome, item: 'login-2', rules: { one: ['item login-1 never'] } },
      'allow grant',
      byGrant,
    ],
    [
      'an allowed item of a refused vault',
      { rules: { one: ['item login-1 allowed', 'vault home never'] } },
      'deny passport_never',
      byPassport('one', 'vault'),
    ],
    ['an item to ask for', { rules: { one: ['item login-1 ask'] } }, 'ask passport_ask', byPassport('one', 'item')],
    [
      'an item to ask for, under a grant that asks too',
      { grant: { approvalMode: 'per_use' }, rules: { one: ['item login-1 ask'] } },
      'ask passport_ask',
      byPassport('one', 'item'),
    ],
    [
      'an allowed item, under a grant that asks',
      { grant: { approvalMode: 'per_use' }, rules: { one: ['item login-1 allowed'] } },
      'ask grant_per_use',
      byGrant,
    ],
    ['a rule for another install', { rules: { two: ['item login-1 never'] } }, 'allow grant', byGrant],
    [
      'two installs that both have to ask',
      { actor: forBot, rules: { one: ['vault home ask'], two: ['item login-1 ask'] } },
      'ask passport_ask',
      byPassport('one', 'vault'),
    ],
    [
      'two installs that are both allowed',
      { actor: forBot, rules: { one: ['vault home allowed'], two: ['item login-1 allowed'] } },
      'allow passport_allowed',
      byPassport('two', 'item'),
    ],
  ],
  approvals: [
    ['a grant that asks for each use', { grant: { approvalMode: 'per_use' } }, 'ask grant_per_use', byGrant],
    ['a hosted agent', { actor: hostedBot }, 'ask hosted', shield],
    [
      'a hosted agent that its passport allows the item',
      { actor: hostedBot, rules: { one: ['item login-1 allowed'] } },
      'ask hosted',
      shield,
    ],
    ['a hosted agent in strict mode', { actor: hostedBot, posture: { strictMode: true } }, 'ask hosted', shield],
    ['strict mode', { posture: { strictMode: true, categoriesMode: true } }, 'ask shield_strict', shield],
    [
      'a grant for logins, with categories',
      { grant: { category: 'login' }, posture: { categoriesMode: true } },
      'ask shield_category',
      shield,
    ],
    [
      'a grant without a category, with categories',
      { posture: { categoriesMode: true } },
      'ask shield_category',
      shield,
    ],
    [
      'a grant for reading, with categories',
      { grant: { category: 'read' }, posture: { categoriesMode: true } },
      'allow grant',
      byGrant,
    ],
    [
      'a machine that would have to ask',
      { actor: machine, grant: null, rules: { mach_ci: ['item login-1 ask'] } },
      'deny machine_cannot_ask',
      byPassport('mach_ci', 'item'),
    ],
    [
      'a machine in strict mode',
      { actor: machine, grant: null, posture: { strictMode: true } },
      'deny machine_cannot_ask',
      shield,
    ],
  ],
  'a grant that was handed on': [
    ['a use', handedOn, 'allow grant', byGrant],
    ['a use in its run', { ...handedOn, runId: 'run-1' }, 'allow grant', byGrant],
    ['a use in another run', { ...handedOn, runId: 'run-2' }, 'deny target_unavailable'],
    ['a parent that is missing', { ...handedOn, above: [] }, 'deny grant_unavailable'],
    ['a parent that belongs to no install', { ...handedOn, boundTo: {} }, 'deny ancestor_unavailable', byParent],
    ['a parent whose install is retired', { ...handedOn, retired: ['two'] }, 'deny ancestor_unavailable', byParent],
    [
      'a parent that is revoked',
      { ...handedOn, above: [{ id: 'above', status: 'revoked' }] },
      'deny grant_unavailable',
    ],
    [
      'a parent that allows fewer uses',
      { ...handedOn, above: [{ id: 'above', maxUses: 4 }] },
      'deny grant_unavailable',
    ],
    [
      'a parent for the vault of the item',
      { ...handedOn, above: [{ id: 'above', ...onHome }] },
      'allow grant',
      byGrant,
    ],
    [
      'a parent for the vault in which the item was',
      {
        ...handedOn,
        grant: { ...child, target: { type: 'item', id: 'login-3' } },
        item: 'login-3',
        above: [{ id: 'above', ...onHome }],
      },
      'deny grant_unavailable',
    ],
    [
      "an item refused to the parent's install",
      { ...handedOn, rules: { two: ['item login-1 never'] } },
      'deny passport_never',
      byPassport('two', 'item'),
    ],
    [
      "an item for which the parent's install asks",
      { ...handedOn, rules: { two: ['item login-1 ask'] } },
      'ask passport_ask',
      byPassport('two', 'item'),
    ],
  ],
}

// The outer loop picks the way of looking up and the inner one the subject, so a failing test's
// name tells which of the two ways went wrong.
describe.each(['stores', 'snapshot'] as const)('decided from the %s', (lookups) => {
  describe.each(Object.entries(cases))('%s', (_subject, rows) => {
    // A case without a source is still checked for one: the default demands the kind "none", so a
    // decision that names a rule unexpectedly fails.
    it.each(rows)('%s', (_about, situation, outcome, source = { kind: 'none' }) => {
      const { decision, reason, source: decidedBy } = decide(situation, lookups)
      // Compared as one pair, so that a failure shows the reason and the source together.
      expect([`${decision} ${reason}`, decidedBy]).toEqual([outcome, source])
    })
  })
})

it('names the target when only the list of refusals knows the rule', () => {
  // The two answers disagree on purpose: a mode is known, but no passport has a row that explains
  // it. passportsWith can't produce this, because it derives both from the same rules.
  const passports: PassportRules = { effectiveMode: () => 'never', latest: () => null }
  const asked: AskedUse = {
    accountId: 'ada',
    grant: null,
    actor: machine,
    operation: 'USE',
    targetType: 'vault',
    targetId: 'home',
  }
  // Without a row to point to, the passport rule falls back to the type of the target that was
  // asked for, here "vault", and to version 0. The refusal itself must stand all the same.
  expect(decideUse({ store, credentials: null, passports, now }, asked)).toEqual({
    decision: 'deny',
    reason: 'passport_never',
    source: { kind: 'passport', agentUid: 'mach_ci', rowType: 'vault', version: 0 },
  })
})
