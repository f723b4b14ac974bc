/**
 * The challenges of a verifier: each presentation request that it sent can be answered once, in time, and only as it
 * was sent.
 *
 * What is stored is a hash of the request's nonce and a digest of the request, never the nonce. Several operations,
 * also of different stores, may run at the same time; the adapter's conditional changes decide which one comes first.
 */
import type { ChallengeAdapter, ChallengeRecord } from '../records/index.ts'
import { clockReading } from './forms.ts'
import { InMemoryChallengeAdapter } from './in-memory-adapter.ts'
import { hashNonce } from './nonce.ts'
import {
  createPresentationRequest,
  digestPresentationRequest,
  type PresentationRequest,
  type PresentationRequestFields,
  type PresentationRequestOptions,
  validatePresentationRequest,
} from './presentation-requests.ts'
import { CredentialReason, refuse } from './reasons.ts'
import { assertVerifierId, type VerifierAudienceRegistry } from './verifier-audiences.ts'

export type { ChallengeAdapter, ChallengeInsertion, ChallengeRecord } from '../records/index.ts'
export { validateAudience } from './audience.ts'
export { InMemoryChallengeAdapter } from './in-memory-adapter.ts'
export { decodeNonce, encodeBase64Url, hashNonce } from './nonce.ts'
export * from './presentation-requests.ts'
export * from './profiles.ts'
export { CredentialReason, CredentialRequestError } from './reasons.ts'
export { parseStrictJson, type StrictJsonLimits } from './strict-json.ts'
export {
  createVerifierAudienceRegistry,
  type VerifierAudience,
  type VerifierAudienceOptions,
  VerifierAudienceRegistry,
} from './verifier-audiences.ts'

export const ChallengeState = Object.freeze({
  ISSUED: 'ISSUED',
  CONSUMED: 'CONSUMED',
  EXPIRED: 'EXPIRED',
  CANCELLED: 'CANCELLED',
})
export type ChallengeState = (typeof ChallengeState)[keyof typeof ChallengeState]

/** Challenges that are used, cancelled or past their time don't count. */
export const MAX_ISSUED_CHALLENGES_PER_VERIFIER = 256

const OPERATIONS = ['insertIssued', 'get', 'compareAndSetState', 'consumeIssued', 'purgeExpired'] as const

export interface ChallengeStoreOptions {
  adapter?: ChallengeAdapter
  registry?: PresentationRequestOptions['registry']
  verifierRegistry: Pick<VerifierAudienceRegistry, 'resolve' | 'allowLocalhost'>
  /** The verifier's time in whole seconds. */
  now: () => number
}

export interface ChallengeName {
  verifier_id: string
  nonce: string
}

export type ConsumedChallenge = Readonly<ChallengeRecord & { request: PresentationRequest; consumed_at: number }>

export class PresentationChallengeStore {
  readonly #adapter: ChallengeAdapter
  readonly #registry: PresentationRequestOptions['registry']
  readonly #verifiers: ChallengeStoreOptions['verifierRegistry']
  readonly #now: () => number

  constructor({ adapter = new InMemoryChallengeAdapter(), registry, verifierRegistry, now }: ChallengeStoreOptions) {
    if (!OPERATIONS.every((name) => typeof adapter?.[name] === 'function')) {
      refuse(CredentialReason.STORAGE, 'challenge storage adapter is invalid')
    }
    if (typeof verifierRegistry?.resolve !== 'function' || typeof verifierRegistry.allowLocalhost !== 'boolean') {
      refuse(CredentialReason.UNAVAILABLE, 'verifier registry is unavailable')
    }
    if (typeof now !== 'function') refuse(CredentialReason.TIME, 'an injected clock is required')
    this.#adapter = adapter
    this.#registry = registry
    this.#verifiers = verifierRegistry
    this.#now = now
    Object.freeze(this)
  }

