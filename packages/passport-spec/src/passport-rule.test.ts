/*
 * Checks how passport rows decide a target and how they are sorted, with shared cases from a JSON
 * file and a few written here. Both kinds write rows as short triples, which become full rows
 * before the call. The last group checks the JSON file itself, so that lost or incomplete cases
 * don't pass unnoticed.
 */
import { describe, expect, it } from 'vitest'
import { type PassportRow, sortPassportRows } from './passport-rows.ts'
import { effectiveMode } from './passport-rule.ts'
import cases from './reference-cases.json' with { type: 'json' }

/**
 * Gives the vault for an item's id. An unlisted item gets undefined, and then only its own rules
 * count.
 */
const vaults: Record<string, string> = cases.items
const rowOf = ([targetType, targetId, mode]: string[]) =>
  ({ targetType, targetId, operation: 'USE', mode }) as PassportRow

describe('the rule', () => {
  it.each(cases.effectiveMode)('$name', ({ rows, item, mode }) => {
    const asked = { targetId: item, vaultId: vaults[item] }
    expect(effectiveMode(rows.map(rowOf), asked)).toBe(mode)
    // The strictest rule has to win wherever it stands, so the reversed rows must give the same
    // mode.
    expect(effectiveMode(rows.map(rowOf).reverse(), asked)).toBe(mode)
  })

  it.each([
    ['a vault is not decided by a rule for an item with its id', { targetType: 'vault', targetId: 'login-1' }, null],
    ['a vault is decided by its own rule', { targetType: 'vault', targetId: 'personal' }, 'ask'],
    [
      'a vault is not decided by the rule for another',
      { targetType: 'vault', targetId: 'work', vaultId: 'personal' },
      null,
    ],
    [
      'an item is not decided by a rule for an item with its vault’s id',
      { targetId: 'note', vaultId: 'login-1' },
      null,
    ],
    ['an item in no known vault is decided by its own rule', { targetId: 'login-1' }, 'allowed'],
    ['another operation has no rules', { operation: 'EDIT', targetId: 'login-1' }, null],
  ] as const)('%s', (_about, asked, mode) => {
    // Asking for item `login-1` with `vaultId` `personal` would match both rows and give `ask`;
    // without the vault only `allowed` is left.
    const rows = [rowOf(['item', 'login-1', 'allowed']), rowOf(['vault', 'personal', 'ask'])]
    expect(effectiveMode(rows, asked)).toBe(mode)
  })
})

it('rows are sorted as people read, and not by character codes', () => {
  const ids = ['b', 'B', 'a.b', 'a_b', 'a-b', 'a', 'C', '10', '9']
  const rows = [['vault', 'a', 'ask'], ...ids.map((id) => ['item', id, 'ask'])].map(rowOf)
  // Whole keys are compared, so the vault `a` comes last, after every `item:` key. The colon after
  // the id counts too: `item:a:USE` falls between `a-b` and `a.b`. Digits aren't read as numbers,
  // so 10 precedes 9.
  const sorted = ['10', '9', 'a_b', 'a-b', 'a', 'a.b', 'b', 'B', 'C', 'a']
  expect(sortPassportRows(rows).map(({ targetId }) => targetId)).toEqual(sorted)
  expect(sortPassportRows(rows.reverse()).map(({ targetId }) => targetId)).toEqual(sorted)
})

describe('the reference cases', () => {
  it('are complete', () => {
    const { effectiveMode, save, carryOver, decisions } = cases
    // A shortened list would merely run fewer tests, so the lengths are fixed here.
    expect([effectiveMode, save, carryOver, decisions].map(({ length }) => length)).toEqual([13, 6, 9, 27])
  })

  it('say for each decision on which ways to a use it can happen, and why not on the others', () => {
    const all = ['child', 'direct', 'hosted_mcp', 'http_legacy', 'http_v1', 'machine', 'owner_access', 'signed_v2']
    const ways = Object.entries<Ways>(cases.decisionApplicability)
    const named = ways.map(([name, { paths, excluded = {} }]) => [name, [...paths, ...Object.keys(excluded)].sort()])
    // Each way must be listed exactly once, as possible or as excluded: one in both would appear
    // twice and fail. The decisions must also stand in the same order in both places.
    expect(named).toEqual(cases.decisions.map(({ name }) => [name, all]))
    for (const [, { paths, expected = {} }] of ways) {
      // A result may be expected only for a way that is possible.
      expect(paths).toEqual(expect.arrayContaining(Object.keys(expected)))
    }
  })
})

interface Ways {
  paths: string[]
  excluded?: object
  expected?: object
}
