/**
 * The controller that reads and works a page from within.
 *
 * This file and what it imports are sent to the page as one script, so they use nothing but `window`, `document` and what
 * every page has. There it runs in a world of its own: the page's scripts share the document with it, and can neither reach
 * nor replace what belongs to it. It is built anew for each document, so what a file here keeps belongs to one document.
 */
import { addressWithoutKeys } from '../../words/secrets-on-page.ts'
import type { ActionKind, AgentSnapshot, ExpectedView, PageError, PageMethod, PageMethods } from '../page-answers.ts'
import { enter, press } from './actions.ts'
import { pagePath, pageUrl } from './addresses.ts'
import { descriptorOf, isAsExpected, pressedBy } from './descriptor.ts'
import { elementWith, filled, isDisabled, isProtected, isTypeable, isVisible } from './elements.ts'
import { requestOf } from './forms.ts'
import { attribute, read } from './members.ts'
import { offeredLinks } from './offered-links.ts'
import type { Element, PageWindow } from './page-types.ts'
import { noteChoice } from './shown-sums.ts'
import { probe } from './sign-in-probe.ts'
import { readForAgent, readPage } from './snapshot.ts'

declare const window: PageWindow

const MAX_TYPE = 2000

/** The agent gets nothing of this document any more. */
let hasBarrier = false

const done = { ok: true } as const

type Controller = { readonly document: string } & {
  [Method in PageMethod]: (
    ...args: Parameters<PageMethods[Method]>
  ) => ReturnType<PageMethods[Method]> | { error: PageError }
}

export const controller: Controller = {
  document: window.crypto.getRandomValues(new BigUint64Array(1)).join(),
  snapshot,
  snapshotInternal: readPage,
  describe: answering((id: string, kind: ActionKind) => {
    const element = need(id)
    if (kind === 'type') needTypeable(element)
    return { descriptor: descriptorOf(element, kind) }
  }),
  links: () => ({ links: hasBarrier ? [] : offeredLinks(), path: pagePath() }),
  click: answering((id: string, expected?: ExpectedView) => {
    const element = need(id)
    const pressed = pressedBy(element)
    needUnchanged(pressed, expected)
    if (pressed.type === 'radio' || pressed.type === 'checkbox') noteChoice(pressed)
    press(element)
    return done
  }),
  type: answering((id: string, text: string, expected?: ExpectedView) => {
    const element = need(id)
    needUnchanged(element, expected)
    needTypeable(element)
    if (isProtected(element)) throw new Refusal('not_typeable')
    if (typeof text !== 'string' || text.length > MAX_TYPE) throw new Refusal('bad_text')
    enter(element, text)
    return done
  }),
  barrier() {
    hasBarrier = true
    return done
  },
  tavraClick: answering((id: string) => {
    press(need(id, true))
    return done
  }),
  submitInfo: answering((id: string) => ({ submit: requestOf(need(id, true), 'post') })),
  fill: answering((id: string, text: string) => {
    const element = need(id, true)
    needTypeable(element)
    filled.add(element)
    hasBarrier = true
    enter(element, text)
    return done
  }),
  probe,
}

function snapshot(more = 0): AgentSnapshot {
  if (!hasBarrier) return readForAgent(more)
  return {
    url: addressWithoutKeys(pageUrl()),
    path: pagePath(),
    title: '',
    headings: [],
    text: '',
    elements: [],
    truncated: false,
    signingIn: true,
  }
}

function need(id: string, isTavra = false): Element {
  if (hasBarrier && !isTavra) throw new Refusal('signing_in')
  const element = elementWith(id)
  if (!element || !read(element, 'isConnected')) throw new Refusal('not_found')
  if (!isVisible(element)) throw new Refusal('not_visible')
  if (isDisabled(element) || attribute(element, 'aria-disabled') === 'true') throw new Refusal('disabled')
  return element
}

function needTypeable(element: Element) {
  if (!isTypeable(element)) throw new Refusal('not_typeable')
}

function needUnchanged(element: Element, expected: ExpectedView | undefined) {
  if (expected && !isAsExpected(element, expected)) throw new Refusal('changed')
}

/** Refuses a call. `answering` turns it into the call's answer. */
class Refusal {
  error: PageError
  constructor(error: PageError) {
    this.error = error
  }
}

function answering<Args extends unknown[], Answer>(method: (...args: Args) => Answer) {
  return (...args: Args): Answer | { error: PageError } => {
    try {
      return method(...args)
    } catch (error) {
      if (error instanceof Refusal) return { error: error.error }
      throw error
    }
  }
}
