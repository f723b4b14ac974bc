/*
 * Tests passports against a real store: what a save accepts, what it writes and what later
 * decisions read from it. Each test gets a new store with a clock that it can move, and saves
 * passports for the install `one` unless it names another. Most saves go through `ada.save`, while
 * the tests of malformed input call `AgentPassports.save` with a raw body. `refusalOf` turns a
 * failed save into a short text and compares the tables before and after, so a test of a refusal
 * also shows that nothing was half written. Some tests change grant rows by SQL to reach states
 * such as a spent or expired grant.
 */
import cases from '@orvane-tavra/passport-spec/reference-cases.json' with { type: 'json' }
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { countGrowth, limitGrowth } from '../../../database/daily-growth.ts'
import { query } from '../../../database/query.ts'
import { immediate } from '../../../database/transaction.ts'
import { finish } from '../../../lib/steps.ts'
import { CiphertextStore } from '../../../store/ciphertext-store.ts'
import { anItem } from '../../../store/test/records.ts'
import { aGrant } from '../../test/records.ts'
import { AgentCredentials } from '../credentials/agent-credentials.ts'
import { deletePassports } from '../delete-access.ts'
import { MAX_GRANTS } from '../grants/grant-limit.ts'
import { AgentPassports } from './agent-passports.ts'
import { adaAndHerAgent, fresh, type Rule, rowOf, stale, stored } from './test/ada-and-her-agent.ts'

let ada: ReturnType<typeof adaAndHerAgent>
beforeEach(() => {
  ada = adaAndHerAgent()
})
afterEach(() => ada.store.close())

const grants = () => ada.store.listAgentGrants('ada')
/**
 * SQLite lists the temporary tables of this connection here. One shows up while a save in steps is
 * being prepared, and none may be left once it is finished.
 */
const stagedTables = () => query(ada.store.db, 'SELECT name FROM sqlite_temp_schema').all()

/** Returns what a save is refused with, and makes sure that it has changed nothing. */
function refusalOf(save: () => unknown) {
  // Takes in the grants and their bindings besides the passport's own tables, since one save
  // writes to all of these and has to leave all of them alone when it fails.
  const everything = () =>
    ['v1_agent_passport_versions', 'v1_agent_passport_denies', 'v1_agent_passport_grants']
      .concat('vault_access_grants', 'v1_agent_grant_bindings')
      .map((table) => query<object>(ada.store.db, `SELECT * FROM ${table}`).all())
  const before = everything()
  try {
    save()
  } catch (error) {
    // This runs only for a save that throws. An accepted one returns below without any comparison,
    // as it is meant to change the tables.
    expect(everything()).toEqual(before)
    const { name, message, latestVersion } = error as Error & { latestVersion?: number }
    // A conflict is told by its `latestVersion`, which the client needs in order to go on, and any
    // other refusal by its name and message.
    return latestVersion === undefined ? `${name}: ${message}` : `conflict with version ${latestVersion}`
  }
  return 'accepted'
}

