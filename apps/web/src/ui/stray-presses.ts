/**
 * The second press of a double click counts only for the button that the first one has pressed. Otherwise, when the first
 * has removed a row, the second would press the same button of the next row, which has moved up under the pointer.
 */
export function ignoreStrayPresses(): void {
  let first: Element | null = null

  function check(event: MouseEvent) {
    const pressed = (event.target as Element).closest('button')
    if (event.detail <= 1) first = pressed
    else if (pressed !== first) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  // Before any part of the page hears of the press.
  window.addEventListener('click', check, { capture: true })
}
