/**
 * The check of a signed intent.
 *
 * An intent is an agent's signed statement of exactly one use, for this server alone and for five minutes at most. This
 * check grants nothing: what the agent may use is decided in the transaction of the use.
 */
import { createPublicKey } from 'node:crypto'
import type { AgentUseRequest, UseIntent } from '@orvane-tavra/web-core/records'
import { isExactObject } from '../../../http/bodies.ts'
import { isSignedBy, readCompactJws } from '../../../lib/compact-jws.ts'
import { sha256Hex } from '../../../lib/tokens.ts'
import { MAX_CENTS } from '../../../validate/agent-records/grant-spend.ts'
import { isWholeNumber } from '../../../validate/agent-records/shared-forms.ts'
import type { PlainObject } from '../../../validate/checks.ts'
import { type IntentPublicKey, intentKeyId, isIntentPublicKey } from '../../access/intent-keys/intent-public-key.ts'
import { assertUseRequest } from '../use-bodies.ts'
import { isAudience, MAX_AUDIENCE_LENGTH, type SignedUses } from './intent-audience.ts'
import { readStrictJson } from './strict-json.ts'
import { UseIntentError } from './use-intent-error.ts'

export interface VerifiedIntent {
  /** The SHA-256 of what the agent has signed. By this hash, approvals and the log name the intent. */
  intentHash: string
  /** The key that has signed it. */
  kid: string
  payload: Readonly<UseIntent>
}

interface Expectation extends SignedUses {
  /** The key that the server has on record for the agent. Nothing in the intent can name another. */
  publicKeyJwk: IntentPublicKey
  /** Milliseconds. */
  now: number
}

const USE_INTENT_TYP = 'tavra-use-intent+jws'

const MAX_INTENT_LENGTH = 4096
const MAX_LIFETIME_SECONDS = 300
/** How far an agent's clock may be ahead. */
const MAX_AHEAD_MS = 60_000
/** How long after it has arrived an intent can be used at most. */
export const MAX_INTENT_MS = MAX_LIFETIME_SECONDS * 1000 + MAX_AHEAD_MS
/** Far ahead, and still exact in milliseconds. */
const MAX_SECONDS = 2 ** 40
const MAX_CLOCK_MS = 2 ** 52
const INTENT_ID = /^[A-Za-z0-9_-]{22,64}$/
const FIELDS = [
  'v',
  'aud',
  'jti',
  'iat',
  'exp',
  'grantId',
  'expectedRevision',
  'runId',
  'operation',
  'targetType',
  'targetId',
  'targetVaultId',
  'purpose',
  'maxSpendCents',
  'destination',
]

/** The first rule that the intent breaks decides. Nothing of the payload counts before its signature is checked. */
export function verifyUseIntent(
  intent: unknown,
  { enabled, audience, publicKeyJwk, now }: Expectation,
): VerifiedIntent {
  if (enabled !== true) throw new UseIntentError('intent_v2_disabled')
  if (!isAudience(audience)) throw new TypeError('audience must be an exact web origin')
  if (!isWholeNumber(now, 0, MAX_CLOCK_MS)) throw new TypeError('now must be integer milliseconds')
  if (!isIntentPublicKey(publicKeyJwk)) {
    throw new TypeError('publicKeyJwk must be a public Ed25519 JWK {kty, crv, x}')
  }

  const jws = typeof intent === 'string' && intent.length <= MAX_INTENT_LENGTH ? readCompactJws(intent) : null
  const header = jws && readStrictJson(jws.header)
  const payload = jws && readStrictJson(jws.payload)
  if (!header || !payload) throw new UseIntentError('malformed')

  if (!isSupportedHeader(header)) throw new UseIntentError('unsupported')
  const kid = intentKeyId(publicKeyJwk)
  if (header.kid !== kid) throw new UseIntentError('wrong_key')
  const publicKey = createPublicKey({ key: { ...publicKeyJwk }, format: 'jwk' })
  if (!isSignedBy(jws, publicKey)) throw new UseIntentError('bad_signature')

  if (payload.v !== 2) throw new UseIntentError('unsupported')
  if (!isUseIntent(payload)) throw new UseIntentError('invalid_field')
  if (payload.aud !== audience) throw new UseIntentError('wrong_audience')
  assertNotExpired(payload, now)
  if (payload.iat * 1000 > now + MAX_AHEAD_MS) throw new UseIntentError('not_yet_valid')
  return { intentHash: sha256Hex(jws.signedText), kid, payload }
}

export function assertNotExpired({ exp }: Pick<UseIntent, 'exp'>, now: number) {
  if (now >= exp * 1000) throw new UseIntentError('expired')
}

/** Returns the use as an agent asks for it that signs nothing. */
export function useRequestOf({ v, aud, jti, iat, exp, maxSpendCents, ...use }: UseIntent): AgentUseRequest {
  return { version: 1, ...use }
}

function isSupportedHeader(header: PlainObject): boolean {
  if (!isExactObject(header, ['alg', 'kid', 'typ'])) return false
  return header.alg === 'EdDSA' && header.typ === USE_INTENT_TYP && typeof header.kid === 'string'
}

function isUseIntent(payload: PlainObject): payload is PlainObject & UseIntent {
  const { aud, jti, iat, exp, targetVaultId, maxSpendCents } = payload
  return (
    Object.keys(payload).every((name) => FIELDS.includes(name)) &&
    typeof aud === 'string' &&
    isWholeNumber(aud.length, 1, MAX_AUDIENCE_LENGTH) &&
    typeof jti === 'string' &&
    INTENT_ID.test(jti) &&
    isWholeNumber(iat, 0, MAX_SECONDS) &&
    isWholeNumber(exp, iat + 1, Math.min(iat + MAX_LIFETIME_SECONDS, MAX_SECONDS)) &&
    targetVaultId !== null &&
    isWholeNumber(maxSpendCents, 0, MAX_CENTS) &&
    isUse(payload as PlainObject & UseIntent)
  )
}

/** What is signed follows the same rules as a use that isn't. */
function isUse(intent: UseIntent): boolean {
  try {
    assertUseRequest(useRequestOf(intent))
    return true
  } catch {
    return false
  }
}
