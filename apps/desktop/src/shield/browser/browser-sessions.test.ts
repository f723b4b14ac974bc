/*
 * Runs the browser methods against a started account server and a played browser in place of a
 * real window. aBrowserShield puts up a shop page with one button and returns the owner's side
 * together with askAsAgent, the agent's side. The tests alternate between the two: the agent asks,
 * the owner answers, ends the session or locks, and the played window shows what became of it. The
 * server is shared by the tests, and its clock moves on before each.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { aPlayedBrowser } from '../../agent-browser/test/a-played-browser.ts'
import { posting, SHOP } from '../../agent-browser/test/played-forms.ts'
import { aCloudShield } from '../cloud/test/a-cloud-shield.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test', TAVRA_CLOUD_TICKETS: '1' })
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

/**
 * The space and the capital letter are there on purpose: the session must list the host as
 * "shop.example".
 */
const REQUEST = { allowedHosts: [' Shop.example'], expiresInMinutes: 60 }
/**
 * Reads the server's clock at the moment of the call, because each test starts at a later time.
 */
const inAnHour = () => new Date(server.clock.now() + 60 * 60_000).toISOString()

/** The page has a button that posts something. */
async function aBrowserShield() {
  const { submit, press } = posting('/comments', 'text=Hi', '/thanks')
  const form = { fieldCount: 1, passwordCount: 0, hasNewPassword: false, hasPayment: false, hasOneTimeCode: false }
  const button = { label: 'Post reply', submit, press, form: { ...form, action: '/comments', method: 'post' } }
  const played = aPlayedBrowser({ [`${SHOP}/`]: { elements: { e1: button } }, [`${SHOP}/thanks`]: { title: 'Thanks' } })
  const desktop = await aCloudShield(server, { browser: played })
  // Gives the answer's body alone, or undefined when the agent gets no answer.
  const askAsAgent = async (call: string, input = {}) =>
    (await desktop.callAsAgent(`/tavra-browser/v1/${call}`, input))?.body
  return { ...desktop, played, askAsAgent }
}

it('lets an agent elsewhere work in the browser, and do what its owner approves', async () => {
  const { shield, copied, played, askAsAgent } = await aBrowserShield()
  expect(await shield.status()).toMatchObject({ cloudTickets: true, agentBrowser: true })
  // The empty purpose has to come out as "Browser session" in the activity below.
  const { id, ...made } = await shield.createBrowserSession({ ...REQUEST, purpose: '' })
  expect(made).toEqual({ copied: true, expiresAt: inAnHour() })
  expect(copied).toHaveLength(1)

  expect(await askAsAgent('open', { url: `${SHOP}/` })).toMatchObject({ ok: true })
  expect(await askAsAgent('read', {})).toMatchObject({ ok: true })
  // The first click only puts a question to the owner. The same click goes through further down,
  // once she has approved it.
  expect(await askAsAgent('click', { id: 'e1' })).toMatchObject({ code: 'NEEDS_OWNER' })
  const { sessions, requests, activity, on } = await shield.browserSessions()
  expect(on).toBe(true)
  const session = { id, site: 'shop.example', allowedHosts: ['shop.example'], expiresAt: inAnHour() }
  expect(sessions).toMatchObject([{ ...session, state: 'waiting_for_you' }])
  // Newest first: the click that asked, then the read, then the open, which counts as a read too.
  expect(activity).toMatchObject([
    { actionClass: 'send_post', outcome: 'asked', agentId: 'owner-started', purpose: 'Browser session' },
    { actionClass: 'read', outcome: 'allowed' },
    { actionClass: 'read', outcome: 'allowed' },
  ])
  const [request] = requests
  expect(request).toMatchObject({ kind: 'approve_action', text: expect.stringContaining('"Post reply"') })

  const nothingWaits = new Error('There is nothing waiting for that answer.')
  // An answer that this kind of question doesn't take must leave it waiting, or the approval on
  // the next line would find nothing.
  await expect(shield.answerBrowser(request!.id, 'done')).rejects.toThrow(nothingWaits)
  expect(await shield.answerBrowser(request!.id, 'approved')).toBe(true)
  // An approval uses the question up, so it can't be given twice.
  await expect(shield.answerBrowser(request!.id, 'approved')).rejects.toThrow(nothingWaits)
  expect(await askAsAgent('click', { id: 'e1' })).toMatchObject({ ok: true, url: `${SHOP}/thanks` })

  expect(await shield.endBrowserSession(id)).toBe(true)
  expect(played.window.shown).toEqual(['destroyed'])
  // Ending a session isn't repeatable: the second time it is refused with a sentence of its own.
  await expect(shield.endBrowserSession(id)).rejects.toThrow(new Error('That browser session has already ended.'))
  expect(await shield.browserSessions()).toMatchObject({ on: true, sessions: [], requests: [] })
})

