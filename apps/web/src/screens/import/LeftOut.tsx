import type { ReactNode } from 'react'

interface LeftOutProps {
  title: string
  lines: readonly string[]
  /** What it means for the person. */
  children: ReactNode
  action?: ReactNode
}

/** Lists what of an export doesn't come along, if there is such a thing. */
export function LeftOut({ title, lines, children, action }: LeftOutProps) {
  if (lines.length === 0) return null
  return (
    <section className="card" aria-labelledby="left-out">
      <h2 id="left-out">{title}</h2>
      <ul className="left-out">
        {lines.map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
      <p className="quiet">{children}</p>
      {action}
    </section>
  )
}
