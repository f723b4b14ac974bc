/*
 * Renders ApprovalsPage in a real browser against faked agent calls and checks what the owner can
 * see, press and have read out. `requests` and `approvals` play the server's state: the default
 * fakes in `open` read them at the moment of a call, so a test reassigns them and then calls
 * `refresh` to let the page find the change. Calls passed to `open` replace the defaults where a
 * test needs a refusal, a slow answer or another record. The lists and the phone-sized viewport
 * are set again before each test, so no test depends on what another left waiting.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { AgentAccessRequest, AgentApprovalView } from '@orvane-tavra/web-core/records'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import {
  aGrant,
  agentCalls,
  anAccessRequest,
  anApproval,
  anItem,
  aToken,
  LIBRARY,
  RAIL,
  refusal,
} from '../test/agent-records.ts'
import { ApprovalsPage } from './ApprovalsPage.tsx'

/** What waits on the server. */
let requests: AgentAccessRequest[]
let approvals: AgentApprovalView[]
// Tests reassign these module variables, so without the reset the questions of one test would wait
// in the next.
beforeEach(async () => {
  requests = []
  approvals = []
  // The layout tests compare button edges with 664 and the scroll width with 390, so those numbers
  // have to change together with this size.
  await page.viewport(390, 664)
})
afterEach(async () => {
  // Restoring the timers here and not at the end of the test that fakes them also covers a test
  // that fails halfway.
  vi.useRealTimers()
  await page.viewport(414, 896)
})

/**
 * Whatever isn't `requestId` or `items` lands in `answers` and replaces the agent call of the same
 * name.
 */
interface Opened extends Partial<AgentCalls> {
  requestId?: string
  items?: DecryptedItem[]
}

async function open({ requestId, items = [RAIL, LIBRARY], ...answers }: Opened = {}) {
  const calls = agentCalls({
    // The closures look the variable up at every call. Passing the array itself would tie the page
    // to the list as it was on opening, and later reassignments would go unseen.
    listAgentAccessRequests: async () => requests,
    listAgentApprovals: async () => approvals,
    // No expiry here, and one in 2100 for the credential below, keep the clock from deciding how a
    // question is shown.
    listAgentGrantsWithBindings: async () => ({ records: [aGrant({ expiresAt: null })], bindings: {} }),
    listAgentCredentials: async () => [aToken({ expiresAt: '2100-01-01T00:00:00.000Z' })],
    getAgentAccessRequest: async () => anAccessRequest(),
    ...answers,
  })
  await render(
    <ApprovalsPage calls={calls} items={items} drafts={new Map()} requestId={requestId ?? null} accountsMode />,
  )
  // Tests that replace nothing can still assert on these calls, for example that
  // `decideAgentApproval` was never reached.
  return calls
}

/** The page reads everything anew when its window gets the focus. */
const refresh = () => window.dispatchEvent(new Event('focus'))

const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * A locator searches the page each time it is used, so this one constant works in every test and
 * after every new drawing.
 */
const give = button('Give chatgpt-orvane-tavra access')
const lookup = (name: string) => anAccessRequest({ id: name, host: `${name}.example`, site: `https://${name}.example` })

it('gives an agent the login that the owner sees, and goes on with the next question', async () => {
  requests = [anAccessRequest()]
  approvals = [anApproval()]
  // Emptying the list does what the server would do after an answer: the next reading no longer
  // holds the request, and the approval moves up.
  const approveAgentAccessRequest = vi.fn(async () => {
    requests = []
  })
  await open({ requestId: 'request-1', approveAgentAccessRequest })
  await expect.element(page.getByText('Login: Fremantle Library')).toBeVisible()
  await give.click()

  const done = 'Access given to chatgpt-orvane-tavra for catalogue.fremantlelibrary.example. It can carry on.'
  await expect.element(page.getByRole('status')).toHaveTextContent(done)
  // The target must be the login whose name was on the screen, so `library` here belongs with the
  // text checked before the click. Fields not listed are left unchecked.
  const grant = expect.objectContaining({ target: { type: 'item', id: 'library' }, approvalMode: 'per_use' })
  expect(approveAgentAccessRequest).toHaveBeenCalledExactlyOnceWith('request-1', grant)
  await expect.element(give).not.toBeInTheDocument()
  // The pressed button has left the page by now. The focus has to land on the page's main element,
  // or a keyboard user would lose their place.
  await expect.element(page.getByRole('main')).toHaveFocus()
  await expect.element(button('Approve gemini-orvane-tavra (Pixel (7F3K2QD)) request')).toBeEnabled()
})

