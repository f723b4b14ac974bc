/** What keys, tokens and passwords look like. */
import { SEAM } from './amounts.ts'

/** A part of a text. */
export interface Span {
  start: number
  end: number
}

export interface Key extends Span {
  key: string
  /** There stand ids of any form. */
  isInPath: boolean
}

/** How the keys of well-known services begin. They need no word beside them. */
const KNOWN = new RegExp(
  `(?<![A-Za-z0-9])(?:${[
    '(?:gh[pousr]|npm|hf)_[A-Za-z0-9]{30,}',
    '(?:github_pat_|gl[a-z]{2,5}t-|[rs]k_(?:live|test)_|whsec_|shp(?:at|ss|ca|pa)_|do[op]_v1_|GOCSPX-|pypi-)[\\w+/=-]{16,}',
    'sk-(?:[a-z]+\\d*-)*[A-Za-z0-9_]{20,}',
    '(?:xox[a-z]|xapp)-[\\w-]{16,}',
    '(?:AKIA|ASIA)[A-Z0-9]{16}',
    '(?:AIza|ya29\\.|SG\\.|eyJ[A-Za-z0-9])[\\w-]{16,}',
  ].join('|')})`,
)
const HEX = /^(?:[a-z]+[_-])?(?=[a-f]*\d)(?=\d*[a-f])[0-9a-f]{32,}$/i
const UUID = /^(?:[a-z]+[_-])?[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}$/i
/** As software is sold: "86T4T-QZPE6-3A5R9". */
const LICENCE = /^(?=.*\d)(?=.*[A-Z])([A-Z0-9]{4,6})(?:-[A-Z0-9]{4,6}){2,}$/
/** Where letters and digits, or small letters and capitals, change as they do in no word. */
const CHANGES = /\d(?=[A-Za-z])|[A-Za-z](?=\d)|[a-z](?=[A-Z])/g
const FEWEST_CHARACTERS = 24

const changesIn = (text: string) => text.match(CHANGES)?.length ?? 0

export const isKnownKey = (text: string) => KNOWN.test(text)

const countIn = (text: string) => text.replace(/[^A-Za-z0-9]/g, '').length

/** Where somebody gets coins, which is no secret. */
const WALLET_ADDRESS = /^[13][1-9A-HJ-NP-Za-km-z]{25,33}$/

/** Whether small letters, capitals and digits are mixed as in no number for people. Such a text needs no word beside it. */
export const isRandom = (text: string) =>
  countIn(text) >= 16 &&
  !WALLET_ADDRESS.test(text) &&
  [/[a-z]/, /[A-Z]/, /\d/].every((kind) => kind.test(text)) &&
  changesIn(text) >= countIn(text) / 3

function hasFormOfKey(text: string): boolean {
  if ([HEX, UUID, KNOWN].some((form) => form.test(text)) || isRandom(text)) return true
  if (LICENCE.test(text) && groupsAt(text) === text) return true
  return countIn(text) >= FEWEST_CHARACTERS && /\d/.test(text) && changesIn(text) >= countIn(text) / 8
}

/**
 * Whether a text may be a short key, where the page speaks of keys. By itself it may be shorter still, but for what has capitals
 * alone: numbers of cases and bookings do.
 */
const hasFormOfCode = (text: string, isAlone: boolean) =>
  countIn(text) >= (isAlone && /[a-z]/.test(text) ? 8 : 12) && /\d/.test(text) && changesIn(text) >= countIn(text) / 4

const WORD = /[\w+/~-]+(?:\0+[\w+/~-]+)*=*/g
const IS_PATH = /(?:^|\/)[a-z]{3,}\//
/** Elements of their own may hold parts of one key, or its name and the key. */
const NAME = /^(?:[^\d\0]*\0+)*/

/** Returns what has the form of a key. In an address, each part of the path stands for itself. */
export const keysIn = (text: string, isAddress = false) => wordsIn(text, isAddress, hasFormOfKey)

/** Returns what may be a key where the page speaks of keys. */
export const codesIn = (text: string, isAddress = false) =>
  wordsIn(text, isAddress, (word) => hasFormOfCode(word, word === bare(text)))

function wordsIn(text: string, isAddress: boolean, hasForm: (word: string) => boolean): Key[] {
  return [...text.matchAll(WORD)].flatMap(({ 0: word, index }) => {
    const isPath = isAddress || IS_PATH.test(word)
    const name = isPath ? '' : NAME.exec(word)![0]
    const parts = isPath ? [...word.matchAll(/[^/\0]+/g)] : [{ 0: word.slice(name.length), index: name.length }]
    return parts
      .map(({ 0: part, index: at }) => ({
        key: part.replaceAll(SEAM, ''),
        isInPath: isPath,
        start: index + at,
        end: index + at + part.length,
      }))
      .filter(({ key }) => hasForm(key))
  })
}

/** Returns the groups of one length with which a text begins, as people copy keys by hand: "TPVB IR7D IZEQ". */
export function groupsAt(text: string): string {
  const [first = ''] = /^[A-Za-z0-9]{3,8}/.exec(text) ?? []
  const groups = new RegExp(`^${first}(?:[\\s-]\\0*[A-Za-z0-9]{${first.length}}(?![A-Za-z0-9]))*`).exec(text)?.[0] ?? ''
  return groups.length > first.length * 3 ? groups : ''
}

/** Whether a whole text is of such groups. */
export const isInGroups = (text: string) => text !== '' && groupsAt(text) === text

/** Passwords have such signs, and ids don't. */
export const hasOddSign = (text: string) => /[\w][!#$%^&*@?][\w]/.test(text)
/** Whether a word is none of any language: "hunter2", "aBcDeFgH". */
export const isOdd = (text: string) => /[A-Za-z]/.test(text) && (/\d/.test(text) || changesIn(text) > 2)

/** In an address, in a request, and in what phones read from a picture to get into a Wi-Fi. */
const CREDENTIALS = [
  /:\/\/[^\s/:@]{0,100}:([^\s/@]{1,200})@/g,
  /\bAuthorization: \w+ ([\w+/=.~-]*\d[\w+/=.~-]*)/gi,
  // "curl -u ada:…"
  /\s(?:-u|--user)[\s=]+["']?[^\s:"']+:([^\s"']+)/g,
  /^WIFI:.{0,200}?;P:([^;]+)/g,
]

export function credentialsIn(text: string): Span[] {
  const found = CREDENTIALS.flatMap((form) => [...text.matchAll(form)])
  return found.map(({ 0: whole, 1: secret = '', index }) => {
    const start = index + whole.lastIndexOf(secret)
    return { start, end: start + secret.length }
  })
}

/** Wallets write their keys as twelve words or more. */
export const PHRASE_LENGTH = 12
const PHRASE = /^(?:[a-z]{3,8} ){11,23}[a-z]{3,8}$/
export const isPhraseWord = (text: string) => /^(?:\d+[.:)]? ?)?[a-z]{3,8}$/.test(bare(text))
export const isPhrase = (text: string) => PHRASE.test(bare(text))

export const bare = (text: string) => text.replaceAll(SEAM, '').replace(/\s+/g, ' ').trim()
