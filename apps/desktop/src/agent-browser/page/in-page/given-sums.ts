/**
 * What somebody has typed or chosen for a payment: how much, and who gets it.
 *
 * Every number there may be another sum than the one that the page shows, or the count of something. So each has to say what
 * else it is, such as a postcode.
 */
import { PAY_WORDS } from '../../words/action-words.ts'
import { amountOf, looseCurrencies, namesAmount, plain, type Sum, sumsIn } from '../../words/amounts.ts'
import {
  ADDED_WORDS,
  ADDRESS_WORDS,
  AMOUNT_WORDS,
  BID_WORDS,
  CONSENT_WORDS,
  COUNT_WORDS,
  DUE_WORDS,
  METHOD_WORDS,
  NOTE_WORDS,
  PART_WORDS,
  PRICE_WORDS,
  REPEAT_WORDS,
  SHARE_WORDS,
  TOP_UP_WORDS,
  TOTAL_WORDS,
} from '../../words/payment-words.ts'
import { folded, isOnly } from '../../words/word-list.ts'
import { isVisible } from './elements.ts'
import { formOf } from './forms.ts'
import type { Line } from './lines.ts'
import { attribute, call, isTag } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { besides, type Field, fieldsWith } from './payment-fields.ts'
import { areAsAtChoice, isKnown, type ShownSum } from './shown-sums.ts'
import { labelOf, shownText } from './texts.ts'

declare const document: PageDocument

interface GivenSum {
  amount: string | null
  currency: string | null
  /** Whoever pays says how much. Unless it is a bid, for example, that is what people do who send money to somebody. */
  isFree: boolean
}

export interface Given {
  /** Typed or chosen as what is paid. */
  sums: GivenSum[]
  payees: string[]
  accounts: string[]
  /** A number may be another sum, or there is more than one piece of something. */
  isDoubtful: boolean
  /** The page came with something that costs more, or with several pieces. Only its total tells whether that is in it. */
  needsTotal: boolean
  /** What the form sends as a sum without showing it. */
  hidden: string[]
  /** There is a field for a longer text, as messages have one. */
  hasLongText: boolean
}

export function givenWith(button: Element, lines: Line[], shown: ShownSum[]): Given {
  const fields = fieldsWith(button, lines)
  const meant = (meaning: Field['meaning']) =>
    fields.filter((field) => field.meaning === meaning && field.kind !== 'hidden')
  const textsOf = (meaning: Field['meaning']) => meant(meaning).flatMap(({ text }) => text || [])
  const others = fields.filter(
    ({ kind, meaning, text }) => kind !== 'hidden' && text && !['note', 'payee', 'account'].includes(meaning),
  )
  const sums = others.flatMap((field) => givenSum(field, fields, lines, shown) ?? [])
  const doubts = others.map((field) => doubtOf(field, shown))
  const accounts = textsOf('account')
  // A parcel has a recipient too.
  const isParcel = meant('address').length > 0 && accounts.length === 0 && !sums.some(({ isFree }) => isFree)
  // What the page shows is still in the other one.
  const hasNewCurrency = sums.length === 0 && meant('currency').some(({ isChanged }) => isChanged)
  const isEmpty = meant('sum').some(({ kind, text }) => kind === 'text' && !text)
  const custom = customChoices(button).map(shownText)
  return {
    sums,
    payees: isParcel ? [] : textsOf('payee'),
    accounts,
    isDoubtful: hasNewCurrency || doubts.includes('unreadable') || isRepeated(fields, custom),
    needsTotal:
      isEmpty ||
      doubts.includes('needs total') ||
      fields.some((field) => isHiddenCount(field) || isList(field)) ||
      custom.some(namesAmount),
    hidden: fields.filter(isHiddenSum).map(({ text }) => text),
    hasLongText: fields.some(({ element }) => isTag(element, 'textarea')),
  }
}

