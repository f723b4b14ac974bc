/*
 * Checks which logins the health report names, for which issues and in what order, first without
 * the strength estimator and then with it. Loading the estimator lasts for the rest of the run, so
 * the tests that need it absent stand before the `describe` block that loads it. The last tests
 * watch the estimator's `check` method to see when preparation scores passwords, pauses and stops.
 */
import { ZxcvbnFactory } from '@zxcvbn-ts/core'
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { loadPasswordStrength } from '../password/index.ts'
import type { DecryptedItem } from '../vault/index.ts'
import { analysePasswordHealth, preparePasswordHealth } from './health-report.ts'
import { aLogin } from './test/a-login.ts'

/**
 * Exactly twelve characters, the least that doesn't count as short; the slice of eleven below
 * does.
 */
const STRONG = 'vY7#kq!Rz2pW'
/**
 * "internal" repeats the password of "fine", which would count as reused if internal vaults
 * weren't left out. "empty" has an insecure address but no password, so it isn't reported either.
 */
const items = [
  aLogin('fine', { password: `${STRONG}-1`, url: 'https://bank.example' }),
  aLogin('just strong enough', { password: 'MountainBike1987' }),
  aLogin('short', { password: STRONG.slice(0, 11) }),
  aLogin('weak', { password: 'correcthorse', title: '' }),
  aLogin('reused', { password: STRONG }),
  aLogin('reused and insecure', { password: STRONG, url: 'HTTP://bank.example' }),
  aLogin('weaker', { password: 'aaaaaaaaaaaa' }),
  aLogin('internal', { password: `${STRONG}-1` }, '__system-1'),
  aLogin('empty', { password: '', url: 'http://bank.example' }),
  aLogin('no text', { password: 7 }),
  aLogin('no login', { type: 'card', password: 'short' }),
]

it('reports all issues but weakness before the strength estimator is loaded', () => {
  const report = analysePasswordHealth(items)
  expect(report.strengthPending).toBe(true)
  // Two issues come before one. The missing scores count as equal, so "short" and "reused" keep
  // the order of the items.
  expect([...report]).toEqual([
    {
      itemId: 'reused and insecure',
      title: 'Login reused and insecure',
      issues: ['reused', 'insecure_url'],
      strengthScore: null,
    },
    { itemId: 'short', title: 'Login short', issues: ['short'], strengthScore: null },
    { itemId: 'reused', title: 'Login reused', issues: ['reused'], strengthScore: null },
  ])
})

it('has nothing to prepare without the estimator', async () => {
  await preparePasswordHealth(items)
  expect(analysePasswordHealth(items).strengthPending).toBe(true)
})

describe('with the strength estimator', () => {
  beforeAll(() => loadPasswordStrength())
  afterEach(() => vi.restoreAllMocks())

  it('adds the weak ones, and puts the worst first', () => {
    const report = analysePasswordHealth(items)
    expect(report.strengthPending).toBe(false)
    // Among logins with one issue the lower score comes first. A score of 2 is still weak.
    expect(report.map(({ itemId, issues, strengthScore }) => [itemId, issues, strengthScore])).toEqual([
      ['reused and insecure', ['reused', 'insecure_url'], 4],
      ['weaker', ['weak'], 0],
      ['weak', ['weak'], 2],
      ['short', ['short'], 4],
      ['reused', ['reused'], 4],
    ])
    expect(report[2]!.title).toBe('Untitled')
    expect(JSON.stringify(report)).not.toContain(STRONG)
  })

  it('gives a login its issues in one order', () => {
    const [worst] = analysePasswordHealth(
      ['1', '2'].map((id) => aLogin(id, { password: 'abc', url: 'http://a.example' })),
    )
    expect(worst!.issues).toEqual(['weak', 'short', 'reused', 'insecure_url'])
  })

  it('finds reused passwords even among names that every object has', () => {
    // Counting in a plain object would find inherited values under these names. Only `__proto__`
    // occurs twice, at 0 and 3.
    const names = ['__proto__', 'constructor', 'toString']
    const report = analysePasswordHealth([...names, '__proto__'].map((password, id) => aLogin(`${id}`, { password })))
    expect(report.filter(({ issues }) => issues.includes('reused')).map(({ itemId }) => itemId)).toEqual(['0', '3'])
  })

  describe('when it is prepared', () => {
    const many = (count: number): DecryptedItem[] =>
      Array.from({ length: count }, (_, id) => aLogin(`${id}`, { password: `${STRONG}-${id}` }))

    it('scores each password once, and lets others have the thread every few milliseconds', async () => {
      let now = 0
      const check = vi.spyOn(ZxcvbnFactory.prototype, 'check')
      // Each reading of the clock adds 1. The first turn starts at 0 and ends at 8, so the loop
      // pauses after eight logins at the latest, which makes at least 62 pauses for 500 logins.
      vi.spyOn(performance, 'now').mockImplementation(() => now++)
      const logins = many(500)

      let turns = 0
      let isOver = false
      const observer = (async () => {
        // Counts the turns of the event loop that others get meanwhile. Without pauses,
        // preparation would run through before this loop could count more than a few.
        for (; !isOver; turns++) await new Promise((resolve) => setImmediate(resolve))
      })()
      await preparePasswordHealth(logins)
      isOver = true
      await observer
      expect(turns).toBeGreaterThan(500 / 50)

      expect(check).toHaveBeenCalled()
      // Forgets the calls made so far but keeps watching. The report has to be given the same
      // items, since scores are kept by payload object and not by password.
      check.mockClear()
      expect(analysePasswordHealth(logins)).toHaveLength(0)
      expect(check).not.toHaveBeenCalled()
    })

    it('stops when it is aborted', async () => {
      const check = vi.spyOn(ZxcvbnFactory.prototype, 'check')
      const lock = new AbortController()
      const preparation = preparePasswordHealth(many(5000), { signal: lock.signal })
      // Preparation has already run up to its first pause by now. It notices the abort at the next
      // login, before scoring it.
      lock.abort()
      await expect(preparation).rejects.toThrow('aborted')
      expect(check.mock.calls.length).toBeLessThan(5000)
    })
  })
})
