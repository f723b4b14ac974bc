/** Whether these are one or more of the available scopes, none of them twice. */
export function isSelection(scopes: readonly string[], available: readonly string[]): boolean {
  const isUnique = new Set(scopes).size === scopes.length
  return scopes.length > 0 && isUnique && scopes.every((scope) => available.includes(scope))
}
