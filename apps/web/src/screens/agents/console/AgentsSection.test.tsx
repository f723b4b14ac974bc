/*
 * Renders the whole panel in a browser and drives it as an owner would, by clicks, keys, window
 * events and session storage. The tests start from fake calls with one grant, one audit event and
 * one token, and swap single calls on that object to bring about refusals, slow answers or new
 * records. Swaps made after rendering count on the panel looking the call up on the object again
 * at its next read.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AGENT, aGrant, agentCalls, anApproval, anEvent, aToken, RAIL, refusal } from '../test/agent-records.ts'
import { AgentsSection } from './AgentsSection.tsx'

/**
 * Far enough ahead that grant and token don't run out, since the tests run against the real date.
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
 * Without calls of its own a test gets a new set here. One that changes or inspects calls has to
 * make the set itself and pass it in.
 */
function Console({ calls = withAnAgent(), onOpenItem = vi.fn() }) {
  return (
    <AgentsSection
      calls={calls}
      accountsMode
      items={[RAIL]}
      deletedItemIds={[]}
      personalVault={null}
      onChanged={vi.fn()}
      onFlagForRotation={async (touched) => ({ flagged: touched.map(({ itemId }) => itemId), skipped: [] })}
      onOpenItem={onOpenItem}
    />
  )
}

/**
 * Matches part of the name, so that 'Tokens' also finds the tab once it reads 'Tokens 1'.
 */
