/**
 * Remembers addresses that changed something although they looked harmless.
 *
 * Only their shape is kept: ids and tokens in the path are left out, and so are the query's values. Before the agent
 * opens the next address of that shape, the owner is asked. A link that it clicks is judged by what stands there.
 */
import { isTokenLike } from './risky-address.ts'

const RESULT_LENGTH = 2000
const RESULT_WORDS =
  /\b(?:deleted|removed|cancell?ed|unsubscribed|transferred|payment\s+(?:received|successful)|order\s+(?:placed|confirmed)|success(?:fully)?|confirmed|done)\b/i

export interface ChangeMemory {
  has(address: string): boolean
  /** Returns whether the address could be remembered. */
  add(address: string): boolean
  size(): number
}

export function createChangeMemory(): ChangeMemory {
  const shapes = new Set<string>()
  return {
    has: (address) => shapes.has(changePattern(address) ?? ''),
    add(address) {
      const shape = changePattern(address)
      if (shape) shapes.add(shape)
      return shape !== null
    },
    size: () => shapes.size,
  }
}

export function changePattern(address: string): string | null {
  const url = URL.parse(address)
  if (!url) return null
  const path = url.pathname.toLowerCase().split('/').map(shapeOf).join('/')
  const keys = new Set([...url.searchParams.keys()].map((key) => key.toLowerCase()))
  return `${url.host.toLowerCase()}${path}?${[...keys].sort().join('&')}`
}

function shapeOf(segment: string): string {
  if (/^\d+$/.test(segment)) return ':n'
  return isTokenLike(segment) || /^[0-9a-f-]{12,}$/.test(segment) ? ':t' : segment
}

/** Whether a page says that something has been done. */
export function looksLikeChangeResult(text: string): boolean {
  return RESULT_WORDS.test(text.slice(0, RESULT_LENGTH))
}
