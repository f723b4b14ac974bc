/** What the fields of a payment are for, and what stands in them. */

import { plain } from '../../words/amounts.ts'
import {
  ACCOUNT_WORDS,
  ADDRESS_WORDS,
  AMOUNT_WORDS,
  BID_WORDS,
  COUNT_WORDS,
  CURRENCY_WORDS,
  NOTE_WORDS,
  PAYEE_WORDS,
  PERSONAL_WORDS,
  RECIPIENT_WORDS,
  TO_WORDS,
  TOP_UP_WORDS,
} from '../../words/payment-words.ts'
import { folded } from '../../words/word-list.ts'
import { typedInto } from './actions.ts'
import { isDisabled, isVisible } from './elements.ts'
import { formOf } from './forms.ts'
import { FIELD, type Line } from './lines.ts'
import { attribute, call, isTag, lower, read } from './members.ts'
import type { Element, PageDocument } from './page-types.ts'
import { isKnown } from './shown-sums.ts'
import { clean, labelOf } from './texts.ts'

declare const document: PageDocument

/**
 * A snapshot made anew by each call of `fieldsWith`: `text` and `isChanged` keep what held at that
 * moment, while `element` stays the live one.
 */
export interface Field {
  element: Element
  kind: 'hidden' | 'checkbox' | 'choice' | 'text'
  /** What people call it. */
  words: string
  meaning: Meaning
  /** What is typed or chosen there. */
  text: string
  /** Otherwise the page came with it. */
  isChanged: boolean
}

type Meaning = 'note' | 'account' | 'payee' | 'sum' | 'currency' | 'count' | 'address' | 'personal' | 'unknown'

/**
 * Fields of these types are dropped before anything is read from them, so what stands in a
 * password field never gets into `text`.
 */
const NO_VALUES = ['submit', 'button', 'reset', 'image', 'file', 'password']
/** No sum of money can stand in them. */
const OTHER_TYPES = ['email', 'date', 'time', 'month', 'week', 'datetime-local', 'url', 'color', 'search']

/** Returns the fields that are sent with a button. Without a form, a script may read whatever stands on the page. */
export function fieldsWith(button: Element, lines: Line[]): Field[] {
  // A form brings its hidden and invisible fields along. Without one, only visible fields that
  // belong to no form at all count.
  const form = formOf(button)
  const isLoose = (element: Element) => !formOf(element) && isVisible(element)
  const elements = form
    ? [...read(form, 'elements')!]
    : [...call(document, 'querySelectorAll', 'input, select, textarea')].filter(isLoose)
  // The `elements` of a form also hold buttons, fieldsets and outputs, so the tag is checked as
  // well as the type.
  const isField = (element: Element) =>
    isTag(element, 'input', 'select', 'textarea') && !isDisabled(element) && !NO_VALUES.includes(element.type!)
  return elements.filter(isField).map((element) => {
    const words = wordsFor(element, lines)
    // The order matters: words that people read win over names in the markup. `??` passes on
    // `undefined` alone, so an 'unknown' from `meaningOf` stands and the name isn't asked.
    const meaning = meaningOf(element, words) ?? meaningByName(element)
    return { element, kind: kindOf(element), words, meaning, text: textOf(element), isChanged: isChanged(element) }
  })
}

function kindOf(element: Element): Field['kind'] {
  if (element.type === 'hidden' || element.type === 'checkbox') return element.type
  return isTag(element, 'select') || element.type === 'radio' ? 'choice' : 'text'
}

function textOf(element: Element): string {
  if (isTag(element, 'select')) {
    // `join()` puts a bare comma between several chosen options: "A" and "B" give "A,B".
    return [...read(element, 'selectedOptions')!].map((option) => clean(read(option, 'textContent'))).join()
  }
  // The value of an unticked box is there all the same, so the text comes from the label, and only
  // while it is ticked.
  if (element.type === 'radio' || element.type === 'checkbox') return element.checked ? labelOf(element) : ''
  return clean(element.value!, 200)
}

function isChanged(element: Element): boolean {
  if (element.type === 'radio' || element.type === 'checkbox')
    return element.checked !== read(element, 'defaultChecked')
  // Whatever is in `typedInto` counts as changed, even where the typed value equals the one the
  // page came with.
  if (!isTag(element, 'select')) return typedInto.has(element) || element.value !== read(element, 'defaultValue')
  const options = [...call(element, 'querySelectorAll', 'option')]
  // Where no option is marked as the default, a browser starts a plain menu on the first one.
  const first = options.find((option) => read(option, 'defaultSelected')) ?? options[0]
  return ![...read(element, 'selectedOptions')!].includes(first!)
}

