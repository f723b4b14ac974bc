import { generateKeyPairSync, randomUUID, sign } from 'node:crypto'
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import type { UseIntent } from '@orvane-tavra/web-core/records'
import { type IntentPublicKey, intentKeyId } from '../../../access/intent-keys/intent-public-key.ts'

export const AUDIENCE = 'https://vault.example'

/** A key as an agent has it, with which it signs whatever a test gives it. */
export function anIntentKey() {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const publicKeyJwk = publicKey.export({ format: 'jwk' }) as unknown as IntentPublicKey
  const kid = intentKeyId(publicKeyJwk)
  const header = { alg: 'EdDSA', typ: 'tavra-use-intent+jws', kid }

  /** Signs the two parts letter by letter, whatever they say. */
  function signTexts(headerText: string | Uint8Array, payloadText: string | Uint8Array): string {
    const signed = [headerText, payloadText].map((text) => Buffer.from(text as string).toString('base64url')).join('.')
    return `${signed}.${sign(null, Buffer.from(signed), privateKey).toString('base64url')}`
  }

  const signIntent = (intent: object) => signTexts(JSON.stringify(header), JSON.stringify(intent))

  return { publicKeyJwk, kid, header, signTexts, signIntent }
}

/** The intent to use a grant for "login-1" once, valid for a minute from `now` on. */
export function anIntentFor(grant: AccessGrant, now: number, over: Partial<UseIntent> = {}): UseIntent {
  const iat = Math.floor(now / 1000)
  return {
    v: 2,
    aud: AUDIENCE,
    jti: randomUUID(),
    iat,
    exp: iat + 60,
    grantId: grant.id,
    expectedRevision: grant.revision,
    runId: 'run-1',
    operation: 'USE',
    targetType: 'item',
    targetId: 'login-1',
    purpose: grant.purpose,
    maxSpendCents: 25,
    ...over,
  }
}
