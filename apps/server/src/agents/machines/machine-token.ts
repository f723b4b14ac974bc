/**
 * The text of a machine token: "ot_tok_", the machine's environment, "_", the token's id, "_" and its secret.
 *
 * The id finds the token. Of the secret, only a digest is stored. Id and secret are written as in agent credentials, so
 * every token can be written in one way only.
 */
import { MACHINE_TOKEN_PREFIX } from '../../http/bearer.ts'
import { ID, SECRET } from '../access/credentials/credential-text.ts'

const ENVIRONMENT = '[a-z0-9-]{1,32}'
const WHOLE_ENVIRONMENT = new RegExp(`^${ENVIRONMENT}$`)
const TOKEN = new RegExp(`^${MACHINE_TOKEN_PREFIX}(${ENVIRONMENT})_(${ID})_(${SECRET})$`)
/** Shorter than a whole token, so that a truncated copy is found as well. */
const LOOKS_LIKE_A_TOKEN = new RegExp(`${MACHINE_TOKEN_PREFIX}${ENVIRONMENT}_[a-z2-7]{8,}_[A-Za-z0-9_-]{8,}`, 'g')

/** True for every text that begins like a machine token. It is never tried as anything else. */
export function isMachineBearer(bearer: unknown): bearer is string {
  return typeof bearer === 'string' && bearer.startsWith(MACHINE_TOKEN_PREFIX)
}

/** Returns null for everything but a well-formed token. */
export function parseMachineToken(bearer: unknown): { environment: string; id: string; secret: string } | null {
  const [, environment, id, secret] = (typeof bearer === 'string' && TOKEN.exec(bearer)) || []
  return environment && id && secret ? { environment, id, secret } : null
}

export function writeMachineToken(environment: string, id: string, secret: string): string {
  return `${MACHINE_TOKEN_PREFIX}${environment}_${id}_${secret}`
}

export function isEnvironment(value: unknown): value is string {
  return typeof value === 'string' && WHOLE_ENVIRONMENT.test(value)
}

/** Returns a copy of a JSON value in which no text holds a machine token. */
export function redactMachineTokens<Value>(value: Value): Value {
  // A token has no character that JSON writes in another way, so the text stays JSON.
  return JSON.parse(JSON.stringify(value).replaceAll(LOOKS_LIKE_A_TOKEN, '[REDACTED]'))
}
