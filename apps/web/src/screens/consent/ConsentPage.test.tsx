/*
 * Runs the consent page in a browser against fake calls, and checks what the owner sees, what the
 * server is told and where the browser is sent. Each test starts with a saved request, so that it
 * can tell whether the page has cleared or kept it. `open` renders the page as if it weren't
 * framed and catches the departure in a spy, and a test passes it only the calls that differ from
 * a client without earlier access.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../components.css'
import { readPendingConsent, savePendingConsent } from '../../lib/pending-consent.ts'
import { aGrant, agentCalls, aToken, refusal } from '../agents/test/agent-records.ts'
import { ConsentPage } from './ConsentPage.tsx'
import type { AskingClient, ConsentCalls } from './consent-calls.ts'

const CLAUDE = 'claude-orvane-tavra'
/**
 * The ampersand in `state` has to survive both ways: the query carries it as a%26b, and the server
 * must get a&b back.
 */
const REQUEST = { client_id: 'otc_1', redirect_uri: 'https://claude.ai/cb', state: 'a&b', scope: 'mcp' }
const SEARCH = `?${new URLSearchParams(REQUEST)}`
const REDIRECT_TO = 'https://claude.ai/cb?code=1'
const CLIENT: AskingClient = {
  clientName: 'Claude',
  redirectHost: 'claude.ai',
  loopback: false,
  agents: [
    { id: 'chatgpt-orvane-tavra', name: 'ChatGPT' },
    { id: CLAUDE, name: 'Claude' },
  ],
  suggestedAgentId: CLAUDE,
}

beforeEach(() => savePendingConsent('/oauth/consent', SEARCH))
afterEach(async () => {
  sessionStorage.clear()
  // The test of window sizes changes the viewport, and later tests would inherit it.
  await page.viewport(414, 896)
})

/**
 * Makes new spies each time, so that no count carries over. The given answers are spread last and
 * win over the defaults.
 */
const consentCalls = (answers: Partial<ConsentCalls> = {}): ConsentCalls => ({
  ...agentCalls(),
  describeClient: vi.fn(async () => CLIENT),
  approve: vi.fn(async () => ({ redirectTo: REDIRECT_TO })),
  deny: vi.fn(async () => ({ redirectTo: REDIRECT_TO })),
  ...answers,
})

async function open(answers?: Partial<ConsentCalls>) {
  const calls = consentCalls(answers)
  // Stands in for `location.replace`, which would load another page over the running test.
  const leaveFor = vi.fn()
  const screen = await render(<ConsentPage calls={calls} isFramed={false} search={SEARCH} leaveFor={leaveFor} />)
  return { calls, leaveFor, unmount: screen.unmount }
}

const heading = page.getByRole('heading')
/**
 * The label holds the client's name and turns to "Connecting…" while busy, so only its beginning
 * is matched.
 */
const connect = page.getByRole('button', { name: /^Connect/ })
const cancel = page.getByRole('button', { name: 'Cancel' })
const claude = page.getByRole('radio', { name: 'Claude' })

it('does nothing inside another page', async () => {
  const calls = consentCalls()
  // Tests run in a frame too.
  await render(<ConsentPage calls={calls} search={SEARCH} />)
  await expect.element(heading).toHaveTextContent('Connection blocked')
  // Reading a question starts with these two calls. If neither was made, the hook behind the
  // question never ran.
  for (const call of [calls.describeClient, calls.getAccountGrantLimits]) expect(call).not.toHaveBeenCalled()
})

it('connects the app whose name the client has, and brings the answer to the client', async () => {
  const { calls, leaveFor } = await open()
  await expect.element(claude).toBeChecked()
  await expect.element(heading).toHaveFocus()
  await connect.click()
  await expect.element(heading).toHaveTextContent('Connected')
  expect(calls.approve).toHaveBeenCalledExactlyOnceWith(REQUEST, CLAUDE)
  expect(leaveFor).toHaveBeenCalledExactlyOnceWith(REDIRECT_TO)
  // The request is spent once the server has answered, so it mustn't come up again.
  expect(readPendingConsent()).toBeNull()
})

