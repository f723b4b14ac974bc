/** Why a credential request, a profile or a challenge was refused. */
export const CredentialReason = Object.freeze({
  INVALID_INPUT: 'INVALID_INPUT',
  SIZE: 'SIZE',
  UTF8: 'UTF8',
  SYNTAX: 'SYNTAX',
  DUPLICATE_KEY: 'DUPLICATE_KEY',
  FORBIDDEN_KEY: 'FORBIDDEN_KEY',
  DEPTH: 'DEPTH',
  MEMBER_LIMIT: 'MEMBER_LIMIT',
  NUMBER: 'NUMBER',
  INVALID_PROFILE: 'INVALID_PROFILE',
  UNKNOWN_PROFILE: 'UNKNOWN_PROFILE',
  PROFILE_VERSION: 'PROFILE_VERSION',
  PROFILE_RETIRED: 'PROFILE_RETIRED',
  PROFILE_PILOT: 'PROFILE_PILOT',
  UNAVAILABLE: 'UNAVAILABLE',
  AUDIENCE: 'AUDIENCE',
  NONCE: 'NONCE',
  SESSION_BINDING: 'SESSION_BINDING',
  LIFETIME: 'LIFETIME',
  TIME: 'TIME',
  CLAIMS: 'CLAIMS',
  LIMIT: 'LIMIT',
  NOT_FOUND: 'NOT_FOUND',
  BINDING: 'BINDING',
  STATE: 'STATE',
  EXPIRED: 'EXPIRED',
  STORAGE: 'STORAGE',
  UNSUPPORTED_SUITE: 'UNSUPPORTED_SUITE',
})
/**
 * The union of the values above. It shares the constant's name, so one import gives both.
 */
export type CredentialReason = (typeof CredentialReason)[keyof typeof CredentialReason]

/**
 * Derived from the constant, so a reason added there is accepted here without a second list.
 */
const REASONS: readonly unknown[] = Object.values(CredentialReason)

/** The error for refused requests, profiles and challenges. Its message is fixed and repeats nothing of the input. */
export class CredentialRequestError extends Error {
  override readonly name = 'CredentialRequestError'
  readonly code: CredentialReason

  constructor(code: CredentialReason, message: string) {
    // Types are gone at run time, and a cast gets past them. An unknown code throws a plain
    // `TypeError`, which code that handles `CredentialRequestError` won't take for a refusal.
    if (!REASONS.includes(code)) throw new TypeError('credential error reason is not registered')
    super(message)
    this.code = code
  }
}

/**
 * Always throws. The declared `never` lets the compiler narrow after a guard: once `if (!profile)
 * refuse(…)` has passed, `profile` counts as defined.
 */
export function refuse(code: CredentialReason, message: string): never {
  throw new CredentialRequestError(code, message)
}
