/*
 * Puts single requests to the gate and checks its yes or no, with a hand-made session in place of
 * a browser. Each test builds its own session, may open a change window on it, and then sends
 * requests that allowsRequest judges. The session and its window are changed by these calls, so
 * their order is part of what is tested: a change that has gone through can't go again, and what
 * may follow depends on it. Time stands still unless a test moves it.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { PageRequest } from '../driver/browser-driver.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { openChangeWindow, type WindowOpening } from './change-window.ts'
import { allowsRequest } from './network-gate.ts'

const SHOP = 'https://shop.example'
/**
 * A read by a script, without a body. Tests override only the fields that matter to them.
 */
const PLAIN = { method: 'GET', resourceType: 'xhr', navigation: false, bodyDigest: null }
/**
 * Has to be the same digest as the one openChangeWindow makes of `submit.body`, or no expected
 * change would ever match.
 */
const digest = (body: string) => createHash('sha256').update(body).digest('hex')

// The clock starts at 1,000, so a window opened at once lasts until 9,000.
beforeEach(() => void vi.useFakeTimers({ now: 1_000 }))
afterEach(() => void vi.useRealTimers())

/**
 * Holds just what the gate reads, hence the cast. `Date.now` is picked up here, so this has to be
 * called inside a test, once the fake clock is in place. `changes` stands for the addresses that
 * once changed something.
 */
function aGate(changes = new Set<string>()) {
  const record = vi.fn()
  const services = { audit: { record }, changeMemory: changes, clock: Date.now, allowInsecureLoopback: false }
  const session = {
    grant: { allowedHosts: ['shop.example', 'pay.example'] },
    services,
    refusedSites: new Set(),
    changeWindow: null,
    driver: { url: () => `${SHOP}/` },
    handOver: null,
  } as unknown as BrowserSession
  const ask = (url: string, request: Partial<PageRequest> = {}) => allowsRequest(session, { ...PLAIN, url, ...request })
  // The overrides come last, so a test can pass `bodyDigest: null` for a body that couldn't be
  // read. Without them it is a post by a script, not by the page itself.
  const post = (url: string, body: string, request: Partial<PageRequest> = {}) =>
    ask(url, { method: 'POST', bodyDigest: digest(body), ...request })
  // Without `submit` or `linkTarget` the window expects nothing. The returned object is the one
  // that the gate writes its flags to, so tests can read them afterwards.
  const open = (window: Partial<WindowOpening>) =>
    openChangeWindow(session, { actionClass: 'send_post', site: 'shop.example', ...window })
  return { session, record, ask, post, open }
}

it.each([
  ['an image of the site', `${SHOP}/a.png`, true],
  ['a script of another site', 'https://cdn.example/a.js', false],
  ['a socket to the site', 'wss://shop.example/live', true],
  ['a socket without encryption', 'ws://shop.example/live', false],
  ['a socket to another site', 'wss://other.example/live', false],
  ['an address that may change something', `${SHOP}/cart/remove?id=1`, false],
  ['an address that once changed something', `${SHOP}/archive`, false],
  ['what is no address', 'https://', false],
])('a page may load %s: %s', (_what, url, isAllowed) => {
  // Nothing in the address `/archive` gives it away. It is refused because the memory holds
  // exactly this address.
  expect(aGate(new Set([`${SHOP}/archive`])).ask(url)).toBe(isAllowed)
})

/**
 * The browser sends no fragment, so the requests below leave out `#form`. They match only because
 * the window drops it too.
 */
const submit = { method: 'POST', url: `${SHOP}/comments#form`, body: 'text=Hi' }

// Each row fails one condition of isExpectedChange. In the last one the address and the body agree
// and the host is allowed, but the window was opened for `shop.example`.
it.each<[string, Partial<WindowOpening>, string, string, Partial<PageRequest>]>([
  ['without an action', {}, `${SHOP}/comments`, 'text=Hi', {}],
  ['for a click that counts as reading', { submit, actionClass: 'read' }, `${SHOP}/comments`, 'text=Hi', {}],
  ['with another body', { submit }, `${SHOP}/comments`, 'text=Bye', {}],
  ['with a body that nobody could read', { submit }, `${SHOP}/comments`, '', { bodyDigest: null }],
  ['to another address', { submit }, `${SHOP}/pay`, 'text=Hi', {}],
  ['by another method', { submit }, `${SHOP}/comments`, 'text=Hi', { method: 'PUT' }],
  [
    'to another site, though it is named',
    { submit: { ...submit, url: 'https://pay.example/' } },
    'https://pay.example/',
    'text=Hi',
    {},
  ],
])('refuses a change %s', (_what, opening, url, body, request) => {
  const { post, open } = aGate()
  const window = open(opening)
  expect(post(url, body, request)).toBe(false)
  // The driver still reports the address at which the window opened. So the refusal counts against
  // the action even in the row for `read`, and isn't put down to a new page.
  expect(window.hasRefusedChange).toBe(true)
})

