/** What the server's account routes answer. The client returns it unchanged. */

export type AuthConfig =
  { mode: 'accounts'; opaque: { suite: string; keyStretching: string } } | { mode: 'dev-token'; opaque?: undefined }

export interface IssuedSession {
  /** The bearer token for every request of the session. */
  sessionToken: string
  accountId: string
  /** ISO 8601 in UTC. */
  expiresAt: string
}

export interface TwoStepChallenge {
  twoFactorRequired: true
  challengeToken: string
}

export interface SessionDescription {
  accountId: string
  email: string
  method: string
  recoveryKeyRegistered: boolean
  vaultInitialized: boolean
  /** Whether the person signed in recently enough to change credentials. */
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
