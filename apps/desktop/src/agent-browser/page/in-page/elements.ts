/** What an element is: its id, whether people see it, whether it takes text, and whether it holds a secret. */
import { SEAM } from '../../words/amounts.ts'
import { call, isTag, lower, namesOf, read } from './members.ts'
import type { Element, PageDocument, PageNode, PageWindow, Shadow } from './page-types.ts'

declare const window: PageWindow
declare const document: PageDocument

const ELEMENT = 1
const TEXT = 3
const SENSITIVE_NAME = /pass|pwd|secret|token|otp|cvv|cvc|card|ssn|tfn|pin\b/i
const SENSITIVE_HINT = /current-password|new-password|one-time-code|cc-/

const elements = new Map<string, Element>()
const ids = new WeakMap<Element, string>()
let nextId = 1

/** Returns the element's id, which leads to it from now on. */
export function idOf(element: Element): string {
  const id = ids.get(element) ?? `e${nextId++}`
  ids.set(element, id)
  elements.set(id, element)
  return id
}

export function elementWith(id: string): Element | undefined {
  return elements.get(id)
}

/** Lets go of the elements that have left the page. One that comes back gets its old id. */
export function forgetGone() {
  for (const [id, element] of elements) if (!read(element, 'isConnected')) elements.delete(id)
}

/** The fields that Tavra has filled in. */
export const filled = new WeakSet<Element>()

export function isProtected(element: Element): boolean {
  if (filled.has(element)) return true
  if (!isTag(element, 'input', 'textarea')) return false
  return (
    lower(element, 'type') === 'password' ||
    SENSITIVE_HINT.test(lower(element, 'autocomplete')) ||
    SENSITIVE_NAME.test(namesOf(element))
  )
}

export function isVisible(element: Element): boolean {
  if (!read(element, 'isConnected')) return false
  const { width, height } = call(element, 'getBoundingClientRect')
  if (width <= 0 || height <= 0) return false
  const { visibility, display, opacity } = window.getComputedStyle(element)
  return visibility !== 'hidden' && display !== 'none' && Number(opacity) !== 0
}

export const isDisabled = (element: Element) => call(element, 'matches', ':disabled')

export function isTypeable(element: Element): boolean {
  if (isTag(element, 'textarea')) return true
  if (!isTag(element, 'input')) return read(element, 'isContentEditable') === true
  const others = ['checkbox', 'radio', 'submit', 'button', 'reset', 'file', 'image', 'hidden', 'range', 'color']
  return !others.includes(element.type!)
}

const FOLLOWS = 4
export const isBefore = (one: Element, other: Element) => (call(one, 'compareDocumentPosition', other) & FOLLOWS) !== 0

/** Calls one of these with each text and each element in this one, and first with what the element keeps to itself. */
export function eachIn(
  element: Element,
  onText: (text: string) => void,
  onElement: (element: Element) => void,
  own: Iterable<PageNode> = read(element, 'childNodes'),
) {
  const shadow = read(element, 'shadowRoot')
  for (const node of [...(shadow ? read(shadow, 'childNodes') : []), ...own]) {
    const type = read(node, 'nodeType')
    if (type === TEXT) onText(read(node, 'data')!.replaceAll(SEAM, ''))
    if (type === ELEMENT) onElement(node as Element)
  }
}

/** Whether an element with this `display` goes on in the line of the text around it. */
export const isInline = (display: string) => /^(?:inline|contents|ruby)/.test(display)

/** Returns such elements also where another element keeps a part of the page to itself. */
export function allOf(selector: string, root: Shadow | PageDocument = document): Element[] {
  const found = [...call(root, 'querySelectorAll', selector)]
  for (const element of call(root, 'querySelectorAll', '*')) {
    const shadow = read(element, 'shadowRoot')
    if (shadow) found.push(...allOf(selector, shadow))
  }
  return found
}
