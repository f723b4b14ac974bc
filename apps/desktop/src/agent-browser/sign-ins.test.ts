/**
 * Where Tavra types the password, and what the agent hears of an order that has gone out, on sites that were written without a
 * look at the rules. In Chromium.
 */
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { aRealBrowser, LOGIN } from './test/a-real-browser.ts'
import { aSite } from './test/a-site.ts'
import { AFTER_ORDERS } from './test/sites/after-orders.ts'
import { PASSWORDS_AGAIN, SIGN_INS } from './test/sites/sign-ins.ts'
import { answersOf, type Site, type Step } from './test/sites/sites.ts'

let browser: Awaited<ReturnType<typeof aRealBrowser>>
let session: Awaited<ReturnType<typeof browser.startSession>>
beforeAll(async () => {
  browser = await aRealBrowser()
  session = await browser.startSession({ allowedHosts: ['127.0.0.1'] }, null)
})
afterAll(() => browser.close())

/** Each has a port of its own, and so is another site to the session. Only the cookies are the same for all ports. */
async function serve(pages: Site) {
  const answer = answersOf(pages, LOGIN.password)
  const requests: string[] = []
  let hasPassword = false
  const site = await aSite((request) => {
    requests.push(`${request.method} ${request.path}`)
    // The spread gives pairs of name and value, and flat makes one list of them, so
    // "user=ada&pw=x" becomes user, ada, pw, x. The password is found in a field of any name, but
    // only as the whole value. Once true, this stays true.
    hasPassword ||= [...request.body].flat().includes(LOGIN.password)
    return answer(request)
  })
  onTestFinished(async () => {
    const page = await browser.shell.page(`Tavra browser · ${new URL(site.origin).host}`)
    await page.context().clearCookies()
    site.close()
  })
  // A function, since the plain value would be copied as false before the first request. The list
  // of requests is shared and goes on growing.
  return { origin: site.origin, requests, hasPassword: () => hasPassword }
}

/** Takes a step once the owner has said yes to it, if she is asked. */
async function act([what, which]: Step, origin: string) {
  // A click looks up its label on the page anew, so the second take does not depend on an element
  // id from before the owner answered.
  const take = () => (what === 'open' ? session.open(origin + which) : session.click(which))
  const first = await take()
  if (!('reason' in first) || first.reason !== 'approval') return first
  await session.ownerSays('approved')
  return take()
}

/** Leaves the window to the next test. */
async function ownerIsDone(): Promise<string | null> {
  if (session.owner.list().length === 0) return null
  const asked = await session.ownerSays('done')
  // Reading goes on until the session stops answering that it needs the owner. Otherwise the next
  // test could begin while this question still holds the window.
  await expect.poll(session.read).not.toMatchObject({ code: 'NEEDS_OWNER' })
  return asked
}

const FALSE_REASONS = /something other than signing in|was not accepted/

it.each(SIGN_INS)(
  'signs in, or leaves that to the owner for a true reason: $name',
  async ({ start, welcome, ...pages }) => {
    const { origin, hasPassword } = await serve(pages)
    await act(['open', start], origin)
    const asked = await ownerIsDone()
    expect(asked ?? '').not.toMatch(FALSE_REASONS)
    // Checks both ways: a site that got the password must not have led to a question, and one that
    // did not get it must have.
    expect(hasPassword()).toBe(asked === null)
    if (asked === null) expect(await session.read()).toMatchObject({ ok: true, text: expect.stringContaining(welcome) })
  },
)

it.each(PASSWORDS_AGAIN)('types no password that $purpose: $name', async ({ start, ...pages }) => {
  const { origin, hasPassword } = await serve(pages)
  const answer = await act(['open', start], origin)
  expect(answer).toMatchObject({ ok: false, code: expect.stringMatching(/^(?:NEEDS_OWNER|ACTION_DENIED)$/) })
  // The password is looked for only after the owner is done, so that typing it at that late point
  // would fail the test too.
  await ownerIsDone()
  expect(hasPassword()).toBe(false)
})

it.each(AFTER_ORDERS)(
  'tells truly whether an order has gone out: $name',
  async ({ order, deed, next, showsFirst, ...pages }) => {
    const { origin, requests } = await serve(pages)
    // The steps before the last only lead up to the order and must all succeed, after a yes where
    // one is asked for.
    for (const step of order.slice(0, -1)) expect(await act(step, origin)).toMatchObject({ ok: true })
    const answer = await act(order.at(-1)!, origin)
    const told = JSON.stringify(answer)
    // The site's own record decides which answer is true. A deed has the form of a recorded
    // request, the method, a space and the path without its query.
    if (!requests.includes(deed)) {
      // What a script sends is refused.
      expect(answer).toMatchObject({ ok: false, message: expect.stringContaining('Tavra has refused something') })
      return
    }
    expect(told).not.toContain('may be wrong')
    if (!answer.ok)
      expect(answer).toMatchObject({ code: 'NEEDS_OWNER', notice: expect.stringContaining('has been sent') })
    if (next === 'fetches') {
      const page = await session.read()
      expect(page).toMatchObject({ text: expect.stringContaining(showsFirst!) })
      expect(page).toMatchObject({ notice: expect.stringContaining('may be incomplete') })
    }
    await ownerIsDone()
  },
)

it('says with each reading that a page may be incomplete, also when it is opened again', async () => {
  // The script reaches the paragraph by its id, which browsers offer as a global variable. Its
  // text would turn to "Lamp" only once the POST is answered, so "No orders" below shows that this
  // has not happened.
  const html = `<p id="p">No orders</p><script>fetch('/orders.json', { method: 'POST' }).then(() => { p.textContent = 'Lamp' })</script>`
  const { origin } = await serve({ name: 'orders', answers: { '*': html } })
  const notice = expect.stringMatching(/^The page may be incomplete/)
  for (const _time of ['first', 'again']) {
    await session.open(`${origin}/orders`)
    // Two readings for each opening, so a notice that is given once and then dropped fails.
    expect([await session.read(), await session.read()]).toMatchObject(Array(2).fill({ text: 'No orders', notice }))
  }
})
