/*
 * Runs the whole AgentsScreen in a browser against made-up agent calls, and checks what the owner
 * sees and which calls go out. Console mounts the screen with defaults that a test can override,
 * and withAnAgent supplies one grant, one event and one token. Many tests replace a method of
 * `calls` after the render, so the screen has to look the method up at each read to get the new
 * answer. Session storage carries the tab or item that another page has left, and local storage a
 * stop that is still to be repeated, so both are cleared before each test.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { markNeedsRotation } from '@orvane-tavra/web-core'
import type { FlagForRotation } from '@orvane-tavra/web-core/agent-console'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { aGateway } from '../../shield/test/shield-records.ts'
import type { GrantDraft } from '../questions/access-request.ts'
import {
  AGENT,
  aGrant,
  agentCalls,
  anAccessRequest,
  anApproval,
  anEvent,
  anItem,
  aToken,
  RAIL,
  refusal,
} from '../test/agent-records.ts'
import { AgentsScreen } from './AgentsScreen.tsx'

/**
 * Far enough ahead that grants, tokens and requests count as running on whatever day the tests
 * run.
 */
const NEVER_ENDS = '2100-01-01T00:00:00.000Z'

function withAnAgent() {
  return agentCalls({
    listAgentGrantsWithBindings: async () => ({ records: [aGrant({ expiresAt: NEVER_ENDS })], bindings: {} }),
    listAgentAudit: async () => [anEvent()],
    listAgentCredentials: async () => [aToken({ expiresAt: NEVER_ENDS })],
  })
}

/**
 * Shared by the tests that pass no map of their own. A test that edits a request passes its own,
 * because drafts outlive the screen.
 */
const noDrafts = new Map<string, GrantDraft>()
/**
 * Reports each touched item as flagged without marking any record.
 */
const flagAll: FlagForRotation = async (touched) => ({ flagged: touched.map(({ itemId }) => itemId), skipped: [] })

/**
 * The default gateway isn't available, which leads to the text "Shield works in the desktop app."
 * by which tests tell that Shield is open. The default onOpenItem is a new mock at each render, so
 * a test that looks at its calls has to pass its own.
 */
function Console({
  calls = withAnAgent(),
  requestDrafts = noDrafts,
  waitingQuestions = 0,
  onRefreshItems = async () => [RAIL],
  onFlagForRotation = flagAll,
  onOpenItem = vi.fn(),
  gateway = aGateway(undefined, { available: false }),
}) {
  return (
    <AgentsScreen
      logins={{
        calls,
        accountsMode: true,
        items: [RAIL],
        deletedItemIds: [],
        personalVault: null,
        requestDrafts,
        waitingQuestions,
        onChanged: vi.fn(),
        onRefreshItems,
        onFlagForRotation,
        onOpenItem,
      }}
      shield={{ gateway, items: [] }}
    />
  )
}

/**
 * Matches a part of the name, as a tab also holds a number and a count: "Approvals" finds "3
 * Approvals None waiting", and "Tokens 1" asks for the count as well.
 */
const tab = (name: string) => page.getByRole('tab', { name: new RegExp(name) })
/**
 * Exact, or "Stop all agents" would also find "Confirm stop all agents".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * The event by which other parts of the app ask for a tab. The detail is the id of the tab, such
 * as `access`, and not its label.
 */
const openTab = (detail: string) => window.dispatchEvent(new CustomEvent('ot:agents-tab', { detail }))

beforeEach(() => {
  sessionStorage.clear()
  localStorage.clear()
})
// Runs after a failed test too, so that fake timers and a silenced console.error don't reach the
// next one.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// `settings` fits no tab and ends at the Agent list. The mark is removed in both cases, or a later
// visit would be sent to the same tab again.
it.each([
  ['tokens', 'Tokens'],
  ['settings', 'Agent list'],
])('opens the tab that another page has left, if there is one: %s', async (left, opened) => {
  sessionStorage.setItem('ot.agents.tab', left)
  await render(<Console />)
  await expect.element(tab(opened)).toHaveAttribute('aria-selected', 'true')
  expect(sessionStorage.getItem('ot.agents.tab')).toBeNull()
})

