/** Returns the scopes of a stored row, or undefined when the row is damaged. */
export function readScopes(json: string): string[] | undefined {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