describe('a save', () => {
  it.each(cases.save)('from version $baseVersion when $latest is the newest: $answer', (expected) => {
    const { latest, baseVersion, sameRows, answer } = expected
    // Entry n is saved as version n + 1, so each save differs from the one before. With `latest` 2
    // the first two entries are saved; the tested save then repeats entry 1 for the same rows, or
    // takes entry 2 for new ones. The fourth entry is the new one after version 3.
    const rules: Rule[][] = [['item login-1 ask'], ['item login-2 ask'], ['item login-3 ask'], ['item login-1 never']]
    for (const rows of rules.slice(0, latest ?? 0)) ada.save(rows)
    const rows = rules[sameRows ? latest! - 1 : (latest ?? 0)]!.map(rowOf)
    // The reference writes a missing base as null, but a body with null there is refused as
    // invalid, so it has to become undefined.
    const body = { version: 1, rows, baseVersion: baseVersion ?? undefined }
    const save = () => ada.passports.save(fresh, 'one', body)
    if (answer.status === 409) {
      expect(refusalOf(save)).toBe(`conflict with version ${answer.latestVersion}`)
    } else {
      const { version, unchanged } = save()
      expect({ status: unchanged ? 200 : 201, version, unchanged }).toEqual({ unchanged: undefined, ...answer })
      // Versions count from 1 without gaps, so the newest number is also the length of the list. A
      // save that changes nothing must not add to it.
      expect(ada.passports.list('ada', 'one')).toHaveLength(version)
    }
  })

  it('takes rights back also when the agents have stored too much, and gives no more', () => {
    ada.save(['item login-1 allowed'])
    limitGrowth(ada.store.db, 1)
    // Goes far beyond the limit of 1 under each of these names, so that the next save which needs
    // room finds none.
    for (const who of ['bot', 'other', 'owner']) countGrowth(ada.store.db, 'ada', who, 1_000_000)
    expect(refusalOf(() => ada.save(['item login-1 allowed', 'item login-2 ask']))).toContain('Too much was stored')
    // Version 2, not 3: the refused save used up no number. Turning a permission into a refusal
    // must work even now, or an owner could not take access back from an agent that has filled its
    // storage.
    expect(ada.save(['item login-1 never']).version).toBe(2)
  })

  it('makes as many grants as there is room for, and not one more', () => {
    const { db } = ada.store
    // `json_each` gives a row for each zero, and its index becomes the grant's id. The table then
    // holds two grants fewer than the limit.
    const others = JSON.stringify(Array(MAX_GRANTS - 2).fill(0))
    const insert = `
      INSERT INTO vault_access_grants
      SELECT key, 'ada', 'bot', 1, 'active', 0, 10, NULL, 'vault', 'personal', '{}', '' FROM json_each(?)`
    db.prepare(insert).run(others)
    // Three rows that ask need three grants where two fit, so the whole save fails and not just
    // its last row. Below, the third row is a refusal, which takes no grant, and the table is
    // filled exactly to `MAX_GRANTS`.
    expect(refusalOf(() => ada.save(['item login-1 ask', 'item login-2 ask', 'item login-3 ask']))).toContain(
      'room for',
    )
    ada.save(['item login-1 ask', 'item login-2 ask', 'item login-3 never'])
    expect(query(db, 'SELECT count(*) AS count FROM vault_access_grants').get()).toEqual({ count: MAX_GRANTS })
  })

  it('of the same rows in another order changes nothing, and takes no fresh sign-in', () => {
    const { createdAt } = ada.save(['item login-1 allowed', 'vault personal ask'])
    ada.clock.advance(1000)
    const again = ada.save(['vault personal ask', 'item login-1 allowed'], stale)
    const rows = stored(['item login-1 allowed', 'vault personal ask'])
    // `createdAt` is still that of the first save although the clock has moved on by a second: the
    // newest version is returned as it was, and no new one is made.
    expect(again).toEqual({ version: 1, rows, createdAt, unchanged: true })
  })

  it('renews no use that the agent makes while the next version is made ready', () => {
    const { grants: [grant] = [] } = ada.save(['item login-1 allowed'])
    // Stands in for a use by the agent between two steps of the save. The revision is raised in
    // the column as well as in the JSON, so that the two still agree.
    const use = () =>
      ada.store.db
        .prepare(
          "UPDATE vault_access_grants SET record_json = json_set(record_json, '$.usedCount', 7, '$.revision', 2), revision = 2",
        )
        .run()
    const body = { version: 1, rows: [rowOf('item login-1 ask')], baseVersion: 1 }
    const saving = ada.passports.saveInSteps(fresh, 'one', body)
    // Goes on until the save has put its preparations into a temporary table, but has not
    // finished. The use below then falls after the grant was first read.
    while (stagedTables().length === 0) saving.next()
    use()
    const saved = finish(saving)
    // What is left is 10,000 - 7 = 9,993. A save that relied on the count from its preparation
    // would give 10,000 and so hand the seven uses out again.
    expect(saved.grants).toMatchObject([{ approvalMode: 'per_use', maxUses: 9993 }])
    expect(ada.store.getAgentGrant('ada', grant!.id)).toMatchObject({ status: 'revoked', usedCount: 7 })
    expect(stagedTables()).toEqual([])
  })

  it('makes a grant of the install for each row that allows or asks, in the order of the rows', () => {
    const saved = ada.save(['vault work ask', 'item login-2 never', 'item login-1 allowed'])
    const times = { createdAt: '2026-01-15T12:00:00.000Z', updatedAt: '2026-01-15T12:00:00.000Z' }
    const common = { ownerUserId: 'ada', agentId: 'bot', purpose: 'Passport v1', maxUses: 10_000, ...times }
    const id = expect.stringMatching(/^ot-[0-9a-f-]{36}$/)
    // The request names the vault first, yet its grant comes second: grants follow the rows as the
    // version keeps them, not as they were sent. The refused `login-2` gets no grant at all.
    expect(saved.grants).toEqual([
      aGrant({ ...common, id }),
      aGrant({ ...common, id, target: { type: 'vault', id: 'work' }, approvalMode: 'per_use' }),
    ])
    expect(grants()).toEqual(expect.arrayContaining(saved.grants!))
    for (const grant of saved.grants!) expect(ada.credentials.grantBoundTo('ada', grant.id)).toBe('one')
  })

  it('ends access to an item that has moved into an internal vault', () => {
    ada.save(['item login-1 allowed'])
    // After this move a row that allows or asks for the item would be refused. A refusal must
    // still be accepted, or the grant from before the move could not be ended this way.
    ada.store.putItem('ada', 'login-1', anItem({ id: 'login-1', vaultId: '__keys', revision: 2 }), 1)
    ada.save(['item login-1 never'])
    expect(grants()).toMatchObject([{ status: 'revoked', revision: 2, updatedAt: '2026-01-15T12:00:00.000Z' }])
  })

  it('of no rows at all is a version too', () => {
    // With no version before it, even an empty passport counts as a change and gets number 1. It
    // widens nothing, so an old sign-in is enough.
    expect(ada.save([], stale)).toMatchObject({ version: 1, rows: [], grants: [] })
  })

  // Rows are compared one by one, not by their effect. In the case below a refused vault the item
  // stays refused through its vault, and still the removal of its own row needs a fresh sign-in. A
  // removed permission or question only narrows, and so does a new refusal.
  it.each<[string, Rule[], Rule[], 'needs' | 'takes']>([
    ['another allowed item', [], ['item login-1 allowed'], 'needs'],
    ['another item to ask for', [], ['item login-1 ask'], 'needs'],
    ['another refusal', [], ['item login-1 never'], 'takes'],
    ['a refusal that becomes a question', ['item login-1 never'], ['item login-1 ask'], 'needs'],
    ['a question that becomes a permission', ['item login-1 ask'], ['item login-1 allowed'], 'needs'],
    ['a refusal that goes', ['item login-1 never'], [], 'needs'],
    [
      'a refusal that goes, below a refused vault',
      ['item login-1 never', 'vault personal never'],
      ['vault personal never'],
      'needs',
    ],
    ['a permission that becomes a question', ['item login-1 allowed'], ['item login-1 ask'], 'takes'],
    ['a question that becomes a refusal', ['item login-1 ask'], ['item login-1 never'], 'takes'],
    ['a permission that goes', ['item login-1 allowed'], [], 'takes'],
  ])('with %s', (_about, former, next, fresh) => {
    if (former.length > 0) ada.save(former)
    // `fresh` is the word from the table here and hides the imported session of that name. The
    // tested save itself is made with the `stale` session in every case.
    const refusal = fresh === 'needs' ? 'AuthError: sign in again to widen this passport' : 'accepted'
    expect(refusalOf(() => ada.save(next, stale))).toBe(refusal)
  })

  // The last case has one row more than the limit of 10,000. Its rows are all null, so the message
  // also shows that the number is checked before any single row. Negative zero is listed by itself
  // because it equals 0 in a comparison, and JSON can carry it.
  it.each<[string, unknown, string]>([
    ['null', null, 'invalid passport request'],
    ['a list', [], 'invalid passport request'],
    ['another version', { version: 2, rows: [] }, 'invalid passport request'],
    ['another member', { version: 1, rows: [], force: true }, 'invalid passport request'],
    ['null as its base', { version: 1, rows: [], baseVersion: null }, 'invalid passport request'],
    ['a negative base', { version: 1, rows: [], baseVersion: -1 }, 'invalid passport request'],
    ['a negative zero as its base', { version: 1, rows: [], baseVersion: -0 }, 'invalid passport request'],
    ['no rows', { version: 1 }, 'passport rows must be an array'],
    ['too many rows', { version: 1, rows: Array(10_001).fill(null) }, 'passport rows must be an array'],
  ])('with %s for its body is refused', (_about, body, message) => {
    expect(refusalOf(() => ada.passports.save(fresh, 'one', body))).toBe(`ValidationError: ${message}`)
  })

  // This item is not in the store. A malformed copy of the row must still be answered with its
  // `ValidationError`, which shows that a row is read in full before its target is looked up.
  const missing = { ...rowOf('item login-9 ask') }
  // Rows are handled in turn, each with its lookup: with a missing item before a null, the missing
  // item decides the answer. Two rows count as the same when only their modes differ, since one
  // target cannot be both asked for and refused.
  it.each<[string, unknown[], string]>([
    ['null', [null], 'ValidationError: passport row is invalid'],
    ['with another member', [{ ...missing, note: '' }], 'ValidationError: passport row is invalid'],
    [
      'for a collection',
      [{ ...missing, targetType: 'collection' }],
      'ValidationError: passport target type is invalid',
    ],
    ['with a path for an id', [{ ...missing, targetId: '../a' }], 'ValidationError: targetId must be an opaque id'],
    [
      'for an internal vault',
      [rowOf('vault __keys never')],
      'ValidationError: internal vault material is not agent accessible',
    ],
    ['for editing', [{ ...missing, operation: 'EDIT' }], 'ValidationError: passport operation must be USE'],
    ['without a mode', [{ ...missing, mode: undefined }], 'ValidationError: passport mode is invalid'],
    [
      'that comes twice',
      ['ask', 'never'].map((mode) => ({ ...rowOf('item login-1 ask'), mode })),
      'ValidationError: passport rows must be unique',
    ],
    ['for an item that is not there, before a wrong one', [missing, null], 'AccessDeniedError: access denied'],
    [
      'for an item in an internal vault',
      [rowOf('item private-key ask')],
      'AccessDeniedError: internal vaults cannot be shared',
    ],
  ])('with a row %s is refused', (_about, rows, refusal) => {
    expect(refusalOf(() => ada.passports.save(fresh, 'one', { version: 1, rows }))).toBe(refusal)
  })

  // A refusal gives nothing away, so its item need not be there or be one that can be shared. This
  // holds for items only: a row for an internal vault itself is refused in any mode.
  it('accepts refusals for a deleted item, and for one in an internal vault', () => {
    const tombstone = { kind: 'item', id: 'login-1', vaultId: 'personal', userId: 'ada', revision: 2 } as const
    ada.store.putItem('ada', 'login-1', { ...tombstone, deleted: true }, 1)
    expect(ada.save(['item login-1 never', 'item private-key never'])).toMatchObject({ version: 1 })
  })

  // The first three get the same answer, so it does not tell whether such an install exists. An id
  // of the wrong form is refused as invalid input instead.
  it.each([
    ['a retired install', 'old', 'AccessDeniedError: access denied'],
    ["another account's install", 'bobs', 'AccessDeniedError: access denied'],
    ['an install that never was', 'three', 'AccessDeniedError: access denied'],
    ['what is no id', '../one', 'ValidationError: agentUid must be an opaque id'],
  ])('for %s is refused', (_about, agentUid, refusal) => {
    expect(refusalOf(() => ada.passports.save(fresh, agentUid, { version: 1, rows: [] }))).toBe(refusal)
  })

  it('takes a person', () => {
    const refusal = 'AuthError: a signed-in person must change a passport'
    expect(refusalOf(() => ada.passports.save(null, 'one', { version: 1, rows: [] }))).toBe(refusal)
  })
})