it('never gives access that could not be used', async () => {
  // The host becomes `northline.example.renew-pass.example`. It starts like the site of the saved
  // login but is a different one, so a comparison by beginning would wrongly let it pass.
  requests = [lookup('northline.example.renew-pass')]
  await open()
  // No saved login fits this host, so nothing is chosen yet. Choosing one by hand below brings the
  // reason, but doesn't free the button.
  await expect.element(give).toBeDisabled()
  await page.getByLabelText('Login').selectOptions('Northline Rail (northline.example)')
  const reason = 'Northline Rail is saved for northline.example. Tavra won’t fill it on another site.'
  await expect.element(page.getByRole('alert')).toHaveTextContent(reason)
  await expect.element(give).toBeDisabled()
})

it('shows what a typed amount means, and why a wrong one isn’t sent', async () => {
  requests = [anAccessRequest()]
  await open()
  await page.getByText('Change').click()
  await page.getByLabelText(/^Daily spend cap/).fill('25')
  // `\s` also matches the no-break space that currency formatting can put between the code and the
  // amount.
  await expect.element(page.getByText(/Grant daily cap: AUD\s0\.25/)).toBeVisible()
  // This unticks the box while the amount per use is still empty, so the click on Give must end in
  // the reason and not in a request.
  await page.getByLabelText('Unmetered').click()
  await give.click()
  const reason = 'Enter a positive AUD amount with up to two decimal places, or tick Unmetered.'
  await expect.element(page.getByRole('alert')).toHaveTextContent(reason)
  await page.getByLabelText(/^Spend amount per use/).fill('2')
  await expect.element(page.getByText(/^AUD\s0\.00$/)).toBeVisible()
})

it('says when somebody else was faster, and lets the owner answer again after any other failure', async () => {
  approvals = [anApproval()]
  // The two refusals are used up in this order: the first press meets the 500, the second the 409.
  // The second press is only possible if the button comes back after the first failure.
  const decideAgentApproval = vi
    .fn<AgentCalls['decideAgentApproval']>()
    .mockRejectedValueOnce(refusal(500, 'internal_error'))
    .mockRejectedValueOnce(refusal(409, 'request_expired', 'this request is expired'))
  await open({ decideAgentApproval })
  for (const reason of [
    'Something went wrong. Nothing was changed.',
    'This request was already answered or has expired.',
  ]) {
    await button(/^Approve gemini/).click()
    await expect.element(page.getByRole('alert')).toHaveTextContent(reason)
  }
})

it('says of a use that was answered elsewhere that it has its answer', async () => {
  approvals = [anApproval()]
  // The default list still returns the approval as it was, so the page finds no record of a denial
  // by the owner and can't claim one.
  await open({ decideAgentApproval: () => Promise.reject(refusal(403, 'forbidden')) })
  await button(/^Deny gemini/).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('This request was already answered or has expired.')
})

it.each([
  ['the owner’s', 'maya', 'That request was denied.'],
  ['none in time', 'system:expired', 'That request has expired. Ask the agent to try again.'],
])('tells which answer counts when nothing came back from the server: %s', async (_which, decidedBy, fate) => {
  requests = [anAccessRequest()]
  approvals = [anApproval()]
  // A plain error, unlike a `refusal`, carries no status from the server. The answer may or may
  // not have arrived, so the page has to look up later what counts.
  const away = new Error("The server can't be reached. Check your connection and try again.")
  await open({
    approveAgentAccessRequest: () => Promise.reject(away),
    decideAgentApproval: () => Promise.reject(away),
    getAgentAccessRequest: async () => anAccessRequest({ status: 'approved' }),
    // With a status the page asks for what it shows. Without one it gets the full history, where
    // the lost answer's outcome can be found, and `decidedBy` decides between "denied" and
    // "expired".
    listAgentApprovals: async (status) => (status ? approvals : [anApproval({ status: 'denied', decidedBy })]),
  })
  await give.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(away.message)
  // Only when the question has left the list is its end known. Until then the alert stands and no
  // outcome is told.
  requests = []
  refresh()
  await expect.element(page.getByRole('status')).toHaveTextContent('That request was approved.')

  await button(/^Deny gemini/).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent(away.message)
  approvals = []
  refresh()
  await expect.element(page.getByRole('status')).toHaveTextContent(fate)
})

