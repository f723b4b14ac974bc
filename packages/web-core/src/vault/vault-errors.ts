/** The `code` of an unlock that failed because of the password. */
export const WRONG_PASSWORD = 'WRONG_PASSWORD'

/** An operation needs raw keys, but the session has no handler that asks for the password. */
export class RawKeyFlowNeedsReunlockError extends Error {
  override readonly name = 'RawKeyFlowNeedsReunlockError'
  readonly code = 'RAW_KEY_FLOW_NEEDS_REUNLOCK'

  constructor() {
    super('raw-key flow requires unlocking again with the JS adapter')
  }
}

const AUTHENTICATION_FAILED = 'ciphertext authentication failed'
const UNREADABLE = [
  AUTHENTICATION_FAILED,
  'unsupported encrypted envelope',
  'malformed encrypted envelope',
  'malformed wrapped key',
]

/** Whether an envelope didn't open because of a wrong key, a wrong place or altered bytes. */
export function isAuthenticationFailure(error: unknown): boolean {
  return messageOf(error) === AUTHENTICATION_FAILED
}

/** Whether an envelope failed to open because of its own contents, and not because of the platform. */
export function isUnreadable(error: unknown): boolean {
  const isBadBase64 = error instanceof Error && error.name === 'InvalidCharacterError'
  return isBadBase64 || UNREADABLE.includes(messageOf(error))
}

/** Marks the error of a wrong password with a code, so that callers can tell it from that of a damaged vault. */
export function tagWrongPassword(error: unknown): unknown {
  if (!isAuthenticationFailure(error)) return error
  return Object.assign(error instanceof Error ? error : new Error(AUTHENTICATION_FAILED), { code: WRONG_PASSWORD })
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
