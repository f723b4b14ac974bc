/*
 * Pairs the `VAULT_LOCKED` code with its message in a new error.
 */
import { OrvaneTavraMcpError } from '../errors.ts'

export const VAULT_LOCKED = 'Orvane Tavra is locked'

export function vaultLocked(): OrvaneTavraMcpError {
  return new OrvaneTavraMcpError('VAULT_LOCKED', VAULT_LOCKED)
}
