/*
 * Runs the reading and writing of stored texts against storages in memory, then against one that
 * throws at every call.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { readStored, writeStored } from './browser-storage.ts'

afterEach(() => {
  vi.unstubAllGlobals()
})

/**
 * A missing key gives null, as in a browser, where the Map alone would give undefined.
 */
function aStorage() {
  const texts = new Map<string, string>()
  return {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => texts.set(key, text),
    removeItem: (key: string) => texts.delete(key),
  }
}

it('keeps a text for the tab or for good, until it is removed', () => {
  vi.stubGlobal('localStorage', aStorage())
  vi.stubGlobal('sessionStorage', aStorage())
  writeStored('session', 'ot.agents.tab', 'approvals')
  expect(readStored('session', 'ot.agents.tab')).toBe('approvals')
  // The same key in the other area stays empty, so the two are kept apart.
  expect(readStored('local', 'ot.agents.tab')).toBeNull()
  writeStored('session', 'ot.agents.tab', null)
  expect(readStored('session', 'ot.agents.tab')).toBeNull()
})

it('takes a refusal for an empty storage', () => {
  const refuse = () => {
    throw new DOMException('The quota has been exceeded.', 'QuotaExceededError')
  }
  vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse, removeItem: refuse })
  // Neither call may throw: the refusal has to end inside writeStored.
  writeStored('local', 'ot.theme', 'light')
  writeStored('local', 'ot.theme', null)
  expect(readStored('local', 'ot.theme')).toBeNull()
})
