export type Environment = Readonly<Record<string, string | undefined>>

/** Returns true for "1", false for "0" and undefined when the switch is not set. */
export function switchFromEnv(env: Environment, name: string): boolean | undefined {
  const value = env[name]
  if (!value) return undefined
  if (value !== '0' && value !== '1') throw new Error(`${name} must be 0 or 1`)
  return value === '1'
}

/** True for an origin written as browsers write it: no path, no trailing slash, no default port, lower case. */
export function isExactOrigin(value: string | undefined): value is string {
  return value !== undefined && URL.parse(value)?.origin === value
}

export function isExactHttpsOrigin(value: string | undefined): value is string {
  return isExactOrigin(value) && value.startsWith('https://')
}
