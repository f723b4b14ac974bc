/*
 * Lists the themes and dock positions that the settings offer, in the order in which they are
 * given to the choice groups.
 */
import type { DockPosition, ThemeChoice } from '../../../lib/display-preferences.ts'

/**
 * T ties the values to the preference's type, so a value outside it doesn't compile.
 */
interface Choice<T> {
  value: T
  label: string
  /** What a screen reader says instead of the label. */
  name?: string
}

export const THEMES: readonly Choice<ThemeChoice>[] = [
  { value: 'light', label: 'Light', name: 'Light theme' },
  { value: 'dark', label: 'Dark', name: 'Dark theme' },
  { value: 'system', label: 'Match system', name: 'Match system' },
]

export const DOCK_POSITIONS: readonly Choice<DockPosition>[] = [
  { value: 'left', label: 'Left' },
  { value: 'right', label: 'Right' },
  { value: 'bottom', label: 'Bottom' },
]