  /** Makes a new request for the verifier's audience and stores its challenge. */
  async issue(
    fields: PresentationRequestFields & { verifier_id: string; audience?: string },
  ): Promise<PresentationRequest> {
    const { verifier_id, ...chosen } = Object(fields) as typeof fields
    assertVerifierId(verifier_id)
    const audience = this.#verifiers.resolve(verifier_id)
    if (chosen.audience !== undefined && chosen.audience !== audience) {
      refuse(CredentialReason.AUDIENCE, 'audience does not match')
    }
    const now = this.#time()
    const request = createPresentationRequest({ ...chosen, audience }, this.#optionsFor(audience, now))

    const { version, credential_family, issued_at, expires_at } = request
    const nonce_hash = await hashNonce(request.nonce)
    const request_digest = await digestPresentationRequest(request)
    const insertion = await this.#adapter.insertIssued(
      { version, credential_family, verifier_id, nonce_hash, request_digest, issued_at, expires_at, state: 'ISSUED' },
      { now, limit: MAX_ISSUED_CHALLENGES_PER_VERIFIER },
    )
    // The host may have written the adapter itself, so it could return anything.
    if (insertion?.ok === true) return request
    if (insertion?.reason === 'LIMIT') refuse(CredentialReason.LIMIT, 'issued challenge limit reached')
    return refuse(CredentialReason.STORAGE, 'challenge could not be stored')
  }

  /** Uses up the challenge of a request that comes back with a holder's answer. */
  async consume(binding: PresentationRequest & { verifier_id: string }): Promise<ConsumedChallenge> {
    const { verifier_id, ...presented } = Object(binding) as typeof binding
    assertVerifierId(verifier_id)
    const nonceHash = await hashNonce(presented.nonce)
    const record = await this.#find(verifier_id, nonceHash)
    const audience = this.#verifiers.resolve(verifier_id)
    const request = validatePresentationRequest(presented, this.#optionsFor(audience, this.#time()))
    const digest = await digestPresentationRequest(request)
    if (digest !== record.request_digest) refuse(CredentialReason.BINDING, 'challenge binding does not match')
    if (record.state !== 'ISSUED') notIssued()

    // Meanwhile the time may have run out, or another call may have used the challenge: the adapter decides.
    const consumed_at = this.#time()
    if (!(await this.#adapter.consumeIssued(verifier_id, nonceHash, digest, consumed_at))) notIssued()
    return Object.freeze({ ...record, request, state: 'CONSUMED', consumed_at })
  }

  async cancel({ verifier_id, nonce }: ChallengeName): Promise<true> {
    assertVerifierId(verifier_id)
    const nonceHash = await hashNonce(nonce)
    const changes = { cancelled_at: this.#time() }
    if (!(await this.#adapter.compareAndSetState(verifier_id, nonceHash, 'ISSUED', 'CANCELLED', changes))) notIssued()
    return true
  }

  /** Marks a challenge as expired. Refuses while its time isn't up. */
  async expire({ verifier_id, nonce }: ChallengeName): Promise<true> {
    assertVerifierId(verifier_id)
    const nonceHash = await hashNonce(nonce)
    const { expires_at } = await this.#find(verifier_id, nonceHash)
    const expired_at = this.#time()
    if (expired_at < expires_at) refuse(CredentialReason.STATE, 'challenge is not expired')
    const changes = { expired_at }
    if (!(await this.#adapter.compareAndSetState(verifier_id, nonceHash, 'ISSUED', 'EXPIRED', changes))) notIssued()
    return true
  }

  async get({ verifier_id, nonce }: ChallengeName): Promise<ChallengeRecord | null> {
    assertVerifierId(verifier_id)
    return this.#adapter.get(verifier_id, await hashNonce(nonce))
  }

  /** Deletes every challenge whose time is up, whatever its state, and returns how many it deleted. */
  async purgeExpired(now: number = this.#now()): Promise<number> {
    return this.#adapter.purgeExpired(clockReading(now))
  }

  #time(): number {
    return clockReading(this.#now())
  }

  #optionsFor(expectedAudience: string, now: number): PresentationRequestOptions {
    return { registry: this.#registry, expectedAudience, now, allowLocalhost: this.#verifiers.allowLocalhost }
  }

  async #find(verifierId: string, nonceHash: string): Promise<ChallengeRecord> {
    const record = await this.#adapter.get(verifierId, nonceHash)
    return record ?? refuse(CredentialReason.NOT_FOUND, 'challenge was not found')
  }
}

function notIssued(): never {
  return refuse(CredentialReason.STATE, 'challenge is not issued')
}
