import type { ReactNode } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'

/** The heading of a step that doesn't start with a field. It takes the focus, since the last step's button is gone. */
export function StepTitle({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <h1 className={className} tabIndex={-1} ref={focusOnArrival}>
      {children}
    </h1>
  )
}
