/**
 * Texts that the browser keeps, for the tab or for good. A browser may refuse (a full disk, a private window, a
 * policy): then nothing is read, nothing is kept, and everything else goes on.
 */

type Storage = 'local' | 'session'

const areaOf = (storage: Storage) => (storage === 'local' ? localStorage : sessionStorage)

export function readStored(storage: Storage, key: string): string | null {
  try {
    return areaOf(storage).getItem(key)
  } catch {
    return null
  }
}

/** Null removes what is stored. */
export function writeStored(storage: Storage, key: string, text: string | null) {
  try {
    if (text === null) areaOf(storage).removeItem(key)
    else areaOf(storage).setItem(key, text)
  } catch {
    // Refused: the page goes on with what it holds.
  }
}
