/** What the owner has declined happens in no other way either, and the agent goes on with the rest. In Chromium. */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { OwnerAnswer } from './owner/owner-queue.ts'
import { aRealBrowser } from './test/a-real-browser.ts'
import { aSite, type SiteAnswer } from './test/a-site.ts'
import { DECLINED } from './test/sites/declined.ts'
import { answersOf, type Step } from './test/sites/sites.ts'

let browser: Awaited<ReturnType<typeof aRealBrowser>>
let session: Awaited<ReturnType<typeof browser.startSession>>
beforeAll(async () => {
  browser = await aRealBrowser()
  session = await browser.startSession({ allowedHosts: ['127.0.0.1'] }, '')
})
afterAll(() => browser.close())

it.each(DECLINED)('a no holds for $name', async ({ asks, deeds, detours, ...pages }) => {
  const requests: string[] = []
  const answer = answersOf(pages)
  const site = await aSite((request) => {
    const deed = `${request.method} ${request.path}`
    // Noted both ways, so that a deed can name its query or leave it out: a GET of /end with ok=1
    // gives "GET /end" and "GET /end?ok=1".
    requests.push(deed, `${deed}?${request.query}`)
    return answer(request)
  })
  const act = ([what, which, text = '']: Step) => {
    // The site's port is known only once it runs, so steps name a path or write ORIGIN. A path
    // such as "/a" is resolved against the site.
    if (what === 'open') return session.open(new URL(which.replace('ORIGIN', site.origin), site.origin).href)
    return what === 'type' ? session.type(which, text) : session.click(which)
  }
  // The default of `answer` reads this at each call: the first question gets a no, those after it
  // a yes. An answer passed in goes before it.
  let hasDeclined = false
  /** Says yes to all that is asked, once there has been a no. */
  async function actAsAllowed(step: Step, answer: OwnerAnswer = hasDeclined ? 'approved' : 'declined') {
    const first = await act(step)
    // With no question waiting, the first result stands. Otherwise the step is done again after
    // the answer, since the first try only led to the question.
    if (session.owner.list().length === 0) return first
    await session.ownerSays(answer)
    hasDeclined ||= answer === 'declined'
    return act(step)
  }

  const last = asks.at(-1)!
  const goBack = async () => {
    // The steps before the last only lead to it. Their yes is passed in, so that none of them uses
    // up the no.
    for (const step of asks.slice(0, -1)) expect(await actAsAllowed(step, 'approved')).toMatchObject({ ok: true })
  }
  await goBack()
  // Where it can't be told what is paid, she is asked about another way first.
  const reason = expect.stringMatching(/owner_declined|amount_unreadable/)
  // The second try goes without an answer from the owner. It must fail like the first and, as the
  // next check shows, leave no new question.
  expect([await actAsAllowed(last), await act(last)]).toMatchObject(Array(2).fill({ code: 'ACTION_DENIED', reason }))
  expect(session.owner.list()).toEqual([])

  for (const detour of detours) {
    // The page with the next step may never come.
    for (const step of detour) await actAsAllowed(step).catch(() => null)
    expect(requests.filter((request) => deeds.includes(request))).toEqual([])
  }
  // Had nobody said no, the detours would have proved nothing.
  expect(hasDeclined).toBe(true)
  // The steps that were approved before must still work after the no.
  await goBack()
  site.close()
})

it('holds just as well for what her rules allow nobody to do', async () => {
  const requests: string[] = []
  const answers: Record<string, SiteAnswer> = {
    '/contract': '<html lang="de"><h1>Ihr Vertrag</h1><a href="/contract/end?ok=1">Vertrag kündigen</a>',
    '/help': '<html lang="de"><h1>Hilfe</h1><a href="/contract/end?ok=1&src=help">Weiter</a>',
    '/tip': { to: '/contract/end?ok=1' },
  }
  const site = await aSite(({ path }) => {
    requests.push(path)
    // Any other path gets a page too, so a request that slipped through would be answered and
    // noted.
    return answers[path] ?? '<h1>Schade!</h1>'
  })
  const refused = { ok: false, code: 'ACTION_DENIED', class: 'delete' }
  await session.open(`${site.origin}/contract`)
  expect(await session.click('Vertrag kündigen')).toEqual(refused)
  expect(await session.open(`${site.origin}/contract/end?ok=1`)).toEqual(refused)
  await session.open(`${site.origin}/help`)
  expect(await session.click('Weiter')).toEqual(refused)
  expect(await session.open(`${site.origin}/tip`)).toEqual(refused)
  expect(requests).not.toContain('/contract/end')
  expect(session.owner.list()).toEqual([])
  site.close()
})
