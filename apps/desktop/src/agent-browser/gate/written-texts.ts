/**
 * What the agent has typed in a session.
 *
 * A site may show it on its next page, where "Total $12.00" or "Payee: City Power" would read like the site's own words. So no
 * payment rests on a line that the agent may have written, whatever field it was typed into.
 */

import { decoded } from '../classifier/acting-address.ts'
import type { ElementDescriptor, Money } from '../page/page-answers.ts'
import { plain } from '../words/amounts.ts'
import {
  ACCOUNT_WORDS,
  AMOUNT_WORDS,
  BID_WORDS,
  NOTE_WORDS,
  PAYEE_WORDS,
  RECIPIENT_WORDS,
} from '../words/payment-words.ts'
import { folded } from '../words/word-list.ts'

export type WrittenTexts = ReturnType<typeof createWrittenTexts>

/** More than any errand takes. From then on nothing that a page says can be told from the agent's own words. */
const MAX_TEXTS = 1000

interface TypedText {
  text: string
  isAccount: boolean
}

export function createWrittenTexts() {
  const texts = new Set<string>()
  /** Those that were typed where a name or a sum was asked for. Alone, they are no more than that. */
  const values = new Set<string>()
  /** Those that may be a name for something: any account can be behind it. */
  const notes = new Set<string>()
  /** What stands in the fields of each document. */
  const forms = new Map<string, Map<string, TypedText>>()

  /** Whatever it was and wherever: a site can make a link of it. */
  const linkTexts = new Set<string>()

  return {
    add({ label, field }: ElementDescriptor, text: string, document: string) {
      if (linkTexts.size <= MAX_TEXTS) linkTexts.add(asInAddress(text))
      if (texts.size > MAX_TEXTS) return
      const words = folded(`${label} ${field?.name ?? ''}`)
      texts.add(compact(text))
      if (NOTE_WORDS.test(words)) notes.add(compact(text))
      else if (VALUE_WORDS.some((list) => list.test(words))) values.add(compact(text))

      const fields = forms.get(document) ?? new Map<string, TypedText>()
      forms.set(document, fields.set(words, { text: text.trim(), isAccount: isAccount(words, text) }))
    },
    /** Whether the agent may have written any of these parts of an address. */
    hasPartOfLink(parts: string[]): boolean {
      const all = [...linkTexts]
      const isOwn = (part: string) => part !== '' && (all.length > MAX_TEXTS || all.some((text) => text.includes(part)))
      return parts.map(asInAddress).some(isOwn)
    },
    /** Whether what a page says of a payment may be the agent's words. It can also put them into an address. */
    areBehind({ recipient, quotes = [] }: Money, address: string): boolean {
      if (texts.size > MAX_TEXTS) return quotes.length > 0 || recipient !== null
      if (quotes.length === 0) return false
      const name = compact(recipient ?? '')
      const all = [...texts, ...partsOf(address).map(compact)].filter(Boolean)
      const isWritten = (quote: string) => {
        const isValue = quote === name || !/\p{L}/u.test(quote)
        return all.some((text) => text.includes(quote) && !(isValue && values.has(text))) || isJoined(quote, all)
      }
      return notes.has(name) || quotes.map(compact).some(isWritten)
    },
    /** Returns the accounts that the agent has typed for somebody. Banks go by them, whatever name stands there. */
    accountsOf(recipient: string): string[] {
      const name = compact(recipient)
      const isName = ({ text, isAccount }: TypedText) => !isAccount && /\p{L}/u.test(text)
      const isSame = (typed: TypedText) => isName(typed) && isStartOfOther(compact(typed.text), name)
      const all = [...forms.values()].map((fields) => [...fields.values()])
      const named = all.filter((fields) => fields.some(isSame))
      // Some banks ask for the name on one page and for the account on another.
      const isSplit = named.length > 0 && !named.flat().some(({ isAccount }) => isAccount)
      const accounts = (isSplit ? all.filter((fields) => !fields.some(isName)) : named)
        .flat()
        .filter(({ text, isAccount }) => isAccount && !name.includes(compact(text)))
      return [...new Map(accounts.map(({ text }) => [compact(text), text])).values()]
    },
  }
}

const VALUE_WORDS = [AMOUNT_WORDS, BID_WORDS, PAYEE_WORDS, RECIPIENT_WORDS, ACCOUNT_WORDS]

const isAccount = (words: string, text: string) =>
  (ACCOUNT_WORDS.test(words) && /(?:\d[ -]?){5}/.test(text)) || /^\s*[A-Z]{2}\d\d(?: ?[A-Z\d]){11,30}\s*$/i.test(text)

const isStartOfOther = (one: string, other: string) =>
  one !== '' && other !== '' && (one.startsWith(other) || other.startsWith(one))

/** A site may show two texts as one. */
const isJoined = (quote: string, texts: string[]) =>
  texts
    .filter((text) => text !== quote && quote.startsWith(text))
    .some((text) => texts.some((next) => next.startsWith(quote.slice(text.length))))

function partsOf(address: string): string[] {
  const { pathname, search, hash } = new URL(address)
  return [...pathname.split('/'), ...new URLSearchParams(search).values(), hash].map(decoded)
}

/** Letters that have no accent to lose, and yet become others where a bank knows only the plain ones. */
// biome-ignore format: a table reads by its columns
const PLAIN_LETTERS: Record<string, string> = { ø: 'o', ł: 'l', đ: 'd', ð: 'd', ı: 'i', ß: 'ss', æ: 'ae', œ: 'oe', þ: 'th' }

/** Returns what is left of a text however a site writes it: without accents, blanks and signs but those of money. */
const compact = (text: string) =>
  plain(text)
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[øłđðıßæœþ]/g, (letter) => PLAIN_LETTERS[letter]!)
    .replace(/[^\p{L}\p{N}\p{Sc}.,]+|(?<!\d)[.,]+|[.,]+(?!\d)/gu, '')

/** An address can be escaped, several times over, and is the same. */
function asInAddress(text: string): string {
  let plainText = text
  for (let times = 0; times < 3; times++) plainText = decoded(plainText)
  return plainText.replace(/[\s\0+]+/g, '').toLowerCase()
}
