import type { ReactNode } from 'react'
import { ShieldMark } from './ShieldMark.tsx'

interface ShieldEmptyStateProps {
  title: string
  children: ReactNode
  hasArt?: boolean
  /** Leads on to the first app. */
  onConnect?: () => void
}

export function ShieldEmptyState({ title, children, hasArt = true, onConnect }: ShieldEmptyStateProps) {
  return (
    <div className="card">
      <div className="empty">
        {hasArt && (
          <span className="shield-window">
            <ShieldMark state="off" width={78} />
          </span>
        )}
        <h3>{title}</h3>
        <p className="quiet">{children}</p>
        {onConnect && (
          <button type="button" className="button button-main" onClick={onConnect}>
            Connect an AI app
          </button>
        )}
      </div>
    </div>
  )
}
