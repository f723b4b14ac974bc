import type { VaultApproval } from '@orvane-tavra/agent-broker'

export type AccountCapCode = 'agent_velocity_paused' | 'account_daily_spend_limit' | 'grant_daily_spend_limit'

/**
 * One of the owner's limits stops a use. Whoever has the transaction open commits it before passing this error on: the
 * refusal's receipt, the pause of the agent and the request to the owner must stay.
 */
export class AccountCapRefusal extends Error {
  override name = 'AccountCapRefusal'
  readonly code: AccountCapCode
  readonly status: number
  readonly receiptId: string
  /** The request that lets the owner end the agent's pause. Null when the use would have cost too much, or
   * while too much else waits for the owner. */
  readonly approval: VaultApproval | null
  /** The agent is paused, and was refused the same before. */
  readonly isRepeated: boolean

  constructor(
    code: AccountCapCode,
    receiptId: string,
    approval: VaultApproval | null = null,
    { isRepeated = false } = {},
  ) {
    super(code)
    this.code = code
    this.status = code === 'agent_velocity_paused' ? 429 : 403
    this.receiptId = receiptId
    this.approval = approval
    this.isRepeated = isRepeated
  }
}
