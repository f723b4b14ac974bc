/** The page as the agent reads it: its text, and a list of what can be pressed or filled in. */
import type { PageText } from '../../words/key-names.ts'
import { HIDDEN, secretsIn } from '../../words/secrets-on-page.ts'
import type { AgentSnapshot, PageElement, PageSnapshot } from '../page-answers.ts'
import { linkOf, pagePath, pageUrl, reduced } from './addresses.ts'
import { forgetGone, idOf, isDisabled, isProtected, isVisible } from './elements.ts'
import { attribute, call, isTag, lower, read, tagOf } from './members.ts'
import type { Element, PageDocument, PageWindow } from './page-types.ts'
import { joined, textsOfPage } from './reading.ts'
import {
  clean,
  cut,
  cutShown,
  isWritten,
  labelOf,
  MAX_LABEL,
  pageHeadings,
  shownText,
  withHidden,
  withOverhang,
} from './texts.ts'

declare const window: PageWindow
declare const document: PageDocument

/**
 * Limits for one reading. `cutShown` adds the overhang to the limit on the text, but the count of
 * elements stays the same.
 */
const MAX_TEXT = 20_000
const MAX_ELEMENTS = 300
/** No honest page has a longer one. But a link can hold a whole file. */
const MAX_ADDRESS = 2048

const COUNTED = 'a[href], button, input, select, textarea'
const ROLES = ['button', 'link', 'tab', 'menuitem', 'checkbox'].map((role) => `[role="${role}"]`)
/**
 * One joined selector finds an element once, in page order, even if it fits several parts, such as
 * a button with the role "tab".
 */
const INTERACTIVE = [COUNTED, ...ROLES, '[contenteditable=""]', '[contenteditable="true"]'].join()

/** Returns the page as it is, which isn't for the agent. */
export function readPage(): PageSnapshot {
  const text = joined(textsOfPage(), ({ text }) => text)
  // Nothing is hidden here: each entry is made just as it is, so this result must stay away from
  // the agent.
  return pageWith({ title: read(document, 'title'), text }, (_element, look) => look())
}

/** Returns the page without the keys and passwords on it. With `more`, `whole` goes on where the texts are cut. */
export function readForAgent(more: number): AgentSnapshot {
  // The texts are read once, so that the search for secrets, the shown text and the places in
  // `found` all rest on the same objects.
  const texts = textsOfPage()
  const title: PageText = { kind: 'hint', text: read(document, 'title'), name: '' }
  const address: PageText = { kind: 'address', text: window.location.pathname, name: '' }
  const language = attribute(read(document, 'documentElement'), 'lang')
  const secrets = secretsIn([address, title, ...texts], `${title.text} ${address.text}`, language)
  // Secrets have to be out of the text by now, since `pageWith` only cuts it with `cutShown`,
  // which hides nothing.
  const shown = { title: secrets.textOf(title), text: joined(texts, secrets.textOf) }
  const found = texts
    .map((each) => ({ element: each.element, hidden: secrets.hiddenIn(each) }))
    .filter(({ hidden }) => hidden.length > 0)

  /** What stands in an element, or in its label, may also be what it is called or what it holds. */
  function withoutOwn<Result>(element: Element, look: () => Result): Result {
    const places = [element, ...(element.labels ?? [])]
    // An element contains itself too, so a secret right in the button or its label counts as its
    // own.
    const own = found.filter((each) => places.some((place) => call(place, 'contains', each.element)))
    const hidden = own.flatMap((each) => each.hidden)
    if (hidden.length === 0) return look()
    // This takes the place of the outer hiding until `look` is done, so it has to call
    // `secrets.hide` itself. The element's own secrets go first: with "abc" among them, a label
    // "abc def" keeps only " def" behind the mark.
    return withHidden(
      (text) => secrets.hide(hidden.reduce((rest, secret) => rest.replaceAll(secret, HIDDEN), text)),
      look,
    )
  }
  // `pageWith` puts in the address as it is, so the hidden one must come after the spread to
  // replace it.
  const look = () => ({ ...pageWith(shown, withoutOwn), url: secrets.hideInAddress(pageUrl()) })
  // With `more` at 5000 the page is gone through twice: `text` ends at 20,000 characters, and
  // `whole.text` at 25,000. Both runs are inside the hiding.
  return withHidden(secrets.hide, () => (more > 0 ? { ...look(), whole: withOverhang(more, look) } : look()))
}

function pageWith(
  { title, text }: Pick<PageSnapshot, 'title' | 'text'>,
  lookAt: <Result>(element: Element, look: () => Result) => Result,
): PageSnapshot {
  forgetGone()
  return {
    url: pageUrl(),
    path: pagePath(),
    title: clean(title, 200),
    headings: pageHeadings(),
    text: cutShown(text, MAX_TEXT),
    elements: interactiveElements(MAX_ELEMENTS).map((element) => lookAt(element, () => entryOf(element))),
    truncated: call(document, 'querySelectorAll', COUNTED).length > MAX_ELEMENTS,
  }
}

function interactiveElements(limit: number): Element[] {
  const found: Element[] = []
  for (const element of call(document, 'querySelectorAll', INTERACTIVE)) {
    // Checked before the next element is looked at, so no visibility is worked out beyond the
    // limit.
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
    // Only the first chosen option is told. Where none is chosen, the value is empty.
    const [selected] = element.selectedOptions!
    entry.value = clean(selected?.textContent ?? '')
  }
  if (!isTag(element, 'input', 'textarea')) {
    // What remains here is editable text. A select has its value already, and protected text gets
    // none.
    if (!isTag(element, 'select') && isWritten(element) && !isProtected(element)) {
      entry.value = clean(shownText(element), 200)
    }
    return entry
  }
  const isSecret = isProtected(element)
  if (isSecret) entry.protected = true
  // A checkbox or radio button tells its state instead of its value. A protected field is marked,
  // and its value is left out altogether, not just masked.
  if (type === 'checkbox' || type === 'radio') entry.checked = element.checked!
  else if (!isSecret) entry.value = clean(element.value!, 200)
  return entry
}
