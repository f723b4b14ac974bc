import { type FocusEvent, useLayoutEffect, useRef } from 'react'

/**
 * Keeps the keyboard in a region whose controls come and go. The region takes the focus when the control that had it
 * has gone. While the control is only disabled, the region holds the focus for it.
 */
export function useKeptFocus<Region extends HTMLElement>() {
  const region = useRef<Region>(null)
  const focused = useRef<HTMLElement>(null)

  function keep() {
    const active = document.activeElement as HTMLElement
    // When a dialog closes and gives the focus back, `onFocus` isn't called.
    if (region.current?.contains(active)) focused.current ??= active
    const control = focused.current
    if (!control) return
    const canHaveIt = control.isConnected && !control.matches(':disabled')
    const next = canHaveIt ? control : region.current
    if (!next || active === next) return
    next.focus({ preventScroll: true })
    if (control.isConnected) focused.current = control
  }

  useLayoutEffect(() => {
    keep()
    // A part of the region can change without a render here.
    const observer = new MutationObserver(keep)
    if (region.current) {
      observer.observe(region.current, { childList: true, subtree: true, attributeFilter: ['disabled'] })
    }
    return () => observer.disconnect()
  })

  return {
    ref: region,
    tabIndex: -1,
    // This is also called for a dialog that was opened here. The dialog is drawn elsewhere and minds its own focus.
    onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
      focused.current = currentTarget.contains(target) ? target : null
    },
    // Not called when a control is removed from the page.
    onBlur() {
      focused.current = null
    },
  }
}
