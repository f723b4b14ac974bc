/** Fails with "<name> is required" where a caller without types has left a function out. */
export function assertFunctions(given: object, names: readonly string[], prefix = ''): void {
  for (const name of names) {
    if (typeof Reflect.get(given, name) !== 'function') throw new TypeError(`${prefix}${name} is required`)
  }
}
