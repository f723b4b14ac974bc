/*
 * Builds the error, under one fixed code, for refused bridge results.
 */
import { OrvaneTavraMcpError } from '../errors.ts'

export function invalidResult(message: string): OrvaneTavraMcpError {
  return new OrvaneTavraMcpError('BRIDGE_RESULT_INVALID', message)
}
