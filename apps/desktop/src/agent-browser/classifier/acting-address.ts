/**
 * Whether an address may do something when it is opened, and not only show a page.
 *
 * `urlRisk` is for what a page loads by itself, and mustn't stop its pictures. An agent that opens an address can wait for an
 * answer, so this asks about more. Many panels, routers and lists document their calls as plain addresses, some without a
 * query.
 */

import {
  isRiskyPath,
  isTokenLike,
  namesAnotherChange,
  parsedAddress,
  plainPath,
  TOKEN_KEYS,
} from '../risk/risky-address.ts'
import {
  CALLS,
  COMMANDS,
  DEEDS,
  DEEDS_TO_ONE,
  FUNCTION_PLACES,
  LAST_DEEDS,
  MANUALS,
  SEARCHES,
  SHOWING,
  SWITCHES,
  TRACKING,
  VIEWS,
} from '../words/acting-words.ts'
import { DAILY_PLACES, READ_WORDS } from '../words/action-words.ts'
import { folded, isOnly } from '../words/word-list.ts'

export function mayAct(address: string): boolean {
  const url = parsedAddress(address)
  if (!url) return true
  return pathActs(url) || parametersOf(url).some(([key, value]) => parameterActs(key, value, url))
}

/** Nothing hangs on what somebody searches for. */
export function isSearch(address: string): boolean {
  const url = parsedAddress(address)
  if (!url || mayAct(address)) return false
  const others = parametersOf(url).filter(([key]) => !isSearchTerm(key, url))
  const hasTerm = others.length < parametersOf(url).length
  return hasTerm && (isSearchPage(url) || others.every(([key]) => isView(key)))
}

/** Whether its parameters only choose what is shown, so that it doesn't matter who has written it. */
export function onlyShows(address: string): boolean {
  const url = parsedAddress(address)
  if (!url || mayAct(address)) return false
  const isPlain = (value: string) => /^[\p{L}\p{N},._ -]{0,40}$/u.test(value)
  return parametersOf(url).every(([key, value]) => isPlain(value) && (isView(key) || isSearchTerm(key, url)))
}

/** Some sites part them by semicolons. */
export const parametersOf = ({ search }: URL) => [...new URLSearchParams(search.replaceAll(';', '&'))]

function pathActs({ pathname, search }: URL): boolean {
  const names = pathname.split('/').filter(Boolean).map(nameIn)
  const isManual = names.some((name) => MANUALS.test(wordsOf(name)))
  return names.some((name, index) => {
    const words = wordsOf(name)
    const each = words.split(' ')
    // Such as "returns-and-how-to-cancel-an-order".
    const isTitle = each.length > 4 && !DEEDS.test(each[0]!) && !DEEDS.test(each.at(-1)!)
    if (!isTitle && isRiskyPath(name)) return true
    // Titles have hyphens, and functions are called "SysRebootRpm".
    if (DEEDS.test(words) && each.length <= (name.includes('-') ? 2 : 4)) return true
    if (index < names.length - 1) return isOnly(words, FUNCTION_PLACES)
    const isToOne = search !== '' || /\d/.test(names[index - 1] ?? '')
    if (isToOne && (isOnly(words, DEEDS_TO_ONE) || (search !== '' && isCall(name)))) return true
    return !isManual && isOnly(words, LAST_DEEDS)
  })
}

function parameterActs(key: string, value: string, url: URL): boolean {
  const words = wordsOf(key)
  const [first = ''] = words.split(' ')
  // So the number of a parcel is often called.
  if (key === 'code' && /\d{9}/.test(value) && TRACKING.test(wordsOf(decoded(url.pathname)))) return false
  if (/nonce|csrf|xsrf|token|sesskey/i.test(key) || TOKEN_KEYS.includes(key.toLowerCase())) return true
  if (DEEDS.test(words) || SWITCHES.test(first)) return true
  if (isSearchTerm(key, url)) return false
  if (COMMANDS.test(first)) return !isOnly(wordsOf(value), SHOWING, READ_WORDS, DAILY_PLACES)
  const said = wordsOf(value)
  // A long number is that of a parcel.
  return (
    (said.split(' ').length <= 2 && DEEDS.test(said)) ||
    (isTokenLike(value) && /\D/.test(value)) ||
    leadsToDeed(value, url)
  )
}

/** A sign-in leads on to where its address says, and that may well be the checkout. */
function leadsToDeed(value: string, url: URL): boolean {
  const next = parsedAddress(addressIn(value, url) ?? '')
  if (!next) return false
  next.pathname = next.pathname.replace(/checkout|confirm|purchase/gi, 'order')
  return pathActs(next) || namesAnotherChange(next.href, false)
}

/** Returns the addresses to which this one may lead on. */
export function addressesIn(address: string): string[] {
  const url = parsedAddress(address)
  return url ? parametersOf(url).flatMap(([, value]) => addressIn(value, url) ?? []) : []
}

/** Returns the address that stands in a parameter, escaped once or several times, or null. */
function addressIn(value: string, url: URL): string | null {
  let text = value.trim()
  for (let times = 0; times < 3 && /%[\da-f]{2}/i.test(text); times++) text = decoded(text)
  return /^(?:https?:|[/\\])|^[^\s/]+\/\S*$/i.test(text) ? (URL.parse(text, url.origin)?.href ?? null) : null
}

const isSearchPage = ({ pathname }: URL) => SEARCHES.test(wordsOf(decoded(pathname)))

function isSearchTerm(key: string, url: URL): boolean {
  const isShort = ['s', 'k', 'text', 'term'].includes(key) && (url.pathname === '/' || isSearchPage(url))
  return key === 'q' || isShort || SEARCHES.test(wordsOf(key))
}

const isView = (key: string) => VIEWS.test(wordsOf(key))

/** The name of a function, and not a title. */
const isCall = (name: string) => /^[a-z\d]+(?:_|[A-Z])/.test(name) && CALLS.test(wordsOf(name).split(' ')[0]!)

/** Without an ending, and without what some servers add to it. */
const nameIn = (part: string) => decoded(part).replace(/;.*|\.(?:cgi|php|aspx?|jsp|s?html?|do|pl)$/gi, '')

/** "setWifi" has two. */
const wordsOf = (text: string) => folded(text.replace(/([a-z\d])([A-Z])/g, '$1 $2'))

/** A broken escape keeps no other from being read: servers don't mind it either. */
export function decoded(text: string): string {
  return text.replace(/(?:%[\da-f]{2})+/gi, (letters) => {
    try {
      return decodeURIComponent(letters)
    } catch {
      return plainPath(letters)
    }
  })
}
