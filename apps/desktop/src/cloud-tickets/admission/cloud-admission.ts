/**
 * Who admits agents elsewhere to the owner's keys.
 *
 * A cloud ticket lets one agent call one AI provider with one key: a few models and routes, under a daily and a total limit.
 * Here tickets are issued, and every request is judged that comes in on a ticket's road. The key never leaves this computer
 * for anywhere but its provider.
 */
import type { CloudParts } from '../../gateway/key-gateway.ts'
import type { StopEpochReader, TicketAdmission } from '../ticket-admission.ts'
import type { CloudTicketPolicy } from './cloud-ticket-policy.ts'
import type { Suspension } from './cloud-ticket-records.ts'

/** The gateway hands in its own parts. */
export interface CloudAdmissionOptions extends CloudParts {
  epoch: StopEpochReader
  /** Called when a request has found that the owner has stopped all agents. Every ticket has to end then. */
  onEpochMoved: () => unknown
}

/** A ticket as its owner sees it. */
export interface CloudTicketView
  extends Pick<CloudTicketPolicy, 'label' | 'provider' | 'itemId' | 'routes' | 'models' | 'noPaidDefaultsConfirmed'> {
  id: string
  kind: 'cloud'
  dailyLimitCents: number
  lifetimeLimitCents: number
  createdAt: number
  expiresAt: number
  revoked: boolean
  revokedAt: number | null
  suspended: Suspension | null
  /** What has been spent, and what is held for calls under way. */
  spentTodayNanos: number
  spentTotalNanos: number
}

export interface CloudAdmission extends Required<TicketAdmission<CloudTicketPolicy>> {
  revoke(id: string): boolean
  get(id: string): CloudTicketView | null
  /** All of an owner's tickets, also ended ones until others need the room. */
  tickets(ownerId: string): CloudTicketView[]
  ownedBy(id: string): string | null
  /** How many tickets can be used. */
  liveCount(): number
  /** How many calls are under way. */
  inFlight(): number
}
