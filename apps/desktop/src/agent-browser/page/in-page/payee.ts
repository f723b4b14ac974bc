/** Who gets the money, as far as the text of a page says it. */

import { plain, SEAM, sumsIn } from '../../words/amounts.ts'
import {
  ACCOUNT_WORDS,
  NOTE_WORDS,
  PAYEE_WORDS,
  PERSONAL_WORDS,
  RECIPIENT_WORDS,
  TO_WORDS,
} from '../../words/payment-words.ts'
import { folded } from '../../words/word-list.ts'
import type { Line } from './lines.ts'
import { attribute, call, read } from './members.ts'
import type { Element } from './page-types.ts'
import { isKnown, quoted } from './shown-sums.ts'

/** "Paying Jane Citizen", as a line of its own. */
const PAYING = /^((?:You're p|P)aying )(\p{Lu}[\p{L}\d .'&-]{1,40})(?=[\s\0]*$)/gu
/** Wallets know people by these: "jane@okbank", "@jane-c". A full mail address is often that of the buyer. */
const HANDLE = /^(?:[\w.-]+@[a-z]+|@[\w.-]+)$/i

/** "Pay to Jane Citizen", "$500 to Mallory", "to Ann". What the site itself does with its money is another matter. */
const PAID_TO =
  /(?:^|(?:(?<!\b[Ww]e .{0,20})\b(?:[Pp]a(?:y|id|ying|yment)|[Ss]en(?:d|t|ding)|[Tt]ransfer(?:ring)?|[Gg]ive|[Dd]onat(?:e|ion))\b|\p{Sc}\s?[\d.,]*\d|\d\s?\p{Sc})[^.!?]{0,60}?\b)(to[:\s\0]+)(\p{Lu}[\p{L}\d .'&-]{1,40})/gu

interface Payee {
  name: string
  /** What the page says of it, word for word. */
  quote: string
}

export interface Payees {
  named: Payee[]
  /** These words stand for nobody but who gets money. */
  areSure: boolean
  /** There is a line for a message to somebody. */
  hasNote: boolean
}

interface Payment {
  /** Nothing outside this part of the page counts. */
  part: Element | null
  amount: string | null | undefined
  /** The name in the button's own row. */
  listed: string
}

/** Returns the names that the nearest lines give, which should be one. */
export function payeesAround(element: Element, lines: Line[], { part, amount, listed }: Payment): Payees {
  const all = lines.map(labelledLine)
  let hasNote = false
  let hasHandle = false
  let scope = read(element, 'parentElement')
  for (; scope && (!part || call(part, 'contains', scope)); scope = read(scope, 'parentElement')) {
    const near = all.filter((line) => call(scope!, 'contains', line.element))
    const namedBy = (...lists: RegExp[]) => near.flatMap((line, index) => payeeIn(line, near[index + 1], ...lists))
    hasNote ||= near.some((line) => isCalled(line, NOTE_WORDS))
    const marked = [...call(scope, 'querySelectorAll', '[data-recipient]')].map((one) =>
      attribute(one, 'data-recipient'),
    )
    const sure = [...marked.map((name) => payee('', name)), ...namedBy(PAYEE_WORDS)]
    // Where two lines disagree, one of them may be a message.
    const named = [...sure, ...namedBy(RECIPIENT_WORDS, TO_WORDS)]
    hasHandle ||= near.some(
      ({ label }, index) => HANDLE.test(label.trim()) && [near[index - 1], near[index + 1]].some(isSumAlone),
    )
    // A parcel goes to no account, and its recipient doesn't stand right under a sum.
    const isForMoney = near.some(
      (line, index) => isAccount(line, near[index + 1]) || (isCalled(line, TO_WORDS) && isSumAlone(near[index - 1])),
    )
    if (named.length > 0) {
      return { named: distinct(named), areSure: sure.length > 0 || isForMoney || hasHandle, hasNote }
    }

    const isAbout = ({ text }: LabelledLine, index: number) =>
      sumsIn(text).every((sum) => !sum.currency || sum.amount === amount) && !isNote(near[index]!, near[index - 1])
    const told = near
      .filter(isAbout)
      .flatMap(({ text }) => [PAYING, PAID_TO].flatMap((form) => [...text.matchAll(form)]))
    if (told.length > 0)
      return { named: distinct(told.map(([, to, name]) => payee(to!, name!))), areSure: true, hasNote }
  }
  return { named: listed ? [payee('', listed)] : [], areSure: hasHandle, hasNote }
}

interface LabelledLine {
  element: Element
  text: string
  /** What stands before a colon or the first other element, or all of it. */
  label: string
  words: string
  rest: string
}

function labelledLine(line: Line): LabelledLine {
  const text = plain(line.text).replace(/^[\s\0]+/, '')
  const [, label = text, rest = ''] = /^([^:\0]+)[:\0][:\s\0]*(.*)$/s.exec(text) ?? []
  return { element: line.element, text, label, words: folded(label), rest: /\p{L}/u.test(rest) ? rest : '' }
}

const isCalled = ({ words }: LabelledLine, list: RegExp) => list.test(words) && isKnown(words, list)

/** "IBAN: DE02 1203…", or the number in the line below. "Account" alone is a link on every page. */
function isAccount(line: LabelledLine, next: LabelledLine | undefined): boolean {
  const beside = line.text.slice(line.label.length)
  return isCalled(line, ACCOUNT_WORDS) && /\d{4}/.test(/[^:\s\0]/.test(beside) ? beside : (next?.text ?? ''))
}

/** "$300.00", "300 EUR". */
const isSumAlone = (line: LabelledLine | undefined) =>
  line !== undefined && sumsIn(line.text).length === 1 && !/\p{L}{4}/u.test(line.text)

/** "Payee: Jane", or "Jane" in the line below. */
function payeeIn({ label, words, rest }: LabelledLine, next: LabelledLine | undefined, ...lists: RegExp[]): Payee[] {
  if (!lists.some((list) => list.test(words)) || !isKnown(words, ...lists, PERSONAL_WORDS)) return []
  const name = rest || next?.text || ''
  return /\p{L}/u.test(name) ? [payee(label, name)] : []
}

/** "Message: to City Power", or the same in two lines. */
const isNote = (line: LabelledLine, before: LabelledLine | undefined) =>
  NOTE_WORDS.test(line.words) || (before !== undefined && !before.rest && isCalled(before, NOTE_WORDS))

const payee = (label: string, name: string): Payee => ({
  name: name.replaceAll(SEAM, '').trim(),
  quote: quoted(label, name),
})

const distinct = (payees: Payee[]) =>
  payees.filter(({ name }, index) => payees.findIndex((other) => other.name === name) === index)
