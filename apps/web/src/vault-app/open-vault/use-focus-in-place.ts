import { useLayoutEffect, useRef } from 'react'

/** For the content of the vault. When what had the focus there has gone, the open item's row takes it, or all of it. */
export function useFocusInPlace() {
  const content = useRef<HTMLDivElement>(null)
  const hasFocus = useRef(false)

  useLayoutEffect(() => {
    if (!hasFocus.current || document.activeElement !== document.body) return
    const row = content.current!.querySelector<HTMLElement>('[role=option][aria-selected=true]')
    const next = row ?? content.current!
    next.focus({ preventScroll: true })
  })

  return {
    ref: content,
    tabIndex: -1,
    onFocus() {
      hasFocus.current = true
    },
    // Not heard when a control goes from the page.
    onBlur() {
      hasFocus.current = false
    },
  }
}