it('tells the owner’s own answer when it counts and only the server’s word of it was lost', async () => {
  requests = [anAccessRequest()]
  approvals = [anApproval()]
  await open({
    // The code says the request is approved already, and the record read afterwards agrees with
    // what the owner pressed. That makes it a success for the owner, told as a status and not as
    // an alert.
    approveAgentAccessRequest: () => Promise.reject(refusal(409, 'request_approved')),
    // The same 403 led to an alert in an earlier test. The difference is the history below, which
    // holds a denial by `user:maya` that matches the press.
    decideAgentApproval: () => Promise.reject(refusal(403, 'forbidden')),
    getAgentAccessRequest: async () => anAccessRequest({ status: 'approved' }),
    listAgentApprovals: async (status) =>
      status ? approvals : [anApproval({ status: 'denied', decidedBy: 'user:maya' })],
  })
  await give.click()
  await expect.element(page.getByRole('status')).toHaveTextContent('That request was approved.')
  await button(/^Deny gemini/).click()
  await expect.element(page.getByRole('status')).toHaveTextContent('That request was denied.')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

it('says of a question that the server has withdrawn that it has expired, and not that the owner has denied it', async () => {
  approvals = [anApproval()]
  await open({
    decideAgentApproval: () => Promise.reject(refusal(409, 'request_expired')),
    // The status is `denied` here too, so only `decidedBy` tells the cases apart: `system:stale`
    // must read as expired, `user:maya` as the owner's own denial.
    listAgentApprovals: async (status) =>
      status ? approvals : [anApproval({ status: 'denied', decidedBy: 'system:stale' })],
  })
  await button(/^Approve gemini/).click()
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent('That request has expired. Ask the agent to try again.')
})

it.each([
  ['revoked', async () => aGrant({ status: 'revoked' })],
  ['forbidden by a rule', async () => aGrant({ expiresAt: null, accessDecision: 'deny' })],
  ['deleted', async () => null],
])('never says that a use is allowed when the access was %s elsewhere', async (_how, getAgentGrant) => {
  approvals = [anApproval()]
  // The list of grants still shows the access as it was, so the button can be pressed. Only the
  // fresh `getAgentGrant` at the press reveals the change, and it must come before the decision is
  // sent.
  const calls = await open({ getAgentGrant })
  await button(/^Approve gemini/).click()
  const reason = 'This agent may no longer use it, so there is nothing to approve.'
  await expect.element(page.getByRole('alert')).toHaveTextContent(reason)
  expect(calls.decideAgentApproval).not.toHaveBeenCalled()
  // Denying needs no access, so it stays open while approving is shut.
  await expect.element(button(/^Deny gemini/)).toBeEnabled()
  await expect.element(button(/^Approve gemini/)).toBeDisabled()
})

it.each([
  ['before the page was read', 2],
  ['while the owner looked at the question', 1],
])('never says that a use is allowed when the access has changed since it was asked, %s', async (_when, revision) => {
  approvals = [anApproval()]
  const calls = await open({
    // With revision 2 the first reading already shows the change. With revision 1 the list looks
    // unchanged, and only the grant read at the press, always 2 here, gives it away.
    listAgentGrantsWithBindings: async () => ({ records: [aGrant({ expiresAt: null, revision })], bindings: {} }),
    getAgentGrant: async () => aGrant({ expiresAt: null, revision: 2 }),
  })
  // In the other row the warning has to appear without a press, so pressing there would hide a
  // page that tells it too late.
  if (revision === 1) await button(/^Approve gemini/).click()
  const reason = 'The access has changed since this was asked, so it can’t be approved any more.'
  await expect.element(page.getByRole('alert')).toMatchTextContent(reason)
  expect(calls.decideAgentApproval).not.toHaveBeenCalled()
  await expect.element(button(/^Approve gemini/)).toBeDisabled()
})

const approvedBefore = page.getByText('You approved this before, but the access has changed since.')

it.each([
  ['the same use, under an earlier state of the access', {}, true],
  ['a use of another run', { runId: 'run-2' }, false],
  ['another login', { targetId: 'library' }, false],
  ['the same state of the access', { grantRevision: 2 }, false],
])('says why a question comes again only for what the owner has approved: %s', async (_what, earlier, isAgain) => {
  // The waiting question was asked under revision 2. The sentence belongs to it only if an
  // approved one has the same run and login but another revision; each further row breaks one of
  // these conditions.
  approvals = [anApproval({ id: 'again', grantRevision: 2 })]
  const approved = [anApproval({ status: 'approved', ...earlier })]
  // Approved uses come from a call of their own, with the status `approved`. Returning one list
  // for both would mix them into the waiting questions.
  await open({ listAgentApprovals: async (status) => (status === 'approved' ? approved : approvals) })
  const answer = button(/^Approve gemini/)
  // `elements()` below doesn't wait, so without this line a count of 0 would pass on a page that
  // is still loading.
  await expect.element(answer).toBeVisible()
  expect(approvedBefore.elements()).toHaveLength(isAgain ? 1 : 0)
})

it('puts what arrives below what stands there', async () => {
  requests = [lookup('first')]
  approvals = [anApproval({ id: 'use-1' })]
  await open()
  const headings = page.getByRole('heading')
  // Without a named request, uses stand before access requests. Each group heading is followed by
  // the title of its one card.
  const shown = ['Approvals', 'Waiting for you', 'Use a login', 'Access requests', 'Access request']
  await expect.poll(() => headings.elements().map(({ textContent }) => textContent)).toEqual(shown)
  const places = () =>
    page
      .getByRole('button', { name: /^Deny/ })
      .elements()
      .map((element) => element.getBoundingClientRect().top)
  const before = places()

  // The new questions come first in the server's lists. Drawn in that order, they would push the
  // buttons down under the owner's finger.
  requests = [lookup('second'), lookup('first')]
  approvals = [anApproval({ id: 'use-2' }), anApproval({ id: 'use-1' })]
  refresh()
  await expect.poll(places).toHaveLength(4)
  // Equal distances from the top prove that `use-1` and `first` haven't moved by a pixel, headings
  // included.
  expect(places().slice(0, 2)).toEqual(before)
})

it('shows what the others ask before an agent that asks without end, and draws only its first questions', async () => {
  // Each of the hundred has its own run, so they are separate questions of one agent and not
  // repeats of the same use.
  const flood = Array.from({ length: 100 }, (_, run) => anApproval({ id: `flood-${run}`, runId: `run-${run}` }))
  approvals = [...flood, anApproval({ id: 'quiet', agentId: 'tax-helper', agentUid: undefined })]
  await open()
  const questions = page.getByRole('article')
  await expect.element(questions.nth(0).getByRole('button', { name: 'Deny tax-helper request' })).toBeVisible()
  // The quiet agent's question and ten of the flood are drawn. Of 101 questions that leaves 90 for
  // the button below.
  expect(questions.elements()).toHaveLength(11)

  // A third agent's question is drawn at once, though below the eleven that stand there. So 12 of
  // 102 are shown, 90 are still left, and one press draws ten more.
  approvals = [anApproval({ id: 'newer', agentId: 'codex-orvane-tavra', agentUid: undefined }), ...approvals]
  refresh()
  await expect.element(questions.nth(11).getByRole('button', { name: 'Deny codex-orvane-tavra request' })).toBeVisible()
  await button('Show more (90 left)').click()
  await expect.element(button('Show more (80 left)')).toBeVisible()
})

it('takes no answer to a question that has only just come to its place', async () => {
  // Only these timers are faked. Promises run on as usual, so the faked calls can still settle
  // between two steps of the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  const answer = page.getByRole('button', { name: /^Approve/ })
  /** Which questions a finger could answer, in the order of the page. */
  const canBePressed = () => answer.elements().map((element) => getComputedStyle(element).pointerEvents !== 'none')
  /** The page asks the server by itself, every four seconds. */
  async function list(...ids: string[]) {
    approvals = ids.map((id) => anApproval({ id, runId: id }))
    // Advancing the clock by one full interval makes the page read the new list by itself, without
    // the focus event that `refresh` would send.
    vi.advanceTimersByTime(4000)
    await expect.poll(() => answer.elements()).toHaveLength(ids.length)
  }
  const calls = await open()
  await expect.element(page.getByText('No requests waiting.')).toBeVisible()

  await list('first')
  expect(canBePressed()).toEqual([false])
  // `pointer-events` stops only the pointer. A key press still reaches the focused button, so it
  // has to be refused separately.
  answer.element().focus()
  await userEvent.keyboard('{Enter}')
  // 999 and then 1 pin the limit: the question opens at 1000 ms and not before.
  vi.advanceTimersByTime(999)
  expect(canBePressed()).toEqual([false])
  expect(calls.decideAgentApproval).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  await expect.poll(canBePressed).toEqual([true])
  // The button kept the focus while it refused answers. Disabling it for that time could have lost
  // the focus.
  await expect.element(answer).toHaveFocus()

  // `first` keeps its place and stays open to an answer, while `second` arrives below it and has
  // to wait: true, then false.
  await list('second', 'first')
  expect(canBePressed()).toEqual([true, false])
  vi.advanceTimersByTime(1000)
  await expect.poll(canBePressed).toEqual([true, true])
  // `second` could be pressed already, but it now moves up to where `first` was. It waits again,
  // or a tap meant for `first` would approve it.
  await list('second')
  expect(canBePressed()).toEqual([false])
  vi.advanceTimersByTime(1000)
  await expect.poll(canBePressed).toEqual([true])
  await answer.click()
  expect(calls.decideAgentApproval).toHaveBeenCalledExactlyOnceWith('second', 'approve')
})

it('takes no answer while the page has only just come to the front', async () => {
  approvals = [anApproval()]
  const calls = await open()
  const deny = button(/^Deny gemini/)
  await expect.element(deny).toBeVisible()
  // The event stands for the window coming to the front. Enter follows at once, so it falls into
  // the time in which no answer is taken.
  window.dispatchEvent(new Event('focus'))
  deny.element().focus()
  await userEvent.keyboard('{Enter}')
  expect(calls.decideAgentApproval).not.toHaveBeenCalled()
})

it('tells a screen reader which question stands first now', async () => {
  // Both uses read alike. When `use-1` goes, the sentence stays the same word for word, which is
  // the case a screen reader would pass over in silence.
  approvals = [anApproval({ id: 'use-1' }), anApproval({ id: 'use-2' })]
  requests = [anAccessRequest()]
  await open()
  const news = page.getByText(/^First question: /)
  await expect.element(news).toHaveTextContent('First question: Gemini wants to use Northline Rail.')
  const before = news.element()
  approvals = [anApproval({ id: 'use-2' })]
  refresh()
  // The words are the same, so only a new element is read out.
  await expect.poll(() => news.element()).not.toBe(before)
  // With no uses left, the access request is first, and this time the words change as well.
  approvals = []
  refresh()
  const next = 'First question: ChatGPT wants to use a login on catalogue.fremantlelibrary.example.'
  await expect.element(news).toHaveTextContent(next)
})

it('never brings an answered question back with an answer that took long', async () => {
  approvals = [anApproval()]
  const slow = Promise.withResolvers<AgentApprovalView[]>()
  const listAgentApprovals = vi.fn(async () => approvals)
  await open({ listAgentApprovals })
  await expect.element(button(/^Approve/)).toBeVisible()

  // Only the next call gets the open promise. Later ones fall back to `approvals`, so a newer
  // reading finishes before the older one.
  listAgentApprovals.mockReturnValueOnce(slow.promise)
  refresh()
  approvals = []
  refresh()
  await expect.element(page.getByText('No requests waiting.')).toBeVisible()
  // The late answer still holds the question that has since gone. The page must drop it, because a
  // newer reading has been shown.
  slow.resolve([anApproval()])
  await slow.promise
  // Absence can't be waited for, so this gives a wrong drawing 50 ms to appear, far less than the
  // four seconds until the page reads again.
  await new Promise((resolve) => setTimeout(resolve, 50))
  // At once: the next reading would put it right.
  expect(button(/^Approve/).elements()).toEqual([])
})

it('reads a thousand grants again only for a new question', async () => {
  approvals = [anApproval({ id: 'use-1' })]
  const readGrants = vi.fn(async () => ({ records: [aGrant()], bindings: {} }))
  const listAgentAccessRequests = vi.fn(async () => requests)
  await open({ listAgentGrantsWithBindings: readGrants, listAgentAccessRequests })
  await expect.element(button(/^Approve/)).toBeVisible()

  // Clearing forgets the calls made on opening but keeps what the fakes return.
  readGrants.mockClear()
  listAgentAccessRequests.mockClear()
  refresh()
  // This proves that the refresh has reached the server. Checking the grants sooner would pass
  // only because nothing had happened yet.
  await expect.poll(() => listAgentAccessRequests.mock.calls).not.toHaveLength(0)
  expect(readGrants).not.toHaveBeenCalled()
  approvals = [anApproval({ id: 'use-2' }), ...approvals]
  refresh()
  await expect.poll(() => button(/^Approve/).elements()).toHaveLength(2)
  expect(readGrants).toHaveBeenCalled()
})

const CHATGPT = 'chatgpt-orvane-tavra'
const hasAlready = page.getByText('This agent already has access to this login.')

it('says that the agent has access to the login already, as soon as the owner has given it', async () => {
  requests = [anAccessRequest(), anAccessRequest({ id: 'request-2' })]
  // The first grant is for `rail`, while the requests are for the library's site, so the sentence
  // must not show yet.
  const records = [aGrant({ agentId: CHATGPT, target: { type: 'item', id: 'rail' }, expiresAt: null })]
  await open({
    listAgentGrantsWithBindings: async () => ({ records, bindings: {} }),
    async approveAgentAccessRequest(_id, grant) {
      // The list call returns this same array, so the next reading includes what the owner has
      // just given.
      records.push(grant)
      requests = requests.slice(1)
    },
  })
  await expect.poll(() => give.elements()).toHaveLength(2)
  expect(hasAlready.elements()).toHaveLength(0)
  await give.first().click()
  await expect.element(hasAlready).toBeVisible()
  // Having access already is only a remark. The owner may still answer the second request with a
  // yes.
  await expect.element(give).toBeEnabled()
})

it('doesn’t say so of an agent with two installs: nobody can tell which of them asks', async () => {
  requests = [anAccessRequest()]
  const token = aToken({ agentId: CHATGPT, expiresAt: '2100-01-01T00:00:00.000Z' })
  const grant = aGrant({ agentId: CHATGPT, target: { type: 'item', id: 'library' }, expiresAt: null })
  await open({
    listAgentGrantsWithBindings: async () => ({ records: [grant], bindings: {} }),
    // Both credentials carry the same `agentId` but different `agentUid`s. A request names only
    // the agent, so the grant of one install says nothing certain about the other.
    listAgentCredentials: async () => [token, { ...token, credentialId: 'credential-2', agentUid: 'agt_other' }],
  })
  await expect.element(give).toBeVisible()
  expect(hasAlready.elements()).toHaveLength(0)
})

/**
 * Four repeats make 248 characters, cut to 200.
 */
const LONG = 'renew the rail pass before it lapses and then everything else '.repeat(4).slice(0, 200)
/**
 * 171 characters without a space, which can force a page to scroll sideways. The name begins like
 * a saved site but ends in `renew-pass.test`.
 */
const DEEP = `${'northline.example.sign-in.'.repeat(6)}renew-pass.test`

it.each([
  ['with a login found', {}, [LIBRARY]],
  ['with a login to choose', {}, [RAIL]],
  ['without any login', {}, []],
  ['in a stranger’s long words', { purpose: LONG, site: `https://${DEEP}`, host: DEEP }, [RAIL]],
])('asks everything on the first screen of a phone, %s', async (_how, words, items) => {
  requests = [anAccessRequest(words)]
  await open({ requestId: 'request-1', items })
  await expect.element(give).toBeVisible()
  // 664 is the height of the viewport, so the whole button is in view without scrolling.
  expect(give.element().getBoundingClientRect().bottom).toBeLessThanOrEqual(664)
  await expect.element(page.getByText('not metered')).toBeVisible()
  // Anything sticking out to the side would make this larger than the viewport's width of 390.
  expect(document.documentElement.scrollWidth).toBe(390)
})

it.each([
  ['one login', 1],
  ['two logins to choose from', 2],
])('leaves the answers there when the agent has access already, with %s', async (_how, count) => {
  requests = [anAccessRequest({ purpose: LONG, site: `https://${DEEP}`, host: DEEP })]
  // Every login is saved for the very host that asks. One is therefore found by itself, while two
  // leave the choice to the owner.
  const items = Array.from({ length: count }, (_, number) =>
    anItem(`login-${number}`, { title: `Pass ${number}`, url: `https://${DEEP}` }),
  )
  // A grant for the whole vault covers whichever login is chosen, so the extra sentence shows in
  // both rows and takes up its room.
  const records = [aGrant({ agentId: CHATGPT, target: { type: 'vault', id: 'personal' }, expiresAt: null })]
  await open({
    requestId: 'request-1',
    items,
    listAgentGrantsWithBindings: async () => ({ records, bindings: {} }),
  })
  await expect.element(give).toBeVisible()
  if (count > 1) await page.getByLabelText('Login').first().selectOptions('login-1')
  await expect.element(hasAlready).toBeVisible()
  expect(give.element().getBoundingClientRect().bottom).toBeLessThanOrEqual(664)
})

it.each([
  ['approved', async () => anAccessRequest({ status: 'approved' }), 'That request was approved.'],
  ['denied', async () => anAccessRequest({ status: 'denied' }), 'That request was denied.'],
  [
    'expired',
    async () => anAccessRequest({ status: 'expired' }),
    'That request has expired. Ask the agent to try again.',
  ],
  ['unknown', () => Promise.reject(refusal(404, 'not_found')), 'We couldn’t find that request.'],
])('says what became of a request that is %s', async (_status, getAgentAccessRequest, text) => {
  // `requests` is empty, so the named request no longer waits and its end has to come from
  // `getAgentAccessRequest`.
  await open({ requestId: 'request-1', getAgentAccessRequest })
  await expect.element(page.getByText(text)).toBeVisible()
  await expect.element(page.getByText('No requests waiting.')).not.toBeInTheDocument()
  await expect
    .element(page.getByRole('link', { name: 'See all approvals' }))
    .toHaveAttribute('href', '/agents/approvals')
})

it('keeps the questions when they can’t be read again, and tries again on request', async () => {
  // The fake looks at this variable at each call, so setting it switches the server between
  // failing and answering.
  let failure: Error | null = refusal(503, 'unavailable')
  await open({ listAgentApprovals: async () => (failure ? Promise.reject(failure) : [anApproval()]) })
  const problem = page.getByRole('alert')
  await expect.element(problem).toMatchTextContent('We couldn’t load your approvals. Nothing has changed.')
  failure = null
  await button('Try again').click()
  await expect.element(button(/^Approve/)).toBeVisible()
  await expect.element(problem).not.toBeInTheDocument()

  // A plain error is told in its own message, while the refusal above gets the page's general
  // words. The question read before must outlast it.
  failure = new Error('The server can’t be reached.')
  refresh()
  await expect.element(problem).toMatchTextContent('The server can’t be reached. Nothing has changed.')
  await expect.element(button(/^Approve/)).toBeVisible()
})

it('tells logins of one name apart', async () => {
  requests = [lookup('hub')]
  // `hub` uses the username as the item's id, so `work` picks the second of two logins with the
  // same title and site.
  approvals = [anApproval({ targetId: 'work' })]
  const hub = (username: string) => anItem(username, { title: 'Hub', username, url: 'https://hub.example' })
  await open({ items: [hub('maya'), hub('work')] })
  const names = () =>
    page
      .getByRole('option')
      .elements()
      .map(({ textContent }) => textContent)
  await expect.poll(names).toEqual(expect.arrayContaining(['Hub, maya (hub.example)', 'Hub, work (hub.example)']))
  await expect.element(page.getByRole('article')).toMatchTextContent('wants to use Hub work · hub.example')
})