// Each key starts from the tab that the last one reached, so the order of the rows matters:
// ArrowLeft goes from the first tab round to the last, and ArrowRight from there back to the
// first. Focus and selection have to move together, because the selected tab is the one that the
// Tab key stops at.
it('goes through the tabs by keyboard, and round at both ends', async () => {
  await render(<Console />)
  await tab('Agent list').click()
  for (const [key, next] of [
    ['ArrowLeft', 'Audit log'],
    ['ArrowRight', 'Agent list'],
    ['End', 'Audit log'],
    ['Home', 'Agent list'],
    ['ArrowRight', 'Passports'],
  ] as const) {
    await userEvent.keyboard(`{${key}}`)
    await expect.element(tab(next)).toHaveFocus()
    await expect.element(tab(next)).toHaveAttribute('aria-selected', 'true')
  }
})

it('shows a tab that is called from elsewhere, also over Shield and over the page of an agent', async () => {
  await render(<Console />)
  await page.getByRole('radio', { name: 'Shield' }).click()
  await expect.element(page.getByText('Shield works in the desktop app.')).toBeVisible()
  await expect.element(page.getByRole('radio', { name: 'Shield' })).toHaveFocus()
  // Over Shield the mark is stored as well as the event sent. Over the page of an agent, further
  // down, the event alone has to be enough.
  sessionStorage.setItem('ot.agents.tab', 'access')
  openTab('access')

  await button(`Open agent ${AGENT}`).click()
  await expect.element(page.getByRole('heading', { name: 'Gemini' })).toBeVisible()
  openTab('approvals')
  await expect.element(page.getByRole('heading', { name: 'Waiting for you' })).toBeVisible()
  await expect.element(page.getByRole('heading', { name: 'Gemini' })).not.toBeInTheDocument()
})

it('begins at the form on a phone when the owner wants to share an item with an agent', async () => {
  await page.viewport(390, 664)
  sessionStorage.setItem('ot.agents.give', RAIL.record.id)
  await render(<Console calls={agentCalls()} />)
  await expect.element(page.getByText('Give your first agent access')).toBeInTheDocument()
  await expect.element(page.getByRole('heading', { name: 'Give access' })).toHaveFocus()
  // The first choice of the form has to be wholly in view, not just the heading that has the
  // focus.
  await expect.element(button('ChatGPT').first()).toBeInViewport({ ratio: 1 })
  await page.viewport(414, 896)
})

it('returns to the agent whose page was open', async () => {
  await render(<Console />)
  await button(`Open agent ${AGENT}`).click()
  await button('Back to agent list').click()
  // The button was gone while the page of the agent was open, so the focus has to be put back on
  // purpose, or keyboard users lose their place in the list.
  await expect.element(button(`Open agent ${AGENT}`)).toHaveFocus()
})

it('asks before what is typed would be lost with the section', async () => {
  await render(<Console />)
  await button('Give access form').click()
  await page.getByLabelText('Purpose').fill('Pay the bill')
  await page.getByRole('radio', { name: 'Shield' }).click()
  // Tries both answers in turn: after "Keep editing" the text is still there, and the same switch
  // has to ask a second time before "Discard changes" lets Shield open.
  await button('Keep editing').click()
  await expect.element(page.getByLabelText('Purpose')).toHaveValue('Pay the bill')
  await page.getByRole('radio', { name: 'Shield' }).click()
  await button('Discard changes').click()
  await expect.element(page.getByText('Shield works in the desktop app.')).toBeVisible()
})

it('keeps what the owner has changed in a request until they answer that request', async () => {
  const calls = withAnAgent()
  // Made outside the screen and handed to both renders, which is how the edit survives the unmount
  // below.
  const requestDrafts = new Map()
  let waiting = [anAccessRequest({ expiresAt: NEVER_ENDS })]
  // Reads the variable at each call, so the longer list assigned below reaches the second screen.
  calls.listAgentAccessRequests = async () => waiting
  const screen = await render(<Console calls={calls} requestDrafts={requestDrafts} />)
  await tab('Approvals').click()
  await page.getByText('Change').click()
  await page.getByLabelText('Maximum uses').fill('2')
  await page.getByLabelText('Purpose').fill('Only the loans of May')

  await tab('Audit log').click()
  await tab('Approvals').click()
  await page.getByText('Change').click()
  await expect.element(page.getByLabelText('Purpose')).toHaveValue('Only the loans of May')
  await screen.unmount()

  // A second request joins the one that was edited. The draft has to stay with its own request:
  // the first shows the 2 uses that were typed, the second its own 5.
  waiting = [...waiting, anAccessRequest({ id: 'request-2', expiresAt: NEVER_ENDS })]
  sessionStorage.setItem('ot.agents.tab', 'approvals')
  await render(<Console calls={calls} requestDrafts={requestDrafts} />)
  const terms = page.getByText(/^Each time after you approve/)
  await expect.element(terms.nth(0)).toMatchTextContent('up to 2 times')
  await expect.element(terms.nth(1)).toMatchTextContent('up to 5 times')
})

