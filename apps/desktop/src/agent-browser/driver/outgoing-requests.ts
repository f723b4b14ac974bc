/** What the session's gate gets to know of a request. */
import { createHash } from 'node:crypto'
import type { OutgoingRequest } from '../../runtime/desktop-runtime.ts'
import type { PageRequest } from './browser-driver.ts'

/** Returns the address's scheme in lower case, without resolving anything. */
export function schemeOf(url: string): string {
  return /^([a-z][a-z0-9+.-]*):/i.exec(url)?.[1]?.toLowerCase() ?? ''
}

/** Where a page was last seen to go. */
export interface PageWay {
  url: string
  /** Its site has led it there. */
  isRedirect: boolean
}

export function pageRequestOf(request: OutgoingRequest, way: PageWay): PageRequest {
  const { url, method, uploadData = [] } = request
  const isOnItsWay = url.replace(/#.*/, '') === way.url.replace(/#.*/, '')
  // A page can also have others fetched ahead, by its speculation rules. The engine takes them for the page itself.
  const resourceType = request.resourceType === 'mainFrame' && !isOnItsWay ? 'other' : request.resourceType
  return {
    url,
    method,
    resourceType,
    navigation: resourceType === 'mainFrame' || resourceType === 'subFrame',
    bodyDigest: bodyDigestOf(method, uploadData),
    ...(resourceType === 'mainFrame' && uploadData.length > 0 && { bodyFields: fieldsIn(uploadData) }),
    ...(resourceType === 'mainFrame' && way.isRedirect && { isRedirect: true }),
  }
}

/** No form that the agent may send is as long, and a page can send so much that its digest would hold up the whole app. */
const MAX_BODY = 2 ** 22

function fieldsIn(parts: NonNullable<OutgoingRequest['uploadData']>): string[] {
  if (parts.reduce((size, { bytes }) => size + (bytes?.length ?? 0), 0) > MAX_BODY) return []
  const body = Buffer.concat(parts.map(({ bytes }) => bytes ?? Buffer.alloc(0))).toString('latin1')
  return [...new URLSearchParams(body).keys()]
}

function bodyDigestOf(method: string, parts: NonNullable<OutgoingRequest['uploadData']>): string | null {
  if (parts.length === 0 && ['GET', 'HEAD'].includes(method.toUpperCase())) return null
  if (parts.reduce((size, { bytes }) => size + (bytes?.length ?? 0), 0) > MAX_BODY) return null
  const digest = createHash('sha256')
  for (const { bytes, file, blobUUID } of parts) {
    if (!bytes || file || blobUUID) return null
    digest.update(bytes)
  }
  return digest.digest('hex')
}