const tab = (name: string) => page.getByRole('tab', { name: new RegExp(name) })
/**
 * Has to be exact: a loose match ignores case and takes substrings, so 'Stop all agents' would
 * also find 'Confirm stop all agents'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const openTab = (detail: string) => window.dispatchEvent(new CustomEvent('ot:agents-tab', { detail }))

beforeEach(() => sessionStorage.clear())
// Brings the real timers back even when the test that fakes them fails halfway.
afterEach(() => vi.useRealTimers())

// No tab opens for 'settings', so the second row ends at the first tab.
it.each([
  ['tokens', 'Tokens'],
  ['settings', 'Agent list'],
])('opens the tab that another page has left, if there is one: %s', async (left, opened) => {
  sessionStorage.setItem('ot.agents.tab', left)
  await render(<Console />)
  await expect.element(tab(opened)).toHaveAttribute('aria-selected', 'true')
  // The name is used up by reading it, also when it fits no tab, so it can't steer a later visit.
  expect(sessionStorage.getItem('ot.agents.tab')).toBeNull()
})

it('goes through the tabs by keyboard, and round at both ends', async () => {
  await render(<Console />)
  await tab('Agent list').click()
  // Each key goes on from where the one before it ended, so the order of the rows matters: left
  // from the first tab wraps to the last, and right wraps back.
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
  await expect.element(page.getByText('Shield is coming shortly.')).toBeVisible()
  // Shield draws a switch of its own, so the focus has to be put on the new radio or the keyboard
  // would lose its place.
  await expect.element(page.getByRole('radio', { name: 'Shield' })).toHaveFocus()
  // Under Shield the logins aren't rendered, so the event only brings them back. The stored name
  // tells them which tab to open.
  sessionStorage.setItem('ot.agents.tab', 'access')
  openTab('access')

  await button(`Open agent ${AGENT}`).click()
  await expect.element(page.getByRole('heading', { name: AGENT })).toBeVisible()
  // The logins are there this time, so the event does it without a stored name.
  openTab('approvals')
  await expect.element(page.getByRole('heading', { name: 'Waiting for you' })).toBeVisible()
  await expect.element(page.getByRole('heading', { name: AGENT })).not.toBeInTheDocument()
})

it('returns to the agent whose page was open', async () => {
  await render(<Console />)
  await button(`Open agent ${AGENT}`).click()
  await button('Back to agent list').click()
  await expect.element(button(`Open agent ${AGENT}`)).toHaveFocus()
})

it('asks before what is typed would be lost with the section', async () => {
  await render(<Console />)
  await button('Give access form').click()
  await page.getByLabelText('Purpose').fill('Pay the bill')
  await page.getByRole('radio', { name: 'Shield' }).click()
  // Staying must leave the form as it was, typed text included. Only the second attempt, answered
  // with discard, gets to Shield.
  await button('Keep editing').click()
  await expect.element(page.getByLabelText('Purpose')).toHaveValue('Pay the bill')
  await page.getByRole('radio', { name: 'Shield' }).click()
  await button('Discard changes').click()
  await expect.element(page.getByText('Shield is coming shortly.')).toBeVisible()
})

it('says that nothing could be read, and reads it when asked again', async () => {
  const calls = withAnAgent()
  const { listAgentApprovals } = calls
  // One failing call is enough for the whole reading to count as failed, although the others
  // answer.
  calls.listAgentApprovals = () => Promise.reject(new Error('offline'))
  await render(<Console calls={calls} />)
  await expect.element(page.getByRole('alert').getByText(/We couldn’t load your vault/)).toBeVisible()
  await tab('Access map').click()
  // Being empty and being unread are different: this text would tell the owner that no agent has
  // access.
  await expect.element(page.getByText('No agent access to map yet.')).not.toBeInTheDocument()

  calls.listAgentApprovals = listAgentApprovals
  await button('Try again').click()
  await expect.element(page.getByRole('table', { name: 'Agent grants' })).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

it('drops an answer about tokens that a newer one has overtaken, and keeps the last list when none comes', async () => {
  const calls = withAnAgent()
  const answers: ((tokens: ReturnType<typeof aToken>[]) => void)[] = []
  const older = aToken({ agentId: 'older', expiresAt: NEVER_ENDS })
  await render(<Console calls={calls} />)
  await tab('Tokens').click()
  await expect.element(button(`Revoke token for ${AGENT}`)).toBeVisible()

  // Keeps each answer open, in the order of the reads. The two focus events start two reads, and
  // answering the second first makes the first one stale.
  calls.listAgentCredentials = () => new Promise((resolve) => answers.push(resolve))
  window.dispatchEvent(new Event('focus'))
  window.dispatchEvent(new Event('focus'))
  answers[1]?.([aToken({ agentId: 'newer', expiresAt: NEVER_ENDS })])
  answers[0]?.([older])
  await expect.element(button('Revoke token for newer')).toBeVisible()
  await expect.element(button('Revoke token for older')).not.toBeInTheDocument()

  // A failed read warns but leaves the list, so the token can still be revoked.
  calls.listAgentCredentials = () => Promise.reject(refusal(500, 'internal'))
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByRole('alert').getByText(/This list may be out of date\./)).toBeVisible()
  await expect.element(button('Revoke token for newer')).toBeVisible()
})

it('shows a new question also where the answers take longer than the time between two looks', async () => {
  // Only the interval is faked. The 50 ms pause below and the waiting of the assertions need the
  // real setTimeout.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const calls = withAnAgent()
  await render(<Console calls={calls} />)
  await tab('Approvals').click()
  await expect.element(page.getByText('No requests waiting.')).toBeVisible()

  const { listAgentAudit } = calls
  const answers: (() => void)[] = []
  calls.listAgentApprovals = async () => [anApproval()]
  calls.listAgentAudit = async (limit) => {
    await new Promise<void>((resolve) => answers.push(resolve))
    return listAgentAudit(limit)
  }
  vi.advanceTimersByTime(5000)
  await expect.poll(() => answers).toHaveLength(1)
  // The next look falls due while the first is unanswered. Only the first answer is then released,
  // so the question appears only if that answer still counts.
  vi.advanceTimersByTime(5000)
  await new Promise((resolve) => setTimeout(resolve, 50))
  answers[0]?.()
  await expect.element(page.getByRole('button', { name: /^Approve/ })).toBeVisible()
})

it('revokes a token, and says why if it can’t', async () => {
  const calls = withAnAgent()
  calls.revokeAgentCredential = vi.fn().mockRejectedValueOnce(refusal(409, 'conflict')).mockResolvedValueOnce({})
  await render(<Console calls={calls} />)
  await tab('Tokens').click()
  await button(`Revoke token for ${AGENT}`).click()
  await expect.element(page.getByRole('alert').getByText(/Something went wrong\. Nothing was changed\./)).toBeVisible()

  // Set before the second try, so that the list read after it no longer offers the token.
  calls.listAgentCredentials = async () => [aToken({ status: 'revoked' })]
  await button(`Revoke token for ${AGENT}`).click()
  await expect.element(page.getByText(`Token revoked for ${AGENT}`)).toBeVisible()
  await expect.element(button(`Revoke token for ${AGENT}`)).not.toBeInTheDocument()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

/**
 * A locator searches only when it is used, so it can be made before anything is rendered.
 */
