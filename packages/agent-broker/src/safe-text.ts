/** The free texts of the log and of receipts. People read them in lists, where no credential may turn up. */
import { redactForPersistence } from './redaction.ts'

export const MAX_SAFE_TEXT_LENGTH = 1000
const CREDENTIAL = /bearer\s+[a-z0-9._~+/-]|(?:password|secret|token|authorization|cookie)\s*[:=]/i

/** Says whether the text seems to hold a credential, as in "password: …". */
export function seemsToHoldCredential(text: string): boolean {
  return CREDENTIAL.test(text)
}

/** Returns the text without the secrets, and only as far as the server accepts it. */
export function safeText(text: string, secrets: readonly string[] = []): string {
  const redacted = redactForPersistence(text, secrets)
  const credentialAt = redacted.search(CREDENTIAL)
  const safe = credentialAt < 0 ? redacted : `${redacted.slice(0, credentialAt)}[REDACTED]`
  return safe.slice(0, MAX_SAFE_TEXT_LENGTH)
}
