/**
 * Which credentials work.
 *
 * A credential works until it is revoked, until it expires, or until it is replaced and the time beside its successor is
 * over. Stopping all agents raises the account's stop epoch, and whatever was issued under a lower one stays dead.
 */
import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import { AuthError } from '../../../http/auth-error.ts'
import type { CredentialRow } from './credential-rows.ts'

type Ends = Pick<CredentialRow, 'revoked_at' | 'overlap_until' | 'expires_at'>
type Epochs = Pick<CredentialRow, 'stop_epoch_at_issue' | 'agent_stop_epoch'>

export function statusOf(
  { revoked_at, overlap_until, expires_at }: Ends,
  now: number,
): AgentCredentialRecord['status'] {
  if (revoked_at !== null) return 'revoked'
  if (overlap_until !== null && overlap_until <= now) return 'replaced'
  return expires_at <= now ? 'expired' : 'active'
}

export function isLive(row: Ends & Epochs, now: number): boolean {
  return statusOf(row, now) === 'active' && row.stop_epoch_at_issue === row.agent_stop_epoch
}

export function assertLive(row: Ends & Epochs, now: number) {
  if (statusOf(row, now) === 'expired') {
    throw new AuthError('this agent credential has expired', 401, 'credential_expired')
  }
  if (!isLive(row, now)) throw new AuthError()
}
