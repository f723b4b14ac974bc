/** A failure that callers tell by its code. It has no other text, since messages of the system can hold paths. */
export class LedgerError extends Error {
  readonly code: string

  constructor(code: string) {
    super(code)
    this.name = 'LedgerError'
    this.code = code
  }
}

/** Returns the code that the system gave an error, such as ENOENT. */
export function systemCode(error: unknown): string | undefined {
  return (error as NodeJS.ErrnoException | null)?.code
}
