/*
 * Runs the browser view of the whole shield screen in a real browser, against a gateway made of
 * test records. `openBrowser` hands back the state object that the gateway answers from, so a test
 * changes that object and then waits for the next read to bring the change to the screen. Presses
 * are checked by the calls that reach the gateway's mocked methods, the rest by what is visible.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { BrowserRequest, BrowserState } from '@orvane-tavra/desktop-bridge'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ShieldGateway } from '../model/shield-gateway.ts'
import { ShieldScreen } from '../shell/ShieldScreen.tsx'
import { aBrowserSession, aGateway, aLogin, aSnapshot, at, HOUR, NOW } from '../test/shield-records.ts'

/**
 * Exact, so that a name like "Done" can't also match a longer one that contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * A payment approval unless `changes` says otherwise; `id`, `kind` and `text` are what the
 * screen's request lines use.
 */
const aRequest = (changes: Partial<BrowserRequest> = {}): BrowserRequest => ({
  id: 'pay',
  kind: 'approve_action',
  site: 'shop.example',
  actionClass: 'pay_buy',
  reason: null,
  createdAt: at(0),
  expiresAt: at(HOUR),
  text: 'Your agent wants to make a payment of $12.50 on shop.example.',
  ...changes,
})

/** The desktop app answers with `state` as it is at that moment. */
async function openBrowser(changes: Partial<BrowserState>, methods: Partial<ShieldGateway> = {}) {
  // The gateway clones this object at each read. Without the clone, React would get the same
  // reference again after a test has changed it, and would skip the render.
  const state: BrowserState = { on: true, sessions: [], requests: [], activity: [], ...changes }
  const data = aSnapshot({ status: { ...aSnapshot().status!, agentBrowser: true } })
  const gateway = aGateway(data, { browserSessions: async () => structuredClone(state), ...methods })
  const items = [aLogin('rail', { title: 'Northline Rail' })]
  await render(<ShieldScreen gateway={gateway} items={items} now={NOW} initialData={data} initialView="browser" />)
  return state
}

it('asks what agents wait for, and sends the owner’s answers', async () => {
  const answerBrowser = vi.fn(async () => true as const)
  const code = aRequest({ id: 'code', kind: 'needs_owner', text: 'The site wants a verification code.' })
  await openBrowser({ requests: [aRequest(), code] }, { answerBrowser })
  // The mock removes nothing from the state, so both requests stay on screen and can be answered
  // twice. That lets one test cover both buttons of both kinds.
  await button('Approve').click()
  await button('Done').click()
  await button("Can't do it").click()
  await button('Decline').click()
  expect(answerBrowser.mock.calls).toEqual([
    ['pay', 'approved'],
    ['code', 'done'],
    ['code', 'declined'],
    ['pay', 'declined'],
  ])
})

it('takes no press for a question that has just come to where another was', async () => {
  // Both are approvals, so their buttons have the same names and only the text and the id tell
  // them apart.
  const [first, second] = [aRequest(), aRequest({ id: 'post', text: 'Your agent wants to send or post something.' })]
  const state = await openBrowser({ requests: [first, second] })
  await expect.element(button('Approve').first()).toBeEnabled()
  // The screen learns of this at its next poll. The second request then moves to the first place,
  // under a pointer that may be about to press.
  state.requests = [second]
  await expect.element(page.getByText(first.text)).not.toBeInTheDocument()
  // The moved line has been mounted anew, so its wait starts over: first disabled, then enabled
  // without any further change.
  await expect.element(button('Approve')).toBeDisabled()
  await expect.element(button('Approve')).toBeEnabled()
})

it('starts one session at a double click, with a login by its name', async () => {
  // Held open by the test, so that the form stays in its starting state until `answer.resolve`.
  const answer = Promise.withResolvers<{ id: string; copied: true; expiresAt: string }>()
  const createBrowserSession = vi.fn(() => answer.promise)
  const state = await openBrowser({}, { createBrowserSession })
  await expect.element(page.getByText('No browser sessions running')).toBeVisible()
  await page.getByLabelText(/^Sites/).fill('northline.example')
  const login = page.getByLabelText(/^Saved login/)
  // Only part of the name "Northline Rail". The form takes whole names alone, so the problem shows
  // until the rest is typed.
  await login.fill('Northline')
  await expect.element(page.getByText('Choose a saved login from your vault.')).toBeVisible()
  await login.fill('Northline Rail')
  await page.getByLabelText('Send or post').selectOptions('Never')
  await button('Start session and copy ticket').dblClick()
  await expect.element(button('Starting the session…')).toBeDisabled()
  // Has to be in the state before the answer comes, because the form asks for a new read as soon
  // as the session has started.
  state.sessions = [aBrowserSession({ site: 'northline.example' })]
  answer.resolve({ id: 'a', copied: true, expiresAt: at(HOUR) })
  await expect.element(page.getByText('Copied.')).toBeVisible()
  await expect.element(button('End northline.example')).toBeVisible()
  expect(createBrowserSession).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ itemId: 'rail', actionRules: expect.objectContaining({ send_post: 'deny' }) }),
  )
})

it('ends a session, and shows what was decided', async () => {
  const endBrowserSession = vi.fn(async () => true as const)
  const decision = { time: at(0), site: 'shop.example', agentId: 'a', sessionId: 's', purpose: 'p' }
  // "unknown" has no entry in `ACTION_LABELS`, which is why the row below reads "Not sure".
  const activity = [{ ...decision, actionClass: 'unknown', outcome: 'blocked' as const }]
  await openBrowser({ sessions: [aBrowserSession()], activity }, { endBrowserSession })
  await expect.element(page.getByRole('row', { name: `${at(0)} shop.example Not sure Blocked` })).toBeVisible()
  await button('End shop.example').click()
  // The button is named by the site, but the gateway gets the session's id.
  expect(endBrowserSession).toHaveBeenCalledExactlyOnceWith('session')
})
