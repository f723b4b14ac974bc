/*
 * Checks that a service refuses to be built with missing or damaged secrets, and that its hourly
 * sweep outlives a failing run but not the service. The sweep test runs on fake timers together
 * with the service's own test clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { anAccountService } from './test/an-account-service.ts'

const HOUR = 60 * 60_000

it.each([
  ['no server setup', { serverSetup: '' }, 'AccountService needs an OPAQUE server setup'],
  ['half a server setup', { serverSetup: 'ZeDyG1Nb1cVq6HKD' }, 'the OPAQUE server setup is damaged'],
  ['half a two-step key', { twoFactorKey: 'AAAA' }, 'ORVANE_TAVRA_2FA_KEY must be base64 for exactly 32 random bytes'],
])('a service with %s is not built', (_about, options, message) => {
  expect(() => anAccountService(options)).toThrow(message)
})

describe('the hourly sweep', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  it('runs what is registered at once and then every hour, whatever fails, until the service is closed', () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
    const { service, store, clock } = anAccountService()
    const times: number[] = []
    service.registerHourlySweep((now) => {
      times.push(now)
      if (times.length === 2) throw new Error('this once')
    })
    const start = clock.now()
    for (let hour = 0; hour < 2; hour++) {
      // The two advance together: the clock sets the time that a sweep is given, the fake timers
      // make it run.
      clock.advance(HOUR)
      vi.advanceTimersByTime(HOUR)
    }
    expect(times).toEqual([start, start + HOUR, start + 2 * HOUR])
    expect(logged).toHaveBeenCalledOnce()

    service.close()
    store.close()
    // A timer that was still running would add a fourth time or log another error here.
    vi.advanceTimersByTime(HOUR)
    expect(logged).toHaveBeenCalledOnce()
    expect(times).toHaveLength(3)
    logged.mockRestore()
  })
})
