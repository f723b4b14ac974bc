/*
 * Runs the real estimator through its life: not loaded, loading, failed, loaded and used. Since
 * the module keeps the estimator and the pending load in its own variables, each test imports a
 * fresh copy and has to load it before it can expect a score.
 */
import { inspect } from 'node:util'
import { ZxcvbnFactory } from '@zxcvbn-ts/core'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { cpuMsOf } from '../../../local-agents/test/cpu-time.ts'

let strength: typeof import('./strength.ts')
beforeEach(async () => {
  vi.resetModules()
  strength = await import('./strength.ts')
})
afterEach(() => vi.restoreAllMocks())

it('scores a password once the estimator is loaded, and knows the words that it is told', async () => {
  const { loadPasswordStrength, passwordStrength, passwordStrengthReady } = strength
  expect(passwordStrengthReady()).toBe(false)
  expect(passwordStrength('password')).toBeNull()

  const loading = loadPasswordStrength()
  // The very same promise, so the second caller starts no load of its own.
  expect(loadPasswordStrength()).toBe(loading)
  await loading
  expect(passwordStrengthReady()).toBe(true)
  expect(passwordStrength('password')).toEqual({ score: 0 })
  expect(passwordStrength('vY7#kq!Rz2pW')).toEqual({ score: 4 })
  expect(passwordStrength('Tannhauser-Gate')!.score).toBeGreaterThan(2)
  expect(passwordStrength('Tannhauser-Gate', ['ada', 'tannhauser-gate'])).toEqual({ score: 0 })
})

it('tells every caller that loading failed, and loads again at the next call', async () => {
  // `doMock` takes effect from here on, in time for the import that happens inside the load.
  vi.doMock('@zxcvbn-ts/language-common', () => {
    throw new Error('offline')
  })
  const loads = [strength.loadPasswordStrength(), strength.loadPasswordStrength()]
  for (const load of loads) await expect(load).rejects.toThrow()
  expect(strength.passwordStrengthReady()).toBe(false)

  vi.doUnmock('@zxcvbn-ts/language-common')
  await strength.loadPasswordStrength()
  expect(strength.passwordStrength('password')).toEqual({ score: 0 })
})

it('scores a very long password quickly', async () => {
  await strength.loadPasswordStrength()
  // 64,000 characters, of which only the first 256 count. The check also demands a result, because
  // the null of an unloaded estimator would be quick too.
  const check = () => expect(strength.passwordStrength('vY7#kq!Rz2pW1984'.repeat(4000))).toBeTruthy()
  expect(await cpuMsOf(check)).toBeLessThan(2000)
})

it('keeps neither the password nor the extra words in memory', async () => {
  // The spy still runs the real method, and its record of `this` is the way to reach the module's
  // private estimator.
  const check = vi.spyOn(ZxcvbnFactory.prototype, 'check')
  await strength.loadPasswordStrength()
  // "Zq!7" three times, so that there is a repeated part to look for as well as the whole
  // password.
  strength.passwordStrength('Zq!7Zq!7Zq!7', ['lovelace@example.com'])
  const [estimator] = check.mock.contexts
  expect(estimator).toBeInstanceOf(ZxcvbnFactory)
  expect(inspect(estimator, { depth: null })).not.toMatch(/Zq!7|lovelace@/)
})
