/** What a form asks for, and what it sends where. */
import type { FormSummary, SubmitRequest } from '../page-answers.ts'
import { resolve } from './addresses.ts'
import { attribute, call, isTag, lower, namesOf, read } from './members.ts'
import type { Element, PageDocument, PageWindow } from './page-types.ts'

declare const window: PageWindow
declare const document: PageDocument

/** A field or button can belong to a form that it doesn't stand in. */
export const formOf = (element: Element) => read(element, 'form') ?? call(element, 'closest', 'form')

export const isSubmitButton = (element: Element) =>
  isTag(element, 'button', 'input') && ['submit', 'image'].includes(element.type!)

/** Returns where and how the form is sent. Its button can have a say of its own in each. */
export function sendingOf(element: Element, form: Element) {
  const isButton = isSubmitButton(element)
  const hasAddress = isButton && call(element, 'matches', '[formaction]')
  return {
    // The browser takes the document's own address where there is none.
    url: resolve(hasAddress ? read(element, 'formAction')! : read(form, 'action')!),
    method: (isButton && read(element, 'formMethod')) || read(form, 'method')!,
    encoding: (isButton && read(element, 'formEnctype')) || read(form, 'enctype')!,
  }
}

export function formInfo(element: Element): FormSummary | null {
  const form = formOf(element)
  if (!form) return null
  const { url, method } = sendingOf(element, form)
  const others = ['hidden', 'submit', 'button', 'reset', 'image']
  const isField = (element: Element) => isTag(element, 'input', 'select', 'textarea') && !others.includes(element.type!)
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

/** Returns exactly what the browser will send when this button is pressed, or null where that can't be known. */
export function requestOf(element: Element, method: 'get' | 'post'): SubmitRequest | null {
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