// A retired install gives its list, empty here as nothing was saved for it, while a save for the
// same install is refused. Reading needs only that the install belongs to the account.
it('versions of a retired install can be read, and those of other accounts not', () => {
  expect(ada.passports.list('ada', 'old')).toEqual([])
  expect(() => ada.passports.list('ada', 'bobs')).toThrow('access denied')
})

it('refuses credentials of another database', () => {
  const other = new CiphertextStore()
  const build = () => new AgentPassports({ store: ada.store, credentials: new AgentCredentials(other.db) })
  expect(build).toThrow('passport grants and bindings must share one database')
  other.close()
})

describe('a rule that changes its mode', () => {
  it('gets a new grant with what is left of the old one, and the other rules keep theirs', () => {
    const [one, two] = ada.save(['item login-1 allowed', 'item login-2 allowed']).grants!
    const expiresAt = '2026-02-01T00:00:00.000Z'
    const narrowed = { ...one!, maxUses: 5, expiresAt, revision: 2 }
    ada.store.putAgentGrant('ada', narrowed, 1)
    // There is no WHERE, so both grants now have two uses. The count is written to the column and
    // to the JSON alike.
    ada.store.db.exec(`UPDATE vault_access_grants SET used_count = 2,
      record_json = json_set(record_json, '$.usedCount', 2)`)

    ada.clock.advance(1000)
    const saved = ada.save(['item login-1 ask', 'item login-2 allowed'])
    const createdAt = '2026-01-15T12:00:01.000Z'
    // The narrowed grant allowed 5 uses and had 2, so its successor allows 3 and starts at 0, with
    // the same expiry. The second rule did not change, and its grant keeps its id, its revision
    // and its count.
    expect(saved.grants).toEqual([
      expect.objectContaining({ approvalMode: 'per_use', maxUses: 3, usedCount: 0, expiresAt, purpose: 'Passport v2' }),
      { ...two, usedCount: 2 },
    ])
    // The old grant stays as a record with its own limit and count. Only its status, revision and
    // time of change differ, and the time is that of the save.
    const ended = { ...narrowed, usedCount: 2, status: 'revoked', revision: 3, updatedAt: createdAt }
    expect(ada.store.getAgentGrant('ada', one!.id)).toEqual(ended)
  })

  it('ends what was handed on from its grant', () => {
    const [parent] = ada.save(['item login-1 allowed']).grants!
    const lineage = { parentGrantId: parent!.id, taskRunId: 'run', delegationDepth: 1, delegationReceiptId: 'receipt' }
    immediate(ada.store.db, () => ada.store.putChildAgentGrant('ada', aGrant({ id: 'child', ...lineage })))
    // Without rows the parent's grant is revoked, and the child has to go with it although no row
    // ever named the child.
    ada.save([])
    expect(ada.store.getAgentGrant('ada', 'child')).toMatchObject({ status: 'revoked' })
  })
})