// Each row leaves `hasAccess` true or unknown. In the last one the failed read makes the whole
// access null, and an unknown answer must not preselect the app any more than a yes does.
it.each<[string, Partial<ConsentCalls>, string]>([
  [
    'holds a token',
    { listAgentCredentials: async () => [aToken({ agentId: CLAUDE, expiresAt: '2999-01-01T00:00:00.000Z' })] },
    'This connection also gets the access that you have given Claude yourself.',
  ],
  [
    'holds a grant',
    {
      // No binding means that no connection has used the grant yet, so the next one gets it.
      listAgentGrantsWithBindings: async () => ({
        records: [aGrant({ agentId: CLAUDE, expiresAt: null })],
        bindings: {},
      }),
    },
    'This connection also gets the access that you have given Claude yourself.',
  ],
  [
    'may have access',
    { listAgentCredentials: () => Promise.reject(new Error('lost')) },
    "We couldn't check what Claude may do already. This connection also gets what you have given it yourself.",
  ],
])('takes no name for an identity where that agent %s', async (_state, answers, warning) => {
  const { calls } = await open(answers)
  await expect.element(cancel).toBeEnabled()
  await expect.element(claude).not.toBeChecked()
  await expect.element(connect).toBeDisabled()
  await claude.click()
  await expect.element(page.getByText(warning)).toBeVisible()
  // One press is enough here: the warning was already in sight, so the second reading of the
  // access has nothing new to show.
  await connect.click()
  expect(calls.approve).toHaveBeenCalledOnce()
})

it('asks once more when the agent has got access since the page was opened', async () => {
  const listAgentCredentials = vi.fn(async () => [aToken({ agentId: CLAUDE, expiresAt: '2999-01-01T00:00:00.000Z' })])
  // Only the reading on opening finds no token, so Claude is preselected without a warning. The
  // reading that Connect starts finds the working one.
  listAgentCredentials.mockResolvedValueOnce([])
  const { calls } = await open({ listAgentCredentials })
  await connect.click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent(
      'This agent may have got access meanwhile. Read what this connection would get before you connect it.',
    )
  await expect
    .element(page.getByText('This connection also gets the access that you have given Claude yourself.'))
    .toBeVisible()
  expect(calls.approve).not.toHaveBeenCalled()
  // The question now holds the newer access, so the same reading is no longer a change and the
  // approval goes out.
  await connect.click()
  await expect.element(heading).toHaveTextContent('Connected')
})

