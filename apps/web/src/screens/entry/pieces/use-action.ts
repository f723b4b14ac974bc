import { type SyntheticEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

/**
 * What a form's submission or a button's press starts, never twice at a time. `action` answers nothing when there is
 * nothing to wait for.
 */
export function useAction(action: () => Promise<unknown> | undefined) {
  const [busy, setBusy] = useState(false)
  // Known at once; the state is known only when the screen has been drawn again.
  const running = useRef(false)

  async function run(event: SyntheticEvent<HTMLElement>) {
    event.preventDefault()
    if (running.current) return
    const { currentTarget } = event
    const focused = document.activeElement
    const work = action()
    if (!work) return

    running.current = true
    setBusy(true)
    try {
      await work
    } finally {
      running.current = false
      flushSync(() => setBusy(false))
      if (document.activeElement === document.body) giveFocusBack(focused, currentTarget)
    }
  }

  return { busy, run }
}

/** A button loses the focus while it is disabled. One that still is leaves it to the form's first field. */
function giveFocusBack(focused: Element | null, form: HTMLElement) {
  if (focused instanceof HTMLElement) focused.focus()
  if (document.activeElement === document.body) form.querySelector<HTMLElement>('input:not([hidden])')?.focus()
}