describe('a rule whose grant has ended can only be saved after it was gone for a version', () => {
  // The last two endings leave the status `active` and meet their limits exactly: 10,000 uses of
  // 10,000, and an expiry at the very moment the clock shows. Both have to count as ended already.
  const endings: [string, () => void][] = [
    ['by "Stop all agents"', () => ada.store.stopAgentAccess('ada', 'user:ada', '2026-01-15T12:00:00.000Z')],
    ['with its record', () => ada.store.db.exec('DELETE FROM vault_access_grants')],
    ['by its owner', () => ada.store.revokeAgentGrant('ada', grants()[0]!.id)],
    [
      'by its last use',
      () =>
        ada.store.db.exec("UPDATE vault_access_grants SET record_json = json_set(record_json, '$.usedCount', 10000)"),
    ],
    [
      'by its expiry',
      () =>
        ada.store.db.exec(
          "UPDATE vault_access_grants SET record_json = json_set(record_json, '$.expiresAt', '2026-01-15T12:00:00.000Z')",
        ),
    ],
  ]
  it.each(endings)('%s', (_about, end) => {
    ada.save(['item login-1 allowed'])
    end()
    // The version that the editor named: by this it can tell this case from a newer version.
    expect(refusalOf(() => ada.save(['item login-1 allowed']))).toBe('conflict with version 1')
    // Another mode does not help: a row that asks needs a grant as well, and would bring back
    // access that has ended. The new refusal beside it is not saved either.
    expect(refusalOf(() => ada.save(['item login-1 ask', 'item login-2 never']))).toBe('conflict with version 1')
    // A refusal needs no grant, so it is accepted, and version 2 is the one without access. From
    // there the permission is a widening like any other, which takes a fresh sign-in.
    expect(ada.save(['item login-1 never'], stale)).toMatchObject({ version: 2, grants: [] })
    expect(refusalOf(() => ada.save(['item login-1 allowed'], stale))).toContain('sign in again')
    // The new grant starts with all 10,000 uses. Nothing is carried over from the one that ended.
    expect(ada.save(['item login-1 allowed']).grants).toEqual([
      expect.objectContaining({ maxUses: 10_000, usedCount: 0 }),
    ])
  })
})

