import { type FocusEvent, useLayoutEffect, useRef } from 'react'

/**
 * Keeps the focus in the content of the vault. When the control that had it has gone, the open item's row takes it, or
 * the content itself.
 */
export function useFocusInPlace() {
  const content = useRef<HTMLDivElement>(null)
  /** Null while the focus is outside. It starts as 'gone', since the screen that led into the vault has just gone. */
  const focused = useRef<HTMLElement | 'gone' | null>('gone')

  useLayoutEffect(() => {
    const lost = focused.current
    if (!lost || canBeSeen(document.activeElement)) return
    // A control that was only disabled for a while gets the focus back.
    const isThere = lost !== 'gone' && canBeSeen(lost)
    const row = content.current!.querySelector<HTMLElement>('[role=option][aria-selected=true]')
    const next = isThere ? lost : canBeSeen(row) ? row! : content.current!
    next.focus({ preventScroll: true })
  })

  return {
    ref: content,
    tabIndex: -1,
    onFocus({ target }: FocusEvent<HTMLElement>) {
      focused.current = target
    },
    // Not called when a control is removed from the page.
    onBlur({ target }: FocusEvent<HTMLElement>) {
      if (!target.matches(':disabled')) focused.current = null
    },
  }
}

/** Whether an element is on screen. On a phone the open item covers the list. */
function canBeSeen(element: Element | null) {
  return element !== document.body && element?.checkVisibility({ visibilityProperty: true }) === true
}
