/**
 * Which of the sums in a page's text a button pays.
 *
 * It is the one whose own words say so, such as "Total". Where no sum has such words, it is the only one there is, unless its
 * words say something else or nobody knows them.
 */
import { PAY_WORDS } from '../../words/action-words.ts'
import { looseCurrencies, plain, SEAM, type Sum, sumsIn } from '../../words/amounts.ts'
import {
  ADDED_WORDS,
  AMOUNT_WORDS,
  ASIDE_WORDS,
  BALANCE_WORDS,
  DUE_WORDS,
  FILLER_WORDS,
  INCLUDED,
  METHOD_WORDS,
  PART_WORDS,
  PAST_WORDS,
  PLUS_WORDS,
  PRICE_WORDS,
  REPEAT_WORDS,
  ROUGH_WORDS,
  SHARE_WORDS,
  SUBTOTAL_WORDS,
  TOTAL_WORDS,
} from '../../words/payment-words.ts'
import { MONEY_WORDS } from '../../words/sign-in-words.ts'
import { folded, isOnly } from '../../words/word-list.ts'
import { isBefore } from './elements.ts'
import { FIELD, type Line, linesOfPage } from './lines.ts'
import { call, read } from './members.ts'
import type { Element } from './page-types.ts'
import { nearestHeading } from './texts.ts'

export interface ShownSum extends Sum {
  /** In which it stands. */
  element: Element
  /** What its line says beside it, or the line before where it stands alone. */
  words: string
  isAlone: boolean
  /** How plainly its words say that it is paid. */
  rank: number
  /** They say nothing else. */
  isPlain: boolean
  /** The next line says that something comes on top of it, or that it is paid again and again. */
  isMore: boolean
  /** The lines below say that fees or taxes come on top before it is paid. */
  isBeforeFees: boolean
  /** The words as they stand there. */
  label: string
  /** These with the sum, without blanks. */
  quote: string
  /** What parts its decimals, if it has any. */
  decimalMark: string | undefined
}

/** From "amount" over "total" to "you pay". What is due now can be less than the total, and more than what arrives. */
const RANKS = [AMOUNT_WORDS, TOTAL_WORDS, DUE_WORDS]
export const TOTAL = 2
export const DUE = 3
/** "Total to pay" is found whole first. */
const SUM_WORDS = RANKS.toReversed()
const CODES = new RegExp(`(?<=^| )(?:${Intl.supportedValuesOf('currency').join('|').toLowerCase()})(?= |$)`, 'u')
const DIGITS = /(?<=^| )\d+(?= |$)/u

/** Whether a label is made of such words, and of others that change nothing. */
export const isKnown = (words: string, ...lists: RegExp[]) =>
  isOnly(words, INCLUDED, ...lists, FILLER_WORDS, CODES, DIGITS)

export function sumsOnPage(lines: Line[]): ShownSum[] {
  const texts = lines.map(({ text }) => plain(text))
  const all = texts.map(sumsIn)
  const isPriced = (index: number) => all[index]?.some(({ currency }) => currency) === true
  const firstIn = new Map<Element, number>()
  return lines.flatMap(({ element }, index) => {
    const text = texts[index]!
    const priced = all[index]!.filter(({ currency }) => currency)
    return (priced.length > 0 ? priced : all[index]!).flatMap((sum, place, sums) => {
      const before = text.slice(sums[place - 1]?.end ?? 0, sum.start)
      const beside = `${lastSentence(before)} ${place === sums.length - 1 ? firstSentence(text.slice(sum.end)) : ''}`
      const isAlone = !/\p{L}/u.test(beside)
      // "€100.00 (≈ $108.00)": the line is named after the first.
      const label = !isAlone ? before : place === 0 ? nameOf(index) : ''

      const words = folded(isAlone ? label : beside)
      const rank = RANKS.findLastIndex((list) => list.test(words)) + 1
      const number = text.slice(sum.start, sum.end)
      const currency = sum.currency ?? (isAlone ? (looseCurrencies(label)[0] ?? null) : null)
      // "Amount: 4800 Zorks" is a sum too, though nobody can tell which.
      const isForeign =
        rank > 0 && isKnown(folded(label), ...SUM_WORDS) && /\d{3}|[.,]\d\d$/.test(number) && !isDate(number)
      if (!currency && !isForeign) return []
      return {
        ...sum,
        amount: currency ? sum.amount : null,
        currency,
        element,
        words,
        isAlone,
        rank,
        isPlain: !currency || isKnown(words, ...SUM_WORDS, PRICE_WORDS, METHOD_WORDS),
        isMore: beginsWith(folded(texts[index + 1] ?? ''), PLUS_WORDS, REPEAT_WORDS),
        isBeforeFees: isBeforeFees(index),
        label: label.replaceAll(SEAM, '').trim(),
        quote: quoted(label, number),
        decimalMark: /[.,](?=\d\d(?!\d))/.exec(number)?.[0],
      }
    })
  })

  function isBeforeFees(index: number): boolean {
    const below = texts.slice(index + 1, index + 6)
    const end = below.findIndex((_text, place) => isPriced(index + 1 + place))
    return below
      .slice(0, end < 0 ? undefined : end)
      .map(folded)
      .some((words) => says(words, PART_WORDS, SHARE_WORDS) && says(words, ADDED_WORDS))
  }

  /** Returns the line that names the sum in this one: the first cell of its row, for example. */
  function nameOf(index: number): string {
    const before = lines[index - 1]
    if (!before || isPriced(index - 1) || before.fields.length > 0) return ''
    let row = lines[index]!.element
    while (!call(row, 'contains', before.element)) row = read(row, 'parentElement')!
    // In a list of values and names, the name before a value is that of another.
    let first = firstIn.get(row) ?? index
    while (first > 0 && call(row, 'contains', lines[first - 1]!.element)) first--
    firstIn.set(row, first)
    return isPriced(first) && first !== index ? '' : texts[index - 1]!
  }
}

