import { type FocusEvent, useLayoutEffect, useRef } from 'react'

/**
 * Keeps the keyboard in a region whose controls come and go. A control that was disabled for a while gets the focus
 * back; when it has gone, the region takes the focus, and the next Tab leads to what came in its place.
 */
export function useKeptFocus<Region extends HTMLElement>() {
  const region = useRef<Region>(null)
  const focused = useRef<HTMLElement>(null)

  useLayoutEffect(() => {
    const lost = focused.current
    if (!lost || document.activeElement !== document.body) return
    if (!lost.isConnected) region.current?.focus({ preventScroll: true })
    else if (!lost.matches(':disabled')) lost.focus({ preventScroll: true })
  })

  return {
    ref: region,
    tabIndex: -1,
    onFocus({ target }: FocusEvent<HTMLElement>) {
      focused.current = target
    },
    // Not heard when a control goes or is disabled.
    onBlur() {
      focused.current = null
    },
  }
}
