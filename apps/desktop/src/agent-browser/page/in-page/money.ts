/**
 * Which sum the press of an element pays, and who gets it.
 *
 * Only what makes a sum certain is known here: it was typed or chosen as that, it stands on the button, or the text around the
 * button names it as what is paid. Whatever could be another sum leaves it unreadable.
 */

import { plain, sumsIn } from '../../words/amounts.ts'
import {
  CHECKOUT_WORDS,
  PART_WORDS,
  PLUS_WORDS,
  REPEAT_WORDS,
  ROUGH_WORDS,
  SHARE_WORDS,
} from '../../words/payment-words.ts'
import { folded } from '../../words/word-list.ts'
import type { Money } from '../page-answers.ts'
import { formInfo, formOf, isSubmitButton } from './forms.ts'
import { type Given, givenWith } from './given-sums.ts'
import { linesOfPage } from './lines.ts'
import { attribute, call, isTag, read, tagOf } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { payeesAround } from './payee.ts'
import { purposeOf } from './payment-purpose.ts'
import { isAside, paidSum, type ShownSum, sumsOnPage, TOTAL } from './shown-sums.ts'
import { headingOver, labelOf, pageHeadings } from './texts.ts'

declare const document: PageDocument

interface PaidSum {
  amount: string | null
  currency: string | null
  /** There where the page's text names it. */
  quote?: string
}

export function moneyOf(element: Element): Money {
  const lines = linesOfPage()
  const shown = sumsOnPage(lines)
  const given = givenWith(element, lines, shown)
  const { part, sum: near, isRow } = sumNear(element, shown)
  const sum = sumFor(element, near, given, shown)
  // A list of bills names each one's sender.
  const around = payeesAround(element, lines, { part, amount: sum?.amount, listed: isRow && near ? near.label : '' })
  const headings = [read(document, 'title'), ...pageHeadings()].map(folded)
  const hasSum = sum !== undefined
  const purpose = purposeOf({
    label: labelOf(element),
    submits: isSubmitButton(element),
    headings,
    given,
    near,
    hasSum,
    shown,
    around,
  })
  const { recipient, isForOthers, pays } = purpose
  const more = { recipient, ...(isForOthers && { isForOthers }), ...(pays && { pays }) }
  if (sum?.amount && sum.currency) {
    const quotes = [sum.quote, purpose.quote].filter((quote) => quote !== undefined)
    return { amount: sum.amount, currency: sum.currency, ...more, ...(quotes.length > 0 && { quotes }) }
  }
  const inPart = shown.filter((each) => part && call(part, 'contains', each.element))
  const sums = new Set(inPart.map(({ currency, amount }) => `${currency} ${amount}`))
  return { amount: null, currency: null, ambiguous: sums.size + Number(given.isDoubtful) > 1, ...more }
}

/** Returns null where the sum can't be told, and undefined where there is none. */
function sumFor(
  element: Element,
  near: ShownSum | null | undefined,
  given: Given,
  shown: ShownSum[],
): PaidSum | null | undefined {
  const { sums, hidden, isDoubtful, needsTotal } = given
  const named = near && near.rank >= TOTAL ? near : null
  const [typed] = sums
  if (isDoubtful || sums.length > 1) return null
  if (typed) return named && named.amount !== typed.amount ? null : typed
  if (needsTotal && !named) return null
  const onButton = sumOnButton(element, named)
  const sum = onButton === undefined ? near : onButton
  const isSent = (each: PaidSum) => hidden.some((sent) => isSame(sent, each))
  if (hidden.length === 0 || (sum && isSent(sum))) return sum
  // What the form sends is what is paid, if the page shows that too.
  const same = shown.filter((each) => !each.isLess && !isAside(each.words) && isSent(each))
  return !sum && same.length === 1 ? same[0] : null
}

/** The nearest part of the page in which a sum could be it is the one that counts. */
function sumNear(element: Element, shown: ShownSum[]) {
  const whole = `${asksWho(element) ? 'form, ' : ''}dialog, [role="dialog"], [role="alertdialog"]`
  const headings = [headingOver(element), read(document, 'title'), ...pageHeadings()].map(folded)
  const isThing = (words: string) => words !== '' && headings.some((heading) => ` ${heading} `.includes(` ${words} `))
  const label = folded(labelOf(element))
  const isBasket = CHECKOUT_WORDS.test(label)
  const twins = twinsOf(element)
  for (let part = read(element, 'parentElement'); part; part = read(part, 'parentElement')) {
    const isRow = isRowOf(part, twins)
    const inPart = shown.filter((each) => call(part!, 'contains', each.element))
    const sum = paidSum(inPart, { button: element, label, isThing, isBasket, isRow })
    if (sum !== undefined || call(part, 'matches', whole)) return { part, sum, isRow }
  }
  return { part: null, sum: undefined, isRow: false }
}

/** Returns the other buttons that say the same. */
function twinsOf(element: Element): Element[] {
  const textOf = (one: Element) => read(one, 'textContent').trim() || one.value
  const all = call(document, 'querySelectorAll', 'button, a[href], [role="button"], input[type="submit"]')
  return [...all].filter((other) => other !== element && textOf(other) === textOf(element))
}

/** In a list, each thing stands beside a button of its own. */
function isRowOf(part: Element, twins: Element[]): boolean {
  const isAlike = (other: Element) =>
    isTag(other, tagOf(part)) && attribute(other, 'class') === attribute(part, 'class')
  const others = [...(read(part, 'parentElement')?.children ?? [])].filter((other) => other !== part && isAlike(other))
  return others.some((other) => twins.some((twin) => call(other, 'contains', twin)))
}

/** Whether the form is for a sign-in or a newsletter. The prices around it have nothing to do with it. */
function asksWho(element: Element): boolean {
  const info = formInfo(element)
  if (!info) return false
  const isAddress = call(
    formOf(element)!,
    'querySelector',
    '[type="email"], [autocomplete~="username"], [name*="user" i], [name*="mail" i]',
  )
  return info.passwordCount > 0 || info.hasOneTimeCode || (info.fieldCount === 1 && isAddress !== null)
}

/** A button can name what it pays, and then the page may not name another sum. */
function sumOnButton(element: Element, named: ShownSum | null): PaidSum | null | undefined {
  const label = labelOf(element)
  const words = folded(label)
  const sums = sumsIn(plain(label)).filter(({ currency }) => currency)
  const [sum] = sums
  if (!sum) return SHARE_WORDS.test(words) ? null : undefined
  const isOther =
    sums.length > 1 ||
    isAside(words) ||
    [PART_WORDS, PLUS_WORDS, REPEAT_WORDS, ROUGH_WORDS, SHARE_WORDS].some((list) => list.test(words))
  return isOther || (named && named.amount !== sum.amount) ? null : sum
}

/** Forms send a sum in whole units or in the smallest ones. */
function isSame(sent: string, { amount }: PaidSum): boolean {
  return [Number(amount), Math.round(Number(amount) * 100)].includes(Number(sent))
}
