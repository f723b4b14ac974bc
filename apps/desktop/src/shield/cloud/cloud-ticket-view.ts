/** The ticket of an agent elsewhere as its owner sees it. */
import type { CloudTicket } from '@orvane-tavra/desktop-bridge'
import type { StoredCloudTicket } from '../settings/shield-settings.ts'
import type { VaultRuntime } from '../shield-parts.ts'
import { NANOS_PER_DOLLAR, shownCap } from '../tickets/daily-cap.ts'
import { isoTime } from '../tickets/ticket-view.ts'

interface CloudTicketPlace {
  runtime: VaultRuntime
  ownerId: string
  now: number
}

export function cloudTicketView(ticket: StoredCloudTicket, { runtime, ownerId, now }: CloudTicketPlace): CloudTicket {
  const { id, label, provider, models, items, noPaidDefaultsConfirmed, expiresAt } = ticket
  // After a restart there is none any more.
  const admitted = runtime.keys.cloudAdmission?.get(id)
  const used = runtime.cloudUsage(ownerId, id)
  // The admission calls every ticket revoked that has ended, also by its time, a sign-out or "Stop all agents".
  const isRevoked = ticket.revokedAt !== null
  const hasEnded = !isRevoked && (!admitted || admitted.revoked || expiresAt <= now)
  return {
    id,
    app: 'cloud',
    kind: 'cloud',
    label,
    provider,
    models: [...models],
    items: { ...items },
    rules: { [provider]: 'allowed' },
    dailyCap: shownCap({ kind: 'usd', cents: ticket.dailyCents }),
    lifetimeCap: shownCap({ kind: 'usd', cents: ticket.lifetimeCents }),
    spentToday: (used?.spentTodayNanos ?? 0) / NANOS_PER_DOLLAR,
    spentTotal: (used?.spentTotalNanos ?? 0) / NANOS_PER_DOLLAR,
    noPaidDefaultsConfirmed: noPaidDefaultsConfirmed === true,
    suspended: admitted?.suspended ?? null,
    relay: isRevoked || hasEnded ? 'ended' : (runtime.cloud?.relayState(id) ?? 'ended'),
    expiresAt: isoTime(hasEnded ? Math.min(expiresAt, now) : expiresAt),
    endedEarly: hasEnded && expiresAt > now,
    revokedAt: ticket.revokedAt === null ? null : isoTime(ticket.revokedAt),
  }
}
