/** The rules of a long list whose rows aren't all drawn. */

/** The rows to draw, from the top: those in view, and those that must be there wherever the list is scrolled to. */
export function drawnRows(count: number, inView: { first: number; end: number }, always: readonly number[]): number[] {
  const first = Math.max(inView.first, 0)
  const length = Math.max(Math.min(inView.end, count) - first, 0)
  const rows = new Set(Array.from({ length }, (_, index) => first + index))
  for (const index of always) {
    if (index >= 0 && index < count) rows.add(index)
  }
  return [...rows].sort((a, b) => a - b)
}

/** Returns the row that a key leads to, or null for a key that the list ignores. `focused` is -1 when no row is. */
export function rowAfterKey(key: string, focused: number, count: number): number | null {
  if (count === 0) return null
  switch (key) {
    case 'ArrowDown':
      return Math.min(focused + 1, count - 1)
    case 'ArrowUp':
      return focused < 0 ? count - 1 : Math.max(focused - 1, 0)
    case 'Home':
      return 0
    case 'End':
      return count - 1
    default:
      return null
  }
}
