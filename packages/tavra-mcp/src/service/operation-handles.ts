/**
 * Uses that wait for the owner's approval.
 *
 * The agent gets a handle and resumes the same use with it. Handles are kept in memory only: when the companion is built
 * anew, the agent starts a new use.
 */
import { OrvaneTavraMcpError } from '../errors.ts'
import { dropExpired } from './expiring.ts'

export interface OperationHandle<Use> {
  id: string
  /** The use as it was when it first had to wait. */
  use: Use
  /** The approval that the owner is being asked for. */
  approvalId: string
  expiresAtMs: number
  /** A call is resuming the use at this moment. */
  inFlight: boolean
}

interface HandleOptions {
  clock: () => Date
  idFactory: () => string
  ttlMs: number
}

export class OperationHandles<Use> {
  readonly #handles = new Map<string, OperationHandle<Use>>()
  readonly #options

  constructor(options: HandleOptions) {
    this.#options = options
  }

  save(use: Use, approvalId: string): OperationHandle<Use> {
    dropExpired(this.#handles, this.#options.clock())
    const id = `mcp-op-${this.#options.idFactory()}`
    const handle = { id, use: structuredClone(use), approvalId, expiresAtMs: this.#newExpiry(), inFlight: false }
    this.#handles.set(id, handle)
    return handle
  }

  /** Gives the owner the whole time again when they are asked for another approval of the same use. */
  waitFor(handle: OperationHandle<Use>, approvalId: string): OperationHandle<Use> {
    if (handle.approvalId === approvalId) return handle
    handle.approvalId = approvalId
    handle.expiresAtMs = this.#newExpiry()
    this.#handles.set(handle.id, handle)
    return handle
  }

  #newExpiry(): number {
    return this.#options.clock().getTime() + this.#options.ttlMs
  }

  /**
   * Lends the handle to the call that resumes its use. It is marked before anything is awaited, so a second call that comes
   * in the meantime is refused: both could run the approved use.
   */
  async lend<Result>(id: string, resume: (handle: OperationHandle<Use>) => Promise<Result>): Promise<Result> {
    dropExpired(this.#handles, this.#options.clock())
    const handle = this.#handles.get(id)
    if (!handle) {
      throw new OrvaneTavraMcpError(
        'HANDLE_UNAVAILABLE',
        'That credential-use approval handle is unavailable or expired',
      )
    }
    if (handle.inFlight) {
      throw new OrvaneTavraMcpError('HANDLE_IN_USE', 'That credential-use approval handle is already being resumed')
    }
    handle.inFlight = true
    try {
      return await resume(handle)
    } finally {
      handle.inFlight = false
    }
  }

  end(id: string): void {
    this.#handles.delete(id)
  }
}
