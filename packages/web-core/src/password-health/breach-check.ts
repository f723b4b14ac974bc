/**
 * Looks the saved passwords up in a public list of breached ones.
 *
 * The device asks for all digests that begin with the same five hexadecimal digits as a password's, and compares the
 * rest itself. Those five digits are all that leaves the device. The service pads its answers with digests that count
 * 0, so that their length tells nobody what was asked for.
 */
import { withBytes } from '../crypto.ts'
import { HIBP_ORIGIN } from '../egress.ts'
import { utf8 } from '../encoding.ts'
import type { DecryptedItem } from '../vault/index.ts'
import { type SavedLogin, savedLogins } from './saved-logins.ts'

export interface BreachedLogin {
  itemId: string
  title: string
  /** How often the password occurs in the list. */
  breachCount: number
}

export interface BreachCheckOptions {
  /** If it fails, the check fails with its error. A caller can stop a long check that way. */
  fetchImpl?: (url: string, init: RequestInit) => Promise<Pick<Response, 'ok' | 'status' | 'text'>>
  endpoint?: string
}

const PREFIX_DIGITS = 5

/**
 * Returns the logins whose password was breached, the most frequent password first. Sends one request after another,
 * and fails if any of them does.
 */
export async function checkBreachedPasswords(
  items: readonly DecryptedItem[],
  {
    // `fetch` is looked up at each call, since a page may replace it.
    fetchImpl = (url, init) => globalThis.fetch(url, init),
    endpoint = `${HIBP_ORIGIN}/range/`,
  }: BreachCheckOptions = {},
): Promise<BreachedLogin[]> {
  const loginsByDigest = await groupByDigest(savedLogins(items))
  const breachCounts = new Map<string, number>()
  const prefixes = new Set([...loginsByDigest.keys()].map((digest) => digest.slice(0, PREFIX_DIGITS)))
  try {
    // Sorted, so that the service doesn't learn in which order the logins are saved.
    for (const prefix of [...prefixes].sort()) {
      const answer = await fetchImpl(endpoint + prefix, {
        method: 'GET',
        headers: { 'Add-Padding': 'true' },
        credentials: 'omit',
        referrerPolicy: 'no-referrer',
        cache: 'no-store',
      })
      if (!answer.ok) throw new Error(`breach check failed (HTTP ${answer.status})`)
      for (const [suffix, count] of readRange(await answer.text())) {
        // Only saved passwords count: the thousand others of each range would soon fill the memory.
        if (loginsByDigest.has(prefix + suffix)) breachCounts.set(prefix + suffix, count)
      }
    }

    const breached: BreachedLogin[] = []
    for (const [digest, logins] of loginsByDigest) {
      const breachCount = breachCounts.get(digest)
      if (breachCount) breached.push(...logins.map(({ itemId, title }) => ({ itemId, title, breachCount })))
    }
    return breached.sort((a, b) => b.breachCount - a.breachCount)
  } finally {
    loginsByDigest.clear()
    breachCounts.clear()
  }
}

async function groupByDigest(logins: SavedLogin[]) {
  const groups = new Map<string, Pick<SavedLogin, 'itemId' | 'title'>[]>()
  for (const { itemId, title, password } of logins) {
    const digest = await sha1Hex(password)
    const group = groups.get(digest)
    if (group) group.push({ itemId, title })
    else groups.set(digest, [{ itemId, title }])
  }
  return groups
}

/** The list consists of SHA-1 digests. */
async function sha1Hex(text: string): Promise<string> {
  const digest = await withBytes(utf8(text), (bytes) => crypto.subtle.digest('SHA-1', bytes))
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0'))
    .join('')
    .toUpperCase()
}

/** The breached digests of a range: their digits after the prefix, and how often each password occurs. */
function* readRange(text: string): Generator<[suffix: string, count: number]> {
  for (const line of text.split(/\r?\n/)) {
    const [suffix, count] = line.trim().split(':')
    if (suffix && Number(count) > 0) yield [suffix.toUpperCase(), Number(count)]
  }
}
