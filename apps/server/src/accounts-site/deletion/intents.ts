/**
 * Deletion intents: signed instructions to delete what an account has in one application.
 *
 * An intent is a compact JWS (RFC 7515) with an Ed25519 signature, valid for a minute. The verifier knows the keys
 * beforehand and takes only the id of a key from the intent.
 */
import { createPrivateKey, KeyObject, randomUUID, sign as signBytes } from 'node:crypto'
import { type DeletionOrder, INTENT_LIFETIME_SECONDS, type SignIntent } from '../../accounts/deletion/deletion-order.ts'
import { isSignedBy, readCompactJws } from '../../lib/compact-jws.ts'
import { isPlainObject, isPositiveSafeInteger, isUuid, type PlainObject } from '../../validate/checks.ts'
import { AuthorityError } from '../common/authority-error.ts'

/** The claims of a verified intent. The caller still has to check the action. */
export interface VerifiedIntent extends Omit<DeletionOrder, 'action'> {
  /**
   * Signed but not checked against the known actions. Verification looks at it only to decide
   * whether Kol may be among the generations.
   */
  action: unknown
  jti: string
}

/**
 * By key id, the "kid" of the header.
 */
export type IntentKeys = ReadonlyMap<string, KeyObject>

interface SignerOptions {
  privateKey: KeyObject | string | Buffer
  kid: string
  issuer: string
  /**
   * Milliseconds, like Date.now, while the verifier's nowSeconds is in seconds.
   */
  now?: () => number
}

interface Expectation {
  keys: IntentKeys
  issuer: string
  audience: DeletionOrder['aud']
  nowSeconds: number
}

/**
 * Counts the whole encoded intent, with header and signature.
 */
const MAX_INTENT_BYTES = 16_384
const ACCOUNT_ID = /^acct-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/**
 * The key is checked and the header encoded once, then reused for each intent. The returned
 * function reads the clock and draws a new id on every call, so signing the same order twice gives
 * two different intents.
 */
export function createIntentSigner({ privateKey, kid, issuer, now = Date.now }: SignerOptions): SignIntent {
  const key = privateKey instanceof KeyObject ? privateKey : createPrivateKey(privateKey)
  if (key.asymmetricKeyType !== 'ed25519' || !kid) throw new TypeError('signer needs an Ed25519 key and kid')
  const header = encoded({ alg: 'EdDSA', kid })

  return ({ aud, sub, action, generations, operationId }) => {
    const iat = Math.floor(now() / 1000)
    const exp = iat + INTENT_LIFETIME_SECONDS
    const jti = randomUUID()
    // The claims are picked by name, so other properties of the order are never signed.
    const claims = encoded({ version: 1, iss: issuer, aud, sub, action, generations, operationId, jti, iat, exp })
    const signed = `${header}.${claims}`
    return `${signed}.${signBytes(null, Buffer.from(signed), key).toString('base64url')}`
  }
}

/**
 * The audience comes last: "wrong_audience" means that the intent is genuine and current but meant
 * for another application.
 */
export function verifyDeletionIntent(intent: unknown, { keys, issuer, audience, nowSeconds }: Expectation) {
  const claims = readSigned(intent, keys)
  if (!isValid(claims, issuer, nowSeconds)) throw invalidIntent()
  if (claims.aud !== audience) throw new AuthorityError('wrong_audience')
  return claims
}

function readSigned(intent: unknown, keys: IntentKeys): PlainObject {
  // The length is checked first, so an oversized text is never decoded.
  if (typeof intent !== 'string' || Buffer.byteLength(intent) > MAX_INTENT_BYTES) throw invalidIntent()
  const jws = readCompactJws(intent)
  if (!jws) throw invalidIntent()

  // The header has to be read before the signature can be checked, as it names the key. Any member
  // besides these two is refused, so a header can't ask for something that is then ignored.
  const { alg, kid, ...others } = readObject(jws.header)
  const key = typeof kid === 'string' ? keys.get(kid) : undefined
  if (alg !== 'EdDSA' || !key || Object.keys(others).length > 0) throw invalidIntent()
  // The claims are parsed only after the signature holds.
  if (!isSignedBy(jws, key)) throw invalidIntent()
  return readObject(jws.payload)
}

/**
 * Leaves out the audience, which the caller compares. Claims that it doesn't know are ignored,
 * unlike those in the header.
 */
function isValid(claims: PlainObject, issuer: string, nowSeconds: number): claims is PlainObject & VerifiedIntent {
  const { version, iss, sub, action, generations, operationId, jti, iat, exp } = claims
  const isAccount = typeof sub === 'string' && ACCOUNT_ID.test(sub)
  return (
    version === 1 &&
    iss === issuer &&
    isAccount &&
    isUuid(operationId) &&
    isUuid(jti) &&
    isCurrent(iat, exp, nowSeconds) &&
    areGenerations(generations, action)
  )
}

function isCurrent(iat: unknown, exp: unknown, nowSeconds: number): boolean {
  if (!isPositiveSafeInteger(iat) || !isPositiveSafeInteger(exp)) return false
  // Issued at 1000 with an end at 1060, an intent is valid from 1000 to 1059. The last comparison
  // stops a signer from granting more than the agreed lifetime.
  return iat <= nowSeconds && exp > nowSeconds && exp - iat <= INTENT_LIFETIME_SECONDS
}

function areGenerations(value: unknown, action: unknown): boolean {
  if (!isPlainObject(value)) return false
  // Sorting makes the order of the keys irrelevant: { tavra: 2, mirel: null, kol: 1 } gives
  // "kol,mirel,tavra".
  const apps = Object.keys(value).sort().join()
  // Mirel and Tavra must both be named, even if one of them is null. Kol may appear only when the
  // whole account goes.
  const areExpected = apps === 'mirel,tavra' || (apps === 'kol,mirel,tavra' && action === 'account-delete')
  return (
    areExpected && Object.values(value).every((generation) => generation === null || isPositiveSafeInteger(generation))
  )
}

function encoded(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url')
}

function readObject(json: Uint8Array): PlainObject {
  try {
    // Bytes that are no UTF-8 throw instead of being replaced. Despite its name, ignoreBOM keeps a
    // byte order mark in the text, and JSON.parse then refuses it.
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(json))
    if (isPlainObject(value)) return value
  } catch {
    // The bytes are no UTF-8 text, or the text is no JSON.
  }
  // Also reached without an exception, when the JSON is a list, a number or null.
  throw invalidIntent()
}

function invalidIntent(): AuthorityError {
  return new AuthorityError('invalid_intent')
}