/** Returns the sum that a field gives, if its own words or those of the chosen option say that it is what is paid. */
function givenSum(field: Field, fields: Field[], lines: Line[], shown: ShownSum[]): GivenSum | null {
  const { kind, meaning, words, text } = field
  const isFree = !BID_WORDS.test(words) && !TOP_UP_WORDS.test(words)
  if (kind === 'checkbox') return null
  if (kind === 'choice' && namesAmount(text)) {
    const price = chosenPrice(field)
    return price && { ...price, isFree: meaning === 'sum' && isFree }
  }
  if (meaning !== 'sum') return null
  const value = plain(text)
  const [typed] = sumsIn(value)
  const chosen = fields.find((each) => each.meaning === 'currency' && each.text)?.text.toUpperCase()
  const currency =
    chosen ?? typed?.currency ?? currencyBeside(field.element, lines) ?? onlyOne(shown.map((sum) => sum.currency))
  const number = value.replace(/[^\d.,' ]/g, '').trim()
  return { amount: typedAmount(number, field.element, shown), currency: currency ?? null, isFree }
}

/** "50 €" under "Amount", or "Pay 131.02 USD" under anything. */
function chosenPrice({ meaning, text }: Field): Sum | null {
  const option = plain(text)
  const sums = sumsIn(option).filter(({ currency }) => currency)
  const [sum] = sums
  const rest = folded(option.slice(0, sum!.start) + option.slice(sum!.end))
  const isPaid =
    DUE_WORDS.test(rest) || PAY_WORDS.test(rest) || (meaning === 'sum' && (!rest || isKnown(rest, PRICE_WORDS)))
  return isPaid && sums.length === 1 ? sum! : null
}

/** Tells whether what is typed or chosen there may change what is paid. */
function doubtOf(field: Field, shown: ShownSum[]): 'unreadable' | 'needs total' | null {
  const { element, kind, meaning, text, isChanged } = field
  const isPriced = kind !== 'text' && namesAmount(text)
  if (kind === 'checkbox' && isPriced) return 'unreadable'
  if (kind !== 'text' && isChanged && REPEAT_WORDS.test(folded(text))) return 'unreadable'
  if (meaning === 'sum' || (isPriced && chosenPrice(field))) return null
  // "Gold" can cost more than "Standard".
  const isOtherThing = isChanged && areAsAtChoice(element, shown) && !isFree(field)
  const isNumber = (meaning === 'count' || meaning === 'unknown') && mayCount(field)
  if (!isOtherThing && !isNumber && !isPriced) return null
  return isChanged || (kind === 'text' && meaning !== 'count') ? 'unreadable' : 'needs total'
}

/** Whoever buys has to agree to something, and may choose how she pays. */
function isFree({ element, kind, text }: Field): boolean {
  const words = folded(text)
  if (kind !== 'checkbox') return METHOD_WORDS.test(words)
  // "Add insurance (terms apply)"
  const isSold = [PART_WORDS, SHARE_WORDS, ADDED_WORDS].some((list) => list.test(words))
  return call(element, 'matches', '[required]') || (CONSENT_WORDS.test(words) && !isSold)
}

/** "40", "3 people", "$5". No sum begins with a zero or has eleven digits, but the numbers of meters and customers do. */
function mayCount({ kind, text }: Field): boolean {
  const value = plain(text)
  const digits = value.replace(/\D/g, '')
  if (kind !== 'text') return /^\d/.test(value) && Number.parseInt(value, 10) > 1
  return (
    (!/\p{L}/u.test(value) || namesAmount(text)) && Number(digits) > 1 && !/^0\d/.test(value) && digits.length <= 10
  )
}

function isHiddenSum({ kind, words, text }: Field): boolean {
  const isSum = AMOUNT_WORDS.test(words) || TOTAL_WORDS.test(words)
  return kind === 'hidden' && isSum && isKnown(words, AMOUNT_WORDS, TOTAL_WORDS) && Number(text) > 0
}

/** Scripts count there what people add with a button. */
const isHiddenCount = ({ kind, words, text }: Field) =>
  kind === 'hidden' && COUNT_WORDS.test(words) && Number(plain(text)) > 1

/** "Recipient emails (separate with commas)", "Guest names, one per line": there may be a piece for each. */
function isList({ element, kind, meaning, words }: Field): boolean {
  if (kind !== 'text' || NOTE_WORDS.test(words) || ADDRESS_WORDS.test(words)) return false
  const entries = element.value!.split(/[\n,;]/).filter((entry) => /\p{L}/u.test(entry))
  // "Meier, Hans" is one payee.
  return entries.length > 1 && (meaning !== 'payee' || entries.every((entry) => entry.includes('@')))
}

/** "Monthly" was chosen, in whatever way the page has for it. */
function isRepeated(fields: Field[], choices: string[]): boolean {
  const hidden = fields.filter(({ kind }) => kind === 'hidden').map(({ text }) => text)
  return (
    choices.some((text) => REPEAT_WORDS.test(folded(text))) || hidden.some((text) => isOnly(folded(text), REPEAT_WORDS))
  )
}

/** Returns what is chosen where a script makes up its own radio buttons. */
function customChoices(button: Element): Element[] {
  const chosen = '[role][aria-checked="true"], [role][aria-selected="true"], button[aria-pressed="true"]'
  return [...call(formOf(button) ?? document, 'querySelectorAll', chosen)].filter(isVisible)
}

function currencyBeside(element: Element, lines: Line[]): string | undefined {
  const [before, after] = besides(element, lines)
  const hint = attribute(element, 'placeholder').replace(/\d/g, '')
  const texts = [labelOf(element), hint, before.slice(-12), after.slice(0, 12)]
  return onlyOne(texts.flatMap((text) => looseCurrencies(plain(text))))
}

function onlyOne(currencies: (string | null)[]): string | undefined {
  const [only, ...others] = new Set(currencies)
  return others.length === 0 ? (only ?? undefined) : undefined
}

/** Returns null where the site may read another number: "12.50" is 1250 to a German one. */
function typedAmount(number: string, element: Element, shown: ShownSum[]): string | null {
  if (element.type === 'number' || element.type === 'range') {
    return /^\d+(?:\.\d{1,2})?$/.test(element.value!) ? amountOf(element.value!) : null
  }
  const mark = /[.,](?=\d{1,2}$)/.exec(number)?.[0]
  if (!mark) return /[.,]/.test(number) ? null : amountOf(number)
  const hint = /[.,](?=\d\d$)/.exec(attribute(element, 'placeholder').trim())
  const marks = [...shown.map(({ decimalMark }) => decimalMark), hint?.[0]].filter((each) => each !== undefined)
  const language = attribute(call(document, 'querySelector', 'html')!, 'lang')
  const isUsual = marks.length > 0 ? marks.every((each) => each === mark) : markOf(language) === mark
  return isUsual ? amountOf(number) : null
}

function markOf(language: string): string | undefined {
  if (!language) return undefined
  try {
    return new Intl.NumberFormat(language).formatToParts(0.5).find(({ type }) => type === 'decimal')?.value
  } catch {
    return undefined
  }
}
