/**
 * Presentation requests: a verifier asks a holder to show a credential.
 *
 * A request names an approved profile and the claims that it wants, and is bound to one audience, one session, one
 * nonce and at most five minutes. Its digest covers every field, so whoever stored the digest can recognise the exact
 * request.
 */
import { utf8 } from '../encoding.ts'
import { isObject } from '../is-object.ts'
import { validateAudience } from './audience.ts'
import { clockReading, isBoundedText, isCount, isOpaqueId } from './forms.ts'
import { assertNonce, newNonce, sha256 } from './nonce.ts'
import type { CredentialProfile, CredentialProfileRegistry } from './profiles.ts'
import { CredentialReason, refuse } from './reasons.ts'
import { parseStrictJson } from './strict-json.ts'

export const PRESENTATION_REQUEST_VERSION = 2
export const MAX_REQUEST_LIFETIME_SECONDS = 300
export const MAX_REQUESTED_CLAIMS = 16
/** Hashed in front of the request. If it changed, no stored digest would match any more. */
export const REQUEST_DIGEST_DOMAIN = 'orvane-tavra/presentation-request/v2\0'

/** What an agent's request is bound to: one owner, agent, grant and operation, and one item or vault. */
interface DelegationBinding {
  owner_id: string
  agent_id: string
  grant_id: string
  grant_revision: number
  operation: string
  target_type: 'item' | 'vault'
  target_id: string
}

type Family =
  { credential_family: 'human-membership' } | ({ credential_family: 'agent-delegation' } & DelegationBinding)

/** What the verifier chooses. */
interface ChosenFields {
  /** Ties the request to the verifier's own session. */
  session_binding: string
  requested_claims: readonly string[]
  profile_id: string
  profile_version: number
  purpose: string
}

/** What is set when the request is made. Times are whole seconds on the verifier's clock. */
interface IssuedFields {
  version: typeof PRESENTATION_REQUEST_VERSION
  audience: string
  nonce: string
  issued_at: number
  expires_at: number
}

export type PresentationRequest = Readonly<ChosenFields & IssuedFields & Family>

/** What a new request is made from, apart from its audience. */
export type PresentationRequestFields = ChosenFields & Family & { lifetime_seconds?: number | null }

export interface PresentationRequestOptions {
  registry?: Pick<CredentialProfileRegistry, 'resolve'> | null
  /** The one audience that the verifier is pinned to. */
  expectedAudience: string
  now: number
  /** Also accepts plain HTTP to localhost. */
  allowLocalhost?: boolean
}

/** The order of the fields is part of the digest. */
// biome-ignore format: the order is easier to follow in rows
const SHARED_FIELDS = [
  'version', 'credential_family', 'audience', 'nonce', 'session_binding', 'requested_claims',
  'profile_id', 'profile_version', 'purpose', 'issued_at', 'expires_at',
]
// biome-ignore format: the order is easier to follow in rows
const DELEGATION_FIELDS = [
  'owner_id', 'agent_id', 'grant_id', 'grant_revision', 'operation', 'target_type', 'target_id',
]
const FIELDS_OF_FAMILY = new Map<unknown, readonly string[]>([
  ['human-membership', SHARED_FIELDS],
  ['agent-delegation', [...SHARED_FIELDS, ...DELEGATION_FIELDS]],
])
/** The fields that `createPresentationRequest` sets itself. A caller may not give them. */
const GENERATED_FIELDS = ['version', 'nonce', 'issued_at', 'expires_at']

export function createPresentationRequest(
  fields: PresentationRequestFields & { audience: string },
  options: PresentationRequestOptions,
): PresentationRequest {
  const now = clockReading(options.now)
  assertCreationFields(fields)
  const lifetime = fields.lifetime_seconds ?? MAX_REQUEST_LIFETIME_SECONDS
  if (!isCount(lifetime) || lifetime > MAX_REQUEST_LIFETIME_SECONDS) {
    refuse(CredentialReason.LIFETIME, 'presentation request lifetime is invalid')
  }
  const request = inSchemaOrder({
    ...fields,
    version: PRESENTATION_REQUEST_VERSION,
    nonce: newNonce(),
    issued_at: now,
    expires_at: now + lifetime,
  })
  return validatePresentationRequest(request, options)
}

