import type { ReactNode } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'

/** The heading of a step without a field to begin in. It takes the focus that the button of the last step had. */
export function StepTitle({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <h1 className={className} tabIndex={-1} ref={focusOnArrival}>
      {children}
    </h1>
  )
}
