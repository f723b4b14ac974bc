/**
 * The text of an agent credential: "ota_", its id, "_" and its secret.
 *
 * The id finds the credential and may be shown. Of the secret, only a digest is stored. Base32 and base64url leave bits
 * over in the last character, and those have to be zero. So every credential can be written in one way only.
 */
import { AGENT_CREDENTIAL_PREFIX } from '../../../http/bearer.ts'

/** 16 bytes in base32. */
export const ID = '[a-z2-7]{25}[aeimquy4]'
/** 32 bytes in base64url. */
export const SECRET = '[A-Za-z0-9_-]{42}[AEIMQUYcgkosw048]'

const WHOLE_ID = new RegExp(`^${ID}$`)
const CREDENTIAL = new RegExp(`^${AGENT_CREDENTIAL_PREFIX}(${ID})_(${SECRET})$`)

/** True for every text that begins like an agent credential. It is never tried as a person's session. */
export function isAgentBearer(bearer: unknown): bearer is string {
  return typeof bearer === 'string' && bearer.startsWith(AGENT_CREDENTIAL_PREFIX)
}

/** Returns null for everything but a well-formed credential. */
export function parseAgentCredential(bearer: unknown): { id: string; secret: string } | null {
  const [, id, secret] = (typeof bearer === 'string' && CREDENTIAL.exec(bearer)) || []
  return id && secret ? { id, secret } : null
}

export function writeAgentCredential(id: string, secret: string): string {
  return `${AGENT_CREDENTIAL_PREFIX}${id}_${secret}`
}

export function isCredentialId(value: unknown): value is string {
  return typeof value === 'string' && WHOLE_ID.test(value)
}
