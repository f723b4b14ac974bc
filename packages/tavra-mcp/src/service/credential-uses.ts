/** Uses of saved credentials: each goes to the agent broker, and may have to wait for the owner's approval. */
import {
  type AccessGrant,
  type AwaitingApproval,
  approvalIsFor,
  type BrokerRequest,
  type CarriedOut,
  COMPANION_RUN,
  COMPANION_WAIT_MS,
  useUnder,
  type VaultAgentBroker,
  VaultOperation,
} from '@orvane-tavra/agent-broker'
import { OrvaneTavraMcpError, USE_RESULT_UNKNOWN } from '../errors.ts'
import type { UseCredentialResult } from '../tools/tool-results.ts'
import { type ConnectionIdentity, isSameConnection, readConnectionIdentity } from './connection-identity.ts'
import type { McpHost } from './mcp-host.ts'
import { type OperationHandle, OperationHandles } from './operation-handles.ts'
import { safeApproval, safeReceipt, trimmedUseOutput } from './projections.ts'

/** What the tools need of the agent broker. */
export type UseBroker = Pick<VaultAgentBroker, 'execute'>

interface CredentialUsesOptions {
  broker: UseBroker
  host: McpHost
  clock: () => Date
  idFactory: () => string
  handleTtlMs: number
}

export class CredentialUses {
  readonly #broker
  readonly #host
  readonly #clock
  readonly #idFactory
  readonly #handles

  constructor({ broker, host, clock, idFactory, handleTtlMs }: CredentialUsesOptions) {
    this.#broker = broker
    this.#host = host
    this.#clock = clock
    this.#idFactory = idFactory
    this.#handles = new OperationHandles<BrokerRequest>({ clock, idFactory, ttlMs: handleTtlMs })
  }

  /** The grant is the connection's own, and allows uses. */
  async start(grant: AccessGrant, itemId: string, connection: ConnectionIdentity): Promise<UseCredentialResult> {
    // Every use of a grant that was handed on belongs to the run it was handed on for.
    const runId =
      grant.taskRunId ?? (await this.#findApprovedRun(grant, itemId)) ?? `${COMPANION_RUN}${this.#idFactory()}`
    const vault = grant.target.type === 'vault' ? { vaultId: grant.target.id } : {}
    return this.#execute({
      grantId: grant.id,
      operation: VaultOperation.USE,
      target: { type: 'item', id: itemId, ...vault },
      purpose: grant.purpose,
      context: { ...connection, runId, traceId: `mcp-trace-${this.#idFactory()}` },
      input: {},
    })
  }

  /**
   * Returns the run in which the owner has just approved this use. An agent that is started anew for each try has lost its
   * handle: in a run of its own, each try would only ask the owner again.
   */
  async #findApprovedRun(grant: AccessGrant, itemId: string): Promise<string | undefined> {
    const approved = (await this.#host.listApproved?.()) ?? []
    const since = this.#clock().getTime() - COMPANION_WAIT_MS
    return approved.find(({ decidedAt, ...asked }) => {
      const { runId, inputSummary } = asked
      const use = { runId, inputSummary, operation: 'USE', targetType: 'item', targetId: itemId } as const
      const isRecent = decidedAt !== null && Date.parse(decidedAt) > since
      return isRecent && runId.startsWith(COMPANION_RUN) && approvalIsFor(asked, useUnder(grant, use))
    })?.runId
  }

  resume(operationHandle: string): Promise<UseCredentialResult> {
    return this.#handles.lend(operationHandle, async (handle) => {
      const connection = await readConnectionIdentity(this.#host)
      const { runId, traceId } = handle.use.context
      if (!isSameConnection(connection, handle.use.context)) {
        this.#handles.end(handle.id)
        throw new OrvaneTavraMcpError(
          'HANDLE_CONTEXT_CHANGED',
          'Orvane Tavra connection authority changed; start a new credential-use request',
        )
      }
      // Approvals are bound to the run, so the broker finds the one that it has asked for.
      return this.#execute({ ...handle.use, context: { ...connection, runId, traceId } }, handle)
    })
  }

  /** A handle that is being resumed stays only while the owner hasn't answered. */
  async #execute(use: BrokerRequest, resumed?: OperationHandle<BrokerRequest>): Promise<UseCredentialResult> {
    let answer: AwaitingApproval | CarriedOut
    try {
      answer = await this.#broker.execute(use)
    } catch (error) {
      if (resumed) this.#handles.end(resumed.id)
      throw wordsForAgent(error)
    }
    if (answer?.status === 'awaiting_approval') {
      const approval = safeApproval(answer.approval)
      const { id, expiresAtMs } = resumed
        ? this.#handles.waitFor(resumed, approval.id)
        : this.#handles.save(use, approval.id)
      const handleExpiresAt = new Date(expiresAtMs).toISOString()
      return { status: 'awaiting_approval', operationHandle: id, handleExpiresAt, approval }
    }
    if (resumed) this.#handles.end(resumed.id)
    return resultOf(answer)
  }
}

function resultOf(answer: CarriedOut): UseCredentialResult {
  if (answer?.status !== 'succeeded' || !answer.receipt) {
    throw new OrvaneTavraMcpError('EXECUTION_INVALID', 'Orvane Tavra returned an invalid credential-use result')
  }
  if (answer.receipt.plaintextDisclosed) {
    throw new OrvaneTavraMcpError('DIODE_VIOLATION', 'Orvane Tavra refused an unsafe credential-use result')
  }
  const receipt = safeReceipt(answer.receipt)
  // The credential was used, so the agent must not read this as a failure.
  if (!receipt) throw new OrvaneTavraMcpError('USE_RESULT_UNKNOWN', USE_RESULT_UNKNOWN)
  return { status: 'succeeded', output: trimmedUseOutput(answer.output), receipt }
}

/** Says what became of the use. The broker's own messages and receipts can name what an agent may not read. */
function wordsForAgent(error: unknown): OrvaneTavraMcpError {
  if (error instanceof OrvaneTavraMcpError) return error
  // The vault server's own code, from before any use.
  if (Object(error).code === 'rate_limited') {
    return new OrvaneTavraMcpError(
      'RATE_LIMITED',
      'There were too many requests. Ask the account owner to open Orvane Tavra and answer any that wait, or retry in a few minutes.',
    )
  }
  switch (error instanceof Error && error.name) {
    case 'UseResultUnknownError':
      return new OrvaneTavraMcpError('USE_RESULT_UNKNOWN', USE_RESULT_UNKNOWN)
    case 'BrokerDeniedError':
      return new OrvaneTavraMcpError('DENIED', 'Orvane Tavra denied this credential-use request')
    case 'BrokerExecutionError':
      return new OrvaneTavraMcpError(
        'EXECUTION_FAILED',
        'Orvane Tavra credential use failed after the grant was consumed',
      )
    default:
      return new OrvaneTavraMcpError('EXECUTION_FAILED', 'Orvane Tavra credential use failed')
  }
}