it('lets the expected change go once, within eight seconds', () => {
  const { post, open } = aGate()
  open({ submit })
  // The first post clears `expected`, so the same post finds nothing to match.
  expect([post(`${SHOP}/comments`, 'text=Hi'), post(`${SHOP}/comments`, 'text=Hi')]).toEqual([true, false])
  open({ submit })
  // The limit itself still counts: opened at 1,000, the window runs until 9,000, and the clock now
  // shows 9,000.
  vi.advanceTimersByTime(8000)
  expect(post(`${SHOP}/comments`, 'text=Hi')).toBe(true)
  open({ submit })
  // This window was opened at 9,000 and ends at 17,000. At 17,001 it is one millisecond too late.
  vi.advanceTimersByTime(8001)
  expect(post(`${SHOP}/comments`, 'text=Hi')).toBe(false)
})

it('lets a page come that answers a change, also a late one, and nothing else that may change something', () => {
  const { ask, post, open } = aGate()
  const page = { resourceType: 'mainFrame', navigation: true, isRedirect: true } as const
  open({ submit })
  // Nothing has been sent yet, so `answerUntilMs` is still 0 and there is no change that this
  // could answer.
  expect(ask(`${SHOP}/checkout/confirmed`, page)).toBe(false)
  post(`${SHOP}/comments`, 'text=Hi')
  // The change went at 1,000, so its answer may come until 31,000. The window itself closed at
  // 9,000, which doesn't matter to the answer.
  vi.advanceTimersByTime(20_000)
  expect(ask(`${SHOP}/checkout/confirmed?code=1`, page)).toBe(true)
  // The same address by a script isn't an answer: only the page itself may follow a change.
  expect(ask(`${SHOP}/checkout/confirmed`)).toBe(false)
  expect(ask('https://pay.example/checkout/confirmed', page)).toBe(false)
  // Now it is 31,001, just past the time for an answer.
  vi.advanceTimersByTime(10_001)
  expect(ask(`${SHOP}/checkout/confirmed`, page)).toBe(false)
})

// No window is open, so these pass only by the rule for redirects: a read whose address names no
// change and isn't remembered for one. A redirect can also keep the method, as HTTP's 307 does,
// and then it is a change like any other.
it.each<[string, string, boolean, Partial<PageRequest>]>([
  ['to a sign-in', `https://pay.example/authorize?nonce=7&state=${'a1'.repeat(10)}`, true, {}],
  ['to a deletion', `${SHOP}/cart/delete?token=7`, false, {}],
  ['to an action', `${SHOP}/cart?token=7&action=empty`, false, {}],
  ['to what once changed something', `${SHOP}/archive?token=7`, false, {}],
  ['with what it was sent', `${SHOP}/callback?code=7`, false, { method: 'POST' }],
  ['by a script', `${SHOP}/callback?code=7`, false, { isRedirect: undefined }],
])('where a site leads its page on %s, by %s, the page may follow: %s', (_where, url, isAllowed, request) => {
  const { ask } = aGate(new Set([`${SHOP}/archive?token=7`]))
  expect(ask(url, { resourceType: 'mainFrame', navigation: true, isRedirect: true, ...request })).toBe(isAllowed)
})

it('takes nothing for the answer to a change once the page goes its own way', () => {
  const { ask, post, open } = aGate()
  const page = { resourceType: 'mainFrame', navigation: true }
  const redirect = { ...page, isRedirect: true } as const
  open({ submit })
  // As a page load this first sets `isOwnWay`, and letThrough takes it back. Otherwise the
  // redirect after it wouldn't count as the answer.
  post(`${SHOP}/comments`, 'text=Hi', page)
  expect(ask(`${SHOP}/checkout/confirmed`, redirect)).toBe(true)
  // Harmless by itself, but it is a page load without a redirect, so `isOwnWay` is set from here
  // on. What the site does next is no longer taken for the answer.
  expect(ask(`${SHOP}/go`, page)).toBe(true)
  expect(ask(`${SHOP}/cart/delete`, redirect)).toBe(false)
})

const page = { resourceType: 'mainFrame', navigation: true } as const
const bank = 'https://pay.example/acs'
const sent = { actionClass: 'form_fill', submit } as const

