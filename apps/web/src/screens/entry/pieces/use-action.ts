import { type SyntheticEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

/**
 * Runs `action` when a form is submitted or a button is pressed, never twice at a time. `action` returns undefined when
 * there is nothing to wait for.
 */
export function useAction(action: () => Promise<unknown> | undefined) {
  const [busy, setBusy] = useState(false)
  // A second press can come before the screen is drawn again, when `busy` is still false. The ref changes at once.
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

/** A button loses the focus while it is disabled. If it is still disabled, the form's first field takes the focus. */
function giveFocusBack(focused: Element | null, form: HTMLElement) {
  if (focused instanceof HTMLElement) focused.focus()
  if (document.activeElement === document.body) form.querySelector<HTMLElement>('input:not([hidden])')?.focus()
}
