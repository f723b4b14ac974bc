/** What the account routes answer, and the client hands on unchanged. */

export type AuthConfig =
  { mode: 'accounts'; opaque: { suite: string; keyStretching: string } } | { mode: 'dev-token'; opaque?: undefined }

export interface AccountSession {
  /** The bearer of everything that the session may do. */
  sessionToken: string
  accountId: string
  /** ISO 8601 in UTC. */
  expiresAt: string
}

export interface TwoFactorChallenge {
  twoFactorRequired: true
  challengeToken: string
}

export interface SessionDescription {
  accountId: string
  email: string
  method: string
  recoveryKeyRegistered: boolean
  vaultInitialized: boolean
  /** Signed in so recently that credentials may be changed. */
  fresh: boolean
}

export interface TwoStepSecret {
  secret: string
  /** The link that authenticator apps read. */
  uri: string
}

export interface Done {
  ok: true
}
