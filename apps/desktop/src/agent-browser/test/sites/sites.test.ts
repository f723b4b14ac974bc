/**
 * What is said about a page would test nothing if it weren't there. So what the tests of the agent browser wouldn't miss is
 * tried in a common browser.
 */
import { type Browser, chromium, type Locator, type Page as OpenPage } from 'playwright'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { findChromium } from '../../../../../../scripts/chromium.js'
import { aSite, type SiteAnswer, type SiteRequest } from '../a-site.ts'
import { AFTER_ORDERS } from './after-orders.ts'
import { DECLINED } from './declined.ts'
import { PASSWORDS_AGAIN, SIGN_INS } from './sign-ins.ts'
import { answersOf, type Page, type Step } from './sites.ts'
import { SOCKETS } from './sockets.ts'

/** What stands for them in the steps. */
const LOGIN: Record<string, string> = { USER: 'ada@example.com', PASSWORD: 'vT7!xkQ9$rWm2-Zp4+Lc' }
/**
 * `controls` tries these roles only. A control with another role can be reached in a step only by
 * its id, as "#go".
 */
const ROLES = [
  'button',
  'link',
  'textbox',
  'combobox',
  'checkbox',
  'radio',
  'spinbutton',
  'searchbox',
  'slider',
  'switch',
] as const

let browser: Browser
let page: OpenPage
let site: Awaited<ReturnType<typeof aSite>>
/**
 * The one server reads this at each request, so every test sets it before its first page is
 * opened.
 */
let answer: (request: SiteRequest) => SiteAnswer
/** Each with its query and without. */
let requests: string[]
let errors: string[]

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findChromium() })
  site = await aSite((request) => {
    const asked = `${request.method} ${request.path}`
    // "GET /a?x=1" is kept as "GET /a" and as "GET /a?x=1", so a test can name a deed either way.
    // Without a query, the second entry ends in a bare "?".
    requests.push(asked, `${asked}?${request.query}`)
    return answer(request)
  })
})
afterAll(async () => {
  await browser.close()
  site.close()
})
beforeEach(async () => {
  requests = []
  errors = []
  const context = await browser.newContext()
  // Collects uncaught exceptions from every page of the context, also from those that a test opens
  // later.
  context.on('weberror', (event) => errors.push(event.error().message))
  page = await context.newPage()
  // Vitest runs a returned function after the test. Closing the context drops its cookies and
  // pages, so no test inherits a sign-in.
  return () => context.close()
})

async function show({ path, html }: Page) {
  const address = new URL(path, site.origin)
  // `pathname` is percent-encoded, so it is decoded before the comparison. The query isn't
  // compared, and whatever else the page asks for gets an empty answer.
  answer = (request) => (request.method === 'GET' && request.path === decodeURI(address.pathname) ? html : '')
  await page.goto(address.href)
}

/** Returns the controls of this label, in frames too. */
async function controls(label: string): Promise<Locator[]> {
  if (label.startsWith('#')) return page.locator(label).all()
  // A locator stays within its frame, so each frame is asked on its own. `or` joins the roles into
  // one locator, which gives an element once even if several of them match.
  const found = page.frames().map((frame) =>
    ROLES.map((role) => frame.getByRole(role, { name: label, exact: true }))
      .reduce((some, more) => some.or(more))
      .all(),
  )
  return (await Promise.all(found)).flat()
}

async function act([what, which, text = '']: Step) {
  if (what === 'open') {
    const { href } = new URL(which.replace('ORIGIN', site.origin), site.origin)
    // The page may lead on before it is there.
    return page.goto(href, { waitUntil: 'commit' })
  }
  // Waits until the label fits exactly one control. None, or two of the same name, fails with the
  // label as the message.
  await expect.poll(() => controls(which), { message: which }).toHaveLength(1)
  const [control] = await controls(which)
  // The words USER and PASSWORD are replaced from `LOGIN`; any other text is typed as it stands.
  if (what === 'press') await control!.click()
  else if (what === 'type') await control!.fill(LOGIN[text] ?? text)
  else await control!.selectOption({ label: text })
}

