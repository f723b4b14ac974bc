import { type FocusEvent, useLayoutEffect, useRef } from 'react'

/** For the content of the vault. When what had the focus there has gone, the open item's row takes it, or all of it. */
export function useFocusInPlace() {
  const content = useRef<HTMLDivElement>(null)
  /** Null while the focus is elsewhere. At first it is on what led into the vault, and has gone. */
  const focused = useRef<HTMLElement | 'gone' | null>('gone')

  useLayoutEffect(() => {
    const lost = focused.current
    if (!lost || canBeSeen(document.activeElement)) return
    // One that was only disabled for a while gets it back.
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
    // Not heard when a control goes from the page.
    onBlur({ target }: FocusEvent<HTMLElement>) {
      if (!target.matches(':disabled')) focused.current = null
    },
  }
}

/** On a phone the open item covers the list. */
function canBeSeen(element: Element | null) {
  return element !== document.body && element?.checkVisibility({ visibilityProperty: true }) === true
}
