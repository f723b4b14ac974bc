import { type CredentialProfile, createCredentialProfileRegistry } from '../profiles.ts'

/** A moment on the clock of the tests, in whole seconds. */
export const NOW = 1_790_000_000
export const AUDIENCE = 'https://verifier.example'

export function aProfile(fields: Partial<CredentialProfile> = {}): CredentialProfile {
  return {
    profile_id: 'membership',
    version: 1,
    state: 'APPROVED',
    issuer_signed_claims: ['member_since', 'tier', ...Array.from({ length: 20 }, (_, i) => `claim_${i}`)],
    suite: 'SD-JWT-VC',
    holder_binding: 'key-binding',
    issuer_trust_policy: { issuers: ['https://issuer.example'] },
    ...fields,
  }
}

export const profiles = createCredentialProfileRegistry([aProfile()])

export const humanFields = {
  credential_family: 'human-membership' as const,
  session_binding: 'session-1',
  requested_claims: ['tier', 'member_since'],
  profile_id: 'membership',
  profile_version: 1,
  purpose: 'To open the door',
}

export const agentFields = {
  ...humanFields,
  credential_family: 'agent-delegation' as const,
  owner_id: 'ada',
  agent_id: 'agent-1',
  grant_id: 'grant-1',
  grant_revision: 3,
  operation: 'USE',
  target_type: 'item' as const,
  target_id: 'item-1',
}