const stopQuestion = page.getByRole('alertdialog', { name: 'Stop every agent now?' })

it('stops all agents, and lists the secrets that they had', async () => {
  const calls = withAnAgent()
  calls.stopAllAgents = vi.fn().mockRejectedValueOnce(new Error('You are offline.'))
  const onOpenItem = vi.fn()
  await render(<Console calls={calls} onOpenItem={onOpenItem} />)
  await expect.element(tab('Tokens 1')).toBeVisible()
  await button('Stop all agents').click()
  await expect.element(stopQuestion.getByText(/— Revoke all 1 active token/)).toBeVisible()
  await expect.element(stopQuestion.getByText(/— Flag the 1 secret agents have touched for rotation/)).toBeVisible()

  await button('Confirm stop all agents').click()
  const refused = "Agents weren't stopped: You are offline. Try again."
  await expect.element(stopQuestion.getByText(refused)).toBeVisible()

  // The refusal held for one call. From here on the stop succeeds.
  vi.mocked(calls.stopAllAgents).mockResolvedValue({ revoked: 1, denied: 0, credentials: 1 } as never)
  await button('Confirm stop all agents').click()
  await expect.element(page.getByText('All agents stopped. 1 secret needs rotating.')).toBeVisible()
  await expect.element(stopQuestion).not.toBeInTheDocument()
  await expect.element(page.getByText('No secrets need immediate rotation.')).toBeVisible()
  await button('Open Northline Rail').click()
  expect(onOpenItem).toHaveBeenCalledWith(RAIL.record.id)
})

// Nine minutes repeats the stop and eleven doesn't, so the limit lies between. The marks are
// functions so that their age is counted from the test itself.
it.each([
  ['9 minutes old', () => Date.now() - 9 * 60_000, 1],
  ['11 minutes old', () => Date.now() - 11 * 60_000, 0],
  ['of the future', () => Date.now() + 60_000, 0],
  ['not a time', () => 'soon', 0],
])('repeats a stop that waited for a sign-in, unless its mark is too old: %s', async (_what, mark, times) => {
  sessionStorage.setItem('orvane-tavra:pending-stop-all', `${mark()} maya`)
  const calls = withAnAgent()
  calls.stopAllAgents = vi.fn(async () => ({ revoked: 1, denied: 0, credentials: 1 }) as never)
  await render(<Console calls={calls} />)
  await expect.element(button(`Open agent ${AGENT}`)).toBeVisible()
  if (times) await expect.element(page.getByText(/^All agents stopped/)).toBeVisible()
  expect(calls.stopAllAgents).toHaveBeenCalledTimes(times)
  // The mark goes whether or not it was acted on, so no stop can be repeated twice.
  expect(sessionStorage.getItem('orvane-tavra:pending-stop-all')).toBeNull()
})

it('asks anew after the owner has called back a stop that was to be repeated', async () => {
  sessionStorage.setItem('orvane-tavra:pending-stop-all', `${Date.now()} maya`)
  const calls = withAnAgent()
  const { listAgentAudit } = calls
  const checked = Promise.withResolvers<void>()
  calls.listAgentAudit = async (limit) => {
    // Holds back only the audit read with this limit, which keeps the repeated stop waiting while
    // the owner calls it back.
    if (limit === 500) await checked.promise
    return listAgentAudit(limit)
  }
  await render(<Console calls={calls} />)
  await button('Keep agents running').click()
  await button('Stop all agents').click()
  checked.resolve()
  // Waits until the held read has had its effect. Checked earlier, the absence of a stop would
  // prove nothing.
  await expect.element(button('Confirm stop all agents')).toBeEnabled()
  expect(calls.stopAllAgents).not.toHaveBeenCalled()
})
