/*
 * Checks that createDesktopLock goes through its steps in order, and goes on when one of them
 * fails. Mocks for the host, the keys and the unlock window write their names to one shared list,
 * which shows the steps that ran. The failure still reaches the caller through the returned
 * promise.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { type CloudEndReason, createDesktopLock } from './desktop-lock.ts'

const done: string[] = []
const step = (name: string) => vi.fn<() => unknown>(() => done.push(name))
const host = { lock: step('host'), endCloud: vi.fn<(...args: unknown[]) => unknown>() }
const keys = { lock: step('keys'), providers: () => ['openai'] }
const unlockWindow = { cancel: step('unlock window') }
const desktopLock = createDesktopLock({ keys, shieldHost: () => host, unlockWindow: () => unlockWindow })

// The list is emptied in place, because the mocks hold this same array.
beforeEach(() => {
  done.length = 0
  vi.spyOn(console, 'error').mockReturnValue()
})

/**
 * A step can fail by throwing during the call or by a promise that rejects.
 */
const failures = [
  [
    'at once',
    () => {
      throw new Error('stuck')
    },
  ],
  ['later', () => Promise.reject(new Error('stuck'))],
] as const

it.each(failures)('locks everything, although the first step fails %s', async (_when, fail) => {
  host.lock.mockImplementationOnce(fail)
  // Most callers don't look at the promise, and the process must outlive that.
  void desktopLock.lock()
  // Read without an await, so these steps must have run during the call itself. The failing host
  // writes no name.
  expect(done).toEqual(['keys', 'unlock window'])

  host.lock.mockImplementationOnce(fail)
  await expect(desktopLock.keys.lock()).rejects.toThrow('stuck')
})

it.each(failures)('locks on sign-out, and says when the cloud tickets could not be ended (%s)', async (_when, fail) => {
  host.endCloud.mockImplementationOnce(fail)
  const signedOut = desktopLock.signOut()
  // The host is in the list this time, as endCloud fails and not its lock.
  expect(done).toEqual(['host', 'keys', 'unlock window'])
  await expect(signedOut).rejects.toThrow('stuck')
})

it('ends cloud tickets for a known reason, without a lock', async () => {
  host.endCloud.mockReturnValueOnce(true)
  expect(await desktopLock.endCloud('quit')).toBe(true)
  expect(host.endCloud).toHaveBeenLastCalledWith('quit')
  // The cast gets a wrong value past the type check, to reach the check at run time.
  await expect(desktopLock.endCloud('logout' as CloudEndReason)).rejects.toThrow('Unknown cloud end reason')
  expect(done).toEqual([])
})

it('signs out before there is a host or a window', async () => {
  const early = createDesktopLock({ keys, shieldHost: () => null, unlockWindow: () => null })
  expect(await early.signOut()).toBe(true)
  expect(done).toEqual(['keys'])
})
