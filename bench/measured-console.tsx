/** Measures how long the owner's page takes to show what agents may do and have done. Runs in a page. */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../apps/web/src/components.css'
import { createGrant, type VaultAuditEvent } from '@orvane-tavra/agent-broker'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { createRoot } from 'react-dom/client'
import type { AgentCalls } from '../apps/web/src/lib/agent-calls.ts'
import { AgentsScreen } from '../apps/web/src/screens/agents/console/AgentsScreen.tsx'
import type { ShieldGateway } from '../apps/web/src/screens/shield/model/shield-gateway.ts'
import { median } from './compare.ts'

const AGENTS = 20
const GRANTS = 1000
/** The console reads no more at once. */
const EVENTS = 200
/**
 * Even, so the median is the mean of the two middle ratios. The first, cold turn counts as one of
 * them but can hardly move it.
 */
const TURNS = 20

const items = Array.from({ length: GRANTS }, (_, i) => {
  const payload = { type: 'login', title: `Login ${i}`, url: `https://site-${i}.example` }
  return { record: { id: `login-${i}`, vaultId: 'home' }, payload } as unknown as DecryptedItem
})

/**
 * Deals the grants out in turn, so each agent has 50: `grant-0`, `grant-20` and so on belong to
 * `agent-0`.
 */
const grants = items.map(({ record }, i) => ({
  ...createGrant({
    id: `grant-${i}`,
    ownerUserId: 'ada',
    agentId: `agent-${i % AGENTS}`,
    target: { type: 'item', id: record.id },
    operations: ['USE'],
    purpose: 'Read the invoices',
    maxUses: 5,
    approvalMode: 'per_use',
  }),
  unmetered: true,
}))

/**
 * One minute apart with the newest first, so the last of the 200 lies 199 minutes back.
 */
const events = grants.slice(0, EVENTS).map(({ id: grantId, agentId, target, purpose }, i) => ({
  ...{ kind: 'vaultAuditEvent', id: `event-${i}`, runId: `run-${i}`, eventType: 'execution.succeeded' },
  ...{ grantId, agentId, actorId: agentId, targetType: target.type, targetId: target.id, purpose, operation: 'USE' },
  ...{ status: 'succeeded', createdAt: new Date(Date.now() - i * 60_000).toISOString() },
})) as unknown as VaultAuditEvent[]

/**
 * The answers come from memory, so no network time gets into the figure. The cast hides what is
 * absent: a console that calls another method fails until it is added here.
 */
const calls = {
  listAgentGrantsWithBindings: async () => ({ records: grants, bindings: {} }),
  listAgentApprovals: async () => [],
  listAgentAccessRequests: async () => [],
  listAgentAudit: async () => events,
  listAgentCredentials: async () => [],
  getAccountGrantLimits: async () => ({ dailySpendLimitCents: 5000, agentUsesPerMinute: 30 }),
  readMcpAddress: async () => null,
} as unknown as AgentCalls

const ignore = () => {}
const CONSOLE = (
  <AgentsScreen
    logins={{
      calls,
      accountsMode: true,
      items,
      deletedItemIds: [],
      personalVault: null,
      requestDrafts: new Map(),
      waitingQuestions: 0,
      onChanged: ignore,
      onRefreshItems: async () => items,
      onFlagForRotation: async () => ({ flagged: [], skipped: [] }),
      onOpenItem: ignore,
    }}
    shield={{ gateway: { available: false } as ShieldGateway, items }}
  />
)

/** Compares opening the console at one of its sections to putting the same HTML into the page. */
export async function openingRatio(section: string, shownWith: string): Promise<number> {
  // Has to be part of the document, since the browser lays out nothing that is detached.
  const place = document.body.appendChild(document.createElement('main'))
  const ratios: number[] = []
  for (let turn = 0; turn < TURNS; turn++) {
    // Comes before the rendering, so that the console opens at this section.
    sessionStorage.setItem('ot.agents.tab', section)
    // A new root for each turn makes the console mount from scratch instead of updating what is
    // there.
    const root = createRoot(place)
    const time = await timeOf(place, async () => {
      root.render(CONSOLE)
      await shown(place, shownWith)
    })
    // Read before unmounting, which empties the place.
    const html = place.innerHTML
    root.unmount()
    const floor = await timeOf(place, async () => {
      place.innerHTML = html
    })
    // Leaves an empty place for the next root. Otherwise the selector could match the copied HTML
    // before the console has drawn anything.
    place.replaceChildren()
    // 50 ms for the console against 25 ms for the bare HTML gives 2.
    ratios.push(time / floor)
  }
  return median(ratios)
}

/**
 * Both sides end with the same forced layout, so the ratio doesn't credit one of them with work
 * that is still to come.
 */
async function timeOf(place: HTMLElement, show: () => Promise<void>): Promise<number> {
  const startedAt = performance.now()
  await show()
  // Makes the browser lay the page out.
  place.getBoundingClientRect()
  return performance.now() - startedAt
}

/** Completes when something in the place matches the selector. */
async function shown(place: HTMLElement, selector: string): Promise<void> {
  // The observer looks only when something changes, so it has to be in place before the console
  // appears. It is, because `root.render` schedules the drawing and returns. Later matches call
  // `resolve` again, which has no effect.
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const observer = new MutationObserver(() => place.querySelector(selector) && resolve())
  observer.observe(place, { childList: true, subtree: true })
  // Without this, a selector that matches nothing would keep the measurement waiting forever.
  // After 10 seconds it fails and names the selector.
  const timer = setTimeout(() => reject(new Error(`${selector} never appeared`)), 10_000)
  await promise
  clearTimeout(timer)
  observer.disconnect()
}
