/**
 * Keeps the keyboard inside a dialog until the returned function lets go: everything beside its layer can't be reached,
 * Tab goes round, and Escape is heard before anybody else hears it. A dialog under another one waits.
 */
export function holdFocus(layer: HTMLElement, dialog: HTMLElement, onEscape: () => void) {
  const others = [...document.body.children].filter(
    (element) => element instanceof HTMLElement && element !== layer && !element.inert,
  ) as HTMLElement[]

  function onKeyDown(event: KeyboardEvent) {
    // While a character is being composed, the keys belong to that.
    if (layer.inert || event.isComposing) return
    if (event.key === 'Tab') goRound(dialog, event)
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopImmediatePropagation()
    onEscape()
  }

  for (const element of others) element.inert = true
  window.addEventListener('keydown', onKeyDown, true)
  if (!dialog.contains(document.activeElement)) firstStop(dialog).focus()

  return () => {
    window.removeEventListener('keydown', onKeyDown, true)
    for (const element of others) element.inert = false
  }
}

const FIELDS = 'input, select, textarea'

function controlsOf(dialog: HTMLElement) {
  const all = dialog.querySelectorAll<HTMLElement>(`a[href], button, summary, ${FIELDS}, [tabindex]`)
  return [...all].filter(
    (element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility(),
  )
}

/** A dialog that asks for something starts where it is typed. */
function firstStop(dialog: HTMLElement): HTMLElement {
  const controls = controlsOf(dialog)
  return controls.find((control) => control.matches(FIELDS)) ?? controls[0] ?? dialog
}

function goRound(dialog: HTMLElement, event: KeyboardEvent) {
  const controls = controlsOf(dialog)
  const [from, to] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]]
  const current = document.activeElement
  if (from && current !== from && current !== dialog && dialog.contains(current)) return
  event.preventDefault()
  to?.focus()
}
