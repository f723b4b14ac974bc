/**
 * What the owner has declined in a session. It stays declined, whichever way it is tried.
 *
 * Two tries are the same where they lead to one place with the same parameters, however that is written. So are those where one
 * carries the other in a parameter, as a sign-in does that leads on, or sends the same text to another place. Another order or
 * another text is something else, and she can be asked about it.
 */

import { addressesIn, decoded, mayAct, parametersOf } from '../classifier/acting-address.ts'
import { parsedAddress } from '../risk/risky-address.ts'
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
  path: string
  isPost: boolean
  /** Null where they can't be known. */
  fields: Field[] | null
}

interface Declined extends Call {
  fields: Field[]
  /** Its address alone stands for it. Others are for reading too, such as that to which people send their messages. */
  isDeedAlone: boolean
  /** It sends more than the address of the page on which the agent wanted it. */
  addsToPage: boolean
}

export type DeclinedDeeds = ReturnType<typeof createDeclinedDeeds>

export function createDeclinedDeeds() {
  const all: Declined[] = []

  function isAnyIn(deed: Deed, depth = 0): boolean {
    const tried = callOf(deed)
    if (!tried) return false
    if (all.some((declined) => isSame(declined, tried))) return true
    return depth < 3 && addressesIn(deed.url).some((url) => isAnyIn({ method: 'GET', url }, depth + 1))
  }

  return {
    /** `pageUrl` is the page on which the agent wanted it. That can still be read. */
    add(deed: Deed, pageUrl: string) {
      const call = callOf(deed)
      if (!call) return
      const page = callOf({ method: 'GET', url: pageUrl })
      const isHere = call.site === page?.site && call.path === page.path
      const fields = call.fields ?? []
      const addsToPage = fields.some((field) => !(isHere && page.fields?.some(isLike(field))))
      const isBelow = page !== null && page.path !== '' && call.path.startsWith(`${page.path}/`)
      const isForIt = call.isPost ? mayAct(deed.url) || (isBelow && fields.length === 0) : call.path !== ''
      const isDeedAlone = isForIt && !isHere
      if (call.isPost || isDeedAlone || addsToPage) all.push({ ...call, fields, isDeedAlone, addsToPage })
    },
    has: (deed: Deed) => all.length > 0 && isAnyIn(deed),
  }
}

function isSame(declined: Declined, tried: Call): boolean {
  if (!isSameOwner(declined.site, tried.site)) return false
  return isSameCall(declined, tried) || carriesText(declined, tried)
}

function isSameCall({ path, isPost, fields, isDeedAlone, addsToPage }: Declined, tried: Call): boolean {
  const isPlace = tried.path === path || (/\/.+\//.test(path) && tried.path.endsWith(path))
  if (!isPlace || tried.fields === null) return isPlace
  // Some sites take as a link what they have a form for.
  if (isDeedAlone && isPost && !tried.isPost) return true
  const agrees = fields.every((field) => tried.fields!.some(isLike(field)))
  return agrees && (isDeedAlone || (tried.isPost ? fields.length > 0 || tried.fields.length === 0 : addsToPage))
}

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
  return { site: siteOf(url.href), path: plainPlace(url), isPost, fields: isPost && body === undefined ? null : fields }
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

/** Sites put these before a path that is the same without. */
const EDITION = /^\/(?:m|mobile|index\.php|[a-z]{2}(?:[-_][a-z]{2})?)(?=\/)/
const ENDING = /\.(?:html?|php|aspx?|jsp|json|xml)$/

/** Servers take one path in many spellings. Returns "" for the first page. */
function plainPlace({ pathname, hash }: URL): string {
  const view = /^#!?(\/[^?]*)/.exec(hash)?.[1] ?? ''
  let path = pathname + view
  for (let times = 0; times < 3; times++) path = decoded(path)
  const plain = path
    .toLowerCase()
    .replaceAll('\\', '/')
    .replace(/;[^/]*/g, '')
    .replace(/\/{2,}/g, '/')
    .replace(/\/$/, '')
  return plain.replace(EDITION, '').replace(ENDING, '')
}
