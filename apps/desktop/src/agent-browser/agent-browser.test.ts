/*
 * Checks the switch and the assembled agent browser with a played driver instead of a real one.
 * The first test shows that only one value of the variable turns it on, the second that a login is
 * tied to one living session.
 */
import { expect, it, vi } from 'vitest'
import { createAgentBrowser } from './agent-browser.ts'
import { agentBrowserEnabled, browserHostOptions } from './agent-browser-switch.ts'
import { createOwnerQueue } from './owner/owner-queue.ts'
import { aPlayedBrowser } from './test/a-played-browser.ts'
import { aGrant } from './test/a-session.ts'

it('makes no window while it is switched off', async () => {
  const make = vi.fn(async () => aPlayedBrowser({}).driverFactory)
  // The comparison is exact, so even "true" or a 1 after a space leaves it off.
  for (const value of [undefined, '', '0', 'true', ' 1']) {
    const env = { TAVRA_AGENT_BROWSER: value }
    expect([agentBrowserEnabled(env), await browserHostOptions(env, make)]).toEqual([false, {}])
  }
  expect(make).not.toHaveBeenCalled()
  expect(await browserHostOptions({ TAVRA_AGENT_BROWSER: '1' }, make)).toEqual({
    enabled: true,
    driverFactory: expect.anything(),
  })
})

it('lets the vault lend a session its own login alone, while it lives', async () => {
  const browser = createAgentBrowser({
    driverFactory: aPlayedBrowser({}).driverFactory,
    owner: createOwnerQueue(),
    vault: { context: () => null, withLogin: vi.fn() },
    epoch: { fresh: async () => 0 },
  })
  const { id: connectionId } = await browser.admission.register(aGrant({ itemId: 'login' }))
  // Fields given in use override the matching pair, so each call below differs in one thing.
  const mayUse = (use: object) => browser.authorizeLogin({ connectionId, itemId: 'login', ...use })
  expect([mayUse({}), mayUse({ itemId: 'other' }), mayUse({ connectionId: 'other' })]).toEqual([true, false, false])
  await browser.admission.abortAll()
  // The very request that was granted above fails once its session has ended.
  expect(mayUse({})).toBe(false)
})