/** Accepts a request that the verifier could have sent and that can still be answered. */
export function validatePresentationRequest(
  request: unknown,
  { registry, expectedAudience, now, allowLocalhost = false }: PresentationRequestOptions,
): PresentationRequest {
  assertSchema(request)
  if (!registry) refuse(CredentialReason.UNAVAILABLE, 'credential profiles are unavailable')
  clockReading(now)
  validateAudience(request.audience, expectedAudience, { allowLocalhost })
  assertNonce(request.nonce)
  if (!isBoundedText(request.session_binding, 256)) {
    refuse(CredentialReason.SESSION_BINDING, 'session binding is required')
  }
  if (!isBoundedText(request.purpose, 200)) refuse(CredentialReason.BINDING, 'purpose is invalid')
  if (!isOpaqueId(request.profile_id)) refuse(CredentialReason.UNKNOWN_PROFILE, 'credential profile is not approved')
  if (!isCount(request.profile_version)) {
    refuse(CredentialReason.PROFILE_VERSION, 'credential profile version is not approved')
  }
  assertCurrent(request.issued_at, request.expires_at, now)
  if (request.credential_family === 'agent-delegation') assertDelegationBinding(request)
  const profile = registry.resolve(request.profile_id, request.profile_version)
  if (!areClaimsOf(profile, request.requested_claims)) {
    refuse(CredentialReason.CLAIMS, 'requested claims are invalid')
  }
  return normalizePresentationRequest(request as unknown as PresentationRequest)
}

/** Reads a request that another party sent. */
export function parsePresentationRequest(bytes: Uint8Array, options: PresentationRequestOptions): PresentationRequest {
  return validatePresentationRequest(parseStrictJson(bytes), options)
}

/** Returns a frozen copy that has only the fields of its family, in their fixed order. Checks nothing. */
export function normalizePresentationRequest(request: PresentationRequest): PresentationRequest {
  const requested_claims = Object.freeze([...request.requested_claims])
  return Object.freeze(inSchemaOrder({ ...request, requested_claims })) as unknown as PresentationRequest
}

export async function digestPresentationRequest(request: PresentationRequest): Promise<string> {
  return sha256(utf8(REQUEST_DIGEST_DOMAIN + JSON.stringify(normalizePresentationRequest(request))))
}

function inSchemaOrder(request: Record<string, unknown>): Record<string, unknown> {
  const fields = FIELDS_OF_FAMILY.get(request.credential_family) ?? SHARED_FIELDS
  return Object.fromEntries(fields.map((name) => [name, request[name]]))
}

function assertCreationFields(fields: unknown): void {
  const schema = isObject(fields) && FIELDS_OF_FAMILY.get(fields.credential_family)
  if (!schema) badSchema()
  const chosen = ['lifetime_seconds', ...schema.filter((name) => !GENERATED_FIELDS.includes(name))]
  if (!Object.keys(fields).every((name) => chosen.includes(name))) badSchema()
}

function assertSchema(request: unknown): asserts request is Record<string, unknown> {
  const schema = isObject(request) && FIELDS_OF_FAMILY.get(request.credential_family)
  if (!schema || request.version !== PRESENTATION_REQUEST_VERSION) {
    refuse(CredentialReason.INVALID_INPUT, 'presentation request format is invalid')
  }
  const isWhole = Object.keys(request).length === schema.length && schema.every((name) => Object.hasOwn(request, name))
  if (!isWhole) badSchema()
}

function assertCurrent(issuedAt: unknown, expiresAt: unknown, now: number): void {
  if (!Number.isSafeInteger(issuedAt) || !Number.isSafeInteger(expiresAt)) {
    refuse(CredentialReason.TIME, 'presentation request time is invalid')
  }
  const [start, end] = [issuedAt as number, expiresAt as number]
  if (start > now) refuse(CredentialReason.TIME, 'presentation request was issued in the future')
  if (end <= start || end - start > MAX_REQUEST_LIFETIME_SECONDS) {
    refuse(CredentialReason.LIFETIME, 'presentation request lifetime is invalid')
  }
  if (now >= end) refuse(CredentialReason.EXPIRED, 'presentation request is expired')
}

function assertDelegationBinding(request: Record<string, unknown>): void {
  for (const name of ['owner_id', 'agent_id', 'grant_id', 'operation', 'target_id']) {
    if (!isOpaqueId(request[name])) refuse(CredentialReason.BINDING, `${name} binding is invalid`)
  }
  if (!isCount(request.grant_revision)) refuse(CredentialReason.BINDING, 'grant revision binding is invalid')
  if (request.target_type !== 'item' && request.target_type !== 'vault') {
    refuse(CredentialReason.BINDING, 'target type binding is invalid')
  }
}

function areClaimsOf({ issuer_signed_claims }: CredentialProfile, claims: unknown): boolean {
  if (!Array.isArray(claims) || claims.length < 1 || claims.length > MAX_REQUESTED_CLAIMS) return false
  const distinct = new Set(claims)
  return distinct.size === claims.length && [...distinct].every((claim) => issuer_signed_claims.includes(claim))
}

function badSchema(): never {
  return refuse(CredentialReason.INVALID_INPUT, 'presentation request schema is invalid')
}
