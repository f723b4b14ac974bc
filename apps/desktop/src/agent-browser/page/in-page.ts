/**
 * The controller that reads and works a page from within.
 *
 * It is sent to the page as text, so it uses nothing but its arguments and what every page has. There it runs in a world of
 * its own: the page's scripts share the document with it, and can neither reach nor replace what belongs to it.
 *
 * The document itself can deceive. The fields of a form, and some elements of a document, stand in the place of members
 * with the same name. So members are read by `read` and `call` wherever an element may be a form.
 */
import type {
  ActionKind,
  ElementDescriptor,
  ExpectedView,
  FormSummary,
  Money,
  PageElement,
  PageError,
  PageProbe,
  PageSnapshot,
  SubmitRequest,
} from './page-answers.ts'

/** The parts of a page that the code here uses. The program around it runs in Node, whose types know no page. */
interface PageDocument {
  readonly baseURI: string
  readonly body: Element | null
  readonly characterSet: string
  readonly title: string
  createElement(name: 'a'): Element & { href: string; search: string }
  getElementById(id: string): Element | null
  querySelector(selector: string): Element | null
  querySelectorAll(selector: string): Elements
}

type Elements = Iterable<Element> & { readonly length: number }

/** A part of the page that an element keeps to itself. */
interface Shadow {
  readonly host: Element
  querySelectorAll(selector: string): Elements
}

/** Some members are there in some kinds of elements alone. */
interface Element {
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
  readonly type?: string
  value?: string
  readonly checked?: boolean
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
  compareDocumentPosition(other: Element): number
  dispatchEvent(event: object): boolean
  getAttribute(name: string): string | null
  getRootNode(): Shadow | PageDocument
  getBoundingClientRect(): { width: number; height: number }
  matches(selector: string): boolean
  querySelector(selector: string): Element | null
  querySelectorAll(selector: string): Elements
  setAttribute(name: string, value: string): void
}

type Method = (...args: never[]) => unknown
type ArgumentsOf<Member> = NonNullable<Member> extends (...args: infer Arguments) => unknown ? Arguments : never
type ResultOf<Member> = NonNullable<Member> extends (...args: never[]) => infer Result ? Result : never

interface PageWindow {
  readonly crypto: { getRandomValues(numbers: BigUint64Array): BigUint64Array }
  readonly location: { href: string; origin: string; pathname: string; hash: string }
  readonly Event: new (type: string, options: { bubbles: boolean }) => object
  readonly MouseEvent: new (type: string, options: { bubbles: boolean; cancelable: boolean }) => object
  readonly FormData: new (form: Element, button: Element) => Iterable<[string, string | { name: string }]>
  getComputedStyle(element: Element): { visibility: string; display: string; opacity: string }
}

