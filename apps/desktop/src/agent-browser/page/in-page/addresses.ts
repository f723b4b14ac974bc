/** Where the page is, and where its links lead. */
import { attribute, call, read } from './members.ts'
import type { Element, PageDocument, PageWindow } from './page-types.ts'

declare const window: PageWindow
declare const document: PageDocument

export const pageUrl = () => window.location.origin + window.location.pathname
/** Some sites keep the path of a page behind the "#". */
export const pagePath = () => window.location.pathname + (/^#!?(\/[^?]*)/.exec(window.location.hash)?.[1] ?? '')

export function resolve(address: string): URL | null {
  return URL.parse(address, read(document, 'baseURI'))
}

/** Without the query, which may hold a secret. */
export function reduced(url: URL | null): string {
  if (!url) return ''
  // Addresses of mail, for example, have no origin.
  return (url.origin === 'null' ? url.protocol : url.origin) + url.pathname
}

/** Whoever clicks something within a link follows the link. */
export function linkOf(element: Element): URL | null {
  const link = call(element, 'closest', 'a[href]')
  return link && resolve(attribute(link, 'href'))
}

const MAX_URLS = 10

/** Returns the addresses that stand in an element's other attributes: scripts send to them or lead there. */
export function scriptUrlsOf(element: Element): string[] {
  const texts = call(element, 'getAttributeNames')
    .filter((name) => !['href', 'src', 'style', 'class'].includes(name))
    .map((name) => attribute(element, name))
  const found = texts.flatMap((text) => text.match(/(?<![^\s'"`(=])(?:https?:\/)?\/[\w%][^\s'"`)]*/g) ?? [])
  return found.slice(0, MAX_URLS).flatMap((text) => resolve(text)?.href ?? [])
}
