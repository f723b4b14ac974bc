import type { ExecutionReceipt } from '../records.ts'

export type BrokerDenialCode =
  'GRANT_NOT_FOUND' | 'GRANT_DENIED' | 'AUTHORITY_DENIED' | 'APPROVAL_DENIED' | 'APPROVAL_INVALID' | 'GRANT_CHANGED'

/** The operation was refused, and no use was spent. Callers tell these errors apart by their names. */
export class BrokerDeniedError extends Error {
  override readonly name = 'BrokerDeniedError'
  readonly code: BrokerDenialCode

  constructor(code: BrokerDenialCode, message: string) {
    super(message)
    this.code = code
  }
}

/** The operation failed after its use was spent. */
export class BrokerExecutionError extends Error {
  override readonly name = 'BrokerExecutionError'
  readonly code = 'EXECUTION_FAILED'
  readonly receipt: ExecutionReceipt

  constructor(message: string, receipt: ExecutionReceipt) {
    super(message)
    this.receipt = receipt
  }
}

/**
 * An answer was lost, so the use may have been spent and the secret may have been used. Calling that a failure would make
 * the agent do the same thing twice.
 */
export class UseResultUnknownError extends Error {
  override readonly name = 'UseResultUnknownError'
  readonly code = 'USE_RESULT_UNKNOWN'

  constructor(options?: ErrorOptions) {
    super('the result of the credential use was lost', options)
  }
}