export function tavraPageController(window: PageWindow, document: PageDocument) {
  const MAX_TEXT = 20_000
  const MAX_ELEMENTS = 300
  const MAX_LABEL = 120
  const MAX_TYPE = 2000
  /** No honest page has a longer one. But a link can hold a whole file. */
  const MAX_ADDRESS = 2048

  const COUNTED = 'a[href], button, input, select, textarea'
  const ROLES = ['button', 'link', 'tab', 'menuitem', 'checkbox'].map((role) => `[role="${role}"]`)
  const INTERACTIVE = [COUNTED, ...ROLES, '[contenteditable=""]', '[contenteditable="true"]'].join()

  const SENSITIVE_NAME = /pass|pwd|secret|token|otp|cvv|cvc|card|ssn|tfn|pin\b/i
  const SENSITIVE_HINT = /current-password|new-password|one-time-code|cc-/
  const CODE_NAME = /otp|totp|2fa|mfa|verification|authenticator|security.?code|auth.?code/i
  /** In a field's name, hint or label. */
  const USER_NAME =
    /user|e.?mail|correo|login|account|konto|cuenta|compte|kennung|benutzer|kund|identif|utilisateur|usu[aá]rio|utente|gebruiker|anv[aä]ndar|bruger|bruker|member|nummer|n[uú]mero|number|u[zż]ytkownik|u[zž]ivatel|kullan[iı]c[iı]|логин|почт|пользовател|ユーザ|メール|会員|ログイン|用户|用戶|账号|帳號|邮箱|手机|아이디|이메일|البريد|משתמש/i
  /** Such a button shows the password, or helps who has forgotten it. */
  const PASSWORD_BUTTON =
    /pass|kennwort|contrase|senha|wachtwoord|l[oö]senord|adgangskode|salasana|has[lł]|heslo|jelsz|parol|[sş]ifre|парол|パスワード|密码|密碼|비밀번호|سر|סיסמ|^(?:show|hide|anzeigen|afficher|voir|mostrar|ver|mostra|toon|visa|vis|表示|显示|보기)$/i
  const CAPTCHA_SRC = /recaptcha|hcaptcha|turnstile|arkoselabs|funcaptcha|geetest|challenges\.cloudflare\.com/i
  const CAPTCHA_WIDGET = '.g-recaptcha, .h-captcha, .cf-turnstile, [data-sitekey]'
  const SIGN = String.raw`A\$|AU\$|US\$|NZ\$|CA\$|\$|€|£|¥`
  const CODE = 'AUD|USD|EUR|GBP|NZD|CAD|JPY'
  /** With all that may belong to it, readable or not: no part of "1 234,56" or "5-10" counts as an amount. */
  const NUMBER = String.raw`\d+(?:\s\d{3}(?!\w))*(?:[^\w\s$€£¥]\d+)*`
  const MONEY = new RegExp(
    String.raw`(?:(${SIGN}|\b(?:${CODE}))\s?)?(${NUMBER})(?:\s?(${SIGN}|(?:${CODE})\b)(?!\d))?`,
    'g',
  )
  /** Either number could be the amount, as in "3 EUR 12". */
  const DOUBTFUL = new RegExp(String.raw`\d(\s?)(?:${SIGN}|${CODE})\1\d`)
  const RECIPIENT = /(?:\bto|recipient|payee|beneficiary)[:\s]+([A-Z][\p{L}\d .'&-]{1,40})/u

  const elements = new Map<string, Element>()
  const ids = new WeakMap<Element, string>()
  const filled = new WeakSet<Element>()
  let nextId = 1
  /** The agent gets nothing of this document any more. */
  let hasBarrier = false

  /** Reads a member as the browser defines it, whatever the page has put in its place. */
  function read<Node extends object, Name extends keyof Node>(node: Node, name: Name): Node[Name] {
    return Reflect.get(Object.getPrototypeOf(node), name, node)
  }

  function call<Node extends object, Name extends keyof Node>(
    node: Node,
    name: Name,
    ...args: ArgumentsOf<Node[Name]>
  ) {
    return Reflect.apply(read(node, name) as Method, node, args) as ResultOf<Node[Name]>
  }

  const attribute = (element: Element, name: string) => call(element, 'getAttribute', name) ?? ''
  const lower = (element: Element, name: string) => attribute(element, name).toLowerCase()
  const tagOf = (element: Element) => read(element, 'tagName').toLowerCase()
  const isTag = (element: Element, ...tags: string[]) => tags.includes(tagOf(element))
  const namesOf = (element: Element) => `${attribute(element, 'name')} ${attribute(element, 'id')}`
  const clean = (text: string, limit = MAX_LABEL) => text.replace(/\s+/g, ' ').trim().slice(0, limit)
  const shownText = (element: Element) => read(element, 'innerText') ?? read(element, 'textContent')
  const pageUrl = () => window.location.origin + window.location.pathname
  /** Some sites keep the path of a page behind the "#". */
  const pagePath = () => window.location.pathname + (/^#!?(\/[^?]*)/.exec(window.location.hash)?.[1] ?? '')

  function resolve(address: string): URL | null {
    return URL.parse(address, read(document, 'baseURI'))
  }

  /** Without the query, which may hold a secret. */
  function reduced(url: URL | null): string {
    if (!url) return ''
    // Addresses of mail, for example, have no origin.
    return (url.origin === 'null' ? url.protocol : url.origin) + url.pathname
  }

  function isVisible(element: Element): boolean {
    if (!read(element, 'isConnected')) return false
    const { width, height } = call(element, 'getBoundingClientRect')
    if (width <= 0 || height <= 0) return false
    const { visibility, display, opacity } = window.getComputedStyle(element)
    return visibility !== 'hidden' && display !== 'none' && Number(opacity) !== 0
  }

  const isDisabled = (element: Element) => call(element, 'matches', ':disabled')
  const isLink = (element: Element) => call(element, 'matches', 'a[href]')

  /** Whoever clicks something within a link follows the link. */
  function linkOf(element: Element): URL | null {
    const link = call(element, 'closest', 'a[href]')
    return link && resolve(attribute(link, 'href'))
  }

  function isProtected(element: Element): boolean {
    if (filled.has(element)) return true
    if (!isTag(element, 'input', 'textarea')) return false
    return (
      lower(element, 'type') === 'password' ||
      SENSITIVE_HINT.test(lower(element, 'autocomplete')) ||
      SENSITIVE_NAME.test(namesOf(element))
    )
  }

  function isTypeable(element: Element): boolean {
    if (isTag(element, 'textarea')) return true
    if (!isTag(element, 'input')) return read(element, 'isContentEditable') === true
    const others = ['checkbox', 'radio', 'submit', 'button', 'reset', 'file', 'image', 'hidden', 'range', 'color']
    return !others.includes(element.type!)
  }

  const WRITTEN = 'textarea, select, [contenteditable=""], [contenteditable="true"]'
  /** What stands in it was written or chosen there, and is no name but perhaps a secret. */
  const isWritten = (element: Element) =>
    isTag(element, 'textarea', 'select') || read(element, 'isContentEditable') === true

  /** The text of what names an element, without what was written in it. */
  function namingText(element: Element | null): string {
    if (!element || isWritten(element)) return ''
    return without(element, WRITTEN, read(element, 'textContent'), 'textContent')
  }

  function without(element: Element, parts: string, text: string, member: 'innerText' | 'textContent'): string {
    let rest = text
    for (const part of call(element, 'querySelectorAll', parts)) {
      const own = read(part, member)
      if (own) rest = rest.replace(own, () => ' ')
    }
    return rest
  }

  function labelOf(element: Element): string {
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

  function idOf(element: Element): string {
    const id = ids.get(element) ?? `e${nextId++}`
    ids.set(element, id)
    elements.set(id, element)
    return id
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
    if (type) entry.type = type.slice(0, MAX_LABEL)
    if (role) entry.role = role.slice(0, MAX_LABEL)
    if (isLink(element)) entry.href = reduced(linkOf(element)).slice(0, MAX_ADDRESS)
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

  function headings(): string[] {
    const shown = (selector: string) => [...call(document, 'querySelectorAll', selector)].filter(isVisible)
    const main = shown('h1, [role="heading"][aria-level="1"]')
    const dialogs = shown('dialog[open], [role="dialog"], [role="alertdialog"]')
    const inDialogs = dialogs.flatMap((dialog) => [...call(dialog, 'querySelectorAll', 'h1, h2, h3, [role="heading"]')])
    const all = [...(main.length > 0 ? main : shown('h2, [role="heading"]').slice(0, 1)), ...inDialogs]
    return all.slice(0, 10).map((heading) => clean(shownText(heading), 200))
  }

  const FOLLOWS = 4
  const isBefore = (one: Element, other: Element) => (call(one, 'compareDocumentPosition', other) & FOLLOWS) !== 0

  /** Returns what the part of the page is about in which an element stands, and then the page. */
  function headingOver(element: Element): string {
    const all = [...call(document, 'querySelectorAll', 'h1, h2, h3, h4, h5, h6, [role="heading"]')]
    const nearest = all.findLast((heading) => isBefore(heading, element) && isVisible(heading))
    const both = [nearest ? clean(shownText(nearest), 200) : '', ...headings().slice(0, 1)]
    return [...new Set(both)].filter(Boolean).join(' – ')
  }

  function snapshotInternal(): PageSnapshot {
    for (const [id, element] of elements) if (!read(element, 'isConnected')) elements.delete(id)
    const body = read(document, 'body')
    return {
      url: pageUrl(),
      path: pagePath(),
      title: clean(read(document, 'title'), 200),
      headings: headings(),
      text: body ? shownText(body).slice(0, MAX_TEXT) : '',
      elements: interactiveElements(MAX_ELEMENTS).map(entryOf),
      truncated: call(document, 'querySelectorAll', COUNTED).length > MAX_ELEMENTS,
    }
  }

  function snapshot(): PageSnapshot {
    if (!hasBarrier) return snapshotInternal()
    return {
      url: pageUrl(),
      path: pagePath(),
      title: '',
      headings: [],
      text: '',
      elements: [],
      truncated: false,
      signingIn: true,
    }
  }

  /** A field or button can belong to a form that it doesn't stand in. */
  const formOf = (element: Element) => read(element, 'form') ?? call(element, 'closest', 'form')

  const isSubmitButton = (element: Element) =>
    isTag(element, 'button', 'input') && ['submit', 'image'].includes(element.type!)

  /** Returns what stands in an element but in its links, buttons and fields. */
  function ownText(element: Element): string {
    return clean(without(element, `a, button, [role="button"], ${WRITTEN}`, shownText(element), 'innerText'), 600)
  }

  /** Returns what a form says of itself. Its heading often stands right before it, or before what it stands in. */
  function aboutOf(element: Element): string {
    const form = formOf(element) ?? element
    // A longer text before it tells of other things.
    const before = partsBefore(form).map(ownText)
    const texts = [...before.filter((text) => text.length <= 200), isTag(form, 'form') ? ownText(form) : '']
    return texts.filter(Boolean).join('\n')
  }

  /** Returns what an element stands in, also beyond the part of the page that another one keeps to itself. */
  function parentOf(element: Element): Element | null {
    const root = call(element, 'getRootNode')
    return read(element, 'parentElement') ?? ('host' in root ? read(root, 'host') : null)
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

  /** Returns the headings in a form, and the ones right before it. */
  function headingsOf(element: Element): string[] {
    const form = formOf(element) ?? element
    const isHeading = 'h1, h2, h3, h4, h5, h6, legend, [role="heading"]'
    return [...partsBefore(form), form]
      .flatMap((part) => (call(part, 'matches', isHeading) ? [part] : [...call(part, 'querySelectorAll', isHeading)]))
      .slice(0, 10)
      .map((heading) => clean(shownText(heading), 200))
  }

  /** Returns where and how the form is sent. Its button can have a say of its own in each. */
  function sendingOf(element: Element, form: Element) {
    const isButton = isSubmitButton(element)
    const hasAddress = isButton && call(element, 'matches', '[formaction]')
    return {
      // The browser takes the document's own address where there is none.
      url: resolve(hasAddress ? read(element, 'formAction')! : read(form, 'action')!),
      method: (isButton && read(element, 'formMethod')) || read(form, 'method')!,
      encoding: (isButton && read(element, 'formEnctype')) || read(form, 'enctype')!,
    }
  }

  function formInfo(element: Element): FormSummary | null {
    const form = formOf(element)
    if (!form) return null
    const { url, method } = sendingOf(element, form)
    const others = ['hidden', 'submit', 'button', 'reset', 'image']
    const isField = (element: Element) =>
      isTag(element, 'input', 'select', 'textarea') && !others.includes(element.type!)
    const fields = [...read(form, 'elements')!].filter(isField)
    const hints = fields.map((field) => lower(field, 'autocomplete'))
    return {
      fieldCount: fields.length,
      passwordCount: fields.filter(({ type }) => type === 'password').length,
      hasNewPassword: hints.some((hint) => hint.includes('new-password')),
      hasPayment:
        hints.some((hint) => /(^|\s)cc-/.test(hint)) ||
        fields.some((field) => /card.?number|cvv|cvc/i.test(namesOf(field))),
      // With a user code, somebody else's device gets into the account.
      hasOneTimeCode:
        hints.some((hint) => hint.includes('one-time-code')) ||
        fields.some((field) => /user.?code|device.?code/i.test(namesOf(field))),
      action: url?.pathname ?? '',
      method,
    }
  }

  function moneyScope(element: Element): Element {
    const form = formOf(element)
    if (form) return form
    const body = read(document, 'body')
    const parent = read(element, 'parentElement')
    let scope = parent
    for (let level = 0; level < 3 && scope && scope !== body; level++) {
      if (clean(shownText(scope), 600)) return scope
      scope = read(scope, 'parentElement')
    }
    return parent ?? element
  }

  /** Returns null for what isn't plainly written in the English or the continental way. */
  function amountOf(text: string): string | null {
    const plain = /^(\d+|[1-9]\d{0,2}(?:,\d{3})+)(?:\.(\d{1,2}))?$/
    const swapped = text.replace(/[.,]/g, (mark) => (mark === '.' ? ',' : '.'))
    const [, whole, cents = ''] = plain.exec(text) ?? plain.exec(swapped) ?? []
    return whole ? `${whole.replaceAll(',', '')}.${cents.padEnd(2, '0')}` : null
  }

  function moneyOf(element: Element): Money {
    const scope = moneyScope(element)
    const text = clean(shownText(scope), 600)
    const inputs = [...call(scope, 'querySelectorAll', 'input')]
    const valueIn = (field: Element, name: string) => (isTag(field, 'input') ? field.value! : attribute(field, name))

    const amounts = [...call(scope, 'querySelectorAll', '[data-amount]')]
    amounts.push(...inputs.filter((input) => /amount|total|price/i.test(attribute(input, 'name'))))
    const texts = [labelOf(element), text, ...amounts.map((field) => valueIn(field, 'data-amount'))]
    const found = new Map<string, { amount: string | null; currency: string }>()
    for (const [, before, number, after] of texts.flatMap((each) => [...each.matchAll(MONEY)])) {
      const currency = before ?? after
      const amount = amountOf(number!)
      if (currency) found.set(`${currency} ${amount}`, { amount, currency })
    }
    const isDoubtful = texts.some((each) => DOUBTFUL.test(each))

    const payee = [...call(scope, 'querySelectorAll', 'input, [data-recipient]')].find(
      (field) =>
        call(field, 'matches', '[data-recipient]') || /recipient|payee|beneficiary/i.test(attribute(field, 'name')),
    )
    const named = payee ? valueIn(payee, 'data-recipient') : (RECIPIENT.exec(text)?.[1] ?? '')
    const recipient = clean(named, 60) || null
    const [only] = found.values()
    if (only?.amount && found.size === 1 && !isDoubtful) return { ...only, recipient }
    return { amount: null, currency: null, recipient, ambiguous: found.size > 1 }
  }

  /** Returns exactly what the browser will send when this button is pressed, or null where that can't be known. */
  function requestOf(element: Element, method: 'get' | 'post'): SubmitRequest | null {
    const form = formOf(element)
    if (!form || !isSubmitButton(element)) return null
    const { url, encoding, ...sending } = sendingOf(element, form)
    if (!url || sending.method !== method) return null
    if (method === 'post' && encoding !== 'application/x-www-form-urlencoded') return null

    const entries: [string, string][] = []
    for (const [name, value] of new window.FormData(form, element)) {
      // A file. Where none is chosen, its name is empty, and that is what is sent.
      if (typeof value !== 'string' && value.name) return null
      entries.push([asSent(name), asSent(typeof value === 'string' ? value : '')])
    }
    const text = inCharset(form, new URLSearchParams(entries).toString())
    if (text === null) return null
    if (method === 'post') return { method: 'POST', url: url.href, body: text }
    return { method: 'GET', url: `${url.href.replace(/[?#].*/, '')}?${text}`, body: '' }
  }

  const asSent = (text: string) => text.replace(/\r\n|\r|\n/g, '\r\n')

  /** Browsers send a form in the character set of its page. Only a link tells how a page writes text in an old one. */
  function inCharset(form: Element, body: string): string | null {
    const asked = attribute(form, 'accept-charset')
    const isForeign = /%[89A-F]/.test(body)
    if (!isForeign || /^utf-?(8|16)/i.test(asked || read(document, 'characterSet'))) return body
    if (asked) return null
    const link = call(document, 'createElement', 'a')
    return body.replace(/(?:%[89A-F][0-9A-F])+/g, (letters) => {
      link.href = `?${decodeURIComponent(letters)}`
      return link.search.slice(1).replace(/[^\w*.%-]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
    })
  }

  /** A click within a button, or on the label of a field, presses that. */
  function pressedBy(element: Element): Element {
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

  function descriptorOf(asked: Element, kind: ActionKind): ElementDescriptor {
    const element = kind === 'click' ? pressedBy(asked) : asked
    // First, since it tells the page, whose scripts may change something then.
    const submit = kind === 'click' ? requestOf(element, 'post') : null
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

  /** Refuses a call. `answering` turns it into the call's answer. */
  class Refusal {
    error: PageError
    constructor(error: PageError) {
      this.error = error
    }
  }

  function need(id: string, isTavra = false): Element {
    if (hasBarrier && !isTavra) throw new Refusal('signing_in')
    const element = elements.get(id)
    if (!element || !read(element, 'isConnected')) throw new Refusal('not_found')
    if (!isVisible(element)) throw new Refusal('not_visible')
    if (isDisabled(element) || attribute(element, 'aria-disabled') === 'true') throw new Refusal('disabled')
    return element
  }

  function needTypeable(element: Element) {
    if (!isTypeable(element)) throw new Refusal('not_typeable')
  }

  function needUnchanged(element: Element, expected: ExpectedView | undefined) {
    if (!expected) return
    const now = viewOf(element)
    const isSame =
      now.label === expected.label &&
      now.hrefFull === expected.hrefFull &&
      now.formActionFull === expected.formActionFull &&
      (['amount', 'currency', 'recipient', 'ambiguous'] as const).every(
        (name) => now.money[name] === expected.money?.[name],
      )
    if (!isSame) throw new Refusal('changed')
  }

  function press(element: Element) {
    // No new window ever opens, so the link leads on in this one.
    const link = call(element, 'closest', 'a[target="_blank" i]')
    if (link) call(link, 'setAttribute', 'target', '_self')
    if (read(element, 'click')) return call(element, 'click')
    // A link in a drawing has no click of its own.
    call(element, 'dispatchEvent', new window.MouseEvent('click', { bubbles: true, cancelable: true }))
  }

  function enter(element: Element, text: string) {
    if (read(element, 'focus')) call(element, 'focus')
    const isField = isTag(element, 'input', 'textarea')
    // A page can put a setter of its own before the browser's.
    Reflect.set(Object.getPrototypeOf(element), isField ? 'value' : 'textContent', text, element)
    const events = isField ? ['input', 'change'] : ['input']
    for (const type of events) call(element, 'dispatchEvent', new window.Event(type, { bubbles: true }))
  }

  /** Sign-in forms often stand in a part of the page that an element keeps to itself. */
  function allInputs(root: Shadow | PageDocument): Element[] {
    const inputs = [...call(root, 'querySelectorAll', 'input')]
    for (const element of call(root, 'querySelectorAll', '*')) {
      const shadow = read(element, 'shadowRoot')
      if (shadow) inputs.push(...allInputs(shadow))
    }
    return inputs
  }

  function probe(): PageProbe {
    const inputs = allInputs(document).filter(isVisible)
    const scopeOf = (field: Element) => read(field, 'form') ?? call(field, 'getRootNode')

    function submitIdFor(field: Element): string | null {
      const buttons = call(scopeOf(field), 'querySelectorAll', 'button, input[type="submit"]')
      const isSubmit = (button: Element) =>
        !['button', 'reset'].includes(lower(button, 'type')) && isVisible(button) && !isDisabled(button)
      /** The higher, the less it looks like the one that sends the form. */
      function doubt(button: Element): number {
        const isToggle = call(button, 'matches', '[aria-pressed], [aria-controls]')
        const isUnsaid = lower(button, 'type') !== 'submit'
        return (
          (isToggle || PASSWORD_BUTTON.test(labelOf(button)) ? 4 : 0) +
          (isBefore(field, button) ? 0 : 2) +
          (isUnsaid ? 1 : 0)
        )
      }
      const [button] = [...buttons].filter(isSubmit).sort((one, other) => doubt(one) - doubt(other))
      return button ? idOf(button) : null
    }

    const isPlain = (input: Element) => ['text', 'email', 'tel', ''].includes(lower(input, 'type'))
    const isForUserName = (input: Element) =>
      /user|email|login|mail/i.test(`${namesOf(input)} ${attribute(input, 'autocomplete')}`)
    const saysUserName = (input: Element) =>
      lower(input, 'type') === 'email' ||
      USER_NAME.test(`${namesOf(input)} ${attribute(input, 'autocomplete')} ${labelOf(input)}`)

    function userNameFor(password: Element): Element | undefined {
      const isCandidate = (input: Element) => input !== password && isPlain(input) && isVisible(input)
      const candidates = [...call(scopeOf(password), 'querySelectorAll', 'input')].filter(isCandidate)
      return candidates.find(isForUserName) ?? candidates.find(saysUserName) ?? candidates[0]
    }

    function isCode(input: Element): boolean {
      if (!isTypeable(input)) return false
      if (lower(input, 'autocomplete').includes('one-time-code')) return true
      if (input.type === 'password' || input.maxLength! > 8) return false
      return CODE_NAME.test(`${namesOf(input)} ${labelOf(input)}`)
    }

    /** Where a page can also make a new account, that form is another one. */
    function isForNewAccount(password: Element): boolean {
      const form = formInfo(password)
      return lower(password, 'autocomplete').includes('new-password') || (form?.passwordCount ?? 0) > 1
    }

    const passwords = inputs.filter(({ type }) => type === 'password')
    const unfilled = passwords.filter((input) => !filled.has(input))
    const password = unfilled.find((input) => !isForNewAccount(input)) ?? unfilled[0] ?? passwords[0]
    const passwordsUser = password && userNameFor(password)
    const code = inputs.find(isCode)
    const isCertain = (input: Element) => /(?:^|\s)username(?:\s|$)/.test(lower(input, 'autocomplete'))
    const plain = password || code ? [] : inputs.filter(isPlain)
    const userName = plain.find(isCertain) ?? plain.find(isForUserName)
    const asked = (input: Element | undefined) =>
      input ? { inputId: idOf(input), submitId: submitIdFor(input), filled: filled.has(input) } : null
    const field = password ?? code ?? userName
    const frames = [...call(document, 'querySelectorAll', 'iframe[src]')]
    return {
      login: password
        ? {
            passwordId: idOf(password),
            usernameId: passwordsUser ? idOf(passwordsUser) : null,
            hasUserName:
              !!passwordsUser && saysUserName(passwordsUser) && call(passwordsUser, 'matches', ':read-write'),
            submitId: submitIdFor(password),
            passwordFilled: filled.has(password),
          }
        : null,
      otp: asked(code),
      userName: userName ? { ...asked(userName)!, isCertain: isCertain(userName) } : null,
      about: field ? aboutOf(field) : '',
      headings: field ? headingsOf(field) : [],
      captcha:
        frames.some((frame) => CAPTCHA_SRC.test(attribute(frame, 'src'))) ||
        call(document, 'querySelector', CAPTCHA_WIDGET) !== null,
    }
  }

  /** Turns a refusal into an answer. */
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

  const done = { ok: true } as const

  return {
    document: window.crypto.getRandomValues(new BigUint64Array(1)).join(),
    snapshot,
    snapshotInternal,
    describe: answering((id: string, kind: ActionKind) => {
      const element = need(id)
      if (kind === 'type') needTypeable(element)
      return { descriptor: descriptorOf(element, kind) }
    }),
    click: answering((id: string, expected?: ExpectedView) => {
      const element = need(id)
      needUnchanged(pressedBy(element), expected)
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
}
