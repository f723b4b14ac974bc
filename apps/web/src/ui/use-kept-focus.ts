import { type FocusEvent, useLayoutEffect, useRef } from 'react'

/**
 * Keeps the keyboard in a region whose controls come and go. The region takes the focus when the control that had it
 * has gone, and holds it for one that is disabled for a while.
 */
export function useKeptFocus<Region extends HTMLElement>() {
  const region = useRef<Region>(null)
  const focused = useRef<HTMLElement>(null)

  useLayoutEffect(() => {
    const control = focused.current
    if (!control) return
    const canHaveIt = control.isConnected && !control.matches(':disabled')
    const next = canHaveIt ? control : region.current
    if (!next || document.activeElement === next) return
    next.focus({ preventScroll: true })
    if (control.isConnected) focused.current = control
  })

  return {
    ref: region,
    tabIndex: -1,
    onFocus({ target }: FocusEvent<HTMLElement>) {
      focused.current = target
    },
    // Not heard when a control goes.
    onBlur() {
      focused.current = null
    },
  }
}