/** Returns what people read as the name of a field, or else what scripts call it. */
function wordsFor(element: Element, lines: Line[]): string {
  if (element.type === 'hidden') return nameWords(element)
  // The label of a radio button names one answer. The question stands at its group.
  if (element.type === 'radio') return groupOf(element)
  const label = labelOf(element)
  const hints = [attribute(element, 'name'), attribute(element, 'placeholder')].map((hint) => clean(hint))
  // A label that merely repeats the name or the placeholder gives way to the text before the
  // field.
  if (!hints.includes(label)) return folded(label)
  const [before] = besides(element, lines)
  // Only the last sentence counts: "Thanks for your help. Amount" leaves "Amount".
  return folded(before.split(/[.!?]\s/).at(-1)!) || nameWords(element)
}

function groupOf(radio: Element): string {
  const group = call(radio, 'closest', 'fieldset, [role="radiogroup"], [role="group"]')
  const legend = group && call(group, 'querySelector', 'legend')
  return folded(legend ? read(legend, 'textContent') : group ? labelOf(group).slice(0, 60) : '')
}

function nameWords(element: Element): string {
  const name = attribute(element, 'name') || attribute(element, 'id')
  // Parts camel case without losing a letter: "payeeName" becomes "payee Name" before folding.
  return folded(name.replace(/(?<=[a-z])(?=[A-Z])/g, ' '))
}

/** People may read something else beside a field that scripts call an amount: "Daily budget", for example. */
function meaningByName(element: Element): Meaning {
  const words = nameWords(element)
  const meaning = words.length > 1 && meaningOf(element, words)
  // A sum needs words that people read, so a name alone never makes one.
  return meaning && meaning !== 'sum' ? meaning : 'unknown'
}

/** Returns nothing where no word is known. */
function meaningOf(element: Element, words: string): Meaning | undefined {
  // The first match wins, so the order of these checks is part of the result. A textarea is a note
  // whatever its words say.
  const says = (...lists: RegExp[]) => lists.some((list) => list.test(words))
  if (isTag(element, 'textarea') || says(NOTE_WORDS)) return 'note'
  const isAccount = says(ACCOUNT_WORDS) && isKnown(words, ACCOUNT_WORDS, PAYEE_WORDS, RECIPIENT_WORDS, TO_WORDS)
  if (isAccount) return 'account'
  if (says(PAYEE_WORDS, RECIPIENT_WORDS) || (says(TO_WORDS) && isKnown(words, TO_WORDS))) return 'payee'
  if (says(AMOUNT_WORDS, BID_WORDS, TOP_UP_WORDS)) {
    // Returning 'unknown' instead of nothing keeps `fieldsWith` from going on to the name.
    return isKnown(words, AMOUNT_WORDS, BID_WORDS, TOP_UP_WORDS) ? 'sum' : 'unknown'
  }
  if (says(CURRENCY_WORDS)) return 'currency'
  if (says(COUNT_WORDS)) return 'count'
  const hint = lower(element, 'autocomplete')
  // Must come before the check for hints, which would make "address-line1" personal.
  if (says(ADDRESS_WORDS) || /address-line|street-address|postal-code/.test(hint)) return 'address'
  // An empty hint, "on", "off" and "transaction-amount" tell nothing of a person; "given-name"
  // does.
  const isHinted = !/^(?:|on|off|transaction-.*)$/.test(hint)
  return isHinted || says(PERSONAL_WORDS) || OTHER_TYPES.includes(element.type!) ? 'personal' : undefined
}

/** Returns what people read right before a field, and right after it. */
export function besides(element: Element, lines: Line[]): [string, string] {
  const index = lines.findIndex(({ fields }) => fields.includes(element))
  const line = lines[index]
  if (!line) return ['', '']
  // Each field leaves one mark in the text of its line, so n fields give n + 1 parts. In "From [a]
  // to [b] EUR", the second field has place 1, with " to " before it and " EUR" after it.
  const parts = plain(line.text).split(FIELD)
  const place = line.fields.indexOf(element)
  const isBlank = (text: string) => /^[\s\0]*$/.test(text)
  // A neighbouring line with fields of its own is left out, as its text may belong to those. Past
  // either end of the list there is no text.
  const textAt = (at: number) => (lines[at]?.fields.length === 0 ? plain(lines[at].text) : '')
  const [before, after] = [parts[place]!, parts[place + 1]!]
  return [
    isBlank(before) && place === 0 ? textAt(index - 1) : before,
    isBlank(after) && place === line.fields.length - 1 ? textAt(index + 1) : after,
  ]
}
