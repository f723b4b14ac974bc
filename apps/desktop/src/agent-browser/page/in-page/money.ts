/** Which sum an element is about, and who gets it. */
import type { Money } from '../page-answers.ts'
import { formOf } from './forms.ts'
import { attribute, call, isTag, read } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { clean, labelOf, shownText } from './texts.ts'

declare const document: PageDocument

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

export function moneyOf(element: Element): Money {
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