/** What all sums were when somebody pressed a radio button or a checkbox. */
const sumsAtChoice = new WeakMap<Element, string>()

export function noteChoice(choice: Element) {
  sumsAtChoice.set(
    choice,
    sumsOnPage(linesOfPage())
      .map(({ quote }) => quote)
      .join(),
  )
}

/** Whether the page has worked nothing out since then. It may do so only once the form is sent. */
export const areAsAtChoice = (choice: Element, sums: ShownSum[]) =>
  sumsAtChoice.get(choice) === sums.map(({ quote }) => quote).join()

const isDate = (number: string) => /^(?:19|20)\d\d$|^\d+([./-])\d+\1\d+$/.test(number)

/** Returns a text as it is compared with what the agent has typed, since blanks can differ there. */
export const quoted = (...texts: string[]) =>
  texts
    .join('')
    .replaceAll(FIELD, '')
    .replace(/[\s\0]+/g, '')
    .toLowerCase()

/** "incl." ends no sentence. */
const END = /(?<!(?:^|[^\p{L}])(?:in[ck]l|e[xk][ck]l|ca|zzgl|max|min|nr|no))\.(?=[\s\0]|$)|[!?;。•·|](?=[\s\0]|$)/iu
const lastSentence = (text: string) => text.split(END).findLast((part) => /\p{L}/u.test(part)) ?? ''
const firstSentence = (text: string) => text.split(END)[0]!

export const isAside = (words: string) => says(words, ASIDE_WORDS, BALANCE_WORDS, PAST_WORDS)

interface Sale {
  button: Element
  /** In plain words. */
  label: string
  /** Whether something that is sold there is called so. */
  isThing: (words: string) => boolean
  /** The button leads on from a basket. */
  isBasket: boolean
  /** The sums are those of one row in a list, which has a button of its own. */
  isRow: boolean
}

/** Returns the sum that is paid, null where that can't be told, and undefined where no sum could be it. */
export function paidSum(
  sums: ShownSum[],
  { button, label, isThing, isBasket, isRow }: Sale,
): ShownSum | null | undefined {
  const isNamed = ({ rank, isPlain }: ShownSum) => rank > 0 && isPlain
  const possible = sums
    .map((sum) => (isPriceOf(label, sum) ? { ...sum, rank: DUE, isPlain: true } : sum))
    .map((sum) => (isBasket && SUBTOTAL_WORDS.test(sum.words) ? { ...sum, rank: TOTAL, isPlain: true } : sum))
    .filter((sum) => !sum.isLess && (isRow || isNamed(sum) || !isAside(sum.words)))
  const rank = Math.max(0, ...possible.filter(isNamed).map((sum) => sum.rank))
  const ranked = rank > 0 ? possible.filter((sum) => isNamed(sum) && sum.rank === rank) : possible
  const whole = ranked.find((sum) => isWhole(sum, ranked, sums))
  const best = whole ? [whole] : ranked
  const [sum] = best
  if (!sum) return undefined
  const isOther = (other: ShownSum) => other.amount !== sum.amount || (rank === 0 && other.currency !== sum.currency)
  const isFirstPart = sum.isMore || (sum.isBeforeFees && !isBasket) || isInstalment(sum, sums)
  const isDoubtful = isFirstPart || best.some(isOther) || possible.some((other) => other.rank > rank && isOther(other))
  const isPaid = rank > 0 ? !hasDearer(sum, sums, button) : isPrice(sum, isRow || isThing(sum.words))
  const isHere = rank > 0 ? !isPast(sum) : isRow || standsBy(sum, button)
  return !isDoubtful && Number(sum.amount) > 0 && isPaid && isHere ? sum : null
}

