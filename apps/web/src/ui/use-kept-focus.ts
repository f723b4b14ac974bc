import { type FocusEvent, useLayoutEffect, useRef } from 'react'

/**
 * Keeps the keyboard in a region whose controls come and go. The region takes the focus when the control that had it
 * has gone, and holds it for one that is disabled for a while.
 */
export function useKeptFocus<Region extends HTMLElement>() {
  const region = useRef<Region>(null)
  const focused = useRef<HTMLElement>(null)

  useLayoutEffect(() => {
    const active = document.activeElement as HTMLElement
    // A dialog that closes gives the focus back while no handler hears it.
    if (region.current?.contains(active)) focused.current ??= active
    const control = focused.current
    if (!control) return
    const canHaveIt = control.isConnected && !control.matches(':disabled')
    const next = canHaveIt ? control : region.current
    if (!next || active === next) return
    next.focus({ preventScroll: true })
    if (control.isConnected) focused.current = control
  })

  return {
    ref: region,
    tabIndex: -1,
    // A dialog that was opened here is drawn elsewhere, and minds its own focus.
    onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
      focused.current = currentTarget.contains(target) ? target : null
    },
    // Not heard when a control goes.
    onBlur() {
      focused.current = null
    },
  }
}
