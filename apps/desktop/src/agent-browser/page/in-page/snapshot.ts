/** The page as the agent reads it: its text, and a list of what can be pressed or filled in. */
import type { PageElement, PageSnapshot } from '../page-answers.ts'
import { linkOf, pagePath, pageUrl, reduced } from './addresses.ts'
import { forgetGone, idOf, isDisabled, isProtected, isVisible } from './elements.ts'
import { call, isTag, lower, read, tagOf } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { clean, cut, isWritten, labelOf, MAX_LABEL, pageHeadings, shownText } from './texts.ts'

declare const document: PageDocument

const MAX_TEXT = 20_000
const MAX_ELEMENTS = 300
/** No honest page has a longer one. But a link can hold a whole file. */
const MAX_ADDRESS = 2048

const COUNTED = 'a[href], button, input, select, textarea'
const ROLES = ['button', 'link', 'tab', 'menuitem', 'checkbox'].map((role) => `[role="${role}"]`)
const INTERACTIVE = [COUNTED, ...ROLES, '[contenteditable=""]', '[contenteditable="true"]'].join()

export function readPage(): PageSnapshot {
  forgetGone()
  const body = read(document, 'body')
  return {
    url: pageUrl(),
    path: pagePath(),
    title: clean(read(document, 'title'), 200),
    headings: pageHeadings(),
    text: body ? cut(shownText(body), MAX_TEXT) : '',
    elements: interactiveElements(MAX_ELEMENTS).map(entryOf),
    truncated: call(document, 'querySelectorAll', COUNTED).length > MAX_ELEMENTS,
  }
}

function interactiveElements(limit: number): Element[] {
  const found: Element[] = []
  for (const element of call(document, 'querySelectorAll', INTERACTIVE)) {
    if (found.length === limit) break
    if (lower(element, 'type') !== 'hidden' && isVisible(element)) found.push(element)
  }
  return found
}

function entryOf(element: Element): PageElement {
  const entry: PageElement = { id: idOf(element), tag: tagOf(element), label: labelOf(element) }
  const type = lower(element, 'type')
  const role = lower(element, 'role')
  if (type) entry.type = cut(type, MAX_LABEL)
  if (role) entry.role = cut(role, MAX_LABEL)
  if (call(element, 'matches', 'a[href]')) entry.href = cut(reduced(linkOf(element)), MAX_ADDRESS)
  if (isDisabled(element)) entry.disabled = true

  if (isTag(element, 'select')) {
    const [selected] = element.selectedOptions!
    entry.value = clean(selected?.textContent ?? '')
  }
  if (!isTag(element, 'input', 'textarea')) {
    if (!isTag(element, 'select') && isWritten(element) && !isProtected(element)) {
      entry.value = clean(shownText(element), 200)
    }
    return entry
  }
  const isSecret = isProtected(element)
  if (isSecret) entry.protected = true
  if (type === 'checkbox' || type === 'radio') entry.checked = element.checked!
  else if (!isSecret) entry.value = clean(element.value!, 200)
  return entry
}
