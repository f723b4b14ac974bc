const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** At most `max` hits in a window that opens at the first hit. */
export interface RateLimit {
  readonly max: number
  readonly windowMs: number
}

export type AccountLimits = typeof ACCOUNT_LIMITS

export const ACCOUNT_LIMITS = Object.freeze({
  codeTtlMs: 10 * MINUTE,
  /** The number of wrong guesses after which a mailed code no longer works for the address that made them. */
  codeAttempts: 5,
  /** The number of wrong guesses that all addresses have together, except for the one that asked for the code. */
  codeAttemptsOfOthers: 20,
  pendingSignupTtlMs: 15 * MINUTE,
  /** How long a password proof or a second step may take. */
  loginStateTtlMs: 2 * MINUTE,
  sessionTtlMs: 30 * DAY,
  /** Age up to which a session may change what protects the account. */
  freshSessionMs: 10 * MINUTE,
  /** Holds for all networks together, and for each network alone. */
  signupPerEmail: atMost(5, 60 * MINUTE),
  /** How many starts of one network count among those that all networks have together. */
  signupSharePerNetwork: 3,
  signupPerIp: atMost(20, 60 * MINUTE),
  /** Enough for all wrong guesses at the codes of these sign-ups. */
  codeGuessesPerIp: atMost(100, 60 * MINUTE),
  loginPerEmail: atMost(10, 15 * MINUTE),
  /** How long a network counts as known after a sign-in from it. */
  knownNetworkTtlMs: 30 * DAY,
  knownNetworksPerAccount: 10,
  loginPerIp: atMost(50, 15 * MINUTE),
  sessionListPerAccount: atMost(120, MINUTE),
  sessionRevokePerAccount: atMost(30, MINUTE),
})

function atMost(max: number, windowMs: number): RateLimit {
  return { max, windowMs }
}
