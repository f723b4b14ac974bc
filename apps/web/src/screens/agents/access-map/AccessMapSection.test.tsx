/*
 * Checks the table of grants in a real browser: the status of each row, the order, the revocation
 * with its message, and drawing in parts. Records come from shared helpers and are judged at the
 * fixed time `NOW`, so an expiry of `inHours(0)` has already passed. Tests of the revocation pass
 * their own `run`, which hands the result of the work to `done` and records the text that comes
 * out.
 */
import type { ComponentProps } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { AgentActions } from '../console/agent-data.ts'
import { agentTargets } from '../targets/agent-targets.tsx'
import { AGENT, aGrant, agentCalls, anApproval, inHours, NOW, RAIL } from '../test/agent-records.ts'
import { AccessMapSection } from './AccessMapSection.tsx'

const idle: AgentActions = { busy: '', run: async () => {} }

/**
 * Draws the section with one active grant and no approvals; a test passes only the props that
 * matter to it.
 */
function AccessMap(props: Partial<ComponentProps<typeof AccessMapSection>>) {
  return (
    <AccessMapSection
      data={{ grants: [aGrant()], approvals: [] }}
      targets={agentTargets([RAIL])}
      calls={agentCalls()}
      actions={idle}
      now={NOW}
      {...props}
    />
  )
}

/**
 * The header is a row as well, so `nth(0)` is the header and `nth(1)` the first grant.
 */
const row = page.getByRole('table', { name: 'Agent grants' }).getByRole('row')
/**
 * Matches the button's label, which stays the same while the visible text changes to "Revoking…".
 * So this also finds the button of a revocation under way.
 */
const revoke = page.getByRole('button', { name: /^Revoke .+ on Northline Rail$/ })

// The same `unknown` decision reads "Ask first" for the default agent and "Access unknown" for
// `tax-helper`. The used-up grant has the id `asked` too: its end counts for more than the
// approval that waits for it.
it.each([
  ['what the server would answer', { accessDecision: 'allow' }, 'Allowed', true],
  ['that the owner is asked', { accessDecision: 'ask' }, 'Ask first', true],
  ['that a rule forbids it', { accessDecision: 'deny' }, 'Not allowed', true],
  ['that an agent at its provider always asks', { accessDecision: 'unknown' }, 'Ask first', true],
  ['that nobody can tell', { agentId: 'tax-helper', accessDecision: 'unknown' }, 'Access unknown', true],
  ['that the server didn’t tell', { agentId: 'tax-helper' }, 'Access unknown', true],
  ['that a use waits for the owner', { id: 'asked', accessDecision: 'ask' }, 'Awaiting you', true],
  ['that the grant is used up', { id: 'asked', usedCount: 5 }, 'Used up', false],
  ['that the grant has expired', { expiresAt: inHours(0) }, 'Expired', false],
  ['that the grant is revoked', { status: 'revoked' }, 'Revoked', false],
] as const)('says of a grant %s, and ends only what is active', async (_what, fields, status, canBeRevoked) => {
  // The first approval waits, and concerns only the grant with the id `asked`. The second is
  // already approved, so `grant-1` must not show as awaiting the owner.
  const approvals = [
    anApproval({ grantId: 'asked' }),
    anApproval({ id: 'approval-2', grantId: 'grant-1', status: 'approved' }),
  ]
  await render(<AccessMap data={{ grants: [aGrant(fields)], approvals }} />)
  await expect.element(row.nth(1).getByRole('cell').nth(4)).toHaveTextContent(status)
  expect(revoke.elements()).toHaveLength(canBeRevoked ? 1 : 0)
})

// Only 50 grants are drawn at first. In the order given, the active one would be the 61st and out
// of sight; its button in the first row shows that it was moved up.
it('shows who has access now before the hundreds of grants that a year leaves behind', async () => {
  const ended = Array.from({ length: 60 }, (_, n) => aGrant({ id: `ended-${n}`, expiresAt: inHours(0) }))
  await render(<AccessMap data={{ grants: [...ended, aGrant()], approvals: [] }} />)
  await expect.element(row.nth(1).getByRole('button')).toBeVisible()
})