// A payment may lead to another host and post there, but not to a deletion. A message stays on its
// own site and may not post again. A sign-in may post `code` and `state`, while `sum` is no field
// of a sign-in and spoils the whole form.
it.each<[string, Partial<WindowOpening>, string, Partial<PageRequest>, boolean]>([
  [
    'a payment to its confirmation',
    { ...sent, actionClass: 'pay_buy' },
    `${SHOP}/checkout/confirmed?token=1`,
    {},
    true,
  ],
  ['a payment to the bank', { ...sent, actionClass: 'pay_buy' }, bank, { method: 'POST' }, true],
  ['a payment to a deletion', { ...sent, actionClass: 'pay_buy' }, `${SHOP}/account/delete`, {}, false],
  ['a message to its confirmation', sent, `${SHOP}/messages/sent?token=1`, {}, true],
  ['a message to the bank', sent, 'https://pay.example/?token=1', {}, false],
  ['a message to another one', sent, `${SHOP}/messages`, { method: 'POST' }, false],
  ['a sign-in back', { ...sent, isSignIn: true }, bank, { method: 'POST', bodyFields: ['code', 'state'] }, true],
  [
    'a sign-in to a payment',
    { ...sent, isSignIn: true },
    bank,
    { method: 'POST', bodyFields: ['state', 'sum'] },
    false,
  ],
])('lets a page go on by itself from %s', (_what, opening, url, request, isAllowed) => {
  const { ask, post, open } = aGate()
  const window = open(opening)
  // Asked before the form has gone, every row is refused. So what is allowed below comes from the
  // change and not from the address.
  expect(ask(url, { ...page, ...request })).toBe(false)
  expect(post(`${SHOP}/comments`, 'text=Hi', page)).toBe(true)
  expect(ask(url, { ...page, ...request })).toBe(isAllowed)
  // The refusal before the change left this flag alone, because no time for an answer was running
  // yet.
  expect(window.hasRefusedWay).toBe(!isAllowed)
  // A form that posts itself goes once to each address, which `sentTo` keeps.
  if (request.method) expect(ask(url, { ...page, ...request })).toBe(false)
})

it('lets exactly the address go that the agent was allowed to open', () => {
  const { ask, open } = aGate()
  open({ actionClass: 'read', linkTarget: `${SHOP}/orders/cancel?id=7#top` })
  // A refused address doesn't use up the link, so the right one can still go after it.
  expect(ask(`${SHOP}/orders/cancel?id=8`)).toBe(false)
  expect(ask(`${SHOP}/orders/cancel?id=7`, { resourceType: 'mainFrame' })).toBe(true)
  expect(ask(`${SHOP}/orders/cancel?id=7`)).toBe(false)
})

it('lets the owner send what she likes to the named sites', () => {
  const { session, post } = aGate()
  // With `isGuarded` left out, the gate stops after the check of the host. The posts are no page
  // loads, so `handOver` needs no `sites` here.
  Object.assign(session, { handOver: {} })
  expect([post(`${SHOP}/login`, 'x'), post('https://other.example/', 'x')]).toEqual([true, false])
})

it('keeps one row for each site, however often a page tries', () => {
  const { ask, record } = aGate()
  // All 60 are refused, but only the first adds `ads.example` to the refused sites and writes a
  // row.
  for (let ad = 0; ad < 60; ad++) ask(`https://ads.example/${ad}`)
  ask(`${SHOP}/cart/remove`)
  expect(record.mock.calls).toMatchObject([
    [{ site: 'ads.example', actionClass: 'read', outcome: 'blocked' }],
    [{ site: 'shop.example', actionClass: 'unknown', outcome: 'blocked' }],
  ])
})

it('remembers no endless list of sites for a page that makes up their names', () => {
  const { ask, record, session } = aGate()
  for (let site = 0; site < 1000; site++) ask(`https://${site}.ads.example/`)
  // From the 101st name on, requests are still refused, but neither remembered nor recorded.
  expect([record.mock.calls.length, session.refusedSites.size]).toEqual([100, 100])
})

it.each([
  ['pay_buy', true],
  ['read', false],
] as const)('after a plain address that was asked for to %s, lets the answer come: %s', (actionClass, isLetThrough) => {
  const { ask, open } = aGate()
  const page = { resourceType: 'mainFrame', navigation: true }
  // The address isn't risky, so the gate lets it go either way. Only for `pay_buy` does it pass
  // through letThrough, which starts the time for an answer. After `read` the confirmation is
  // refused like any other risky address.
  const window = open({ actionClass, linkTarget: `${SHOP}/buy?id=3` })
  expect(ask(`${SHOP}/buy?id=3`, page)).toBe(true)
  expect(window.isSent).toBe(isLetThrough)
  expect(ask(`${SHOP}/checkout/confirmed`, { ...page, isRedirect: true })).toBe(isLetThrough)
})