it('reads each list once when a section opens, when the owner returns to the window and after a change', async () => {
  const calls = agentCalls({
    listAgentCredentials: vi.fn(async () => [aToken({ expiresAt: NEVER_ENDS })]),
    revokeAgentCredential: async () => {},
  })
  const { listAgentGrantsWithBindings, listAgentAudit, listAgentAccessRequests, listAgentCredentials } = calls
  // vi.mocked changes only the type, so the three lists that aren't overridden above have to be
  // mocks already.
  const lists = [listAgentGrantsWithBindings, listAgentAudit, listAgentAccessRequests, listAgentCredentials]
  const timesRead = () => lists.map((list) => vi.mocked(list).mock.calls.length)

  await render(<Console calls={calls} />)
  // Each list is counted by itself: 1 after the screen opens, 2 after the change of tab, 3 after
  // the focus event and 4 after the revocation. A list read twice for one reason would break the
  // row of numbers.
  await expect.poll(timesRead).toEqual([1, 1, 1, 1])
  await tab('Tokens').click()
  await expect.poll(timesRead).toEqual([2, 2, 2, 2])
  window.dispatchEvent(new Event('focus'))
  await expect.poll(timesRead).toEqual([3, 3, 3, 3])
  await button(`Revoke token for ${AGENT}`).click()
  await expect.element(page.getByText(`Token revoked for ${AGENT}`)).toBeVisible()
  // Checked without polling: the lists have to be asked for again by the time the message can be
  // seen.
  expect(timesRead()).toEqual([4, 4, 4, 4])
})

it('keeps what the owner has chosen in the log while they look at something else', async () => {
  const calls = withAnAgent()
  const listAgentAudit = vi.fn(calls.listAgentAudit)
  await render(<Console calls={{ ...calls, listAgentAudit }} />)
  await tab('Audit log').click()
  await button('Show CLI events').click()
  await tab('Tokens').click()
  await tab('Audit log').click()
  await expect.element(button('Show CLI events')).toHaveAttribute('aria-pressed', 'true')
  // The pressed button could be mere looks. The last read has to ask for the `cli` channel too, so
  // the choice still decides what is fetched.
  await expect.poll(() => listAgentAudit.mock.lastCall).toEqual([500, { channel: 'cli' }])
})

