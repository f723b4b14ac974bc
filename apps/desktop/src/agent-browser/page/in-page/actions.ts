/** The two things that are ever done to a page: pressing an element, and putting text into a field. */
import { call, isTag, read } from './members.ts'
import type { Element, PageWindow } from './page-types.ts'

declare const window: PageWindow

export function press(element: Element) {
  // No new window ever opens, so the link leads on in this one.
  const link = call(element, 'closest', 'a[target="_blank" i]')
  if (link) call(link, 'setAttribute', 'target', '_self')
  if (read(element, 'click')) return call(element, 'click')
  // A link in a drawing has no click of its own.
  call(element, 'dispatchEvent', new window.MouseEvent('click', { bubbles: true, cancelable: true }))
}

/** The fields into which somebody has typed here, whatever the page has made of it. */
export const typedInto = new WeakSet<Element>()

export function enter(element: Element, text: string) {
  typedInto.add(element)
  if (read(element, 'focus')) call(element, 'focus')
  const isField = isTag(element, 'input', 'textarea')
  // A page can put a setter of its own before the browser's.
  Reflect.set(Object.getPrototypeOf(element), isField ? 'value' : 'textContent', text, element)
  const events = isField ? ['input', 'change'] : ['input']
  for (const type of events) call(element, 'dispatchEvent', new window.Event(type, { bubbles: true }))
}
