/** One place where the account is signed in. */
export interface SignedInDevice {
  id: string
  label: string
  method: string
  /** ISO 8601 in UTC. */
  createdAt: string
  lastUsedAt: string
  /** Whether this is the device that asked for the list. */
  current: boolean
}
