/**
 * What the agent has typed in a session, other than sums and names of who gets them.
 *
 * A site may show a message on its next page, where "Total $12.00" or "to City Power" would read like the site's own words.
 * So no payment rests on them.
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

export function createWrittenTexts() {
  const texts = new Set<string>()
  /** Those that may be a name for something: any account can be behind it. */
  const notes = new Set<string>()

  /** Whether any of these, in small letters and without blanks, may be the agent's words. It can also put them into an address. */
  function hasAny(quotes: readonly string[], address: string): boolean {
    if (quotes.length > 0 && texts.size > MAX_TEXTS) return true
    const all = [...texts, compact(decoded(address.replaceAll('+', ' ')))]
    return quotes.some((quote) => all.some((text) => text.includes(quote.replace(/[.…]+$/, ''))))
  }

  return {
    add({ label, field }: ElementDescriptor, text: string) {
      const words = folded(`${label} ${field?.name ?? ''}`)
      const isNote = NOTE_WORDS.test(words)
      const lists = [AMOUNT_WORDS, BID_WORDS, PAYEE_WORDS, RECIPIENT_WORDS, ACCOUNT_WORDS]
      if ((!isNote && lists.some((list) => list.test(words))) || texts.size > MAX_TEXTS) return
      texts.add(compact(text))
      if (isNote) notes.add(compact(text))
    },
    hasAny,
    /** Whether what a page says of a payment may be the agent's words. */
    areBehind({ recipient, quotes = [] }: Money, address: string): boolean {
      const isOwnName = quotes.length > 0 && recipient !== null && notes.has(compact(recipient))
      return isOwnName || hasAny(quotes, address)
    },
  }
}

/** As quotes are. */
const compact = (text: string) =>
  plain(text)
    .replace(/[\s\0]+/g, '')
    .toLowerCase()
