/**
 * What the owners of vaults have set in Shield on this computer: the key of each provider, the apps that they connected and
 * what those may reach, and the tickets that they gave to agents elsewhere. The file holds ids, never a key or a token.
 */
import type { FlowPolicy, ShieldCap } from '@orvane-tavra/desktop-bridge'
import type { RowsStore } from '@orvane-tavra/durable-rows'
import type { GatewayApp, KeyProvider } from '../../gateway/apps-and-providers.ts'
import type { ProviderItems } from '../../gateway/connections/connection-policy.ts'
import { damagedRecord } from '../sentences/local-records.ts'
import { refusal } from '../sentences/shield-error.ts'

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

/** The ticket of an agent elsewhere. It outlives a lock, and its row is its owner's only way to see and revoke it. */
export interface StoredCloudTicket {
  /** Of the ticket in the cloud admission. */
  id: string
  kind: 'cloud'
  label: string
  provider: KeyProvider
  /** The ticket's provider alone. */
  items: ProviderItems
  models: string[]
  dailyCents: number
  lifetimeCents: number
  noPaidDefaultsConfirmed: boolean
  expiresAt: number
  createdAt: number
  /** No lock ends it. */
  endedAt: null
  revokedAt: number | null
}

export type AnyTicket = StoredTicket | StoredCloudTicket

export interface OwnerSettings {
  /** For each provider the vault's item with the key that its owner has chosen. */
  providerKeys: ProviderItems
  /** Oldest first. */
  tickets: AnyTicket[]
  /** By the id of the connection. Without one, nothing is checked. */
  flowPolicies: Record<string, FlowPolicy>
}

interface OwnerRow extends OwnerSettings {
  ownerId: string
}

/** Before there were caps in dollars, a ticket had only this. */
type OlderTicket = StoredTicket & { dailyRequests?: number }

const MAX_TICKETS = 32

interface ShieldSettingsOptions {
  store: RowsStore
  clock(): number
  /** Whether an agent elsewhere can still use its ticket, after an unlock at the latest. */
  isCloudTicketLive(id: string): boolean
}

export type ShieldSettings = ReturnType<typeof createShieldSettings>

export function createShieldSettings({ store, clock, isCloudTicketLive }: ShieldSettingsOptions) {
  /** Returns what was stored last. It is the caller's own: a change of it is stored nowhere. */
  async function readOwner(ownerId: string): Promise<OwnerSettings> {
    try {
      const { ownerId: _, ...settings } = rowOf(await store.read(), ownerId)
      return settings
    } catch {
      throw damagedRecord('settings')
    }
  }

  /** Refuses when they can't be read. */
  async function assertReadable() {
    await readOwner('')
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
      dropSurplus(row)
      const isStored = (other: unknown) => (other as OwnerRow).ownerId === ownerId
      return rows.some(isStored) ? rows.map((other) => (isStored(other) ? row : other)) : [...rows, row]
    })
    return answer!
  }

  /** Refuses when no ticket would make room for another one. Then nothing has been given to anybody yet. */
  function assertRoom(tickets: readonly AnyTicket[]) {
    if (tickets.filter((ticket) => !isOver(ticket)).length >= MAX_TICKETS) throw tooManyTickets()
  }

  /** Keeps the file small. The oldest go first, and before them those that nobody can use any more. */
  function dropSurplus({ tickets, flowPolicies }: OwnerSettings) {
    while (tickets.length > MAX_TICKETS) {
      const dropped = [isOver, hasEnded, isOfApp].map((makesRoom) => tickets.findIndex(makesRoom))
      const place = dropped.find((found) => found >= 0)
      if (place === undefined) throw tooManyTickets()
      tickets.splice(place, 1)
    }
    const listed = new Set(tickets.map(({ id }) => id))
    const left = Object.keys(flowPolicies).filter((id) => !listed.has(id))
    for (const id of left.slice(0, -MAX_TICKETS)) delete flowPolicies[id]
  }

  /** Whether nothing brings it back. */
  function isOver(ticket: AnyTicket): boolean {
    return ticket.revokedAt !== null || (isOfCloud(ticket) && !isCloudTicketLive(ticket.id))
  }

  /** An app's access can be renewed after that. */
  function hasEnded(ticket: AnyTicket): boolean {
    return isOfApp(ticket) && (ticket.endedAt !== null || ticket.expiresAt <= clock())
  }

  return { readOwner, assertReadable, changeOwner, assertRoom }
}

export function isOfCloud(ticket: AnyTicket): ticket is StoredCloudTicket {
  return 'kind' in ticket
}

export function isOfApp(ticket: AnyTicket): ticket is StoredTicket {
  return !isOfCloud(ticket)
}

function tooManyTickets() {
  return refusal('Too many tickets are live. Revoke or disconnect one first.')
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

function withCap(stored: OlderTicket | StoredCloudTicket): AnyTicket {
  if (isOfCloud(stored)) return stored
  const { dailyRequests = 0, ...ticket } = stored
  return { ...ticket, dailyCap: ticket.dailyCap ?? { kind: 'requests', amount: dailyRequests } }
}
