/*
 * Decides which rows the command palette shows and in what order. Actions are matched here by
 * their label, while items go through the search that the caller hands in; both end up in one
 * list.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { PaletteAction } from './palette-actions.ts'

export type PaletteResult = PaletteAction | DecryptedItem

const MOST_ITEMS = 8

/**
 * Relies on items having no run field of their own.
 */
export const isAction = (result: PaletteResult): result is PaletteAction => 'run' in result

/** Before anything is typed, the actions come first. During a search, the items do. */
export function paletteResults(text: string, { items, search, actions }: PaletteSources): PaletteResult[] {
  // Blank text becomes an empty query, which every label includes, so all actions stay and the
  // item search is skipped.
  const query = text.trim().toLowerCase()
  const foundActions = actions.filter(({ label }) => label.toLowerCase().includes(query))
  const foundItems = (query ? search(items, query) : items).slice(0, MOST_ITEMS)
  return query ? [...foundItems, ...foundActions] : [...foundActions, ...foundItems]
}

export interface PaletteSources {
  items: readonly DecryptedItem[]
  search(items: readonly DecryptedItem[], query: string): readonly DecryptedItem[]
  actions: readonly PaletteAction[]
}

export function paletteGlyph({ label, go }: PaletteAction): string {
  if (label.startsWith('New ')) return '+'
  if (label === 'Lock vault') return '●'
  return go ? '◇' : '•'
}
