/** A payload's value as text, whatever another client wrote there. What is absent reads as empty. */
export function textOf(value: unknown): string {
  if (typeof value === 'string') return value
  try {
    return value == null ? '' : JSON.stringify(value)
  } catch {
    // The value is nested too deeply for `JSON.stringify`.
    return ''
  }
}

/** A payload's value as a list; empty when another client wrote something else there. */
export function listOf<T>(value: readonly T[] | undefined): readonly T[] {
  return Array.isArray(value) ? value : []
}
