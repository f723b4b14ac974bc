/**
 * The parts of a page that the code here uses. The program around it runs in Node, whose types know no page.
 *
 * `window` and `document` are there for the whole script, since they are the arguments of the routine around it. A file that
 * uses one declares it.
 */

export interface PageWindow {
  readonly crypto: { getRandomValues(numbers: BigUint64Array): BigUint64Array }
  readonly location: { href: string; origin: string; pathname: string; hash: string }
  readonly Event: new (type: string, options: { bubbles: boolean }) => object
  readonly MouseEvent: new (type: string, options: { bubbles: boolean; cancelable: boolean }) => object
  readonly FormData: new (form: Element, button: Element) => Iterable<[string, string | { name: string }]>
  getComputedStyle(element: Element): {
    visibility: string
    display: string
    opacity: string
    textDecorationLine: string
    whiteSpace: string
  }
}

export interface PageDocument {
  readonly baseURI: string
  readonly body: Element | null
  readonly characterSet: string
  readonly documentElement: Element
  readonly title: string
  createElement(name: 'a'): Element & { href: string; search: string }
  getElementById(id: string): Element | null
  querySelector(selector: string): Element | null
  querySelectorAll(selector: string): Elements
}

export type Elements = Iterable<Element> & { readonly length: number }

/** An element, a text or a comment. */
export interface PageNode {
  readonly nodeType: number
  readonly data?: string
}

/** A part of the page that an element keeps to itself. */
export interface Shadow {
  readonly host: Element
  readonly childNodes: Iterable<PageNode>
  querySelectorAll(selector: string): Elements
}

/** Some members are there in some kinds of elements alone. */
export interface Element extends PageNode {
  readonly childNodes: Iterable<PageNode>
  readonly children: Elements
  readonly isConnected: boolean
  readonly parentElement: Element | null
  readonly tagName: string
  textContent: string
  readonly innerText?: string
  readonly isContentEditable?: boolean
  readonly form?: Element | null
  readonly labels?: Iterable<Element> | null
  readonly control?: Element | null
  readonly previousElementSibling: Element | null
  readonly shadowRoot: Shadow | null
  readonly contentDocument?: PageDocument | null
  readonly type?: string
  value?: string
  readonly defaultValue?: string
  readonly checked?: boolean
  readonly defaultChecked?: boolean
  readonly defaultSelected?: boolean
  readonly selectedOptions?: Elements
  readonly maxLength?: number
  readonly action?: string
  readonly method?: string
  readonly enctype?: string
  readonly formAction?: string
  readonly formMethod?: string
  readonly formEnctype?: string
  readonly elements?: Elements
  click?(): void
  focus?(): void
  closest(selector: string): Element | null
  contains(other: Element): boolean
  compareDocumentPosition(other: Element): number
  dispatchEvent(event: object): boolean
  getAttribute(name: string): string | null
  getAttributeNames(): string[]
  getRootNode(): Shadow | PageDocument
  getBoundingClientRect(): { width: number; height: number }
  matches(selector: string): boolean
  querySelector(selector: string): Element | null
  querySelectorAll(selector: string): Elements
  setAttribute(name: string, value: string): void
}