it('leaves neither a window nor a question behind at a lock', async () => {
  const { shield, host, played, askAsAgent } = await aBrowserShield()
  await shield.createBrowserSession(REQUEST)
  await askAsAgent('open', { url: `${SHOP}/` })
  await askAsAgent('read', {})
  await askAsAgent('click', { id: 'e1' })
  // Taken before the lock, since the list is empty afterwards and the id is needed to try a late
  // answer.
  const [request] = (await shield.browserSessions()).requests
  await host.lock()
  expect(played.window.shown).toEqual(['destroyed'])
  // The browser is still offered while locked, so on stays true, but even the activity is hidden.
  expect(await shield.browserSessions()).toEqual({ on: true, sessions: [], requests: [], activity: [] })
  await expect(shield.answerBrowser(request!.id, 'approved')).rejects.toThrow(new Error('Unlock Tavra first.'))
  await shield.unlock()
  // The unlock brings back neither the session nor its question.
  expect(await shield.browserSessions()).toMatchObject({ sessions: [], requests: [] })
})

it('tells the owner of a lock that came while the window was being made', async () => {
  const played = aPlayedBrowser({})
  // Locks in the middle of making the window. The factory can name desktop before its declaration,
  // because it runs only when a session is created, and desktop is set by then.
  const driverFactory: typeof played.driverFactory = async (options) => {
    await desktop.host.lock()
    return played.driverFactory(options)
  }
  const desktop = await aCloudShield(server, { browser: { driverFactory } })
  await expect(desktop.shield.createBrowserSession(REQUEST)).rejects.toThrow(new Error('Unlock Tavra first.'))
  // The window was still made after the lock, so it has to be destroyed and not merely left out of
  // the list.
  expect(played.window.shown).toEqual(['destroyed'])
})

it('starts no session with what its owner can’t choose', async () => {
  const { shield, played } = await aBrowserShield()
  const rules =
    "Those action rules aren't valid. Security changes and delete can't be switched on, and payments always ask."
  // After the first case, each one spoils a single field of a valid request, so the sentence tells
  // which check has refused it.
  const cases: [unknown, string][] = [
    [[], "That isn't a valid browser session."],
    [{ ...REQUEST, itemId: 'my login' }, 'Choose a saved login from your vault.'],
    [{ ...REQUEST, allowedHosts: [] }, 'Add at least one site.'],
    [{ ...REQUEST, actionRules: { pay_buy: 'allow' } }, rules],
    [{ ...REQUEST, purpose: 'two\nlines' }, 'Say what the session is for in up to 200 characters.'],
    [{ ...REQUEST, expiresInMinutes: 4 }, 'A browser session lasts from 5 minutes to 24 hours.'],
    [{ ...REQUEST, expiresInMinutes: 1441 }, 'A browser session lasts from 5 minutes to 24 hours.'],
  ]
  for (const [request, sentence] of cases) {
    // An Error as the expected value compares the whole message, where a string would accept a
    // part of it.
    await expect(shield.createBrowserSession(request as never), sentence).rejects.toThrow(new Error(sentence))
  }
  // No refused request may have come as far as a window.
  expect(played.windows).toEqual([])
})
