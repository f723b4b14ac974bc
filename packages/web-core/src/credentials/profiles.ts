/**
 * Credential profiles: which kinds of credential a verifier may ask for, and which of their claims.
 *
 * The host passes the approved profiles in once. After that no profile is changed, added or removed.
 */
import { isObject } from '../is-object.ts'
import { isCount, isOpaqueId } from './forms.ts'
import { CredentialReason, refuse } from './reasons.ts'
import { isReservedKey } from './strict-json.ts'

export const CredentialProfileState = Object.freeze({ APPROVED: 'APPROVED', PILOT: 'PILOT', RETIRED: 'RETIRED' })
export type CredentialProfileState = (typeof CredentialProfileState)[keyof typeof CredentialProfileState]

const STATES: readonly unknown[] = Object.values(CredentialProfileState)
const SUITE = 'SD-JWT-VC'
const MAX_CLAIMS = 256

/** One version of a profile. Further fields are kept as they are. */
export interface CredentialProfile {
  readonly profile_id: string
  readonly version: number
  readonly state: CredentialProfileState
  readonly issuer_signed_claims: readonly string[]
  readonly suite: typeof SUITE
  readonly holder_binding: string
  readonly issuer_trust_policy: Readonly<Record<string, unknown>>
  readonly [field: string]: unknown
}

export interface CredentialProfileOptions {
  /** Lets requests use profiles in state "PILOT". */
  pilotEnabled?: boolean
}

export class CredentialProfileRegistry {
  /** By profile id, then by version. */
  readonly #profiles = new Map<string, Map<number, CredentialProfile>>()
  readonly #pilotEnabled: boolean

  constructor(profiles: readonly CredentialProfile[], { pilotEnabled = false }: CredentialProfileOptions = {}) {
    if (!Array.isArray(profiles) || typeof pilotEnabled !== 'boolean') invalidProfile()
    this.#pilotEnabled = pilotEnabled
    for (const given of profiles) {
      assertProfile(given)
      const profile = frozenCopy(given) as CredentialProfile
      const versions = this.#profiles.get(profile.profile_id) ?? new Map<number, CredentialProfile>()
      if (versions.has(profile.version)) invalidProfile()
      this.#profiles.set(profile.profile_id, versions.set(profile.version, profile))
    }
    Object.freeze(this)
  }

  /** The number of profiles, with each version counted. */
  get size(): number {
    return [...this.#profiles.values()].reduce((sum, versions) => sum + versions.size, 0)
  }

  /** Returns the profile that a request names, or refuses if requests may not use it. */
  resolve(profileId: string, version: number): CredentialProfile {
    if (this.#profiles.size === 0) refuse(CredentialReason.UNAVAILABLE, 'credential profiles are unavailable')
    const versions = this.#profiles.get(profileId)
    if (!versions) refuse(CredentialReason.UNKNOWN_PROFILE, 'credential profile is not approved')
    const profile = versions.get(version)
    if (!profile) refuse(CredentialReason.PROFILE_VERSION, 'credential profile version is not approved')
    if (profile.state === 'RETIRED') refuse(CredentialReason.PROFILE_RETIRED, 'credential profile is retired')
    if (profile.state === 'PILOT' && !this.#pilotEnabled) {
      refuse(CredentialReason.PROFILE_PILOT, 'credential pilot is disabled')
    }
    return profile
  }
}

export function createCredentialProfileRegistry(
  profiles: readonly CredentialProfile[],
  options?: CredentialProfileOptions,
): CredentialProfileRegistry {
  return new CredentialProfileRegistry(profiles, options)
}

function assertProfile(profile: unknown): void {
  if (!isObject(profile)) invalidProfile()
  const { profile_id, version, state, issuer_signed_claims, suite, holder_binding, issuer_trust_policy } = profile
  if (!isOpaqueId(profile_id) || !isCount(version) || !STATES.includes(state)) invalidProfile()
  if (!isClaimList(issuer_signed_claims)) invalidProfile()
  if (suite !== SUITE) refuse(CredentialReason.UNSUPPORTED_SUITE, 'credential suite is not supported')
  if (!isOpaqueId(holder_binding)) invalidProfile()
  if (!isPlainObject(issuer_trust_policy) || Object.keys(issuer_trust_policy).length === 0) invalidProfile()
}

function isClaimList(claims: unknown): boolean {
  if (!Array.isArray(claims) || claims.length > MAX_CLAIMS) return false
  const distinct = new Set(claims)
  return distinct.size === claims.length && [...distinct].every(isOpaqueId)
}

/** Returns a deeply frozen copy of a JSON value. `parents` are the lists and objects around the value. */
function frozenCopy(value: unknown, parents: readonly unknown[] = []): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)) return value
  // A value that contains itself would be copied without end.
  if (parents.includes(value)) invalidProfile()
  const path = [...parents, value]
  if (Array.isArray(value)) return Object.freeze(Array.from(value, (entry) => frozenCopy(entry, path)))
  if (!isPlainObject(value)) invalidProfile()

  const members = Object.entries(value).map(([key, member]) => {
    if (isReservedKey(key)) invalidProfile()
    return [key, frozenCopy(member, path)] as const
  })
  return Object.freeze(Object.fromEntries(members))
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  return isObject(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value))
}

function invalidProfile(): never {
  return refuse(CredentialReason.INVALID_PROFILE, 'credential profile definition is invalid')
}