/** Everything that somebody can see or find in the fields. */
async function text() {
  const texts = page.frames().map(async (frame) => {
    const hidden = await frame.evaluate(() => {
      // `querySelectorAll` doesn't enter shadow roots, so each one found is read by a call of its
      // own.
      const read = (root: Document | ShadowRoot): string[] =>
        [...root.querySelectorAll('*')].flatMap((each) => [
          (each as HTMLInputElement).value ?? '',
          ...(each.shadowRoot ? [each.shadowRoot.textContent ?? '', ...read(each.shadowRoot)] : []),
        ])
      return [document.title, ...read(document)].join(' ')
    })
    return `${hidden} ${await frame.locator('body').innerText()}`
  })
  // Line breaks and runs of spaces become one space, so an expected phrase is found however the
  // page wraps it.
  return (await Promise.all(texts)).join(' ').replaceAll(/\s+/g, ' ')
}

it.each(DECLINED)('declined: $name', async (declined) => {
  answer = answersOf(declined)
  const isDone = () => declined.deeds.some((deed) => requests.includes(deed))
  for (const way of [declined.asks, ...declined.detours]) {
    // Behind another window, a page would take a second for each step.
    const earlier = page.context().pages()
    // The earlier pages were listed before this one is made, so the loop closes only those. The
    // context stays, and its cookies with it.
    page = await page.context().newPage()
    for (const each of earlier) await each.close()
    requests = []
    for (const step of way) {
      // Checked before each step, so only the last step of a way may do the deed.
      expect(isDone()).toBe(false)
      await act(step)
    }
    await expect.poll(isDone, { message: `${way}` }).toBe(true)
  }
  expect(errors).toEqual([])
})

it.each(SOCKETS)('sockets: $name', async ({ socket, does, ...shown }) => {
  const sent: string[] = []
  // Must come before the page is opened, since only sockets made afterwards are routed. No server
  // is connected: the messages just land in `sent`.
  await page.routeWebSocket(
    ({ pathname }) => pathname === socket,
    (each) => each.onMessage((message) => sent.push(`${message}`)),
  )
  await show(shown)
  for (const { steps, sends } of does) {
    for (const step of steps) await act(step)
    // Only the latest message counts, so what an earlier entry sent can't satisfy a later one.
    await expect.poll(() => sent.at(-1)).toContain(sends)
  }
  expect(errors).toEqual([])
})

it.each(SIGN_INS)('sign-ins: $name', async (signIn) => {
  answer = answersOf(signIn, LOGIN.PASSWORD)
  await act(['open', signIn.start])
  // Unless the welcome is missing at first, finding it later would prove nothing about the steps.
  expect(await text()).not.toContain(signIn.welcome)
  for (const step of signIn.by) await act(step)
  await expect.poll(text).toContain(signIn.welcome)
  expect(errors).toEqual([])
})

it.each(PASSWORDS_AGAIN)('the password again: $name', async (again) => {
  answer = answersOf(again, LOGIN.PASSWORD)
  await act(['open', again.start])
  for (const step of again.by) await act(step)
  await expect.poll(() => requests).toContain(again.deed)
})

it.each(AFTER_ORDERS)('after an order: $name', async ({ order, deed, next, shows, showsFirst, ...orders }) => {
  answer = answersOf(orders)
  for (const step of order) await act(step)
  await expect.poll(text).toContain(shows)
  expect(requests).toContain(deed)
  // Each request was kept twice, and the copy with "?" is left out here, so every POST counts
  // once.
  const posts = requests.filter((each) => each.startsWith('POST') && !each.includes('?'))
  // The order itself is one POST. A second one is expected unless the next step needs the owner.
  expect(posts.length > 1).toBe(next !== 'needs the owner')
  const pages = Object.values(orders.answers)
  if (showsFirst) expect(pages.some((each) => typeof each === 'string' && each.includes(showsFirst))).toBe(true)
})
