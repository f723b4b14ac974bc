import type { ShieldCall } from '@orvane-tavra/desktop-bridge'
import { formatUsd, sameDay } from '../pieces/amounts.ts'
import { SHIELD_APPS, shieldAppName, shieldProviderName } from '../pieces/apps-and-providers.ts'
import { callsToday, UNKNOWN } from '../pieces/calls-today.ts'
import type { Tone } from '../pieces/ShieldTag.tsx'
import { describeResult } from './call-results.ts'

export interface ActivityRow {
  /** Tells the call from all others, also when newer ones have come. */
  id: string
  /** "30 December", with its year where that is another one, or an empty text for a call of today. */
  date: string
  time: string
  app: string
  provider: string
  result: string
  tone: Tone
  /** Explains the result, or is an empty text. */
  why: string
  cost: string
}

/** The calls of one app, or of `all`, the newest first. */
export function shieldActivityRows(calls: readonly ShieldCall[], filter: string, now: number, cutAt?: string) {
  const agents = agentsOf(calls)
  const inForce = agents.some(({ value }) => value === filter) ? filter : 'all'
  const shown = calls
    .filter(({ app }) => inForce === 'all' || app === inForce)
    .map((call) => ({ call, at: Date.parse(call.time) }))
    .sort((one, other) => other.at - one.at)
  return {
    /** The choices of the filter. */
    agents,
    /** The given one, or `all` where that app has made no call. */
    filter: inForce,
    summary: summaryOf(calls, now, cutAt),
    rows: withIds(shown.map(({ call }) => call)).map(({ id, call }) => ({ id, ...rowOf(call, now) })),
  }
}

function agentsOf(calls: readonly ShieldCall[]) {
  const isConnectable = (id: string) => SHIELD_APPS.find((app) => app.id === id)?.connectable !== false
  return [...new Set(calls.map(({ app }) => app))]
    .filter((id) => id && isConnectable(id))
    .map((id) => ({ value: id, label: shieldAppName(id) }))
    .sort((one, other) => one.label.localeCompare(other.label))
}

function summaryOf(activity: readonly ShieldCall[], now: number, cutAt?: string): string {
  if (activity.length === 0) return 'Nothing has gone through Shield yet.'
  const { count, spent, uncosted } = callsToday(activity, now, cutAt)
  return `Today: ${count} ${count === '1' ? 'call' : 'calls'}, ${spent} spent${uncosted && `, ${uncosted}`}. Newest first.`
}

/** Calls have no ids. Of those at the same time, each gets a number. */
function withIds(calls: readonly ShieldCall[]) {
  const counts = new Map<string, number>()
  return calls.map((call) => {
    const count = (counts.get(call.time) ?? 0) + 1
    counts.set(call.time, count)
    return { id: `${call.time} ${count}`, call }
  })
}

function rowOf({ time, app, provider, result, costUsd }: ShieldCall, now: number): Omit<ActivityRow, 'id'> {
  const { tag, tone, why } = describeResult(result)
  return {
    date: sameDay(time, now) ? '' : dayText(time, now),
    time: clockTime(time),
    app: shieldAppName(app),
    provider: shieldProviderName(provider),
    result: tag,
    tone,
    why,
    cost: costUsd == null ? UNKNOWN : formatUsd(costUsd),
  }
}

const DATE = new Intl.DateTimeFormat('en-AU', { day: 'numeric', month: 'long' })
const DATE_OF_OTHER_YEAR = new Intl.DateTimeFormat('en-AU', { day: 'numeric', month: 'long', year: 'numeric' })
const CLOCK = new Intl.DateTimeFormat('en-AU', { hour: 'numeric', minute: '2-digit' })

function dayText(time: string, now: number): string {
  const at = new Date(time)
  return (at.getFullYear() === new Date(now).getFullYear() ? DATE : DATE_OF_OTHER_YEAR).format(at)
}

/** "2:41 pm". Browsers differ in the space before "pm". */
export function clockTime(time: string): string {
  const at = Date.parse(time)
  return Number.isNaN(at) ? '' : CLOCK.format(at).replace(/\s+/g, ' ').toLowerCase()
}