/** "You send 200.00, our fee 3.99, total to pay 203.99": it is what the others come to. */
function isWhole(sum: ShownSum, ranked: ShownSum[], sums: ShownSum[]): boolean {
  const cents = ({ amount }: ShownSum) => Math.round(Number(amount) * 100)
  const isWithMore = (other: ShownSum) =>
    sums.some((more) => more.currency === sum.currency && cents(more) > 0 && cents(other) + cents(more) === cents(sum))
  return TOTAL_WORDS.test(sum.words) && ranked.every((other) => cents(other) === cents(sum) || isWithMore(other))
}

/** "Buy It Now price: $450" beside "Buy It Now". A single word, such as "Pay", stands beside other sums too. */
function isPriceOf(label: string, { words }: ShownSum): boolean {
  if (!label.includes(' ') || !` ${words} `.includes(` ${label} `)) return false
  const rest = words.replace(label, '').trim()
  return rest === '' || isKnown(rest, PRICE_WORDS)
}

/** What is due today can be the first of many, or leave most of the price for later. */
function isInstalment(sum: ShownSum, sums: ShownSum[]): boolean {
  if (sum.rank !== DUE || sums.some(({ isLess }) => isLess)) return false
  const numberIn = ({ quote }: ShownSum) => quote.match(/\d[\d.,']*/g)?.at(-1)
  const others = sums.filter((other) => other.rank !== DUE && !isAside(other.words))
  const repeated = others.filter(({ words }) => REPEAT_WORDS.test(words))
  const isDearer = (other: ShownSum) => Number(other.amount) > Number(sum.amount)
  return repeated.some((other) => numberIn(other) === numberIn(sum)) || (repeated.length > 0 && others.some(isDearer))
}

/** It stands under "Last orders", for example. */
const isPast = ({ element }: ShownSum) => PAST_WORDS.test(folded(nearestHeading(element)))

/** A price stands before its button or right beside it, and not in the head of the page or in its margin. */
function standsBy({ element }: ShownSum, button: Element): boolean {
  const margin = call(element, 'closest', 'header, nav, aside, footer')
  const isInMargin = margin !== null && !call(margin, 'contains', button)
  return !isInMargin && (isBefore(element, button) || read(button, 'parentElement') === read(element, 'parentElement'))
}

const says = (text: string, ...lists: RegExp[]) => lists.some((list) => list.test(text))
const beginsWith = (text: string, ...lists: RegExp[]) => lists.some((list) => list.exec(text)?.index === 0)

/** Somebody's review may say "Total: $5" below a price of $180. Only a discount makes a total less than that. */
function hasDearer({ rank, amount }: ShownSum, sums: ShownSum[], button: Element): boolean {
  if (rank !== TOTAL || sums.some(({ isLess }) => isLess)) return false
  const isPriceOfThing = ({ rank, words }: ShownSum) =>
    rank === 0 && !isAside(words) && !says(words, PART_WORDS, PLUS_WORDS, REPEAT_WORDS, ROUGH_WORDS, SHARE_WORDS)
  return sums.some(
    (other) => isPriceOfThing(other) && Number(other.amount) > Number(amount) && isBefore(other.element, button),
  )
}

/** "$12.50", "Price: $12.50", "Pay $12.50 to Jane", "Blue mug $12.50" under "Blue mug". */
function isPrice({ isAlone, isPlain, words }: ShownSum, isThing: boolean): boolean {
  const others = words.replace(INCLUDED, ' ')
  if (says(others, SHARE_WORDS)) return false
  if (isThing) return true
  const isKnownPrice = isAlone || isPlain || says(others, PAY_WORDS, MONEY_WORDS)
  return isKnownPrice && !says(others, PART_WORDS, PLUS_WORDS, REPEAT_WORDS, ROUGH_WORDS)
}
