/** What a page calls a text: a secret, a key, or something else, such as an order. */
import { SEAM } from './amounts.ts'
import { bare, groupsAt, hasOddSign, isInGroups, isOdd, type Span } from './key-forms.ts'
import { KEY_WORDS, OTHER_WORDS, REVEAL_FILLERS, REVEAL_WORDS, SECRET_WORDS } from './key-words.ts'
import { folded, isOnly } from './word-list.ts'

/** A text of the page, as `textsOfPage` returns them in the order in which people read them. */
export interface PageText {
  /** `SEAM` parts the texts of its elements. */
  text: string
  /**
   * "written" is a text that somebody can change there. A "hint" is what only a label or a tooltip says, a "field" what stands in
   * one, and an "address" where a link leads: these three don't belong to the text that people read.
   */
  kind: 'text' | 'written' | 'heading' | 'control' | 'link' | 'field' | 'hint' | 'address'
  /** What the heads of its row and column or the label of its field say, or the link that leads there. */
  name: string
  /** What this text alone answers: the term before it, or the head of its column. */
  term?: string
}

/** "secret": whatever is called so is one. "key": only what also looks like one. */
export type Meaning = 'secret' | 'key' | 'other'

/** The first one counts for a word that stands in two, as the German "Netzwerkschlüssel" does. */
const LISTS: [Meaning, RegExp][] = [
  ['other', new RegExp(OTHER_WORDS, 'gu')],
  ['secret', new RegExp(SECRET_WORDS, 'gu')],
  ['key', new RegExp(KEY_WORDS, 'gu')],
]
/** "Client secret", "DB_PASS", but not "Secret harbours" and "Boarding pass". */
const ENDS_AS_SECRET = /(?:^|[\s\0_.-])(?:secrets?|pin(?: \p{L}+)?)$|[_.-](?:pass|key|salt)$/iu

/** No name is longer. But a page can be one long line. */
export const LONGEST_NAME = 200

/** Returns what the last telling word of a name says. */
export function meaningOf(name: string): Meaning | null {
  const text = name
    .slice(-LONGEST_NAME)
    .replace(/\([^)]*\)/g, ' ')
    .replace(/[^\p{L}\p{N}]+$/u, '')
  if (ENDS_AS_SECRET.test(text)) return 'secret'
  const words = folded(text.replace(/([a-z0-9])(?=[A-Z])/g, '$1 '))
  const found = LISTS.flatMap(([meaning, list]) =>
    [...words.matchAll(list)].map(({ 0: { length }, index }) => ({ meaning, length, end: index + length })),
  )
  const [last] = found.sort((one, other) => other.end - one.end || other.length - one.length)
  return last?.meaning ?? null
}

export const isOfKeys = (meaning: Meaning | null) => meaning === 'secret' || meaning === 'key'
export const isAboutKeys = (title: string) => isOfKeys(meaningOf(title))

// Secrets that only their name gives away

/** Whether a text by itself is a secret, since `label` stands over it or beside it. */
export function isNamedSecret({ text, kind, term = '' }: PageText, label: string): boolean {
  const value = bare(text)
  // "1.2M" tokens are a count.
  if (/^[\d.,]+ ?\p{L}?$/u.test(value) && /token/i.test(label)) return false
  if (/\p{L}/u.test(value) && meaningOf(term) === 'secret') return true
  const hasGroups = isInGroups(value)
  const isNumber = /^\d{4,}$/.test(value)
  const isPart = kind === 'field' && /^[A-Z\d]{3,}$/.test(value)
  const isJoined = /^\p{L}+(?:-\p{L}+)+$/u.test(value)
  const meaning = hasGroups || isJoined || isCode(value) || isNumber || isPart ? meaningOf(label) : null
  return meaning === 'secret' || (meaning === 'key' && (hasGroups || hasOddSign(value)))
}

/** Whether a text is a single word of no language. */
export const isCode = (text: string) => /^\S{4,200}$/.test(text) && isOdd(text)

/** What parts a name from its value, or one word or sentence from the next. */
const GAP = /["'\])]*[\s\0]*(?:(?<!\d):|:(?!\d)|=>?|,(?=[\s\0]*["'])|\0)[\s\0]*|[.!?]?\s/g

export const wordsOf = (text: string) => text.split(/[\s\0]+/).filter(Boolean).length

/** Returns what stands beside a short name in one line, each an element: "<b>Password</b> seaside". */
function valueBesideName(text: string): Span[] {
  const end = text.indexOf(SEAM)
  if (end < 0 || text.length > LONGEST_NAME) return []
  const [name, rest] = [text.slice(0, end), text.slice(end)]
  const value = rest.replace(/^[\s\0]+/, '')
  const isSentence = /[.:]\s*$/.test(name) || /[.!?:][\s\0]*$/.test(value)
  if (isSentence || wordsOf(name) > 4 || wordsOf(value) > 6 || !/\p{L}/u.test(value)) return []
  if (meaningOf(name) !== 'secret' || isAboutKeys(value)) return []
  const start = text.length - value.length
  return [{ start, end: start + value.replace(/[\s\0]+$/, '').length }]
}

/** Returns what stands behind "Password:", in `PASSWORD=`, or somewhere after "your password is". */
export function secretsBehindNames(text: string): Span[] {
  const spans: Span[] = valueBesideName(text)
  if (spans.length > 0) return spans
  /** Where the name begins. */
  let from = 0
  for (const { 0: gap, index } of text.matchAll(GAP)) {
    if (index < from) continue
    const start = index + gap.length
    const isEnd = /[.!?]/.test(gap)
    const value = isEnd ? '' : valueBetween(text.slice(from, index), gap, text.slice(start))
    if (value) spans.push({ start, end: start + value.length })
    if (value || isEnd || isMark(gap)) from = start + value.length
  }
  return spans
}

const isMark = (gap: string) => /[:=,]/.test(gap)

/** Returns the secret with which `rest` begins, or an empty text. */
function valueBetween(name: string, gap: string, rest: string): string {
  const groups = isMark(gap) ? groupsAt(rest) : ''
  const isInQuery = /[?&]\w+$/.test(name)
  const [word = ''] = (isInQuery ? /^[^&#\s\0)\]"'<>]+/ : /^(["']).{1,300}?\1|^[^\s\0]+/).exec(rest) ?? []
  // Without a mark, other words may stand in between.
  if (!isMark(gap) && !(isOdd(word) && /^[^(].{5}/.test(word))) return ''
  const meaning = word ? meaningOf(name) : null
  return meaning === 'secret' || (meaning === 'key' && groups) ? groups || word : ''
}

// Controls

const REACH_TO_CONTROLS = 120

export const reveals = (label: string) => REVEAL_WORDS.test(folded(label))

/**
 * Whether a control shows a key or makes one: "Generate key" does, and so does "Show" right beside such a word. `at` is where it
 * stands among the texts.
 */
export function showsKeys(label: string, texts: readonly PageText[], at: number): boolean {
  if (!reveals(label)) return false
  if (isAboutKeys(label)) return true
  if (!isOnly(folded(label), REVEAL_WORDS, REVEAL_FILLERS)) return false
  return [texts.slice(0, at).reverse(), texts.slice(at + 1)].some((others) => isOfKeys(firstMeaning(others)))
}

function firstMeaning(texts: readonly PageText[]): Meaning | null {
  let seen = 0
  for (const { kind, text, name } of texts) {
    if (kind === 'link' || kind === 'address') continue
    const meaning = meaningOf(text) ?? meaningOf(name)
    if (meaning) return meaning
    seen += text.length
    if (seen > REACH_TO_CONTROLS) return null
  }
  return null
}
