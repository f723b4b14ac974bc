/** What a form says of itself, in it and right before it. */
import { isVisible } from './elements.ts'
import { formOf } from './forms.ts'
import { call, isTag, read } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { clean, shownText, WRITTEN, without } from './texts.ts'

declare const document: PageDocument

/** Returns what a form says of itself. Its heading often stands right before it, or before what it stands in. */
export function aboutOf(element: Element): string {
  const form = formOf(element) ?? element
  // A longer text before it tells of other things.
  const before = partsBefore(form).map(ownText)
  const texts = [...before.filter((text) => text.length <= 200), isTag(form, 'form') ? ownText(form) : '']
  return texts.filter(Boolean).join('\n')
}

/** Returns the headings in a form, and the ones right before it. */
export function headingsOf(element: Element): string[] {
  const form = formOf(element) ?? element
  const isHeading = 'h1, h2, h3, h4, h5, h6, legend, [role="heading"]'
  return [...partsBefore(form), form]
    .flatMap((part) => (call(part, 'matches', isHeading) ? [part] : [...call(part, 'querySelectorAll', isHeading)]))
    .slice(0, 10)
    .map((heading) => clean(shownText(heading), 200))
}

/** Returns what stands in an element but in its links, buttons and fields. */
function ownText(element: Element): string {
  return clean(without(element, `a, button, [role="button"], ${WRITTEN}`, shownText(element), 'innerText'), 600)
}

function partsBefore(form: Element): Element[] {
  const parts: Element[] = []
  const body = read(document, 'body')
  let node: Element | null = form
  for (let level = 0; level < 4 && node && node !== body; level++) {
    let before = read(node, 'previousElementSibling')
    for (let count = 0; count < 3 && before; count++) {
      if (isVisible(before)) parts.unshift(before)
      before = read(before, 'previousElementSibling')
    }
    node = parentOf(node)
  }
  return parts
}

/** Returns what an element stands in, also beyond the part of the page that another one keeps to itself. */
function parentOf(element: Element): Element | null {
  const root = call(element, 'getRootNode')
  return read(element, 'parentElement') ?? ('host' in root ? read(root, 'host') : null)
}
