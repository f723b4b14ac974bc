/*
 * Checks the order in which a change of server does its work, and that a mistyped address stops it
 * before the lock. Both tests use a partial desktop bridge, and the first one records the requests
 * and bridge calls in one list.
 */
import type { DesktopBridge } from '@orvane-tavra/desktop-bridge'
import { expect, it, vi } from 'vitest'
import { createApp, update } from '../app.ts'
import { changeServer } from './desktop-settings.ts'

it('ends the session with the old server before the change, since later requests go to the new one', async () => {
  const calls: string[] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // The delay makes a logout that nobody waits for land after 'change' in the list, which fails
    // the test.
    await new Promise((resolve) => setTimeout(resolve, 10))
    calls.push(`${url} ${new Headers(init?.headers).get('authorization')}`)
    return Response.json({})
  })
  // `push` returns the new length, which is above zero, so this records the call and resolves to
  // true.
  const setServerChoice = async () => Boolean(calls.push('change')) as true
  const desktop = { apiUrl: 'tavraapp://app', setServerChoice } as Partial<DesktopBridge>
  const app = createApp({ desktop: desktop as DesktopBridge, reload: () => calls.push('reload') })
  update(app, { mode: 'accounts', place: { view: 'unlocked' } })
  app.api.token = 'old'

  await changeServer(app, { mode: 'remote', url: 'https://other.example' })
  await expect.poll(() => calls).toHaveLength(3)
  expect(calls).toEqual(['tavraapp://app/api/auth/logout Bearer old', 'change', 'reload'])
})

it('leaves the vault open when the address of the new server is wrong', async () => {
  const setServerChoice = vi.fn()
  const app = createApp({
    desktop: { apiUrl: 'tavraapp://app', setServerChoice } as Partial<DesktopBridge> as DesktopBridge,
  })
  const unlocked = {} as NonNullable<typeof app.unlocked>
  app.unlocked = unlocked
  await expect(changeServer(app, { mode: 'remote', url: 'vault.example' })).rejects.toThrow(/^Enter a valid HTTPS/)
  expect(app.unlocked).toBe(unlocked)
  expect(setServerChoice).not.toHaveBeenCalled()
})
