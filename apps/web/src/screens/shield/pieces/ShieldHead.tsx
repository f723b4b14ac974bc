import type { ReactNode } from 'react'

interface ShieldHeadProps {
  title: string
  subtitle?: ReactNode
  /** A link to where the owner came from, in one line with the title. */
  back?: ReactNode
  /** What can be done or chosen for the whole view. */
  actions?: ReactNode
}

export function ShieldHead({ title, subtitle, back, actions }: ShieldHeadProps) {
  return (
    <header className="line">
      <div>
        <div className="crumbs">
          {back && (
            <>
              {back} <span aria-hidden="true">›</span>
            </>
          )}
          <h2>{title}</h2>
        </div>
        {subtitle && <p className="quiet">{subtitle}</p>}
      </div>
      {actions}
    </header>
  )
}
