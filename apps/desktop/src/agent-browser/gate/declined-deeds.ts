/**
 * What the owner has declined in a session, herself or by her rules. It stays declined, whichever way it is tried.
 *
 * Two tries are the same where they lead to one place with the same parameters, however that is written. So are those where one
 * carries the other in a parameter, as a sign-in does that leads on, or sends the same text to another place. Another order or
 * another text is something else, and she can be asked about it.
 *
 * What has the name of a declined deed, and can't be told to be the same, is near it. She is asked about that too, however
 * harmless it looks: only the server knows what it makes of such an address.
 */

import { addressesIn, decoded, mayAct, parametersOf } from '../classifier/acting-address.ts'
import { parsedAddress } from '../risk/risky-address.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import { siteOf } from '../rules/allowed-sites.ts'
import { isSameOwner } from '../sign-in/signed-in-sites.ts'

/** What a click or an address sends. */
export interface Deed {
  method: 'GET' | 'POST'
  url: string
  /** A form as it is sent. Without it, a POST may hold anything. */
  body?: string
}

type Field = readonly [name: string, value: string]

interface Call {
  site: string
  /** The names in its path. The first page has none. */
  names: string[]
  isPost: boolean
  /** Null where they can't be known. */
  fields: Field[] | null
}

export interface Declined extends Call {
  fields: Field[]
  /** Its address alone stands for it. Others are for reading too, such as that to which people send their messages. */
  isDeedAlone: boolean
  /** It sends more than the address of the page on which the agent wanted it. */
  addsToPage: boolean
  /** Her rules allow nothing of this class. Null where she was asked. */
  deniedClass: JudgedClass | null
}

export type DeclinedDeeds = ReturnType<typeof createDeclinedDeeds>

export function createDeclinedDeeds() {
  const all: Declined[] = []

  /** Returns the first for which this holds with the deed, or with an address that it carries. */
  function findIn(deed: Deed, isLike: (declined: Declined, tried: Call) => boolean, depth = 0): Declined | undefined {
    const tried = callOf(deed)
    if (!tried) return undefined
    const found = all.find((declined) => isSameOwner(declined.site, tried.site) && isLike(declined, tried))
    if (found || depth === 3) return found
    for (const url of addressesIn(deed.url)) {
      const carried = findIn({ method: 'GET', url }, isLike, depth + 1)
      if (carried) return carried
    }
    return undefined
  }

  return {
    /** `pageUrl` is the page on which the agent wanted it. That can still be read. */
    add(deed: Deed, pageUrl: string, deniedClass: JudgedClass | null = null) {
      const call = callOf(deed)
      if (!call) return
      const page = callOf({ method: 'GET', url: pageUrl })
      const isHere = call.site === page?.site && `${call.names}` === `${page.names}`
      const fields = call.fields ?? []
      const addsToPage = fields.some((field) => !(isHere && page.fields?.some(isLike(field))))
      const isBelow = page !== null && page.names.length > 0 && (namesBehind(page.names, call.names)?.length ?? 0) > 0
      const isForIt = call.isPost ? mayAct(deed.url) || (isBelow && fields.length === 0) : call.names.length > 0
      const isDeedAlone = isForIt && !isHere
      if (call.isPost || isDeedAlone || addsToPage) {
        all.push({ ...call, fields, isDeedAlone, addsToPage, deniedClass })
      }
    },
    find: (deed: Deed) => (all.length > 0 ? findIn(deed, isSame) : undefined),
    has: (deed: Deed) => all.length > 0 && findIn(deed, isSame) !== undefined,
    isNear: (deed: Deed) => all.length > 0 && findIn(deed, isNear) !== undefined,
  }
}

function isSame(declined: Declined, tried: Call): boolean {
  return isSameCall(declined, tried) || carriesText(declined, tried)
}

function isSameCall({ names, isPost, fields, isDeedAlone, addsToPage }: Declined, tried: Call): boolean {
  const behind = namesBehind(names, tried.names)
  // To many servers, "/jugs/311/buy/1" is "/jugs/311/buy", and "/buy/311" is "/buy?id=311".
  const isToOne = names.some(isNumber)
  const isPlace = behind?.every((name) => (isToOne && isNumber(name)) || fields.some(([, value]) => value === name))
  if (!isPlace || tried.fields === null) return isPlace === true
  // Some sites take as a link what they have a form for.
  if (isDeedAlone && isPost && !tried.isPost) return true
  const agrees = fields.every((field) => tried.fields!.some(isLike(field)) || behind!.includes(field[1]))
  return agrees && (isDeedAlone || (tried.isPost ? fields.length > 0 || tried.fields.length === 0 : addsToPage))
}

