import type { ReactNode } from 'react'
import { ShieldMark } from './ShieldMark.tsx'

interface UnlockFirstProps {
  /** What the owner sees after the unlock: "Unlock Tavra to see your apps." */
  title: string
  children?: ReactNode
  unlock: (() => void) | undefined
}

/** Stands in place of what isn't known while the desktop app's vault is locked. */
export function UnlockFirst({ title, children, unlock }: UnlockFirstProps) {
  return (
    <div className="card">
      <div className="empty">
        <span className="shield-window">
          <ShieldMark state="locked" width={78} />
        </span>
        <h3>{title}</h3>
        {children && <p className="quiet">{children}</p>}
        {unlock && (
          <button type="button" className="button button-main" onClick={unlock}>
            Unlock Tavra
          </button>
        )}
      </div>
    </div>
  )
}