it.each<[string, number, Rule]>([
  ['a moment later', 1, 'item login-2 never'],
  ['in the same moment', 0, 'vault work never'],
])('no version is taken for another that was saved %s, after the vault’s data was deleted', (_when, ms, rule) => {
  ada.save(['item login-1 never'])
  // This read has to come before the deletion. Anything remembered about version 1 would otherwise
  // not be there to be mistaken for the next version 1, whose number is the same and, with 0 ms,
  // its time as well.
  expect(ada.passports.latest('ada', 'one')?.rows).toEqual([rowOf('item login-1 never')])
  immediate(ada.store.db, () => deletePassports(ada.store.db, 'ada'))
  ada.clock.advance(ms)
  expect(ada.save([rule])).toMatchObject({ version: 1 })
  expect(ada.passports.latest('ada', 'one')?.rows).toEqual([rowOf(rule)])
})

it('each install has rules of its own, with their grants', () => {
  const [kept] = ada.save(['item login-1 never', 'item login-2 allowed'], fresh, 'two').grants!
  const ofTwo = () =>
    query<object>(ada.store.db, "SELECT * FROM v1_agent_passport_denies WHERE agent_uid = 'two'").all()
  const before = ofTwo()
  // The install `two` refuses this very item, but `one` has no passport yet, so there is no rule
  // at all: null, not `never`.
  expect(ada.passports.effectiveMode('ada', 'one', 'USE', 'item', 'login-1')).toBeNull()

  const [own] = ada.save(['item login-1 never', 'item login-2 allowed']).grants!
  ada.save([])
  // By now `one` is at version 2. Had its saves renumbered the refusals of the whole account,
  // those of `two` would say 2 here instead of 1.
  expect(ofTwo()).toEqual(before)
  expect(ada.store.getAgentGrant('ada', own!.id)).toMatchObject({ status: 'revoked' })
  expect(ada.store.getAgentGrant('ada', kept!.id)).toEqual(kept)
})

