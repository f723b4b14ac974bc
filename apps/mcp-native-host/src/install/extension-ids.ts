/** Which browser extensions may start the native host. */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isExtensionId } from '../config/load-config.ts'

/**
 * The companion extension's id in the store. The companion isn't published yet, so this id stands for no extension: it is
 * made from the text "orvane-tavra/companion-extension/not-published-yet" in place of a public key, so that nobody can
 * hold a key for it and publish an extension that may start the host.
 */
export const CHROME_WEB_STORE_EXTENSION_ID = 'jgdfgcfcnhefakjgbadefojgjidlfnpl'

const OPTION = '--extension-id='

interface ExtensionIdSources {
  argv?: readonly string[]
  bundledId?: string | null
  /** What the configuration allows already. */
  existingIds?: unknown
}

/** Returns every id that may start the host. Ids that were allowed before stay. */
export function resolveExtensionIds({ argv = [], bundledId, existingIds = [] }: ExtensionIdSources): string[] {
  if (!Array.isArray(existingIds) || !existingIds.every(isExtensionId)) {
    throw new Error('Existing extensionIds are invalid')
  }
  const givenIds = argv
    .filter((argument) => argument.startsWith(OPTION))
    .flatMap((argument) => argument.slice(OPTION.length).split(','))
    .map((id) => id.trim())
    .filter((id) => id !== '')
  for (const id of givenIds) {
    if (!isExtensionId(id)) throw new Error(`Not an extension id: ${id} (expected 32 letters a-p)`)
  }
  return [...new Set([...(bundledId ? [bundledId] : []), CHROME_WEB_STORE_EXTENSION_ID, ...existingIds, ...givenIds])]
}

/** Returns the id that browsers give an extension with this public key, as its manifest holds it. */
export function extensionIdFromKey(key: string): string {
  const digits = createHash('sha256').update(Buffer.from(key, 'base64')).digest('hex').slice(0, 32)
  return digits.replace(/./g, (digit) => 'abcdefghijklmnop'.charAt(Number.parseInt(digit, 16)))
}

/** Returns the id of the companion extension in the same source tree, or null when there is none. */
export async function bundledExtensionId(manifestPath = COMPANION_MANIFEST): Promise<string | null> {
  try {
    const { key } = JSON.parse(await readFile(manifestPath, 'utf8'))
    return typeof key === 'string' && key !== '' ? extensionIdFromKey(key) : null
  } catch {
    return null
  }
}

const COMPANION_MANIFEST = join(import.meta.dirname, '../../../extension/public/manifest.json')
