/*
 * Shows a closing note, with a standing text about what Shield controls unless the caller gives
 * its own.
 */
import type { ReactNode } from 'react'

const WHAT_SHIELD_CONTROLS =
  'tavra controls your keys and logins, not the AI itself. A hijacked app can spend up to its daily cap, but it can never take the key.'

/** The last words of a view. */
export function ShieldNote({ children = WHAT_SHIELD_CONTROLS }: { children?: ReactNode }) {
  return <p className="note">{children}</p>
}
