/*
 * Renders the passports section in a real browser page and checks what a user reads there. The Tab
 * helper supplies a working set of props with one agent, one install and one vault grant, and each
 * test overrides just what it is about. Most of the weight lies on the request for the access
 * view: what its answer looks like, which install it belongs to, when it is sent again and what
 * remains when it fails.
 */
import type { AgentAccessRow } from '@orvane-tavra/web-core/records'
import type { ComponentProps } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { agentTargets } from '../targets/agent-targets.tsx'
import { AGENT, aGrant, agentCalls, aToken, INSTALL, RAIL } from '../test/agent-records.ts'
import { agentInstallRows } from './installs.ts'
import { PassportsSection } from './PassportsSection.tsx'

const OTHER = 'agt_laptop2w8r5c'
/**
 * Two uses are already spent, which the expected text shows as "2 of 5 uses".
 */
const grant = aGrant({ target: { type: 'vault', id: 'personal' }, usedCount: 2 })

/**
 * Target and grant id match the grant above, so the row finds its grant and can show the uses.
 * Without that match the row would have no grant behind it.
 */
const anAccess = (fields: Partial<AgentAccessRow> = {}): AgentAccessRow => ({
  target: grant.target,
  vaultId: 'personal',
  grantIds: [grant.id],
  decision: 'allow',
  reason: 'allowed',
  source: { kind: 'grant' },
  itemExceptions: [],
  itemExceptionsTruncated: false,
  ...fields,
})
/**
 * The reason matters as much as the refusal: only exceptions with passport_never are counted as
 * items set to Never.
 */
const refused = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    itemId: `item-${index}`,
    decision: 'deny' as const,
    reason: 'passport_never',
  }))

function Tab(props: Partial<ComponentProps<typeof PassportsSection>>) {
  return (
    <PassportsSection
      data={{ grants: [grant], bindings: {} }}
      calls={agentCalls()}
      targets={agentTargets([RAIL])}
      installs={agentInstallRows([AGENT], [aToken()])}
      activeGrants={[grant]}
      tokens={{ isUnknown: false }}
      onOpenAgent={() => {}}
      {...props}
    />
  )
}

it.each([
  ['one refused item', refused(1), false, 'Every item in your vault, except 1', '1 item set to Never', 'Allowed'],
  ['three refused items', refused(3), false, 'Every item in your vault, except 3', '3 items set to Never', 'Allowed'],
  ['more refused items than are listed', refused(20), true, 'Vault access rule', '20+ items set to Never', 'Unknown'],
])(
  'says what a grant for a whole vault comes to with %s',
  async (_about, itemExceptions, truncated, label, note, mode) => {
    // In the last case the list of exceptions was cut off at 20. The true count is unknown then,
    // so the label names no number, the note says "20+" and the mode falls back to Unknown
    // although the decision is allow.
    const access = anAccess({ itemExceptions, itemExceptionsTruncated: truncated })
    await render(<Tab calls={agentCalls({ listAgentPassportAccess: async () => [access] })} />)
    const text = `E${label}Vault rule · Use · 2 of 5 uses · ${note}${mode}`
    await expect.element(page.getByRole('listitem')).toHaveTextContent(text)
  },
)

it('never shows the answer for one install under another', async () => {
  // Keeps the resolver of each request under its install, so that the test decides which answer
  // arrives first.
  const answers = new Map<string, (rows: AgentAccessRow[]) => void>()
  const listAgentPassportAccess = (uid: string) =>
    new Promise<AgentAccessRow[]>((resolve) => void answers.set(uid, resolve))
  const onOpenAgent = vi.fn()
  const installs = agentInstallRows([AGENT], [aToken(), aToken({ agentUid: OTHER, label: 'Laptop' })])
  await render(<Tab calls={agentCalls({ listAgentPassportAccess })} installs={installs} onOpenAgent={onOpenAgent} />)
  // The code in brackets is the end of OTHER in capitals: agt_laptop2w8r5c gives P2W8R5C.
  await page.getByRole('button', { name: 'Gemini · Laptop (P2W8R5C)' }).click()
  answers.get(OTHER)!([anAccess({ decision: 'ask' })])
  await expect.element(page.getByRole('listitem').getByText('Ask')).toBeVisible()
  // The first install's answer arrives late, after the other one was picked and answered. It says
  // allow, so if it were taken for the picked install, Ask would turn into Allowed.
  answers.get(INSTALL)!([anAccess()])
  await expect.element(page.getByRole('listitem').getByText('Ask')).toBeVisible()
  await page.getByRole('button', { name: 'Open Gemini’s passport' }).click()
  // The id of the picked install must go along, since both installs belong to the same agent.
  expect(onOpenAgent).toHaveBeenCalledExactlyOnceWith(AGENT, OTHER)
})

it('asks again what is allowed when the grants were read again or one has ended, and not as time passes', async () => {
  const calls = agentCalls({ listAgentPassportAccess: vi.fn(async () => [anAccess()]) })
  // The same calls and data objects are used again below, so that each rerender changes just one
  // thing.
  const data = { grants: [grant], bindings: {} }
  const { rerender } = await render(<Tab calls={calls} data={data} activeGrants={[grant]} />)
  // The array is new but still has one grant. Only the number of active grants counts, so no
  // second request is sent.
  await rerender(<Tab calls={calls} data={data} activeGrants={[grant]} />)
  expect(calls.listAgentPassportAccess).toHaveBeenCalledTimes(1)
  // The number falls from 1 to 0, as when a grant ends while the page is open.
  await rerender(<Tab calls={calls} data={data} activeGrants={[]} />)
  expect(calls.listAgentPassportAccess).toHaveBeenCalledTimes(2)
  // The grants are equal but stand in a new array, which is how a fresh read shows itself.
  await rerender(<Tab calls={calls} data={{ ...data, grants: [grant] }} activeGrants={[]} />)
  expect(calls.listAgentPassportAccess).toHaveBeenCalledTimes(3)
})

it('says when nobody knows what is allowed', async () => {
  const listAgentPassportAccess = () => Promise.reject(new Error())
  await render(<Tab calls={agentCalls({ listAgentPassportAccess })} />)
  await expect.element(page.getByText(/^This passport’s rules didn’t load/)).toBeVisible()
  await expect.element(page.getByRole('listitem').getByText('Unknown')).toBeVisible()
  // One row with an unknown mode removes the mode facts from the card, so even the heading "Ask
  // first" has to be absent. The check doesn't wait, and comes after the lines that do.
  expect(page.getByText('Ask first').query()).toBeNull()
})

it('says how to issue the first passport', async () => {
  await render(<Tab installs={[]} />)
  await expect.element(page.getByText('No agent passports yet. Give an agent access to issue one.')).toBeVisible()
})
