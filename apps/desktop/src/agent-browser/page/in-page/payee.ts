/** Who gets the money, as far as the text of a page says it. */

import { plain, SEAM, sumsIn } from '../../words/amounts.ts'
import { NOTE_WORDS, PAYEE_WORDS, PERSONAL_WORDS, RECIPIENT_WORDS, TO_WORDS } from '../../words/payment-words.ts'
import { folded } from '../../words/word-list.ts'
import type { Line } from './lines.ts'
import { attribute, call, read } from './members.ts'
import type { Element } from './page-types.ts'
import { isKnown, quoted } from './shown-sums.ts'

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
  let scope = read(element, 'parentElement')
  for (; scope && (!part || call(part, 'contains', scope)); scope = read(scope, 'parentElement')) {
    const near = all.filter((line) => call(scope!, 'contains', line.element))
    const namedBy = (...lists: RegExp[]) => near.flatMap((line, index) => payeeIn(line, near[index + 1], ...lists))
    hasNote ||= near.some(({ words }) => NOTE_WORDS.test(words) && isKnown(words, NOTE_WORDS))
    const marked = [...call(scope, 'querySelectorAll', '[data-recipient]')].map((one) =>
      attribute(one, 'data-recipient'),
    )
    const sure = [...marked.map((name) => payee('', name)), ...namedBy(PAYEE_WORDS)]
    // Where two lines disagree, one of them may be a message.
    const named = [...sure, ...namedBy(RECIPIENT_WORDS, TO_WORDS)]
    if (named.length > 0) return { named: distinct(named), areSure: sure.length > 0, hasNote }

    const isAbout = ({ text }: LabelledLine, index: number) =>
      sumsIn(text).every((sum) => !sum.currency || sum.amount === amount) && !isNote(near[index]!, near[index - 1])
    const told = near.filter(isAbout).flatMap(({ text }) => [...text.matchAll(PAID_TO)])
    if (told.length > 0)
      return { named: distinct(told.map(([, to, name]) => payee(to!, name!))), areSure: true, hasNote }
  }
  return { named: listed ? [payee('', listed)] : [], areSure: false, hasNote }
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

/** "Payee: Jane", or "Jane" in the line below. */
function payeeIn({ label, words, rest }: LabelledLine, next: LabelledLine | undefined, ...lists: RegExp[]): Payee[] {
  if (!lists.some((list) => list.test(words)) || !isKnown(words, ...lists, PERSONAL_WORDS)) return []
  const name = rest || next?.text || ''
  return /\p{L}/u.test(name) ? [payee(label, name)] : []
}

/** "Message: to City Power", or the same in two lines. */
const isNote = (line: LabelledLine, before: LabelledLine | undefined) =>
  NOTE_WORDS.test(line.words) ||
  (before !== undefined && !before.rest && NOTE_WORDS.test(before.words) && isKnown(before.words, NOTE_WORDS))

const payee = (label: string, name: string): Payee => ({
  name: name.replaceAll(SEAM, '').trim(),
  quote: quoted(label, name),
})

const distinct = (payees: Payee[]) =>
  payees.filter(({ name }, index) => payees.findIndex((other) => other.name === name) === index)