it('a refusal holds by itself, should the passport around it be lost', () => {
  ada.save(['vault personal never'])
  // Takes away the versions and leaves the table of refusals. `login-1` is in the refused vault
  // and stays refused, while `login-3` is covered by no refusal and has no passport to fall back
  // on.
  ada.store.db.exec('DELETE FROM v1_agent_passport_versions')
  expect(ada.passports.effectiveMode('ada', 'one', 'USE', 'item', 'login-1')).toBe('never')
  expect(ada.passports.effectiveMode('ada', 'one', 'USE', 'item', 'login-3')).toBeNull()
})

it('after any row of changes, grants and refusals are those of the newest version', () => {
  const targets = ['item login-1', 'item login-2', 'item login-3', 'vault personal', 'vault work'] as const
  const modes = ['allowed', 'ask', 'never', null] as const
  // A fixed start makes each run go through the same changes, so a failure can be repeated. The
  // product stays below 2^53, where numbers are still exact.
  let seed = 1
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  const findDenials = query<{ target_type: string; target_id: string; passport_version: number }>(
    ada.store.db,
    'SELECT target_type, target_id, passport_version FROM v1_agent_passport_denies ORDER BY target_type, target_id',
  )
  for (let round = 0; round < 60; round++) {
    const rules = targets.flatMap((target): Rule[] => {
      // One of the four choices is null, which leaves the target out. Rules are therefore also
      // dropped and taken up again between rounds, and not only changed.
      const mode = modes[random(modes.length)]
      return mode ? [`${target} ${mode}`] : []
    })
    const { version, rows } = ada.save(rules)
    const active = grants().filter(({ status }) => status === 'active')
    const modeOf = { none: 'allowed', per_use: 'ask' } as const
    const granted = active.map(
      ({ target, approvalMode }) => `${target.type} ${target.id} ${modeOf[approvalMode]}` as Rule,
    )
    expect(stored(granted)).toEqual(rows.filter(({ mode }) => mode !== 'never'))
    const denied = findDenials.all().map((denial) => {
      // Refusals that stay from one round to the next must get the new number too, although
      // nothing else about them changes.
      expect(denial.passport_version).toBe(version)
      return `${denial.target_type} ${denial.target_id} never` as Rule
    })
    expect(stored(denied)).toEqual(rows.filter(({ mode }) => mode === 'never'))
    expect(ada.passports.latest('ada', 'one')).toMatchObject({ version, rows })
  }
})
