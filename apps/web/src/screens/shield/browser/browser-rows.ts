/** What the owner reads about the agents in the browser. */
import type { BrowserDecision, BrowserSession } from '@orvane-tavra/desktop-bridge'
import { UNKNOWN } from '../pieces/calls-today.ts'
import type { Tone } from '../pieces/ShieldTag.tsx'
import { ACTION_LABELS } from './browser-draft.ts'

type Label = readonly [label: string, tone: Tone]

/**
 * Also what `sessionRow` falls back to for a state that `STATES` doesn't list.
 */
const ACTIVE: Label = ['Active', 'ok']
const STATES = new Map<string, Label>([
  ['waiting_for_you', ['Waiting for you', 'warn']],
  ['needs_you', ['Needs you', 'warn']],
])
/**
 * Keyed by plain text, so an outcome that isn't listed gives undefined and `decisionRow` can
 * choose a neutral label.
 */
const OUTCOMES = new Map<string, Label>([
  ['allowed', ['Allowed', 'ok']],
  ['blocked', ['Blocked', 'danger']],
  ['asked', ['Asked you', 'warn']],
])
/**
 * A map by any string, because a decision's class can be one without a label, such as "unknown".
 */
const ACTIONS = new Map<string, string>(Object.entries(ACTION_LABELS))

export function sessionRow({ site, allowedHosts, state, expiresAt }: BrowserSession, now: number) {
  const [stateLabel, tone] = STATES.get(state) ?? ACTIVE
  return {
    // Until a page is open, its site is "unknown".
    site: (site !== 'unknown' && site) || allowedHosts[0] || UNKNOWN,
    hosts: allowedHosts.join(', '),
    stateLabel,
    tone,
    timeLeft: timeLeftText(expiresAt, now),
  }
}

/**
 * An outcome that isn't listed gets the neutral unknown label, so it never reads as allowed.
 */
export function decisionRow({ time, site, actionClass, outcome }: BrowserDecision) {
  const [result, tone] = OUTCOMES.get(outcome) ?? [UNKNOWN, 'neutral' as const]
  return { time, site, action: ACTIONS.get(actionClass) ?? 'Not sure', result, tone }
}

/** "3 h 12 min left" */
export function timeLeftText(expiresAt: string, now: number): string {
  const leftMs = Date.parse(expiresAt) - now
  // Has to come before the comparisons: they are false for NaN, and the text would end up as "NaN
  // h NaN min left".
  if (Number.isNaN(leftMs)) return ''
  if (leftMs <= 0) return 'ending'
  // Rounded to whole minutes before the split into hours, so the minutes part stays below 60: 192
  // minutes give "3 h 12 min left". The lower bound of 1 keeps "0 min left" away while time
  // remains.
  const minutes = Math.max(1, Math.round(leftMs / 60_000))
  return minutes < 60 ? `${minutes} min left` : `${Math.floor(minutes / 60)} h ${minutes % 60} min left`
}