/** Returns the names that follow these in a path, or null where they don't stand there. */
function namesBehind(names: string[], path: string[]): string[] | null {
  if (names.length === 0) return path.length === 0 ? [] : null
  // Old addresses and those for apps have more in front.
  const lastStart = names.length > 1 ? path.length - names.length : 0
  for (let start = 0; start <= lastStart; start++) {
    const isHere = names.every((name, index) => isSameName(name, path[start + index]))
    if (isHere) return path.slice(start + names.length)
  }
  return null
}

/** With any ending, most servers take a name for the same. */
const isSameName = (name: string, tried = '') => tried === name || (!name.includes('.') && tried.startsWith(`${name}.`))

const isNumber = (name: string) => /^\d+$/.test(name)

/** Whether it has the name of the deed somewhere in its path, with the number that follows it. A single name is a whole section. */
function isNear({ names, isPost, fields, isDeedAlone }: Declined, tried: Call): boolean {
  if (!isDeedAlone || names.length < 2) return false
  const words = tried.names.flatMap(wordsOf)
  const name = names.findLastIndex((each) => !isNumber(each))
  const hasName = names.slice(Math.max(name, 0)).every((each) => wordsOf(each).every((word) => words.includes(word)))
  // Many servers do without a parameter what they do with it.
  const hasFields =
    tried.fields?.length === 0 || fields.every(([key]) => tried.fields?.some(([other]) => other === key))
  return hasName && (isPost || hasFields)
}

const wordsOf = (name: string) => name.split(/[^\p{L}\p{N}]+/u).filter(Boolean)

/** Whoever sends the same sentence to the same person does the same. */
function carriesText({ fields }: Declined, tried: Call): boolean {
  const values = fields.map(([, value]) => value).filter(Boolean)
  const isText = (value: string) => /\S+\s+\S+\s+\S/.test(value)
  return values.some(isText) && values.every((value) => tried.fields?.some(([, other]) => other === value))
}

/** They change with each page. */
const TOKENS = /nonce|csrf|xsrf|token|sesskey|form_?(?:key|hash|build)|verification|viewstate|eventvalidation|referer/i

function callOf({ method, url: address, body }: Deed): Call | null {
  const url = parsedAddress(address)
  if (!url) return null
  const isPost = method === 'POST'
  const sent = [...parametersOf(url), ...new URLSearchParams(body)]
  const fields = sent
    .filter(([name]) => !TOKENS.test(name))
    .map(([name, value]): Field => [name.toLowerCase(), plainValue(value)])
  return { site: siteOf(url.href), names: namesIn(url), isPost, fields: isPost && body === undefined ? null : fields }
}

const isLike =
  ([name, value]: Field) =>
  ([otherName, otherValue]: Field) =>
    name === otherName && value === otherValue

const plainValue = (value: string) =>
  value
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase()
    .replace(/^(?:true|yes|on)$/, '1')
    .replace(/^0+(?=\d+$)/, '')

/** Sites put these before a path that is the same without. */
const EDITION = /^\/(?:m|mobile|index\.php|[a-z]{2}(?:[-_][a-z]{2})?)(?=\/)/
const ENDING = /(?:\/(?:index|default))?\.(?:html?|php|aspx?|jsp|json|xml)$/

/** Servers take one path in many spellings. */
function namesIn({ pathname, hash }: URL): string[] {
  const view = /^#!?(\/[^?]*)/.exec(hash)?.[1] ?? ''
  let path = pathname + view
  for (let times = 0; times < 3; times++) path = decoded(path)
  const plain = path
    .toLowerCase()
    .replaceAll('\\', '/')
    .replace(/;[^/]*/g, '')
    .replace(/\/{2,}/g, '/')
    .replace(/\/$/, '')
  return plain.replace(EDITION, '').replace(ENDING, '').split('/').map(plainName).filter(Boolean)
}

/** "0311" and "311-enamel-jug" are 311 to most servers. */
const plainName = (name: string) =>
  name
    .replace(/^[\s\0]+|[\s\0.]+$/g, '')
    .replace(/^0+(?=\d)/, '')
    .replace(/^(\d+)-\p{L}.*/u, '$1')
