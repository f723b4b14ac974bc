import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { durationText, formatUsd, joinNames, pluralCount } from '../pieces/amounts.ts'
import { shieldAppName } from '../pieces/apps-and-providers.ts'
import { callsToday, UNKNOWN } from '../pieces/calls-today.ts'
import { ticketState } from '../pieces/ticket-state.ts'

/** All that the status page says. */
export interface StatusSummary {
  /** Unknown where no desktop app says how Shield stands. */
  mode: 'unknown' | 'off' | 'locked' | 'on'
  /** Shield is on, but the owner has turned AI access off. */
  isPaused: boolean
  head: string
  line: string
  lockTag: string
  shieldTag: string
  /** Where the owner is led on: to a first app, or to those whose access has ended. */
  next: 'connect' | 'apps' | null
  apps: string
  appsSub: string
  calls: string
  callsSub: string
  spent: string
  /** How much of the dollar caps is used up, from 0 to 100. */
  spentPct: number
  spentSub: string
  /** How many calls have cost more than `spent` says, or an empty text. */
  uncosted: string
}

const SHIELD_OFF: StatusSummary = {
  mode: 'off',
  isPaused: false,
  head: 'Shield is off.',
  line: 'No AI app can use your keys through tavra. Turn it on to connect one.',
  lockTag: 'TAVRA UNLOCKED',
  shieldTag: 'SHIELD OFF',
  next: null,
  apps: '0',
  appsSub: 'None connected yet',
  calls: '0',
  callsSub: 'Nothing goes through tavra',
  spent: '$0.00',
  spentPct: 0,
  spentSub: 'No caps set',
  uncosted: '',
}

const SHIELD_UNKNOWN: StatusSummary = {
  mode: 'unknown',
  isPaused: false,
  head: "How Shield stands isn't known here.",
  line: 'Only the desktop app knows which AI apps can use your keys, and what they spend.',
  lockTag: '',
  shieldTag: '',
  next: null,
  apps: UNKNOWN,
  appsSub: '',
  calls: UNKNOWN,
  callsSub: '',
  spent: UNKNOWN,
  spentPct: 0,
  spentSub: '',
  uncosted: '',
}

const SHIELD_LOCKED = {
  mode: 'locked',
  isPaused: false,
  head: 'Unlock to use AI.',
  // Every lock ends the access of all apps, and an unlock doesn't bring it back.
  // The vault in the window is open, so the owner wonders what else is locked.
  line: 'AI apps use your keys through a sign-in of their own, apart from the vault in this window. Each connected app has to be renewed after you unlock.',
  lockTag: 'TAVRA LOCKED',
  shieldTag: 'SHIELD ON',
  next: null,
  calls: UNKNOWN,
  callsSub: 'Listed once you unlock',
  spent: UNKNOWN,
  spentPct: 0,
  spentSub: 'Nothing spent while locked',
  uncosted: '',
} as const satisfies Partial<StatusSummary>

export function shieldStatusSummary(
  {
    available,
    status,
    apps,
    activity,
    activityCutAt,
  }: Pick<ShieldSnapshot, 'available' | 'status' | 'apps' | 'activity' | 'activityCutAt'>,
  now: number,
): StatusSummary {
  if (!available || !status) return SHIELD_UNKNOWN
  if (!status.on) return SHIELD_OFF
  const hasEnded = (ticket: ShieldTicket) => ticketState(ticket, { now }) === 'expired'
  const kept = (apps ?? []).filter(({ revokedAt }) => !revokedAt)
  const live = kept.filter((ticket) => !hasEnded(ticket))
  const ended = kept.filter(hasEnded)
  if (status.locked) {
    return {
      ...SHIELD_LOCKED,
      apps: apps ? `${live.length}` : UNKNOWN,
      appsSub: apps && kept.length === 0 ? 'None connected yet' : 'To renew after you unlock',
    }
  }

  const isPaused = status.accessOn === false
  const isWarned = live.some(hasWarning)
  const { calls, count, spent, uncosted } = callsToday(activity ?? [], now, activityCutAt)
  const lastCall = Math.max(...calls.map(({ time }) => Date.parse(time)))
  let next: StatusSummary['next'] = live.length > 0 ? null : 'connect'
  if (ended.length > 0) next = 'apps'
  return {
    mode: 'on',
    isPaused,
    head: isPaused ? 'AI access is off.' : `Shield is on${isWarned ? ', with a warning' : ''}.`,
    line: openLine({ isPaused, live, ended }),
    lockTag: 'TAVRA UNLOCKED',
    shieldTag: isPaused ? 'AI ACCESS OFF' : 'SHIELD ON',
    next,
    apps: `${live.length}`,
    appsSub: namesOf(live) || (ended.length > 0 ? `${namesOf(ended)} to renew` : 'None connected yet'),
    calls: count,
    callsSub: calls.length > 0 ? `Last call ${durationText(now - lastCall)} ago` : 'No calls yet today',
    spent,
    ...dollarCaps(live),
    uncosted,
  }
}

interface OpenApps {
  isPaused: boolean
  live: readonly ShieldTicket[]
  /** Those whose access has ended, mostly by a lock. */
  ended: readonly ShieldTicket[]
}

function openLine({ isPaused, live, ended }: OpenApps): string {
  const warned = live.filter(hasWarning)
  const sentences: string[] = []
  if (isPaused) sentences.push('No app can use your keys through tavra right now.')
  if (warned.length > 0) {
    sentences.push(
      `${namesOf(warned)} can use its own key directly and skip Shield. Open Connected apps to see what to remove.`,
    )
  } else if (!isPaused && (live.length > 0 || ended.length === 0)) {
    sentences.push(
      `Guarding ${pluralCount(live.length, 'AI app')}. They use your API keys through tavra and never see them.`,
    )
  }
  if (ended.length > 0) sentences.push(`Access has ended for ${namesOf(ended)}. Renew it in Connected apps.`)
  return sentences.join(' ')
}

const hasWarning = ({ warnings }: ShieldTicket) => Boolean(warnings?.length)

const namesOf = (tickets: readonly ShieldTicket[]) => joinNames(tickets.map(({ app }) => shieldAppName(app)))

/** What apps with a cap of calls spend uses up no dollar cap, so only the others count. */
function dollarCaps(live: readonly ShieldTicket[]) {
  const capped = live.filter(({ dailyCap }) => dailyCap.kind === 'usd')
  const spent = capped.reduce((sum, { spentToday }) => sum + spentToday, 0)
  const limit = capped.reduce((sum, { dailyCap }) => sum + dailyCap.amount, 0)
  if (!limit) return { spentPct: 0, spentSub: live.length > 0 ? 'No dollar caps set' : 'No caps set' }
  return {
    spentPct: Math.min(100, Math.round((spent * 100) / limit)),
    spentSub: `${formatUsd(spent)} of ${formatUsd(limit)} across all app caps`,
  }
}
