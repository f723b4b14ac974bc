/**
 * Proofs that a client holds the key to which its tokens are bound (DPoP, RFC 9449).
 *
 * The order of the checks matters to clients: a proof that only lacks the current nonce is refused before its `jti`, a
 * code or a refresh token counts as used, so the client can simply try again with the nonce from the answer.
 */
import { createHash } from 'node:crypto'
import { base64urlToBytes } from '@orvane-tavra/agent-broker'
import { sha256Hex } from '../../lib/tokens.ts'
import { isPlainObject, type PlainObject } from '../../validate/checks.ts'
import { DpopError } from './dpop-error.ts'
import { DPOP_ALGS, isDpopAlg, isSignedByProofKey, type ProofKey, readProofKey } from './proof-key.ts'
import { createProofNonces } from './proof-nonces.ts'
import { createUsedProofs } from './used-proofs.ts'

interface DpopOptions {
  now?: () => number
  /** Whether proofs must carry a nonce of this server. */
  requireNonce?: boolean
}

/** The request that a proof came with. */
export interface ProvenRequest {
  /** Who sent it, as far as that is known without the proof. Each caller can use only so many proofs in a short time. */
  caller: string
  method: string
  /** The address that the request was sent to, without its query. */
  url: string
  /** The access token that came with it. The token endpoint gets none. */
  accessToken?: string
  /** The thumbprint of the key that the presented token is bound to, if it is. */
  expectedJkt?: string | null
}

const MAX_PROOF_LENGTH = 4096
const MAX_JTI_LENGTH = 256
const MAX_AGE_MS = 120_000
/** How far a client's clock may be ahead. */
const MAX_AHEAD_MS = 60_000
/** How long a used proof could be accepted again. */
const KEPT_MS = MAX_AGE_MS + MAX_AHEAD_MS

/** One object serves both the token endpoint and the hosted endpoint: they share the nonces and the used proofs. */
export function createDpop({ now = Date.now, requireNonce = true }: DpopOptions = {}) {
  const nonces = createProofNonces()
  const usedProofs = createUsedProofs()

  /** Returns the thumbprint of the key that made the proof, and throws a `DpopError` when the proof isn't valid. */
  function verify(proof: unknown, request: ProvenRequest): string {
    const { key, payload } = readSignedProof(proof)
    const at = now()
    if (requireNonce && !nonces.isValid(payload.nonce, at)) {
      throw new DpopError('A fresh DPoP nonce is required', nonces.current(at))
    }
    const jti = assertMadeFor(request, payload, at)
    if (request.expectedJkt && key.jkt !== request.expectedJkt) {
      throw new DpopError('The DPoP proof key does not match the token binding')
    }
    const used = { key: sha256Hex(`${key.jkt}:${jti}`), caller: request.caller, expiresAtMs: at + KEPT_MS }
    if (!usedProofs.register(used, at)) {
      throw new DpopError('The DPoP proof was already used')
    }
    return key.jkt
  }

  return { verify }
}

export type Dpop = ReturnType<typeof createDpop>

/** Reads a proof that is signed by the key in its header. What its payload says isn't looked at. */
function readSignedProof(proof: unknown): { key: ProofKey; payload: PlainObject } {
  const parts = typeof proof === 'string' && proof.length <= MAX_PROOF_LENGTH ? proof.split('.') : []
  const [header, payload] = parts.slice(0, 2).map(readJsonPart)
  if (parts.length !== 3 || !header || !payload || !/^[\w-]+$/.test(parts[2]!)) {
    throw new DpopError('Malformed DPoP proof')
  }

  if (header.typ !== 'dpop+jwt') throw new DpopError('The DPoP proof typ must be dpop+jwt')
  if (!isDpopAlg(header.alg)) throw new DpopError(`The DPoP proof alg must be one of ${DPOP_ALGS.join(', ')}`)
  const key = readProofKey(header.jwk, header.alg)
  const signature = base64urlToBytes(parts[2])
  if (!signature || !isSignedByProofKey(`${parts[0]}.${parts[1]}`, signature, key)) {
    throw new DpopError('The DPoP proof signature is invalid')
  }
  return { key, payload }
}

function readJsonPart(part: string): PlainObject | null {
  const bytes = base64urlToBytes(part)
  if (!bytes) return null
  try {
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
    return isPlainObject(value) ? value : null
  } catch {
    return null
  }
}

/** Checks that the proof was made just now, for this very request. Returns its `jti`, which it shares with no other. */
function assertMadeFor({ method, url, accessToken }: ProvenRequest, payload: PlainObject, now: number): string {
  const { jti, htm, htu, iat, ath } = payload
  if (typeof jti !== 'string' || jti === '' || jti.length > MAX_JTI_LENGTH) {
    throw new DpopError('The DPoP proof needs a jti')
  }
  if (htm !== method) throw new DpopError('The DPoP proof htm does not match the request method')
  if (withoutQuery(htu) !== url) throw new DpopError('The DPoP proof htu does not match the request URL')
  if (!Number.isSafeInteger(iat)) throw new DpopError('The DPoP proof needs an iat')
  const madeAtMs = (iat as number) * 1000
  if (madeAtMs < now - MAX_AGE_MS || madeAtMs > now + MAX_AHEAD_MS) {
    throw new DpopError('The DPoP proof iat is outside the accepted window')
  }
  if (accessToken !== undefined && ath !== accessTokenHash(accessToken)) {
    throw new DpopError('The DPoP proof ath does not match the access token')
  }
  return jti
}

function withoutQuery(address: unknown): string | null {
  const url = typeof address === 'string' ? URL.parse(address) : null
  return url && url.origin + url.pathname
}

function accessTokenHash(token: string): string {
  return createHash('sha256').update(token).digest('base64url')
}
