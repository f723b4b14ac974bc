/*
 * Turns the desktop app's snapshot into words on whether AI apps may use keys, and holds the
 * choices for how long access stays off. The word that is picked also picks its line from the same
 * table, so the two can't disagree.
 */
import type { KeepOff } from '@orvane-tavra/desktop-bridge'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { UNKNOWN } from './calls-today.ts'

/** How long AI access stays off, in the form of a `ChoiceGroup`. */
export const KEEP_OFF_CHOICES: readonly { value: KeepOff; label: string; offFor: string }[] = [
  { value: 'manual', label: 'Until I turn it back on', offFor: 'until you turn it back on' },
  { value: 'hour', label: 'For 1 hour', offFor: 'for the next hour' },
  { value: 'morning', label: 'Until tomorrow morning', offFor: 'until tomorrow morning' },
]

const LINES = Object.freeze({
  On: 'Connected apps can use your keys through tavra, within each app’s rules.',
  Off: 'No app can use your keys through tavra right now.',
  [UNKNOWN]: 'Only the desktop app knows whether AI apps can use your keys.',
})

/** How the switch stands. */
export type AccessWord = keyof typeof LINES

/** Whether AI apps may use keys now, in words. */
export function accessSummary({ available, status }: Pick<ShieldSnapshot, 'available' | 'status'>) {
  const isKnown = available && status !== null
  // Strictly true, so a status that lacks `accessOn` counts as off.
  const on = isKnown && status.accessOn === true
  const known = on ? 'On' : 'Off'
  const word: AccessWord = isKnown ? known : UNKNOWN
  // A missing or unfamiliar value falls back to the first choice, so "manual" has to stay first.
  const keepOff = KEEP_OFF_CHOICES.find(({ value }) => value === status?.accessKeepOff) ?? KEEP_OFF_CHOICES[0]!
  return {
    on,
    isKnown,
    word,
    line: LINES[word],
    offFor: keepOff.offFor,
    refused: status?.refusedSinceOff ?? 0,
  }
}
