/** A client that proves its key, written with another implementation of JSON Web Signatures. */
import { randomUUID } from 'node:crypto'
import * as jose from 'jose'
import type { DpopAlg } from '../proof-key.ts'

/** What a test changes about a proof. A member that is undefined is left out. */
export interface ProofChanges {
  header?: Record<string, unknown>
  payload?: Record<string, unknown>
}

export interface ProofOf {
  method: string
  url: string
  nowMs: number
  nonce?: string
  accessToken?: string
}

export async function aProofKey(alg: DpopAlg = 'ES256') {
  const { privateKey, publicKey } = await jose.generateKeyPair(alg, { extractable: true })
  const jwk = await jose.exportJWK(publicKey)

  /** Returns a valid proof for a request, but for what the test changes. */
  async function prove({ method, url, nowMs, nonce, accessToken }: ProofOf, { header, payload }: ProofChanges = {}) {
    const ath = accessToken && jose.base64url.encode(await sha256(accessToken))
    const claims = { jti: randomUUID(), htm: method, htu: url, iat: Math.floor(nowMs / 1000), nonce, ath, ...payload }
    // Through JSON, which leaves out what is undefined.
    return new jose.CompactSign(new TextEncoder().encode(JSON.stringify(claims)))
      .setProtectedHeader({ typ: 'dpop+jwt', alg, jwk, ...header })
      .sign(privateKey)
  }

  return { prove, jwk, privateKey, jkt: await jose.calculateJwkThumbprint(jwk) }
}

async function sha256(text: string) {
  return new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text)))
}
