/**
 * What the ticket service and those who issue tickets say to each other.
 *
 * A ticket lets an agent elsewhere reach this computer through the relay. The service keeps the road open; each kind of
 * ticket has an admission of its own, which issues them and answers whatever comes in on their road.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'

export interface IssuedTicket {
  id: string
  /** What the agent proves itself with: 32 random bytes in base64url. Nobody keeps it. */
  bearer: string
  /** How often the owner had stopped all agents when the ticket was issued. */
  epoch: number
  /** In milliseconds. */
  expiresAt: number
}

export interface TicketAdmission<Input> {
  register(input: Input): Promise<IssuedTicket>
  /** Always answers, or cuts an answer that has begun. */
  handle(request: IncomingMessage, response: ServerResponse): Promise<void>
  revoke(id: string, reason?: string): unknown
  endAll(reason: string): unknown
  /** Ends the calls that are under way. The tickets stay. */
  abortAll(): unknown
  /** After an unlock. */
  resume(): unknown
  isLive(id: string): boolean
  /** For a ticket that was issued and never given to anybody. */
  discard?(id: string): Promise<unknown>
  /** The ticket is stored, so it won't be discarded any more. */
  settle?(id: string): unknown
}

/** Tells how often the owner has stopped all agents, on any device. */
export interface StopEpochReader {
  /** Asks the vault server after this was called, never before. */
  fresh(): Promise<number>
}

/** Why there is no ticket. The message is the code. */
export class CloudTicketFailure extends Error {
  readonly cloud = true
  readonly code: string
  readonly status: number

  constructor(code: string, status: number) {
    super(code)
    this.code = code
    this.status = status
  }
}
