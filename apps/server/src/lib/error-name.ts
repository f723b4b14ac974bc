/** What a log may say of a failure: its kind, never its message, which can hold what somebody sent. */
export function errorName(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown failure'
  const { code, errcode } = error as { code?: unknown; errcode?: unknown }
  return [error.name, code, errcode].filter((part) => part !== undefined).join(' ')
}
