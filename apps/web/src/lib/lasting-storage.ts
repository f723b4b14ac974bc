/** Texts that the browser keeps for good. What it refuses to store, this page still remembers. */
import { readStored, writeStored } from './browser-storage.ts'

const refused = new Map<string, string>()

export function readLasting(key: string): string | null {
  return refused.get(key) ?? readStored('local', key)
}

/** Null removes what is stored. */
export function writeLasting(key: string, text: string | null): void {
  writeStored('local', key, text)
  if (text === null || readStored('local', key) === text) refused.delete(key)
  else refused.set(key, text)
}

/** Whether only this page remembers what was last written. */
export const isOnlyHere = (key: string) => refused.has(key)