it('names the agent, the item, what it can do and how often, and what it could cost', async () => {
  // The targets know no item with the id `deleted`, so the row has to name it without a title.
  const grant = aGrant({ operations: ['USE', 'REVEAL'], usedCount: 2, target: { type: 'item', id: 'deleted' } })
  await render(<AccessMap data={{ grants: [grant], approvals: [] }} />)
  await expect.element(row.nth(0)).toHaveTextContent('AgentItemCanUsesStatusActions')
  const cells = row.nth(1).getByRole('cell')
  await expect.element(cells.nth(0)).toHaveTextContent('Gemini gemini-orvane-tavra')
  await expect.element(cells.nth(1).getByText('Deleted item')).toBeVisible()
  await expect.element(cells.nth(2)).toHaveTextContent('UseReveal (not active)')
  await expect.element(cells.nth(3)).toHaveTextContent('2 of 5')
  await expect.element(cells.nth(6).getByText('not metered')).toBeVisible()
})

it('revokes a grant, and says so meanwhile', async () => {
  const calls = agentCalls({ revokeAgentGrant: vi.fn(async () => {}) })
  const news = vi.fn()
  const run: AgentActions['run'] = async (key, work, done) => news(key, done(await work()))
  const { rerender } = await render(<AccessMap calls={calls} actions={{ ...idle, run }} />)
  await revoke.click()
  // The revocation must reach the server once, with the id of the grant and not that of its agent
  // or item.
  expect(calls.revokeAgentGrant).toHaveBeenCalledExactlyOnceWith('grant-1')
  await expect.poll(() => news.mock.lastCall).toEqual(['grant-1', 'Access revoked for gemini-orvane-tavra'])

  await rerender(<AccessMap actions={{ ...idle, busy: 'grant-1' }} />)
  await expect.element(revoke).toBeDisabled()
  await expect.element(revoke).toHaveTextContent('Revoking…')
  await rerender(<AccessMap data={{ grants: [aGrant({ status: 'revoked' })], approvals: [] }} />)
  await expect.element(revoke).not.toBeInTheDocument()
  // The button that had the focus is gone. A browser would then drop the focus to the body, and
  // people who use the keyboard would lose their place.
  expect(document.activeElement).not.toBe(document.body)
})

// Other access counts only if it is the same agent's, is still active, isn't denied by a rule, and
// covers the login, by itself or through the whole vault.
it.each([
  ['another grant for the same login', { id: 'twice' }, true],
  ['a grant for the whole vault', { id: 'vault', target: { type: 'vault', id: 'personal' } }, true],
  ['a grant that a rule forbids to use', { id: 'twice', accessDecision: 'deny' }, false],
  ['a grant that has ended', { id: 'twice', usedCount: 5 }, false],
  ['a grant for another login', { id: 'other', target: { type: 'item', id: 'library' } }, false],
  ['another agent’s grant', { id: 'other', agentId: 'tax-helper' }, false],
] as const)('says after a revocation whether the agent still has access: %s', async (_what, other, hasAccess) => {
  const records = [aGrant({ status: 'revoked' }), aGrant(other)]
  const calls = agentCalls({
    revokeAgentGrant: async () => {},
    // The page itself shows one grant only. The other one comes from this newer list, so the
    // message has to be based on that.
    listAgentGrantsWithBindings: async () => ({ records, bindings: {} }),
  })
  const news = vi.fn()
  const run: AgentActions['run'] = async (_key, work, done) => news(done(await work()))
  await render(<AccessMap calls={calls} actions={{ ...idle, run }} />)
  await revoke.click()
  const more = hasAccess ? '. It still has other access to Northline Rail.' : ''
  await expect.poll(() => news.mock.lastCall).toEqual([`Access revoked for ${AGENT}${more}`])
})

it('draws a thousand grants in parts', async () => {
  const grants = Array.from({ length: 1000 }, (_, index) => aGrant({ id: `grant-${index}` }))
  const { rerender } = await render(<AccessMap data={{ grants, approvals: [] }} />)
  // 50 grants and the header make 51 rows. The next 50 make 101, and 1000 less 50 leaves the 950
  // on the button.
  expect(row.elements()).toHaveLength(51)
  await page.getByRole('button', { name: 'Show more (950 left)' }).click()
  expect(row.elements()).toHaveLength(101)
  await rerender(<AccessMap data={{ grants: [], approvals: [] }} />)
  await expect.element(page.getByText('No agent access to map yet.')).toBeVisible()
})
