/** Given as a `ref`: the page is scrolled just as far as needed to see the element when it comes on screen. */
export function bringIntoSight(element: HTMLElement | null) {
  element?.scrollIntoView({ block: 'nearest' })
}
