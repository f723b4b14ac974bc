/*
 * Checks which calls the gateway offers for a given desktop bridge, and what becomes of their
 * errors and of calls that a lock overtakes. `open` builds an unlocked app around a bridge, and
 * tests vary the bridge by replacing or removing methods of `aBridge`. Whether the gateway is
 * available at all is decided once, when it is opened.
 */
import {
  type DesktopBridge,
  SHIELD_BROWSER_METHODS,
  SHIELD_PAGE_METHODS,
  type ShieldPageMethod,
} from '@orvane-tavra/desktop-bridge'
import { expect, it, vi } from 'vitest'
import { createApp, update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { LockedMeanwhile } from '../steps.ts'
import { cleanShieldError, openShieldGateway } from './open-shield-gateway.ts'

type Bridge = { contract: number } & Record<ShieldPageMethod, (...args: unknown[]) => Promise<unknown>>

/** A desktop app that answers each call with its name. */
const aBridge = () =>
  ({
    contract: 1,
    ...Object.fromEntries(SHIELD_PAGE_METHODS.map((name) => [name, vi.fn(async () => name)])),
  }) as unknown as Bridge

function open(shieldGateway: object | undefined) {
  const app = createApp({
    baseUrl: 'http://localhost',
    desktop: { shieldGateway } as Partial<DesktopBridge> as DesktopBridge,
  })
  update(app, { place: { view: 'unlocked' } })
  // Opened after the app counts as unlocked, because the gateway belongs to the vault as it is
  // open at that moment.
  return { app, gateway: openShieldGateway(app) }
}

it('hands every call on as it is', async () => {
  const bridge = aBridge()
  const { gateway } = open(bridge)
  expect(gateway.available).toBe(true)
  expect(await gateway.setAccess(false, { keepOff: 'hour' })).toBe('setAccess')
  expect(bridge.setAccess).toHaveBeenCalledExactlyOnceWith(false, { keepOff: 'hour' })
  expect(await gateway.unlock!()).toBe('unlock')
})

// Each case fails another condition: no bridge at all, a contract other than 1, and a required
// method that is missing. Required methods still exist then and reject, while the optional
// `unlock` is absent.
it.each([
  ['a browser', undefined],
  ['another contract', { ...aBridge(), contract: 2 }],
  ['a desktop app that lacks a call', { ...aBridge(), setFlowPolicy: undefined }],
])('refuses every call in %s', async (_about, bridge) => {
  const { gateway } = open(bridge)
  expect(gateway).toMatchObject({ available: false })
  expect(gateway.unlock).toBeUndefined()
  await expect(gateway.status()).rejects.toThrow(new Error('Shield works in the desktop app.'))
})

it('does without what an older desktop app lacks', () => {
  const { gateway } = open({ ...aBridge(), createCloudTicket: undefined })
  expect(gateway).toMatchObject({ available: true, unlock: expect.any(Function) })
  expect(gateway).not.toHaveProperty('createCloudTicket')
})

it('offers the browser for agents only as a whole', async () => {
  const methods = Object.fromEntries(SHIELD_BROWSER_METHODS.map((name) => [name, async () => name]))
  expect(await open({ ...aBridge(), ...methods }).gateway.browserSessions!()).toBe('browserSessions')
  // One missing method is enough to withhold the whole group.
  const { gateway } = open({ ...aBridge(), ...methods, answerBrowser: undefined })
  for (const name of SHIELD_BROWSER_METHODS) expect(gateway).not.toHaveProperty(name)
})

it('fails with the sentence alone, also when the call itself throws', async () => {
  const refused = Object.assign(new TypeError("Error invoking remote method 'x': Error: Unlock Tavra first."), {
    code: 'x',
  })
  const fail = () => {
    throw refused
  }
  // `renew` rejects and `revoke` throws at once. The gateway calls both inside an async function,
  // so either way the caller gets a rejected promise.
  const { gateway } = open({ ...aBridge(), renew: () => Promise.reject(refused), revoke: fail })
  for (const call of [gateway.renew('a'), gateway.revoke('a')]) {
    await expect(call).rejects.toThrow(new Error('Unlock Tavra first.'))
    await expect(call).rejects.not.toHaveProperty('code')
  }
})

// Lead-ins are stripped repeatedly, but only from the start: the first case loses `Error: ` and
// then `TypeError: `. If nothing is left, as in the second case, the general sentence takes its
// place.
it.each([
  ['Error: TypeError: That app isn’t connected.', 'That app isn’t connected.'],
  ['Error: SyntaxError: ', "That didn't work."],
  [undefined, "That didn't work."],
  ['An Error: in the middle stays.', 'An Error: in the middle stays.'],
])('cleans %j', (message, sentence) => {
  expect(cleanShieldError(message)).toBe(sentence)
})

it('begins nothing more after a lock, which would ask the owner to unlock again', async () => {
  const bridge = aBridge()
  const answer = Promise.withResolvers<void>()
  bridge.connect = vi.fn(() => answer.promise)
  const { app, gateway } = open(bridge)
  const connected = gateway.connect({ app: 'codex' })
  // The gateway awaits a step before it reaches the bridge. Locking sooner would stop `connect`
  // from beginning, and the test would miss the case of a call already under way.
  await expect.poll(() => bridge.connect).toHaveBeenCalled()
  lockVault(app)
  answer.reject(new Error('Tavra locked while connecting. Unlock and connect again.'))
  await expect(connected).rejects.toThrow(LockedMeanwhile)
  // This is the undo that follows a failed connection in the key flows. It must be refused before
  // it reaches the bridge.
  await expect(gateway.setProviderKey('openai', 'former-key')).rejects.toThrow(LockedMeanwhile)
  expect(bridge.setProviderKey).not.toHaveBeenCalled()
})
