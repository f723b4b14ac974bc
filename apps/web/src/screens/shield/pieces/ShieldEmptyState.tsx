import type { ReactNode } from 'react'
import { ShieldMark } from './ShieldMark.tsx'

interface ShieldEmptyStateProps {
  title: string
  children?: ReactNode
  /** How the shield above the title looks. Without it there is none. */
  mark?: 'off' | 'locked'
  /** Leads on. */
  button?: { label: string; onPress: () => void }
}

/** Stands in place of a list that is empty, or that can't be shown yet. */
export function ShieldEmptyState({ title, children, mark, button }: ShieldEmptyStateProps) {
  return (
    <div className="card">
      <div className="empty">
        {mark && (
          <span className="shield-window">
            <ShieldMark state={mark} width={78} />
          </span>
        )}
        <h3>{title}</h3>
        {children && <p className="quiet">{children}</p>}
        {button && (
          <button type="button" className="button button-main" onClick={button.onPress}>
            {button.label}
          </button>
        )}
      </div>
    </div>
  )
}
