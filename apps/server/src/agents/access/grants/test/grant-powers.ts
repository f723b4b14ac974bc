/** What a grant allows, told by sample uses. Read from the record alone, so that it can judge the rules for grants. */
import { type AccessGrant, hostAllowed } from '@orvane-tavra/agent-broker'

export const NOW = Date.parse('2027-01-01T12:00:00.000Z')
export const MOMENTS = [10, 30, 60, 600].map((minutes) => new Date(NOW + minutes * 60_000).toISOString())
export const SITES = ['https://example.org', 'https://example.com']
export const RUNS = ['run-1', 'run-2']

const ITEMS = ['login-1', 'login-2']
const HOSTS = ['example.org', 'a.example.org', 'b.a.example.org', 'example.com']
const USES = [1, 2, 3, 4, 5, 6, 7, 8]
const NO_LIMIT = Number.POSITIVE_INFINITY
const AMOUNTS = [0, 10, 20, 50, NO_LIMIT]

/** A revoked grant allows nothing. */
export function powersOf(grant: AccessGrant): string[] {
  const { status, target, allowedHosts, allowedOrigins, expiresAt, maxUses, taskRunId } = grant
  if (status !== 'active') return []
  return [
    `purpose ${grant.purpose}`,
    `category ${grant.category}`,
    ...grant.operations,
    ...ITEMS.filter((id) => target.type === 'vault' || target.id === id),
    ...(target.type === 'vault' ? ['the whole vault'] : []),
    ...HOSTS.filter((host) => hostAllowed(host, allowedHosts)),
    ...SITES.filter((site) => allowedOrigins?.includes(site)),
    ...(allowedHosts || allowedOrigins ? [] : ["the item's own site"]),
    ...MOMENTS.filter((moment) => !expiresAt || moment < expiresAt),
    ...(expiresAt ? [] : ['for ever']),
    ...USES.filter((uses) => uses <= maxUses).map((uses) => `${uses} uses`),
    ...(grant.approvalMode === 'none' ? ['without asking'] : []),
    ...RUNS.filter((run) => !taskRunId || taskRunId === run),
  ]
}

/** What the agent may spend. A child grant needs no limits of its own here: those of its ancestors hold for it too. */
export function spendingOf(grant: AccessGrant): string[] {
  if (grant.status !== 'active') return []
  const { spendPerUseCents = 0, dailySpendLimitCents = NO_LIMIT, missionBudgetCents = NO_LIMIT } = grant
  return [
    ...(grant.signedUse ? [] : ['without a signature']),
    ...AMOUNTS.filter((cents) => cents >= spendPerUseCents).map((cents) => `a use for ${cents} or less`),
    ...AMOUNTS.filter((cents) => cents <= dailySpendLimitCents).map((cents) => `${cents} a day`),
    ...AMOUNTS.filter((cents) => cents <= missionBudgetCents).map((cents) => `${cents} in all`),
  ]
}