it('says that old Never rules are gone', async () => {
  await open({
    // A revoked token gives no access, so the name may still preselect Claude, but it leads to the
    // old passport with its Never rule.
    listAgentCredentials: async () => [aToken({ agentId: CLAUDE, status: 'revoked' })],
    listAgentPassportVersions: async () => [
      {
        version: 1,
        createdAt: '',
        rows: [{ targetType: 'item', targetId: 'rail', operation: 'USE', mode: 'never' }],
      },
    ],
  })
  await expect.element(claude).toBeChecked()
  await expect.element(page.getByText(/^Your old Never rules for Claude don't apply/)).toBeVisible()
})

it('takes no press before the person could see what it does', async () => {
  const { calls } = await open()
  await expect.element(cancel).toBeEnabled()
  // Cancel is enabled as soon as the question is there, while Connect still waits. Force presses
  // it without waiting for it to become enabled.
  await connect.click({ force: true })
  await expect.element(connect).toBeEnabled()

  // Another site brings the page to the front while the person presses.
  window.dispatchEvent(new Event('focus'))
  await connect.click({ force: true })
  // Covers both early presses, the one after opening and the one after the focus event.
  expect(calls.approve).not.toHaveBeenCalled()
  await expect.element(connect).toBeEnabled()
})

// The first three parse, but with another protocol than http or https. "/cb" doesn't parse without
// a base, and undefined is no string. All five end in the same error, which isn't a final refusal,
// so the question stays.
it.each(['javascript:alert(1)', 'data:text/html,hello', 'claude://cb', '/cb', undefined])(
  'never follows an answer to %s, and can be asked again',
  async (redirectTo) => {
    const { leaveFor } = await open({ approve: async () => ({ redirectTo }) })
    await connect.click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Could not connect this client')
    await expect.element(connect).toBeEnabled()
    await expect.element(connect).toHaveFocus()
    expect(leaveFor).not.toHaveBeenCalled()
  },
)

it('never asks the same question again after a lock', async () => {
  const address = location.href
  const { unmount } = await open()
  // The clean-up rewrites the address only on the consent path, and the test page has a path of
  // its own.
  history.replaceState(null, '', `/oauth/consent${SEARCH}`)
  await cancel.click()
  await expect.element(heading).toHaveTextContent('Connection cancelled')
  // Unmounting plays the part of the lock, and runs the clean-up of the finished stage.
  await unmount()
  expect(location.pathname + location.search).toBe('/')
  history.replaceState(null, '', address)
})

it('refuses without a choice', async () => {
  // The access map has no entry for "unlisted", and a missing entry isn't the plain "no access"
  // that preselecting needs.
  const { calls, leaveFor } = await open({ describeClient: async () => ({ ...CLIENT, suggestedAgentId: 'unlisted' }) })
  await expect.element(page.getByText('Choose which app this is before you connect it.')).toBeVisible()
  await cancel.click()
  await expect.element(page.getByText('Cancelled. You can close this tab.')).toBeVisible()
  expect(calls.deny).toHaveBeenCalledExactlyOnceWith(REQUEST)
  expect(leaveFor).toHaveBeenCalledOnce()
})

it('ends where the server knows no such request, and goes back to the vault without a load', async () => {
  // 401 is one of the final refusals, so the page drops the saved request and offers no second
  // try.
  await open({ describeClient: () => Promise.reject(refusal(401, 'unauthorized_client', 'Unknown client')) })
  await expect.element(heading).toHaveTextContent("Can't connect")
  await expect.element(page.getByRole('alert')).toHaveTextContent('Unknown client')
  expect(readPendingConsent()).toBeNull()

  const address = location.href
  await page.getByRole('button', { name: 'Back to vault' }).click()
  // A load would have ended the test before this line. The old address is put back for the tests
  // that follow.
  expect(location.pathname).toBe('/')
  history.replaceState(null, '', address)
})

it('keeps the request while the server is away, and tries again', async () => {
  // Fails once and without a status, so the refusal isn't final. Trying again returns to the
  // loading stage, which reads the question anew.
  const describeClient = vi.fn(async () => CLIENT).mockRejectedValueOnce(new Error("The server can't be reached."))
  await open({ describeClient })
  await expect.element(page.getByRole('alert')).toHaveTextContent("The server can't be reached.")
  expect(readPendingConsent()).toBe(SEARCH)
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(heading).toHaveTextContent('Connect Claude')
})

it.each([
  ['claude.ai.evil.example:8443', 'evil.example', 'claude.ai.evil.example:8443'],
  // With one letter too many it would be the site of somebody else.
  ['lama.example.', 'lama.example', 'lama.example'],
])('emphasises nothing of the host %s but its registered name and its port', async (redirectHost, name, shown) => {
  await open({ describeClient: async () => ({ ...CLIENT, redirectHost }) })
  await expect.element(page.getByText(name, { exact: true })).toBeVisible()
  // The last child is the text beside the brand tile, because the fragment around the two adds no
  // element.
  const { textContent } = document.querySelector('.ask > :last-child')!
  expect(textContent).toBe(`Verified redirect host: ${shown}`)
})

it('is read and pressed with the keyboard alone', async () => {
  const { calls } = await open()
  // A disabled button is skipped by Tab, so the keys would miss Connect if they came sooner.
  await expect.element(connect).toBeEnabled()
  // From the focused heading, Tab enters the choices at Claude and ArrowUp moves to ChatGPT. Two
  // more Tabs pass Cancel and reach Connect.
  await userEvent.keyboard('{Tab}{ArrowUp}{Tab}{Tab}{Enter}')
  expect(calls.approve).toHaveBeenCalledExactlyOnceWith(REQUEST, 'chatgpt-orvane-tavra')
})

it.each([
  [1440, 900],
  [390, 664],
])('keeps both answers in sight for an app on this computer, in a window of %i by %i', async (width, height) => {
  await page.viewport(width, height)
  const names = ['ChatGPT', 'Claude', 'Cursor', 'Grok', 'Antigravity', 'Gemini']
  // "Claude" becomes the same id as `CLAUDE`, so the token below belongs to it. Nothing is
  // preselected then, and the hint is on screen.
  const agents = names.map((name) => ({ id: `${name.toLowerCase()}-orvane-tavra`, name }))
  await open({
    describeClient: async () => ({ ...CLIENT, agents, redirectHost: 'localhost:33418', loopback: true }),
    listAgentCredentials: async () => [aToken({ agentId: CLAUDE, expiresAt: '2999-01-01T00:00:00.000Z' })],
  })
  for (const answer of [cancel, connect, page.getByText('Choose which app this is before you connect it.')]) {
    await expect.element(answer).toBeInViewport({ ratio: 1 })
  }
  // The choice adds the notes on shared access above the buttons, and Connect must still be wholly
  // in sight.
  await claude.click()
  await expect.element(connect).toBeEnabled()
  await expect.element(connect).toBeInViewport({ ratio: 1 })
})
