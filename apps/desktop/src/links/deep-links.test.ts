/*
 * Checks how a deep link travels from the arguments of a start to the page. deepLinkFromArgs picks
 * the link, the handlers of installSingleInstance pass the arguments on to comeToFront, and
 * createDeepLinkDelivery holds links until a page is ready. Plain objects stand in for the app,
 * and arrays record what was delivered or done, so the tests compare order as well as content.
 */
import { describe, expect, it, vi } from 'vitest'
import type { Preventable } from '../runtime/desktop-runtime.ts'
import { createDeepLinkDelivery, deepLinkFromArgs } from './deep-links.ts'
import { comeToFront, installSingleInstance } from './single-instance.ts'

const LINK = 'orvanetavra://open/item/abc'

// The limit is 2048 characters for the whole argument. LINK has 27, so with the question mark and
// 2021 times x it comes to 2049 and is passed over, while 2020 times x gives exactly 2048 and is
// taken. A refused argument doesn't end the search, which is why LINK is still found behind it.
it.each([
  ['behind the program and its options', ['/opt/tavra', '--no-sandbox', LINK], LINK],
  ['before another one', [LINK, 'orvanetavra://open/item/def'], LINK],
  ['behind one with a user name', ['orvanetavra://me@open/item/abc', LINK], LINK],
  ['behind one with a password', ['orvanetavra://:word@open/item/abc', LINK], LINK],
  ['behind one that is too long', [`${LINK}?${'x'.repeat(2048 - LINK.length)}`, LINK], LINK],
  ['that is as long as it may be', [`${LINK}?${'x'.repeat(2047 - LINK.length)}`], expect.stringContaining('?x')],
  ['written in another way', ['ORVANETAVRA://open/item/a b'], 'orvanetavra://open/item/a%20b'],
  ['of another kind', ['https://example.com/item/abc', 'orvanetavra', ''], null],
])('finds a deep link %s', (_where, args, link) => {
  expect(deepLinkFromArgs(args)).toEqual(link)
})

describe('the delivery of links', () => {
  it('waits for the page, and again while it reloads, and keeps their order', () => {
    const seen: string[] = []
    const links = createDeepLinkDelivery((link) => seen.push(link))
    links.enqueue('1')
    links.enqueue('2')
    expect(seen).toEqual([])
    links.markReady()
    links.enqueue('3')
    // A second markReady finds the queue empty, so nothing is delivered twice.
    links.markReady()
    expect(seen).toEqual(['1', '2', '3'])

    links.markNotReady()
    links.enqueue('4')
    links.enqueue('5')
    expect(seen).toEqual(['1', '2', '3'])
    links.markReady()
    expect(seen).toEqual(['1', '2', '3', '4', '5'])
  })

  it('brings a page only the newest of many', () => {
    const seen: string[] = []
    const links = createDeepLinkDelivery((link) => seen.push(link))
    // From the 21st link on, each one pushes out the oldest, so 9981 to 10000 are left.
    for (let number = 1; number <= 10_000; number++) links.enqueue(String(number))
    links.markReady()
    expect([seen.length, seen.at(-1)]).toEqual([20, '10000'])
  })

  it('keeps a link that could not be delivered, and those behind it, for the next page', () => {
    const seen: string[] = []
    const deliver = vi.fn((link: string) => void seen.push(link))
    const links = createDeepLinkDelivery(deliver)
    links.enqueue('1')
    links.enqueue('2')
    // Fails once, for link 1. It goes back to the head of the queue and the delivery counts as not
    // ready, so link 3 waits too, until the next markReady sends all three in order.
    deliver.mockImplementationOnce(() => {
      throw new Error('Object has been destroyed')
    })
    links.markReady()
    links.enqueue('3')
    expect(seen).toEqual([])
    links.markReady()
    expect(seen).toEqual(['1', '2', '3'])
  })
})

describe('an app that is started twice', () => {
  function aStart(isFirst: boolean) {
    const handlers = new Map<string, (event: Preventable, value: never) => void>()
    const app = {
      requestSingleInstanceLock: () => isFirst,
      quit: vi.fn(),
      on: (event: string, handler: (event: Preventable, value: never) => void) => handlers.set(event, handler),
    }
    const done: string[] = []
    const isAlone = installSingleInstance(
      app,
      comeToFront({ focus: () => done.push('focus'), open: (link) => done.push(link) }),
    )
    const event = { preventDefault: vi.fn() }
    // A second process registers no handlers, so an event may find none.
    const happens = (name: string, value: unknown) => handlers.get(name)?.(event, value as never)
    return { app, isAlone, done, event, happens }
  }

  it('quits in its second process', () => {
    const { app, isAlone, happens, done } = aStart(false)
    expect(isAlone).toBe(false)
    expect(app.quit).toHaveBeenCalledOnce()
    happens('second-instance', [LINK])
    expect(done).toEqual([])
  })

  it('comes to the front in its first one, with the link if there is one', () => {
    const { app, isAlone, happens, done } = aStart(true)
    expect(isAlone).toBe(true)
    expect(app.quit).not.toHaveBeenCalled()
    happens('second-instance', ['/opt/tavra'])
    expect(done).toEqual(['focus'])
    happens('second-instance', ['/opt/tavra', LINK])
    expect(done).toEqual(['focus', 'focus', LINK])
  })

  it('takes a link that macOS hands over, and no other address', () => {
    const { happens, done, event } = aStart(true)
    happens('open-url', 'https://example.com')
    expect(done).toEqual([])
    happens('open-url', LINK)
    expect(done).toEqual(['focus', LINK])
    // Both addresses count: the default is prevented before the address is looked at.
    expect(event.preventDefault).toHaveBeenCalledTimes(2)
  })
})
