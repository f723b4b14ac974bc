import type { ReactNode } from 'react'
import { LongText } from '../../ui/LongText.tsx'

interface LeftOutProps {
  title: string
  lines: readonly string[]
  /** Says what this means for the person. */
  children: ReactNode
  action?: ReactNode
}

/** Lists the parts of an export that can't be imported, if there are any. */
export function LeftOut({ title, lines, children, action }: LeftOutProps) {
  if (lines.length === 0) return null
  return (
    <section className="card" aria-labelledby="left-out">
      <h2 id="left-out">{title}</h2>
      <ul className="left-out">
        {lines.map((line) => (
          <li key={line}>
            <LongText text={line} />
          </li>
        ))}
      </ul>
      <p className="quiet">{children}</p>
      {action}
    </section>
  )
}
