/**
 * Keeps the keyboard inside a dialog until the returned function is called. Nothing outside the dialog's layer can be
 * reached, Tab goes round inside, and Escape reaches nothing else. While another dialog lies on top, this one ignores
 * keys.
 */
export function holdFocus(layer: HTMLElement, dialog: HTMLElement, onEscape: () => void) {
  const others = [...document.body.children].filter(
    (element) => element instanceof HTMLElement && element !== layer && !element.inert,
  ) as HTMLElement[]

  function onKeyDown(event: KeyboardEvent) {
    // While a person composes a character from several keys, Tab and Escape belong to that.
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

/** The first field, so that a person can type at once, or else the first control. */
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
