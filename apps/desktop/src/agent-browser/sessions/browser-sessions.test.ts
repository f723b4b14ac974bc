/*
 * Checks how agent sessions start, end and answer afterwards, and what their grants and limits
 * allow. Two tests call the grant check and the local limits directly, while the rest start
 * sessions through the shared helpers over played pages. Time is faked, so expiry, idleness and
 * the wait after an end are reached by advancing the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { aGrant, aSession, HOUR_MS, sessionsOver } from '../test/a-session.ts'
import { normalizeGrant } from './browser-grant.ts'
import { createLocalLimits } from './grant-limits.ts'

// Only these three are faked, so promises still settle by themselves. Starting at 23:00 UTC puts
// midnight one hour ahead, which the payment limit below needs.
beforeEach(
  () =>
    void vi.useFakeTimers({ now: Date.parse('2027-03-01T23:00:00Z'), toFake: ['setTimeout', 'clearTimeout', 'Date'] }),
)
afterEach(() => void vi.useRealTimers())

const home = { '/': { title: 'Shop', text: 'Welcome' } }

it('holds four sessions, one for each grant', async () => {
  const { sessions } = sessionsOver(home)
  const start = (grantId: string) => sessions.start(aGrant({ grantId }))
  expect(await start('g1')).toMatchObject({ ok: true })
  expect(await start('g1')).toEqual({ ok: false, code: 'SESSION_EXISTS' })
  for (const grantId of ['g2', 'g3', 'g4']) await start(grantId)
  // Four are live by now, so g5 fails on the count. Ending g2 takes it out of the live sessions
  // and frees its place.
  expect(await start('g5')).toEqual({ ok: false, code: 'TOO_MANY_SESSIONS' })
  await sessions.endByGrant('g2', 'OWNER_ENDED')
  expect(await start('g5')).toMatchObject({ ok: true })
})

it('starts nothing while it is off, for an expired grant or without a window', async () => {
  const off = sessionsOver(home, { enabled: false })
  expect(await off.sessions.start(aGrant())).toEqual({ ok: false, code: 'BROWSER_OFF' })
  const { sessions, browser } = sessionsOver(home)
  // An expiry equal to now already counts as expired, and the limits are checked before a window
  // is made.
  expect(await sessions.start(aGrant({ expiresAt: Date.now() }))).toEqual({ ok: false, code: 'GRANT_EXPIRED' })
  expect(browser.windows).toEqual([])
  const broken = sessionsOver(home, { driverFactory: () => Promise.reject(new Error('no window')) })
  expect(await broken.sessions.start(aGrant())).toEqual({ ok: false, code: 'BROWSER_UNAVAILABLE' })
  expect(broken.sessions.liveCount).toBe(0)
})

// Each row gives the code, the time until the end and the gap between reads. Sixty reads a minute
// apart keep resetting the idle timer, so expiry ends the first session; the 0 means one silent
// jump of 15 minutes.
it.each([
  ['GRANT_EXPIRED', HOUR_MS, 60_000],
  ['IDLE_TIMEOUT', 15 * 60_000, 0],
])('ends with %s, tells the agent for ten minutes, and then knows nothing', async (code, afterMs, callEachMs) => {
  const { sessions, id, read, window } = await aSession(home)
  for (let passed = 0; passed < afterMs; passed += callEachMs || afterMs) {
    expect(sessions.isLive(id)).toBe(true)
    if (callEachMs) await read()
    await vi.advanceTimersByTimeAsync(callEachMs || afterMs)
  }
  expect(window.shown).toEqual(['destroyed'])
  // The reason is kept while its age is below 600,000 ms, so one more millisecond drops it.
  await vi.advanceTimersByTimeAsync(599_999)
  expect([await read(), await sessions.close(id)]).toEqual(Array(2).fill({ ok: false, code, ended: true }))
  await vi.advanceTimersByTimeAsync(1)
  expect([await read(), sessions.tombstone(id)]).toEqual([{ ok: false, code: 'NO_SESSION' }, null])
})

it('reaches an expiry that is further away than a timer can wait', async () => {
  const expiresAt = Date.now() + 60 * 24 * HOUR_MS
  // Sixty days exceed the longest timer, just under 25 days, so the expiry timer has to be set
  // again twice. The daily reads keep idleness from ending the session first.
  const { sessions, id } = await aSession(home, { expiresAt }, { idleMs: 2 ** 31 - 1 })
  for (let day = 0; day < 59; day++) {
    await sessions.read(id)
    await vi.advanceTimersByTimeAsync(24 * HOUR_MS)
  }
  expect(sessions.isLive(id)).toBe(true)
  await vi.advanceTimersByTimeAsync(24 * HOUR_MS)
  expect(sessions.tombstone(id)?.code).toBe('GRANT_EXPIRED')
})

it('leaves no window behind when a lock comes while one is made', async () => {
  const { sessions, browser } = sessionsOver(home)
  // Not awaited on purpose: the session is registered before its window exists, so the lock finds
  // the one but not the other. The start then has to notice the end and destroy the late window
  // itself.
  const starting = sessions.start(aGrant())
  await sessions.endAll('LOCKED')
  expect(await starting).toEqual({ ok: false, code: 'LOCKED', ended: true })
  expect([browser.window.shown, sessions.liveCount]).toEqual([['destroyed'], 0])
  expect(browser.window.options.allowRequest?.({ url: 'https://shop.example/' } as never)).toBe(false)
})

it('gives the agent nothing of a page once the session has ended', async () => {
  const { sessions, id, open, read, window } = await aSession(home)
  await open('/')
  window.beforeCall = async () => void sessions.end(id, 'LOCKED')
  expect(await read()).toEqual({ ok: false, code: 'LOCKED', ended: true })
})

it('lists sessions by their site alone', async () => {
  const { sessions, open, id } = await aSession(home, { itemId: 'login' })
  await open('/?q=secret')
  expect(sessions.list()).toEqual([
    {
      id,
      grantId: 'tb_1',
      site: 'shop.example',
      allowedHosts: ['shop.example'],
      startedAt: Date.now(),
      lastActiveAt: Date.now(),
      expiresAt: Date.now() + HOUR_MS,
      state: 'active',
    },
  ])
  expect([sessions.itemOf(id), sessions.itemOf('other')]).toEqual(['login', null])
})

it.each([
  [null, 'grant required'],
  [{ grantId: 'a b' }, 'grant id required'],
  [{ itemId: '' }, 'invalid login item'],
  [{ expiresAt: Number.NaN }, 'grant expiry required'],
  [{ agentId: 'a/b' }, 'invalid agent or run id'],
  [{ runId: 5 }, 'invalid agent or run id'],
  [{ purpose: '' }, 'invalid purpose'],
  [{ allowedHosts: [] }, 'allowed sites required'],
  [{ actionRules: { delete: 'allow' } }, 'this class can never be allowed'],
])('refuses the grant %o', (change, message) => {
  // Each row but null replaces one field of a valid grant, so the message belongs to that field.
  expect(() => normalizeGrant(change && { ...aGrant(), ...change })).toThrow(message)
})

it('keeps to limits of a day, of uses and of sites', () => {
  const limits = createLocalLimits({
    expiresAt: Date.now() + 48 * HOUR_MS,
    maxUses: 3,
    usesSoFar: 2,
    centsPerPayment: 400,
    centsPerDay: 1000,
    isNeverSite: (site) => site === 'bank.example',
  })
  const refused = (code: string) => ({ ok: false, code })
  expect([limits.consumeUse(), limits.consumeUse()]).toEqual([{ ok: true }, refused('LIMIT_REACHED')])
  expect([limits.check('shop.example'), limits.check('bank.example')]).toEqual([
    { ok: true },
    refused('PASSPORT_NEVER'),
  ])
  // Sums of 400 and 800 cents fit into 1000, but 1200 doesn't, and a refusal adds nothing. An hour
  // later a new UTC day begins, so the sum starts again at 400.
  const payments = [limits.reserveSpend(), limits.reserveSpend(), limits.reserveSpend()]
  expect(payments).toEqual([{ ok: true }, { ok: true }, refused('LIMIT_REACHED')])
  vi.advanceTimersByTime(HOUR_MS)
  expect(limits.reserveSpend()).toEqual({ ok: true })
})