it('says that nothing could be read, and reads it when asked again', async () => {
  const calls = withAnAgent()
  const { listAgentApprovals } = calls
  // One refused list is enough for the error. The screen then may not give a count or say that
  // something is empty, as "None waiting" would be a claim that nobody has checked.
  calls.listAgentApprovals = () => Promise.reject(new Error('offline'))
  await render(<Console calls={calls} />)
  await expect.element(page.getByRole('alert').getByText(/We couldn’t load your vault/)).toBeVisible()
  // Nobody knows how many there are.
  await expect.element(page.getByText(/^\d+ agents?$/)).not.toBeInTheDocument()
  await expect.element(page.getByText('None waiting')).not.toBeInTheDocument()
  await tab('Access map').click()
  await expect.element(page.getByText('No agent access to map yet.')).not.toBeInTheDocument()

  // Puts the working method back on the same object, so that "Try again" can succeed in the tab
  // that is still open.
  calls.listAgentApprovals = listAgentApprovals
  await button('Try again').click()
  await expect.element(page.getByRole('table', { name: 'Agent grants' })).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

it('drops an answer about tokens that a newer one has overtaken, and keeps the last list when none comes', async () => {
  const calls = withAnAgent()
  // Collects the resolvers in the order of the reads, so that the test decides which read ends
  // first.
  const answers: ((tokens: ReturnType<typeof aToken>[]) => void)[] = []
  const older = aToken({ agentId: 'older', expiresAt: NEVER_ENDS })
  await render(<Console calls={calls} />)
  await tab('Tokens').click()
  await expect.element(button(`Revoke token for ${AGENT}`)).toBeVisible()

  calls.listAgentCredentials = () => new Promise((resolve) => answers.push(resolve))
  window.dispatchEvent(new Event('focus'))
  window.dispatchEvent(new Event('focus'))
  // The second read answers first, with `newer`. The first read then answers last, with `older`,
  // and has to be dropped although it is the latest to arrive.
  answers[1]?.([aToken({ agentId: 'newer', expiresAt: NEVER_ENDS })])
  answers[0]?.([older])
  await expect.element(button('Revoke token for newer')).toBeVisible()
  await expect.element(button('Revoke token for older')).not.toBeInTheDocument()

  // A read that fails may not empty the list: `newer` stays, with the warning that it may be out
  // of date.
  calls.listAgentCredentials = () => Promise.reject(refusal(500, 'internal'))
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByRole('alert').getByText(/This list may be out of date\./)).toBeVisible()
  await expect.element(button('Revoke token for newer')).toBeVisible()
})

it('shows a new question also where the answers take longer than the time between two looks', async () => {
  // Only intervals are faked, so the wait of 50 ms further down takes real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const calls = withAnAgent()
  await render(<Console calls={calls} />)
  await tab('Approvals').click()
  await expect.element(page.getByText('No requests waiting.')).toBeVisible()

  const { listAgentAudit } = calls
  const answers: (() => void)[] = []
  calls.listAgentApprovals = async () => [anApproval()]
  // Keeps each round of reads open at the audit, while the new approval is already there to be
  // found.
  calls.listAgentAudit = async (limit) => {
    await new Promise<void>((resolve) => answers.push(resolve))
    return listAgentAudit(limit)
  }
  vi.advanceTimersByTime(5000)
  await expect.poll(() => answers).toHaveLength(1)
  // The next look comes due while the first round still hangs. If it began a round that overtook
  // the first, the answer to the first would be dropped, and with slow answers the question might
  // not be shown at all.
  vi.advanceTimersByTime(5000)
  // Gives a second round time to begin, if there is one, before the first is answered.
  await new Promise((resolve) => setTimeout(resolve, 50))
  answers[0]?.()
  await expect.element(page.getByRole('button', { name: /^Approve/ })).toBeVisible()
})

it('says why access wasn’t given, and covers neither of the form’s buttons', async () => {
  await page.viewport(390, 664)
  const calls = agentCalls({ putAgentGrant: () => Promise.reject(new Error('Too many grants.')) })
  await render(
    <div className="page" style={{ height: '100vh' }}>
      <Console calls={calls} />
    </div>,
  )
  await button('Give access form').click()
  const form = page.getByRole('form', { name: 'Give access' })
  await form.getByLabelText('Agent', { exact: true }).fill('research-agent')
  await form.getByLabelText('Purpose').fill('Top up the travel card')
  await form.getByLabelText('Unmetered').click()
  const submit = form.getByRole('button', { name: 'Give access' })
  // Puts the button at the lower edge of the view, where a message laid over the bottom of the
  // page would cover it.
  submit.element().scrollIntoView({ block: 'end' })
  await submit.click()
  const reason = await page.getByRole('alert').findElement()
  expect(reason.textContent).toContain('Too many grants.')
  // The gap between the button and the message: with the button ending at 600 and the message
  // beginning at 610 it is 10. An overlap makes it negative.
  const below = () => reason.getBoundingClientRect().top - submit.element().getBoundingClientRect().bottom
  await expect.poll(below).toBeGreaterThanOrEqual(0)
  await page.viewport(414, 896)
})

it('counts a new question in every section, and shows all sections on a phone', async () => {
  await page.viewport(360, 664)
  const calls = withAnAgent()
  // Made and added to the page by hand, so it also has to be removed by hand at the end.
  const shell = document.createElement('div')
  shell.className = 'shell'
  document.body.append(shell)
  const { rerender } = await render(<Console calls={calls} />, { container: shell })
  await tab('Tokens').click()
  await expect.element(tab('Approvals')).toHaveTextContent('3 Approvals None waiting')

  // The same object now answers with one pending approval, and waitingQuestions goes from 0 to 1
  // with it. The count then has to be seen from three other sections, without a visit to
  // Approvals.
  calls.listAgentApprovals = async (status) => (status === 'pending' ? [anApproval()] : [])
  await rerender(<Console calls={calls} waitingQuestions={1} />)
  const count = tab('Approvals').getByText('1', { exact: true })
  for (const section of ['Agent list', 'Access map', 'Audit log']) {
    await tab(section).click()
    // An edge that falls on a fraction of a pixel can give a ratio just below 1, which 0.99 lets
    // pass.
    await expect.element(count).toBeInViewport({ ratio: 0.99 })
    for (const each of page.getByRole('tab').all()) await expect.element(each).toBeInViewport({ ratio: 0.99 })
  }
  shell.remove()
  await page.viewport(414, 896)
})

it('calls a build server by the name that its owner has given it', async () => {
  const calls = withAnAgent()
  calls.listAgentAudit = async () => [anEvent({ channel: 'machine', agentId: 'mach_build' })]
  // The uid equals the agentId of the event, and by that match the row gets its name. The uid
  // itself stays in the row, after the title of the item.
  calls.listMachines = async () => [{ machineUid: 'mach_build', label: 'Build server' }]
  await render(<Console calls={calls} />)
  await tab('Audit log').click()
  await expect.element(page.getByRole('listitem')).toMatchTextContent('Build server use Northline Railmach_build')
})

it('revokes a token, and says why if it can’t', async () => {
  const calls = withAnAgent()
  // Refused at the first try and accepted at the second.
  calls.revokeAgentCredential = vi.fn().mockRejectedValueOnce(refusal(409, 'conflict')).mockResolvedValueOnce({})
  await render(<Console calls={calls} />)
  await tab('Tokens').click()
  await button(`Revoke token for ${AGENT}`).click()
  await expect.element(page.getByRole('alert').getByText(/Something went wrong\. Nothing was changed\./)).toBeVisible()

  // Changed before the second try, so that the read after it finds the token revoked. Its button
  // then goes, and so does the error from the first try.
  calls.listAgentCredentials = async () => [aToken({ status: 'revoked' })]
  await button(`Revoke token for ${AGENT}`).click()
  await expect.element(page.getByText(`Token revoked for ${AGENT}`)).toBeVisible()
  await expect.element(button(`Revoke token for ${AGENT}`)).not.toBeInTheDocument()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

/**
 * A locator is looked up at each use, so this one serves several tests, also to check that the
 * question has closed.
 */
const stopQuestion = page.getByRole('alertdialog', { name: 'Stop every agent now?' })

it('stops all agents, and lists the secrets that they had', async () => {
  const calls = withAnAgent()
  calls.stopAllAgents = vi.fn().mockRejectedValueOnce(new Error('You are offline.'))
  const onOpenItem = vi.fn()
  await render(<Console calls={calls} onOpenItem={onOpenItem} />)
  // Waits until the token is counted, as the question below names that number.
  await expect.element(tab('Tokens 1')).toBeVisible()
  await button('Stop all agents').click()
  await expect.element(stopQuestion.getByText(/— Revoke all 1 active token/)).toBeVisible()
  await expect.element(stopQuestion.getByText(/— Flag the 1 secret agents have touched for rotation/)).toBeVisible()

  await button('Confirm stop all agents').click()
  // The words of the error stand between what didn't happen and the advice. The question stays
  // open, so the owner can confirm again from the same place.
  const refused = "Agents weren't stopped: You are offline. Try again."
  await expect.element(stopQuestion.getByText(refused)).toBeVisible()

  vi.mocked(calls.stopAllAgents).mockResolvedValue({ revoked: 1, denied: 0, credentials: 1 } as never)
  await button('Confirm stop all agents').click()
  await expect.element(page.getByText('All agents stopped. 1 secret needs rotating.')).toBeVisible()
  await expect.element(stopQuestion).not.toBeInTheDocument()
  // Both statements hold at once: Northline Rail is listed for rotation, but not among the secrets
  // that need it immediately.
  await expect.element(page.getByText('No secrets need immediate rotation.')).toBeVisible()
  await button('Open Northline Rail').click()
  expect(onOpenItem).toHaveBeenCalledWith(RAIL.record.id)
})

/**
 * The answer to a stop that succeeded. The cast lets these three counts pass for the whole type.
 */
const stopped = async () => ({ revoked: 1, denied: 0, credentials: 1 }) as never

/**
 * The second click waits until the question is open and its button can be pressed, so no check is
 * needed between the two.
 */
async function confirmStop() {
  await button('Stop all agents').click()
  await button('Confirm stop all agents').click()
}

it('lists a key that another device has saved since the page was opened', async () => {
  const key = anItem('key', { type: 'api_secret', title: 'Deploy key' })
  const fetched = { targetId: 'key', channel: 'machine', agentId: 'mach_build' } as const
  const calls = agentCalls({ listAgentAudit: async () => [anEvent(fetched)], stopAllAgents: stopped })
  // `key` isn't among the items that Console passes, only in the answer to the refresh. Without
  // that fresh list the screen would know the id from the log, but no title to show for it.
  await render(<Console calls={calls} onRefreshItems={async () => [RAIL, key]} />)
  await confirmStop()
  await expect.element(page.getByText('All agents stopped. 1 secret needs rotating.')).toBeVisible()
  await expect.element(button('Open Deploy key')).toBeVisible()
  // A key that a build server has fetched does need immediate rotation, unlike Northline Rail in
  // the test before.
  await expect.element(page.getByText('No secrets need immediate rotation.')).not.toBeInTheDocument()
})

it('finds a secret that was fetched long ago, and says when the log is too long to be sure', async () => {
  const key = anItem('key', { type: 'api_secret', title: 'Production database' })
  // Minutes may go past 59, as Date.UTC carries them over: minute 1199 becomes 19:59 on the same
  // day.
  const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString()
  // One use for each minute, turned round so that the newest comes first. That order matters,
  // because the log is cut off after `limit` entries.
  const uses = Array.from({ length: 1200 }, (_, minute) =>
    anEvent({ id: `${minute}`, createdAt: at(minute) }),
  ).reverse()
  // Placed in front of the uses, 600 refusals fill a whole read of 500 that doesn't filter by
  // result.
  const refusals = Array.from({ length: 600 }, () => anEvent({ status: 'denied', eventType: 'grant.denied' }))
  const fetched = { eventType: 'execution.started', status: 'running', channel: 'machine', targetId: 'key' } as const
  // The fetch comes last, behind 1800 other events, and shares minute 0 with the oldest use. Going
  // back in steps has to reach that very minute to find it.
  let log = [...refusals, ...uses, anEvent({ ...fetched, createdAt: at(0) })]
  // Filters first and cuts afterwards, like a log that can be read in steps. `to` is inclusive,
  // and ISO times of one form sort as text in the order of time. The variable `log` is read at
  // each call, so the second stop sees the new one.
  const listAgentAudit: AgentCalls['listAgentAudit'] = async (limit, { result, to } = {}) =>
    log.filter((one) => (!result || one.status === result) && (!to || one.createdAt <= to)).slice(0, limit)
  await render(
    <Console calls={agentCalls({ listAgentAudit, stopAllAgents: stopped })} onRefreshItems={async () => [RAIL, key]} />,
  )
  await confirmStop()
  await expect.element(page.getByText('All agents stopped. 2 secrets need rotating.')).toBeVisible()
  await expect.element(button('Open Production database')).toBeVisible()
  await expect.element(page.getByText('We couldn’t check all of your secrets.')).not.toBeInTheDocument()

  // Now ten events share each minute, 12,000 in all, and the fetched key is no longer among them.
  // The screen has to admit that it couldn't check everything, and may not conclude that nothing
  // needs immediate rotation.
  log = uses.flatMap((use) => Array.from({ length: 10 }, () => use))
  await confirmStop()
  await expect.element(page.getByText('We couldn’t check all of your secrets.')).toBeVisible()
  await expect.element(page.getByText('No secrets need immediate rotation.')).not.toBeInTheDocument()
})

it('shows the secrets to replace after a stop, however far the page was scrolled', async () => {
  await page.viewport(390, 500)
  await render(<Console calls={agentCalls({ listAgentAudit: async () => [anEvent()], stopAllAgents: stopped })} />)
  await expect.element(page.getByText('Recent activity')).toBeVisible()
  // Moves the view away first. The check at the end doesn't scroll by itself, so the screen has to
  // bring the heading into view.
  page.getByText('Recent activity').element().scrollIntoView()
  await button('Stop all agents').click()
  await button('Confirm stop all agents').click()
  await expect.element(page.getByRole('heading', { name: 'Secrets to rotate' })).toBeInViewport()
})

it('lists after a second stop what the first has flagged, for as long as it isn’t replaced', async () => {
  const touched = { itemId: 'key', title: 'Deploy key', type: 'api_secret', agents: ['mach_build'] }
  const seen = { ...touched, operations: ['REVEAL'], lastTouchedAt: '2026-03-01T00:00:00.000Z' }
  // Already carries the mark of an earlier stop and isn't in the log of this test, so the mark
  // alone has to bring it into the list.
  const key = anItem('key', markNeedsRotation({ type: 'api_secret', title: 'Deploy key' }, seen))
  const calls = withAnAgent()
  calls.stopAllAgents = stopped
  const onFlagForRotation = vi.fn(flagAll)
  await render(<Console calls={calls} onRefreshItems={async () => [RAIL, key]} onFlagForRotation={onFlagForRotation} />)
  await confirmStop()
  await expect.element(page.getByText('All agents stopped. 2 secrets need rotating.')).toBeVisible()
  await expect.element(button('Open Deploy key')).toBeVisible()
  await expect.element(page.getByText('No secrets need immediate rotation.')).not.toBeInTheDocument()
  // Two secrets are listed, but only the newly touched one is handed over, so what the first stop
  // has marked isn't flagged again.
  expect(onFlagForRotation).toHaveBeenCalledExactlyOnceWith([expect.objectContaining({ itemId: RAIL.record.id })])
})

it('says at once that all agents are stopped, and claims nothing of secrets that it can’t check', async () => {
  const calls = withAnAgent()
  calls.stopAllAgents = stopped
  // The test decides when this refresh ends. While it is pending, the stop has to be reported all
  // the same; once it is refused, the list counts as not fully checked.
  const refresh = Promise.withResolvers<never>()
  await render(<Console calls={calls} onRefreshItems={() => refresh.promise} />)
  await confirmStop()
  await expect.element(page.getByText('All agents stopped. Checking which secrets they have touched…')).toBeVisible()
  await expect.element(stopQuestion).not.toBeInTheDocument()
  refresh.reject(new Error('offline'))
  await expect.element(page.getByText('We couldn’t check all of your secrets.')).toBeVisible()
  // Known from the items that the screen had before the refresh, so it is listed even though the
  // refresh failed.
  await expect.element(button('Open Northline Rail')).toBeVisible()
  await expect.element(page.getByText('No secrets need immediate rotation.')).not.toBeInTheDocument()
})

it('tells what is left over by a server that can’t stop everything at once', async () => {
  const calls = withAnAgent()
  // A 404 here means that the server doesn't offer this call, and not that the stop has failed.
  // The screen goes on with single changes and reports the one that didn't succeed, without
  // claiming that all agents are stopped.
  calls.stopAllAgents = () => Promise.reject(refusal(404, 'not_found'))
  await render(<Console calls={calls} />)
  // Waits for the agent, so that its records have been read before the stop begins.
  await expect.element(button(`Open agent ${AGENT}`)).toBeVisible()
  await confirmStop()
  await expect.element(page.getByText('1 secret needs rotating.')).toBeVisible()
  await expect.element(page.getByText(/Stopped most agents, but 1 access change failed\. Try again\./)).toBeVisible()
  await expect.element(page.getByText(/All agents stopped/)).not.toBeInTheDocument()
})

it.each([
  ['Agent list', 'access'],
  ['Access map', 'map'],
])('can stop all agents although a record can’t be shown in the section %s', async (_name, id) => {
  // React logs an error that a boundary catches, which would fill the output of a test that
  // expects one.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  sessionStorage.setItem('ot.agents.tab', id)
  const calls = withAnAgent()
  const { listAgentGrantsWithBindings } = calls
  // Without `target` the section breaks while it renders. The stop has to work all the same, so
  // its button can't be in the part that the message replaces.
  const broken = { ...aGrant({ expiresAt: NEVER_ENDS }), target: undefined as never }
  calls.listAgentGrantsWithBindings = async () => ({ records: [broken], bindings: {} })
  calls.stopAllAgents = stopped
  await render(<Console calls={calls} />)
  await expect.element(page.getByText('This page can’t be shown')).toBeVisible()
  await confirmStop()
  await expect.element(page.getByText(/^All agents stopped/)).toBeVisible()

  // Whole records again, so that "Try again" can render the same section.
  calls.listAgentGrantsWithBindings = listAgentGrantsWithBindings
  await button('Try again').click()
  await expect.element(page.getByText('This page can’t be shown')).not.toBeInTheDocument()
})

it('leads back from the page of an agent whose records can’t be shown', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const calls = withAnAgent()
  // The list of agents can be shown without `operations`, so the page of the agent opens first and
  // breaks only at its Connections. The way back has to lie outside the part that broke.
  const broken = { ...aGrant({ expiresAt: NEVER_ENDS }), operations: undefined as never }
  calls.listAgentGrantsWithBindings = async () => ({ records: [broken], bindings: {} })
  await render(<Console calls={calls} />)
  await button(`Open agent ${AGENT}`).click()
  await tab('Connections').click()
  await expect.element(page.getByText('This page can’t be shown')).toBeVisible()
  await button('Back to agent list').click()
  await expect.element(button('Stop all agents')).toBeVisible()
})

it('says that all agents are stopped although their secrets can’t be flagged in time', async () => {
  const calls = withAnAgent()
  calls.stopAllAgents = stopped
  // Never settles, so only a time limit of the screen can end the wait.
  const onFlagForRotation = vi.fn(() => new Promise<never>(() => {}))
  await render(<Console calls={calls} onFlagForRotation={onFlagForRotation} />)
  await button('Stop all agents').click()
  await expect.element(button('Confirm stop all agents')).toBeEnabled()
  // Faked before the click that starts the stop, because a timer set with the real setTimeout
  // couldn't be moved on below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await button('Confirm stop all agents').click()
  await expect.poll(() => onFlagForRotation.mock.calls.length).toBe(1)
  // Has to take the screen past its limit. A secret without an answer by then counts as not
  // flagged, hence "0 of 1", while the stop itself stands.
  vi.advanceTimersByTime(20_000)
  await expect.element(page.getByText("Flagged 0 of 1; 1 couldn't be flagged (open them to check)")).toBeVisible()
  await expect.element(stopQuestion).not.toBeInTheDocument()
})

it('doesn’t pretend that a stop reaches the AI apps of the desktop app', async () => {
  const { rerender } = await render(<Console calls={withAnAgent()} gateway={aGateway()} />)
  await button('Stop all agents').click()
  const goOn = stopQuestion.getByText(/AI apps that you connected in Shield go on/)
  await expect.element(goOn).toBeVisible()
  // Goes back to the default gateway, which isn't available. The sentence has to go while the
  // question is still open.
  await rerender(<Console calls={withAnAgent()} />)
  await expect.element(goOn).not.toBeInTheDocument()
})

// The limit lies between 9 and 11 minutes. A time that is still to come and a text that is no
// number don't count either. The marks are functions, so that the time is taken when the test runs
// and not when the table is built.
it.each([
  ['9 minutes old', () => Date.now() - 9 * 60_000, 1],
  ['11 minutes old', () => Date.now() - 11 * 60_000, 0],
  ['of the future', () => Date.now() + 60_000, 0],
  ['not a time', () => 'soon', 0],
])('repeats a stop that waited for a sign-in, unless its mark is too old: %s', async (_what, mark, times) => {
  localStorage.setItem('orvane-tavra:pending-stop-all', `${mark()} maya`)
  const calls = withAnAgent()
  calls.stopAllAgents = vi.fn(stopped)
  await render(<Console calls={calls} />)
  await expect.element(button(`Open agent ${AGENT}`)).toBeVisible()
  if (times) await expect.element(page.getByText(/^All agents stopped/)).toBeVisible()
  expect(calls.stopAllAgents).toHaveBeenCalledTimes(times)
  // Removed whether the stop was repeated or not, or a later visit would find the same mark again.
  expect(localStorage.getItem('orvane-tavra:pending-stop-all')).toBeNull()
})

it('asks anew after the owner has called back a stop that was to be repeated', async () => {
  localStorage.setItem('orvane-tavra:pending-stop-all', `${Date.now()} maya`)
  const calls = withAnAgent()
  const { listAgentAudit } = calls
  const checked = Promise.withResolvers<void>()
  calls.listAgentAudit = async (limit) => {
    // Holds back only the read with a limit of 500, so the rest of the screen loads while the
    // repeated stop is still waiting for its check.
    if (limit === 500) await checked.promise
    return listAgentAudit(limit)
  }
  await render(<Console calls={calls} />)
  await button('Keep agents running').click()
  await button('Stop all agents').click()
  // The check of the stop that was called back ends only now, with a new question open. That
  // question has to become ready, but may not take the late answer for a confirmation.
  checked.resolve()
  await expect.element(button('Confirm stop all agents')).toBeEnabled()
  expect(calls.stopAllAgents).not.toHaveBeenCalled()
})

it('says the same of an agent on its own page as on the map of all access', async () => {
  const calls = withAnAgent()
  // One grant feeds both places, so the cell of the map and the page of the agent have to come to
  // the same word, "Allowed".
  const grants = [aGrant({ expiresAt: NEVER_ENDS, accessDecision: 'allow' })]
  calls.listAgentGrantsWithBindings = async () => ({ records: grants, bindings: {} })
  await render(<Console calls={calls} />)
  await tab('Access map').click()
  await expect.element(page.getByRole('cell', { name: 'Allowed', exact: true })).toBeVisible()
  await tab('Agent list').click()
  await button(`Open agent ${AGENT}`).click()
  await expect.element(page.getByRole('heading', { name: 'Gemini' })).toBeVisible()
  await expect.element(page.getByText('Allowed', { exact: true })).toBeVisible()
})
