/** What the server's account routes answer. Times are ISO 8601 in UTC. */

export type AuthConfig =
  { mode: 'accounts'; opaque: { suite: string; keyStretching: string } } | { mode: 'dev-token'; opaque?: undefined }

export interface IssuedSession {
  /** The bearer token for every request of the session. */
  sessionToken: string
  accountId: string
  expiresAt: string
}

export interface TwoStepChallenge {
  twoFactorRequired: true
  challengeToken: string
}

/** How a session was begun. */
export type SessionMethod = 'signup' | 'password' | 'recovery' | 'cli'

export interface SessionDescription {
  accountId: string
  email: string
  method: SessionMethod
  recoveryKeyRegistered: boolean
  vaultInitialized: boolean
  /** Whether the person signed in recently enough to change credentials. */
  fresh: boolean
}

/** One place where the account is signed in. */
export interface SignedInDevice {
  id: string
  label: string
  method: SessionMethod
  createdAt: string
  lastUsedAt: string
  /** Whether this is the device that asked for the list. */
  current: boolean
}

/** The device that asks comes first. */
export interface SignedInDevices {
  sessions: SignedInDevice[]
}

export interface TwoStepStatus {
  enabled: boolean
}

export interface TwoStepSecret {
  secret: string
  /** The link that authenticator apps read. */
  uri: string
}

/** They are never shown again. */
export interface TwoStepRecoveryCodes {
  recoveryCodes: string[]
}

export interface Done {
  ok: true
}
