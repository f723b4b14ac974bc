/*
 * Says that the vault is locked and what this means for the view, with a button to unlock it where
 * the caller can.
 */
import type { ReactNode } from 'react'

interface LockedBannerProps {
  /**
   * Undefined where unlocking can't be done from here. The banner then has no button.
   */
  unlock: (() => void) | undefined
  /** What the lock means for what is shown below. */
  children: ReactNode
}

export function LockedBanner({ unlock, children }: LockedBannerProps) {
  return (
    <p className="banner banner-warn">
      <span>
        <b>tavra is locked.</b> {children}
      </span>
      {unlock && (
        <button type="button" className="button" onClick={unlock}>
          Unlock Tavra
        </button>
      )}
    </p>
  )
}
