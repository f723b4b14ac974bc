/*
 * Renders the list in a browser with two installs of one agent and a third agent that has no
 * token, then reads each card by its accessible name.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { AGENT, aGrant, anEvent } from '../test/agent-records.ts'
import { AgentCardList } from './AgentCardList.tsx'

it('shows for each install what it holds, and whether the server asks before its uses', async () => {
  // Phone and laptop share one agent id, so only `bindings` can tell whose grant is whose.
  const onOpen = vi.fn()
  const phone = { key: 'phone', agent: AGENT, agentUid: 'agt_phone', label: 'Phone' }
  const laptop = { key: 'laptop', agent: AGENT, agentUid: 'agt_laptop', label: 'Laptop' }
  // The first grant has `approvalMode` "none" but the decision "ask", which shows that the tag
  // follows the decision.
  await render(
    <AgentCardList
      installs={[phone, laptop, { key: 'idle', agent: 'idle' }]}
      activeGrants={[
        aGrant({ id: 'asks', accessDecision: 'ask', approvalMode: 'none' }),
        aGrant({ id: 'all', accessDecision: 'allow', target: { type: 'vault', id: 'personal' } }),
      ]}
      bindings={{ asks: 'agt_phone', all: 'agt_laptop' }}
      audit={[anEvent({ agentId: 'idle', eventType: 'grant.denied', status: 'denied' }), anEvent()]}
      onOpen={onOpen}
    />,
  )
  const card = (name: string) => page.getByRole('button', { name: `Open agent ${name}`, exact: true })
  await expect.element(card(`${AGENT} Phone`).getByText(/Grant scope: 1 item · used/)).toBeVisible()
  await expect.element(card(`${AGENT} Phone`).getByText('Approval needed')).toBeVisible()
  await expect.element(card(`${AGENT} Laptop`).getByText(/Grant scope: whole vault · used/)).toBeVisible()
  await expect.element(card(`${AGENT} Laptop`).getByText('Approval needed')).not.toBeInTheDocument()
  // Its only event is `grant.denied`. That doesn't start with `execution.`, so it isn't a use.
  await expect.element(card('idle').getByText(/Not used yet/)).toBeVisible()
  await expect.element(card('idle').getByText('No token')).toBeVisible()
  // The callback must get the whole install, since the agent id alone would fit the phone too.
  await card(`${AGENT} Laptop`).click()
  expect(onOpen).toHaveBeenCalledWith(laptop)
})
