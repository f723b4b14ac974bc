/** Given as a `ref`: the element takes the focus when it comes on screen. */
export function focusOnArrival(element: HTMLElement | null) {
  element?.focus()
}
