/** What is judged before an action: the element, what pressing it does, and what the page says about it. */
import { reveals, showsKeys } from '../../words/key-names.ts'
import type { ActionKind, ElementDescriptor, ExpectedView } from '../page-answers.ts'
import { linkOf, pagePath, pageUrl, reduced, scriptUrlsOf } from './addresses.ts'
import { isProtected } from './elements.ts'
import { formInfo, formOf, requestOf, sendingOf } from './forms.ts'
import { attribute, call, isTag, lower, read, tagOf } from './members.ts'
import { moneyOf } from './money.ts'
import { isByPeople } from './offered-links.ts'
import type { Element, PageWindow } from './page-types.ts'
import { textsOfPage } from './reading.ts'
import { clean, headingOver, labelOf } from './texts.ts'

declare const window: PageWindow

export function descriptorOf(asked: Element, kind: ActionKind): ElementDescriptor {
  const element = kind === 'click' ? pressedBy(asked) : asked
  // First, since it tells the page, whose scripts may change something then.
  const submit = kind === 'click' ? requestOf(element, 'post') : null
  const scriptUrls = scriptUrlsOf(element)
  return {
    ...viewOf(element),
    kind,
    tag: tagOf(element),
    type: lower(element, 'type'),
    role: lower(element, 'role'),
    href: reduced(linkOf(element)),
    pageUrl: pageUrl(),
    leadsHere: leadsHere(element),
    heading: headingOver(element),
    opens: call(element, 'matches', '[aria-expanded], [role="tab"][aria-selected], summary'),
    ...(isByPeople(element) && { isByPeople: true }),
    ...(kind === 'click' && isForKeys(element) && { showsKeys: true }),
    ...(scriptUrls.length > 0 && { scriptUrls }),
    submit,
    form: formInfo(element),
    field:
      kind === 'click'
        ? null
        : {
            type: lower(element, 'type') || 'text',
            autocomplete: lower(element, 'autocomplete'),
            name: clean(attribute(element, 'name') || attribute(element, 'id'), 60),
            protected: isProtected(element),
          },
    page: { path: pagePath() },
  }
}

function isForKeys(element: Element): boolean {
  const label = labelOf(element)
  if (!reveals(label)) return false
  const texts = textsOfPage()
  const at = texts.findIndex((text) => call(element, 'contains', text.element))
  return showsKeys(label, texts, at < 0 ? texts.length : at)
}

/** What may not change between the owner's yes and the action. */
function viewOf(element: Element): ExpectedView {
  const form = formOf(element)
  return {
    hrefFull: linkOf(element)?.href ?? requestOf(element, 'get')?.url ?? '',
    label: labelOf(element),
    formActionFull: (form && sendingOf(element, form).url?.href) || '',
    money: moneyOf(element),
  }
}

/** Whether the element still is what was judged and approved. */
export function isAsExpected(element: Element, expected: ExpectedView): boolean {
  const now = viewOf(element)
  return (
    now.label === expected.label &&
    now.hrefFull === expected.hrefFull &&
    now.formActionFull === expected.formActionFull &&
    (['amount', 'currency', 'recipient', 'ambiguous', 'isForOthers', 'pays'] as const).every(
      (name) => now.money[name] === expected.money?.[name],
    )
  )
}

/** A click within a button, or on the label of a field, presses that. */
export function pressedBy(element: Element): Element {
  const outer = call(element, 'closest', 'a[href], button, input, select, textarea, label')
  if (!outer || isTag(outer, 'a')) return element
  return isTag(outer, 'label') ? (read(outer, 'control') ?? element) : outer
}

function leadsHere(element: Element): boolean {
  const { href } = window.location
  const link = linkOf(element)
  if (!link) return requestOf(element, 'get')?.url.replace(/\?.*/, '') === href.replace(/[?#].*/, '')
  // Some sites keep the path of a page behind the "#".
  const isOtherView = /^#!?\//.test(link.hash) && link.hash !== window.location.hash
  return link.href.replace(/#.*/, '') === href.replace(/#.*/, '') && !isOtherView
}
