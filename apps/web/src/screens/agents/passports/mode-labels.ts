import type { PassportMode } from '@orvane-tavra/passport-spec'

/** "unknown" stands for a target whose mode isn't known. */
export const PASSPORT_MODE_LABELS: Readonly<Record<PassportMode | 'unknown', string>> = {
  allowed: 'Allowed',
  ask: 'Ask',
  never: 'Never',
  unknown: 'Unknown',
}
