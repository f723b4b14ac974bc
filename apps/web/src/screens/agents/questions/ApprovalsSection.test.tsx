/*
 * Renders ApprovalsSection with fixed data and checks the wording of each kind of question and the
 * way an answer is sent. Unlike on the page, nothing here reads a list again: `open` passes the
 * approvals in once and returns the `onDecided` spy, which shows what the section reports after an
 * answer.
 */
import type { AgentApprovalView } from '@orvane-tavra/web-core/records'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../questions.css'
import { ExposureContext } from '../exposure/ExposureLine.tsx'
import { agentTargets } from '../targets/agent-targets.tsx'
import { aGrant, agentCalls, anApproval, aToken, LIMITS, RAIL } from '../test/agent-records.ts'
import { ApprovalsSection } from './ApprovalsSection.tsx'

const grants = [aGrant({ expiresAt: null })]

async function open(approvals: AgentApprovalView[], decideAgentApproval = async () => {}) {
  // Its label is not the install's name any more.
  const tokens = [aToken({ status: 'revoked' })]
  // Only the approvals differ between tests. With no access requests, each article on the screen
  // comes from an approval.
  const data = { grants, approvals, bindings: {}, accessRequests: [], audit: [], tokens }
  const onDecided = vi.fn()
  const shared = {
    items: [RAIL],
    targets: agentTargets([RAIL]),
    calls: agentCalls({ decideAgentApproval }),
    requestDrafts: new Map(),
    onDecided,
    load: async () => {},
  }
  // The cards take grants and limits for their worst-case line from this context, so the section
  // is wrapped in it as the console would do.
  await render(
    <ExposureContext value={{ grants, limits: LIMITS }}>
      <ApprovalsSection data={data} {...shared} />
    </ExposureContext>,
  )
  return onDecided
}

it.each([
  ['USE', {}, 'Use a login', 'wants to use Northline Rail northline.example'],
  ['REVEAL', {}, 'Reveal', 'wants to reveal Northline Rail'],
  [
    'EDIT',
    { fields: ['password', 'username'], publicValues: { username: 'maya.l' } },
    'Edit',
    'Changes password (secret value hidden), username → maya.l',
  ],
  [
    'SHARE',
    { recipientUserId: 'acct-4cfe', expectedRecipientKeyId: '019C-25D8' },
    'Share',
    'Share with acct-4cfe · fingerprint 019C-25D8',
  ],
] as const)('says what a yes to %s does, and what it could cost', async (operation, inputSummary, title, text) => {
  // Each row must show what is particular to its operation. For EDIT the new username is readable,
  // while of the password only the fact of a change is told.
  await open([anApproval({ operation, inputSummary })])
  const question = page.getByRole('article')
  await expect.element(question.getByRole('heading')).toHaveTextContent(title)
  await expect.element(question).toMatchTextContent(text)
  await expect.element(question).toMatchTextContent('Purpose: Top up the travel card')
  // The run's id means nothing to the owner, so it must not appear in the question.
  await expect.element(question).not.toMatchTextContent('run-1')
  await expect.element(question).toMatchTextContent('Worst case if this agent is compromised: not metered')
})

it.each([
  ['another site', 'https://my-northline.example', 'my-northline.example'],
  ['another port', 'https://northline.example:8443', 'https://northline.example:8443'],
])('shows the saved site, and says so when the agent names %s', async (_what, value, named) => {
  // The first site merely contains the saved name. The second differs only by its port, so the
  // warning names the whole origin: the host alone would look the same as the saved site.
  await open([anApproval({ inputSummary: { destination: { type: 'origin', value } } })])
  const question = page.getByRole('article')
  await expect.element(question).toMatchTextContent('wants to use Northline Rail northline.example')
  const warning = `It wants to use this on ${named}, which isn’t the saved site. Tavra won’t use it there.`
  await expect.element(question.getByRole('alert')).toHaveTextContent(warning)
})

it('sends the answer once, and tells how it ended', async () => {
  // Holding the promise open keeps the answer on its way, so the state between press and result
  // can be checked.
  const answer = Promise.withResolvers<void>()
  const decide = vi.fn(() => answer.promise)
  // The second approval is already denied and must not become a question.
  const onDecided = await open([anApproval(), anApproval({ id: 'old', status: 'denied' })], decide)
  // The credential is revoked, so the button names the install by its id and not by the
  // credential's label.
  const deny = page.getByRole('button', { name: 'Deny gemini-orvane-tavra (install 7F3K2QD) request' })
  await deny.click()
  await expect.element(deny).toBeDisabled()
  await expect.element(deny).toHaveTextContent('Denying…')
  answer.resolve()
  await expect.poll(() => onDecided.mock.calls).toEqual([['Denied. Nothing was shared.', 'approval-1']])
  expect(decide).toHaveBeenCalledExactlyOnceWith('approval-1', 'deny')
  // The data still lists the approval, so the question stands there until the next reading. Its
  // button must stay shut, or a second answer could be sent.
  await expect.element(deny).toBeDisabled()
})

it('says when nothing waits', async () => {
  // An approved use is still in the data, but it is no question any more.
  await open([anApproval({ status: 'approved' })])
  await expect.element(page.getByText('No requests waiting.')).toBeVisible()
})
