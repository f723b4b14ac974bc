import type { ComponentProps } from 'react'
import './entry.css'

interface AuthCardProps extends Omit<ComponentProps<'section'>, 'className'> {
  narrow?: boolean
}

/** A whole page with one card in its middle. */
export function AuthCard({ narrow = false, ...card }: AuthCardProps) {
  return (
    <main className="door">
      <section {...card} className={narrow ? 'door-card door-narrow' : 'door-card'} />
    </main>
  )
}
