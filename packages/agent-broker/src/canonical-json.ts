/**
 * The one way in which JSON is written before it is digested or signed.
 *
 * Members are sorted by name at every level, absent members are left out, and there is no white space. Whoever holds the
 * same value gets the same text.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((inner) => canonicalJson(inner)).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value ?? null)
  const members = Object.entries(value)
    .filter(([, inner]) => inner !== undefined)
    // Compared by their UTF-16 code units, as `<` does and a locale doesn't.
    .sort(([one], [other]) => (one < other ? -1 : 1))
  return `{${members.map(([name, inner]) => `${JSON.stringify(name)}:${canonicalJson(inner)}`).join(',')}}`
}
