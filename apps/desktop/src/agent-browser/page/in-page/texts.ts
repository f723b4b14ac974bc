/** What people read on the page: texts, the labels of elements, and headings. What somebody has written there is no label. */
import { allOf, isBefore, isProtected, isVisible } from './elements.ts'
import { attribute, call, isTag, read } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'

declare const document: PageDocument

export const MAX_LABEL = 120

/** How far texts go on behind the place where they are cut. */
let overhang = 0
/** Returns a text without its secrets. */
let hide = (text: string) => text

export const cutShown = (text: string, limit: number) => text.slice(0, limit + overhang)
/** Half a secret would pass for something else. So they are hidden first. */
export const cut = (text: string, limit: number) => cutShown(hide(text), limit)
export const clean = (text: string, limit = MAX_LABEL) => cut(text.replace(/\s+/g, ' ').trim(), limit)

/** Returns what `look` does when each text that it cuts has so many more characters. */
export function withOverhang<Result>(more: number, look: () => Result): Result {
  overhang = more
  try {
    return look()
  } finally {
    overhang = 0
  }
}

/** Returns what `look` does when `hiding` is applied to each text that it cuts. */
export function withHidden<Result>(hiding: typeof hide, look: () => Result): Result {
  const before = hide
  hide = hiding
  try {
    return look()
  } finally {
    hide = before
  }
}

export const shownText = (element: Element) => read(element, 'innerText') ?? read(element, 'textContent')

export const WRITTEN = 'textarea, select, [contenteditable=""], [contenteditable="true"]'
/** What stands in it was written or chosen there, and is no name but perhaps a secret. */
export const isWritten = (element: Element) =>
  isTag(element, 'textarea', 'select') || read(element, 'isContentEditable') === true

/** The text of what names an element, without what was written in it. */
function namingText(element: Element | null): string {
  if (!element || isWritten(element)) return ''
  return without(element, WRITTEN, read(element, 'textContent'), 'textContent')
}

/** Returns the text of an element without that of some parts in it. */
export function without(element: Element, parts: string, text: string, member: 'innerText' | 'textContent'): string {
  let rest = text
  for (const part of call(element, 'querySelectorAll', parts)) {
    const own = read(part, member)
    if (own) rest = rest.replace(own, () => ' ')
  }
  return rest
}

export function labelOf(element: Element): string {
  const given = attribute(element, 'aria-label')
  if (given) return clean(given)

  const naming = attribute(element, 'aria-labelledby').split(/\s+/).filter(Boolean)
  const named = clean(naming.map((id) => namingText(call(document, 'getElementById', id))).join(' '))
  if (named) return named

  if (isTag(element, 'input', 'textarea', 'select')) {
    const labels = [...(element.labels ?? [])]
    if (labels.length > 0) return clean(labels.map(namingText).join(' '))
    if (isTag(element, 'input') && ['submit', 'button', 'reset'].includes(element.type!)) return clean(element.value!)
  }
  const isNamed = !isProtected(element) && !isWritten(element)
  const hasWritten = isNamed && call(element, 'querySelector', WRITTEN) !== null
  const shown = hasWritten ? '' : read(element, 'innerText')
  const text = isNamed ? clean(shown || namingText(element)) : ''
  if (text) return text

  const image = call(element, 'querySelector', 'img[alt]:not([alt=""])')
  const hints = ['title', 'placeholder', 'aria-placeholder', 'data-placeholder']
  const others = hints.map((name) => attribute(element, name))
  return clean([...others, image ? attribute(image, 'alt') : '', attribute(element, 'name')].find(Boolean) ?? '')
}

/** Returns the headings of the page, and of a dialog that is open there. */
export function pageHeadings(): string[] {
  const shown = (selector: string) => allOf(selector).filter(isVisible)
  const main = shown('h1, [role="heading"][aria-level="1"]')
  const dialogs = shown('dialog[open], [role="dialog"], [role="alertdialog"]')
  const inDialogs = dialogs.flatMap((dialog) => [...call(dialog, 'querySelectorAll', 'h1, h2, h3, [role="heading"]')])
  const all = [...(main.length > 0 ? main : shown('h2, [role="heading"]').slice(0, 1)), ...inDialogs]
  const texts = [...all.map(shownText), ...dialogs.map((dialog) => attribute(dialog, 'aria-label'))]
  return texts
    .filter(Boolean)
    .slice(0, 10)
    .map((text) => clean(text, 200))
}

/** Returns what the part of the page is about in which an element stands, and then the page. */
export function headingOver(element: Element): string {
  const both = [nearestHeading(element), ...pageHeadings().slice(0, 1)]
  return [...new Set(both)].filter(Boolean).join(' – ')
}

export function nearestHeading(element: Element): string {
  const all = [...call(document, 'querySelectorAll', 'h1, h2, h3, h4, h5, h6, [role="heading"]')]
  const nearest = all.findLast((heading) => isBefore(heading, element) && isVisible(heading))
  return nearest ? clean(shownText(nearest), 200) : ''
}
