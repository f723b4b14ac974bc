/** The record of calls, as the owner reads it. */
import type { ShieldCall } from '@orvane-tavra/desktop-bridge'
import type { AuditEntry, AuditReason } from '../../gateway/call-usage.ts'
import { NANOS_PER_DOLLAR } from './daily-cap.ts'

type Entry = Omit<AuditEntry, 'ownerId'>

/** An agent elsewhere has a limit for all its calls, too. */
const OF_CLOUD: Partial<Record<AuditReason, string>> = {
  lifetime_limit_reached: 'limit_total',
  cloud_overrun: 'overrun',
  stop_epoch_moved: 'stopped',
}
const BY_REASON: Partial<Record<AuditReason, string>> = {
  flow_policy_denied: 'blocked_flow',
  spend_cap_reached: 'limit',
  spend_unpriced: 'unpriced',
  spend_needs_output_limit: 'no_output_limit',
}
const BY_STATUS: Partial<Record<number, string>> = {
  401: 'revoked',
  403: 'never',
  410: 'no_key',
  423: 'locked',
  // Other calls were under way.
  429: 'busy',
  502: 'provider_error',
  // Whatever the reason was, nothing has reached the provider.
  503: 'not_sent',
}

export function callView(entry: Entry): ShieldCall {
  const { time, app, provider, model, ticketId } = entry
  const call = { time, app, provider, model, result: resultOf(entry), costUsd: costOf(entry) }
  return ticketId === undefined ? call : { ...call, ticketId }
}

function resultOf({ app, reason, status }: Entry): string {
  const reasons = app === 'cloud' ? { ...BY_REASON, ...OF_CLOUD } : BY_REASON
  return (reason && reasons[reason]) ?? (status >= 200 && status < 300 ? 'ok' : (BY_STATUS[status] ?? 'refused'))
}

/** Under a cap in dollars, a call may have cost what was left of it, and more. */
const IN_NANO_DOLLARS: readonly unknown[] = ['spend_settled', 'spend_cap_reached', 'lifetime_limit_reached']

function costOf({ reason, cost }: Entry): number | null {
  // Without a settled charge, nobody knows what such a call has cost.
  if (IN_NANO_DOLLARS.includes(reason)) return Number.isSafeInteger(cost) ? Number(cost) / NANOS_PER_DOLLAR : null
  return reason?.startsWith('spend_') ? null : cost
}
