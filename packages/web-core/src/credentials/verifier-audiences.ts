/**
 * Verifier pins: each verifier has one audience, which the host fixes. No request can choose another one.
 */
import { isObject } from '../is-object.ts'
import { assertOrigin } from './audience.ts'
import { isOpaqueId } from './forms.ts'
import { CredentialReason, refuse } from './reasons.ts'

export interface VerifierAudience {
  verifier_id: string
  audience: string
}

export interface VerifierAudienceOptions {
  /** Also accepts plain HTTP to localhost, here and in every request of these verifiers. */
  allowLocalhost?: boolean
}

export class VerifierAudienceRegistry {
  readonly allowLocalhost: boolean
  readonly #audiences = new Map<string, string>()

  constructor(entries: readonly VerifierAudience[], { allowLocalhost = false }: VerifierAudienceOptions = {}) {
    if (!Array.isArray(entries) || typeof allowLocalhost !== 'boolean') invalidRegistry()
    this.allowLocalhost = allowLocalhost
    for (const entry of entries) {
      if (!isObject(entry) || !Object.keys(entry).every(isEntryField)) invalidRegistry()
      const { verifier_id, audience } = entry
      assertVerifierId(verifier_id)
      if (typeof audience !== 'string') refuse(CredentialReason.AUDIENCE, 'audience does not match')
      assertOrigin(audience, allowLocalhost)
      if (this.#audiences.has(verifier_id)) invalidRegistry()
      this.#audiences.set(verifier_id, audience)
    }
    Object.freeze(this)
  }

  get size(): number {
    return this.#audiences.size
  }

  resolve(verifierId: string): string {
    assertVerifierId(verifierId)
    return this.#audiences.get(verifierId) ?? refuse(CredentialReason.BINDING, 'verifier is not approved')
  }
}

export function createVerifierAudienceRegistry(
  entries: readonly VerifierAudience[],
  options?: VerifierAudienceOptions,
): VerifierAudienceRegistry {
  return new VerifierAudienceRegistry(entries, options)
}

export function assertVerifierId(verifierId: unknown): asserts verifierId is string {
  if (!isOpaqueId(verifierId)) refuse(CredentialReason.BINDING, 'verifier binding is invalid')
}

function isEntryField(name: string): boolean {
  return name === 'verifier_id' || name === 'audience'
}

function invalidRegistry(): never {
  return refuse(CredentialReason.BINDING, 'verifier registry is invalid')
}
