/**
 * What the owners of vaults have set in Shield on this computer: the key of each provider, the apps that they connected and
 * what those may reach. The file holds ids, never a key or a token.
 */
import type { FlowPolicy, ShieldCap } from '@orvane-tavra/desktop-bridge'
import type { RowsStore } from '@orvane-tavra/durable-rows'
import type { GatewayApp, KeyProvider } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'

/** One connection of an app. Times are milliseconds. */
export interface StoredTicket {
  /** Of the connection in the gateway. */
  id: string
  app: GatewayApp
  providers: KeyProvider[]
  items: ProviderItems
  dailyCap: ShieldCap
  expiresAt: number
  createdAt: number
  /** When a lock has ended the connection. */
  endedAt: number | null
  revokedAt: number | null
}

export interface OwnerSettings {
  /** For each provider the vault's item with the key that its owner has chosen. */
  providerKeys: ProviderItems
  /** Oldest first. */
  tickets: StoredTicket[]
  /** By the id of the connection. Without one, nothing is checked. */
  flowPolicies: Record<string, FlowPolicy>
}

interface OwnerRow extends OwnerSettings {
  ownerId: string
}

/** Before there were caps in dollars, a ticket had only this. */
type OlderTicket = StoredTicket & { dailyRequests?: number }

const MAX_TICKETS = 32

export type ShieldSettings = ReturnType<typeof createShieldSettings>

export function createShieldSettings({ store, clock }: { store: RowsStore; clock: () => number }) {
  /** Returns what was stored last. It is the caller's own: a change of it is stored nowhere. */
  async function readOwner(ownerId: string): Promise<OwnerSettings> {
    const { ownerId: _, ...settings } = rowOf(await store.read(), ownerId)
    return settings
  }

  /**
   * Changes the settings of one owner, as they are at that moment. What `change` returns arrives once it is on the disk. When
   * it throws, nothing is stored. After any other failure, the change may have been stored or not.
   */
  async function changeOwner<Answer>(ownerId: string, change: (settings: OwnerSettings) => Answer): Promise<Answer> {
    let answer: Answer
    await store((rows) => {
      const row = rowOf(rows, ownerId)
      answer = change(row)
      dropSurplus(row, clock())
      const isStored = (other: unknown) => (other as OwnerRow).ownerId === ownerId
      return rows.some(isStored) ? rows.map((other) => (isStored(other) ? row : other)) : [...rows, row]
    })
    return answer!
  }

  return { readOwner, changeOwner }
}

/** Returns what an owner has who has set nothing yet. */
export function nothingSet(): OwnerSettings {
  return { providerKeys: {}, tickets: [], flowPolicies: {} }
}

function rowOf(rows: unknown[], ownerId: string): OwnerRow {
  const stored = (rows as OwnerRow[]).find((row) => row.ownerId === ownerId)
  const row = { ownerId, ...nothingSet(), ...stored }
  return { ...row, tickets: row.tickets.map(withCap) }
}

function withCap({ dailyRequests = 0, ...ticket }: OlderTicket): StoredTicket {
  return { ...ticket, dailyCap: ticket.dailyCap ?? { kind: 'requests', amount: dailyRequests } }
}

/** Keeps the file small. The oldest go first, and before them those that no app can use any more. */
function dropSurplus({ tickets, flowPolicies }: OwnerSettings, now: number) {
  while (tickets.length > MAX_TICKETS) {
    const ended = tickets.findIndex((ticket) => ticket.revokedAt || ticket.endedAt || ticket.expiresAt <= now)
    tickets.splice(Math.max(ended, 0), 1)
  }
  const listed = new Set(tickets.map(({ id }) => id))
  const left = Object.keys(flowPolicies).filter((id) => !listed.has(id))
  for (const id of left.slice(0, -MAX_TICKETS)) delete flowPolicies[id]
}
