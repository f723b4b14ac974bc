import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { aGateway } from '../../shield/test/shield-records.ts'
import { AgentsScreen } from '../console/AgentsScreen.tsx'
import { agentCalls } from '../test/agent-records.ts'
import { ConnectAgentCard } from './ConnectAgentCard.tsx'

const calls = agentCalls()

const shield = vi.hoisted(() => ({ action: null as object | null }))

// The release is decided when the app is built.
vi.mock('./connect-command.ts', async (importOriginal) => {
  const real = await importOriginal<typeof import('./connect-command.ts')>()
  return {
    ...real,
    shieldAvailability: () => ({ ...real.shieldAvailability({ released: true }), ...shield }),
    shieldServerConfig: () => real.shieldServerConfig({ released: true }),
  }
})

it('connects local agents through Shield once that is released', async () => {
  await render(<ConnectAgentCard calls={calls} />)
  await page.getByRole('radio', { name: 'Codex' }).click()
  const steps = page.getByRole('heading', { level: 3 }).elements()
  expect(steps.map(({ textContent }) => textContent)).toEqual([
    'Pick your agent',
    'Install Shield, then connect your agent',
    'Connect Codex',
    'Approve each use',
  ])
  await expect.element(page.getByText('Install Shield first')).toBeVisible()
  const host = 'C:\\Program Files\\Orvane Tavra\\Agent Shield\\OrvaneTavra.NativePeerIdentity.exe'
  await expect.element(page.getByRole('code')).toHaveTextContent(`"${host}" launch-agent mcp`)
  await expect.element(page.getByRole('button', { name: 'Copy Codex Shield command' })).toBeVisible()
})

it.each([
  ['Shield’s own section', { label: 'Open Shield', section: 'shield' }, 'button'],
  ['another page', { label: 'Read more', href: 'https://shield.example/' }, 'link'],
] as const)('leads on to %s where there is something to do first', async (_about, action, role) => {
  shield.action = action
  const onOpenShield = vi.fn()
  await render(<ConnectAgentCard calls={calls} preset="codex-orvane-tavra" onOpenShield={onOpenShield} />)
  const way = page.getByRole(role, { name: action.label })
  if ('href' in action) return expect.element(way).toHaveAttribute('href', action.href)
  await way.click()
  expect(onOpenShield).toHaveBeenCalledOnce()
})

it('opens Shield from among the logins, and leads back only from there', async () => {
  shield.action = { label: 'Open Shield', section: 'shield' }
  const logins = {
    ...{ calls, accountsMode: true, items: [], deletedItemIds: [], personalVault: null, waitingQuestions: 0 },
    ...{ requestDrafts: new Map(), onChanged() {}, onOpenItem() {}, onRefreshItems: async () => [] },
    onFlagForRotation: async () => ({ flagged: [], skipped: [] }),
  }
  await render(<AgentsScreen logins={logins} shield={{ gateway: aGateway(), items: [] }} />)
  const back = page.getByRole('button', { name: 'Back', exact: true })
  await page.getByRole('radio', { name: 'Codex' }).click()
  await page.getByRole('button', { name: 'Open Shield' }).click()
  await expect.element(page.getByRole('tab', { name: 'Status' })).toBeVisible()
  await back.click()
  await expect.element(page.getByRole('heading', { name: 'Connect an agent' })).toBeVisible()

  await page.getByRole('radio', { name: 'Shield' }).click()
  await expect.element(page.getByRole('tab', { name: 'Status' })).toBeVisible()
  await expect.element(back).not.toBeInTheDocument()
})
