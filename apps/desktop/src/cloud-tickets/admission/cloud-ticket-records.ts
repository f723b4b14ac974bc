/**
 * The cloud tickets that were issued, kept in memory alone.
 *
 * An agent proves by its bearer which ticket is its own. Only a digest of the bearer is kept. Once a ticket has ended no
 * bearer leads to it any more, though its owner still sees it.
 */
import { randomUUID } from 'node:crypto'
import { digestOf, newBearer } from '../../gateway/connections/bearer.ts'
import type { LiveContext } from '../../lending/lending-vault.ts'
import type { CloudTicketPolicy } from './cloud-ticket-policy.ts'

/** Why a ticket serves nobody any more, though its owner hasn't ended it. */
export type Suspension = 'usage_mismatch' | 'overrun' | 'cost_unknown'

export interface CloudTicket extends Readonly<CloudTicketPolicy>, LiveContext {
  readonly id: string
  readonly createdAt: number
  /** How often the owner had stopped all agents when the ticket was issued. */
  readonly epoch: number
  revokedAt: number | null
  suspended: Suspension | null
  /** It is still being issued, and has no bearer yet. */
  isPending: boolean
  digest: string
  /** What OpenRouter had charged for the key before, in US dollars. */
  usageBase: number
}

const MAX_TICKETS = 32

export type CloudTicketRecords = ReturnType<typeof createCloudTicketRecords>

export function createCloudTicketRecords({ clock }: { clock: () => number }) {
  /** In the order in which they were made. */
  const tickets = new Map<string, CloudTicket>()
  const idsByDigest = new Map<string, string>()

  function add(policy: CloudTicketPolicy, { ownerId, generation }: LiveContext, epoch: number): CloudTicket {
    const ticket: CloudTicket = {
      ...policy,
      id: randomUUID(),
      ownerId,
      generation,
      createdAt: clock(),
      epoch,
      revokedAt: null,
      suspended: null,
      isPending: true,
      digest: '',
      usageBase: 0,
    }
    tickets.set(ticket.id, ticket)
    return ticket
  }

  /** Lets a ticket be used, and returns its bearer, this once. */
  function open(ticket: CloudTicket): string {
    const bearer = newBearer()
    ticket.digest = digestOf(bearer)
    ticket.isPending = false
    idsByDigest.set(ticket.digest, ticket.id)
    return bearer
  }

  function revoke(ticket: CloudTicket) {
    ticket.revokedAt ??= clock()
    idsByDigest.delete(ticket.digest)
  }

  function suspend(ticket: CloudTicket, reason: Suspension) {
    ticket.suspended ??= reason
    idsByDigest.delete(ticket.digest)
  }

  function isUsable({ revokedAt, suspended, expiresAt }: CloudTicket): boolean {
    return revokedAt === null && suspended === null && expiresAt > clock()
  }

  /** Says whether there is room for one more, once ended tickets are forgotten that `isInUse` doesn't name. */
  function makeRoom(isInUse: (id: string) => boolean): boolean {
    for (const { id, revokedAt, expiresAt } of tickets.values()) {
      if ((revokedAt !== null || expiresAt <= clock()) && !isInUse(id)) remove(id)
    }
    return tickets.size < MAX_TICKETS
  }

  function remove(id: string) {
    idsByDigest.delete(tickets.get(id)?.digest ?? '')
    tickets.delete(id)
  }

  return {
    add,
    open,
    revoke,
    suspend,
    isUsable,
    makeRoom,
    remove,
    get: (id: string) => tickets.get(id),
    withBearer: (bearer: string) => tickets.get(idsByDigest.get(digestOf(bearer)) ?? ''),
    all: () => [...tickets.values()],
  }
}
