/**
 * Keeps an item's API key out of the view of that item.
 *
 * A key can stand in the item's other texts, as it is or encoded: in a title, in the query of an address, in a header that
 * somebody noted. Such a text is left out as a whole. So is one of which the view would only show another part.
 */
import { secretVariants } from '@orvane-tavra/agent-broker'
import { type ItemPayload, listOf } from '@orvane-tavra/web-core/vault'
import { giveWay } from '../../lib/give-way.ts'
import { refuseUnless } from '../refuse-unless.ts'

export const MAX_SECRET_LENGTH = 65_536

/** A long key is found by its beginning. To search for the whole could hold the thread for seconds. */
const SOUGHT_LENGTH = 240

/** How often a text may have been encoded for an address. */
const MAX_DECODINGS = 3

const IDS = ['id', 'vaultId', 'conflictOf']

/**
 * Takes every text out of the view that holds the item's key or an earlier one. `source` has the stored value of each text
 * at the same place. An id can't be taken out, so a view with a key in one is refused.
 */
export async function hideSecrets(view: object, source: object, payload: ItemPayload): Promise<void> {
  const sought = await soughtForms(payload)
  if (sought.length === 0) return

  async function hideIn(shown: Record<string, unknown>, stored: Readonly<Record<string, unknown>>): Promise<boolean> {
    let isHidden = false
    for (const [key, value] of Object.entries(shown)) {
      if (key === 'type' || IDS.includes(key)) continue
      if (typeof value === 'object' && value !== null) {
        isHidden = (await hideIn(value as typeof shown, Object(stored[key]))) || isHidden
      } else if (
        typeof value === 'string' &&
        ((await holdsAny(stored[key], sought)) || (await holdsAny(value, sought)))
      ) {
        shown[key] = key === 'title' ? 'Protected item' : null
        isHidden = true
      }
    }
    return isHidden
  }

  const shown = view as Record<string, unknown>
  for (const id of IDS) refuseUnless(!(await holdsAny(shown[id], sought)))
  if (await hideIn(shown, source as typeof shown)) shown.hasProtectedMetadata = true
}

/** Returns the forms of the item's key and of those that it replaced, of which there are as many as the item can hold. */
async function soughtForms({ secret, secretHistory }: ItemPayload): Promise<string[]> {
  const replaced = listOf(secretHistory).flatMap((entry) => (entry?.field === 'secret' ? entry.value : []))
  const secrets = [secret, ...replaced].filter((value) => typeof value === 'string' && value !== '') as string[]
  refuseUnless(secrets.every(({ length }) => length <= MAX_SECRET_LENGTH))
  const forms = new Set<string>()
  for (const each of secrets) {
    for (const form of formsOf(each)) forms.add(form)
    await giveWay()
  }
  return [...forms]
}

function formsOf(secret: string): string[] {
  // More than is sought, since the last character may be cut in two.
  const start = secret.slice(0, 2 * SOUGHT_LENGTH)
  const bytes = Buffer.from(start)
  const hex = bytes.toString('hex')
  const forms = [
    // Among these are forms that find the key within a longer base64 text, such as a header with a name before it.
    ...secretVariants(start, 1),
    // Very short keys have no encoded forms there.
    JSON.stringify(start).slice(1, -1),
    bytes.toString('base64'),
    bytes.toString('base64url'),
    hex,
    hex.toUpperCase(),
    // Fields of one line have blanks in place of the line breaks, and nothing at the end.
    start.trimEnd().replace(/\r\n|\r|\n/g, ' '),
    start.replace(/./gs, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`),
  ]
  return forms.map((form) => form.slice(0, SOUGHT_LENGTH))
}

async function holdsAny(value: unknown, sought: readonly string[]): Promise<boolean> {
  if (typeof value !== 'string') return false
  let text = value
  for (let decodings = 0; ; decodings++) {
    for (const form of sought) {
      if (text.includes(form)) return true
      await giveWay()
    }
    const decoded = percentDecoded(text)
    if (decoded === text || decodings === MAX_DECODINGS) return false
    text = decoded
  }
}

const PERCENT = 0x25

/** Returns a text with every percent escape decoded. What is no UTF-8 then becomes a replacement character. */
function percentDecoded(text: string): string {
  if (!text.includes('%')) return text
  const bytes = Buffer.from(text)
  let length = 0
  for (let index = 0; index < bytes.length; index++) {
    const digits = bytes[index] === PERCENT ? bytes.toString('latin1', index + 1, index + 3) : ''
    const isEscape = /^[\da-f]{2}$/i.test(digits)
    bytes[length++] = isEscape ? Number.parseInt(digits, 16) : bytes[index]!
    if (isEscape) index += 2
  }
  return bytes.toString('utf8', 0, length)
}
