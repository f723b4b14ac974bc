/*
 * One button with two roles: with a passkey a press goes to the caller, and without one it only
 * reveals the help text. A spinner replaces the key icon while the caller reports `busy`.
 */
import { type SyntheticEvent, useState } from 'react'
import { Icon } from '../../../ui/Icon.tsx'

interface PasskeyButtonProps {
  hasPasskey: boolean
  busy: boolean
  onPress: (event: SyntheticEvent<HTMLElement>) => void
  help?: string
}

/** Unlocks with a passkey or, where the vault has none yet, says how to get one. */
export function PasskeyButton({
  hasPasskey,
  busy,
  onPress,
  help = 'No passkey on this vault yet. Unlock with your password, then add one.',
}: PasskeyButtonProps) {
  // Never set back, so the help stays once asked for. Its status paragraph is on the page, still
  // empty, before the press, which lets screen readers announce the text when it arrives.
  const [asked, setAsked] = useState(false)
  return (
    <div className="passkey">
      <button
        type="button"
        className={hasPasskey ? 'button key-filled' : 'button'}
        aria-busy={busy}
        onClick={hasPasskey ? onPress : () => setAsked(true)}
      >
        {busy ? <i className="spinner" /> : <Icon name="key" />}
        Unlock with passkey
      </button>
      {!hasPasskey && (
        <p className="note" role="status">
          {asked && help}
        </p>
      )}
    </div>
  )
}
